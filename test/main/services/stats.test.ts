/*
 * Tests the play-time statistics: sessions, days in a row, badges, resets, and recovery after the
 * launcher was killed. All time is faked: pass() moves both clocks together, while
 * mock.timers.setTime() moves only the date, as a player could. The service and `events` are
 * shared, and later tests build on the sessions and badges of earlier ones, so their order
 * matters.
 */
import assert from 'node:assert/strict'
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, mock, test } from 'node:test'
import { paths } from '#app/main/services/paths.js'
import { dayOf, daysBefore, daysInARow } from '#app/main/services/stats/days.js'
import * as stats from '#app/main/services/stats/index.js'
import { saveAll } from '#app/main/services/store-file.js'
import { BADGES } from '#app/shared/badges.js'
import type { StatsEvent } from '#app/shared/records/stats.js'
import { removeOnceClosed } from '../../remove.js'

const folder = mkdtempSync(join(tmpdir(), 'pelto-stats-'))
const MINUTE = 60_000
/**
 * Months count from 0, so this is 24 October 2026 at 20:00 local time. The evening leaves room for
 * a session of 65 minutes on the same day.
 */
const start = new Date(2026, 9, 24, 20).getTime()
/** There are two clocks: sessions are measured by the one that can't be changed. */
let elapsed = 0
// Both fakes are in place before stats.init(), so the service is never opened with the real time.
mock.timers.enable({ apis: ['Date', 'setInterval'], now: start })
mock.method(performance, 'now', () => elapsed)
after(async () => {
  mock.reset()
  mock.timers.reset()
  await removeOnceClosed(folder)
})

function pass(ms: number): void {
  // `elapsed` goes first, because tick() runs the intervals that are due, and they must already
  // see the new time.
  elapsed += ms
  mock.timers.tick(ms)
}

paths.init(folder)
stats.init()
const events: StatsEvent[] = []
stats.on(event => events.push(event))

test('days in a row count correctly when the clocks change, and today may still be without a game', () => {
  // In much of Europe the clocks change on 25 October, a day of 25 hours. On the 27th nothing has
  // been played yet, so the count starts with yesterday and is still 4; on the 28th yesterday is
  // missing, too, and it is 0.
  const played = new Set(['2026-10-23', '2026-10-24', '2026-10-25', '2026-10-26'])
  assert.equal(daysBefore('2026-03-01', 1), '2026-02-28')
  assert.equal(daysInARow(played, '2026-10-26'), 4)
  assert.equal(daysInARow(played, '2026-10-27'), 4)
  assert.equal(daysInARow(played, '2026-10-28'), 0)
})

test('a session counts for its day, its instance and its badges', () => {
  stats.startSession('a.b')
  pass(65 * MINUTE)
  const closed = stats.endSession('exited')
  assert.deepEqual([closed?.ms, closed?.instanceId], [65 * MINUTE, 'a.b'])
  const { todayMs, totalPlaytimeMs, streak, launches, sessions, session, recentDays } = stats.summary()
  assert.deepEqual([todayMs, totalPlaytimeMs, launches, sessions.length], [65 * MINUTE, 65 * MINUTE, 1, 1])
  assert.deepEqual([streak.current, session], [1, null])
  assert.deepEqual(recentDays, [{ day: '2026-10-24', ms: 65 * MINUTE }])
  assert.equal(stats.playtimeFor('a.b').playtimeMs, 65 * MINUTE)
  const earned = events.flatMap(event => (event.type === 'badge' ? [event.badge.id] : []))
  assert.deepEqual(earned, ['autumn', 'totalPlaytimeMs-1', 'launches-1'])
  // The events come in the order in which badges are earned, while takeUnlocks() follows the order
  // of BADGES. Taking them empties the list, so each badge is handed out once.
  assert.deepEqual(
    stats.takeUnlocks().map(({ id }) => id),
    earned.toSorted((one, other) => idIndex(one) - idIndex(other)),
  )
  assert.deepEqual(stats.takeUnlocks(), [])
})

test('the page of badges shows how far each one is', () => {
  const hour = 60 * MINUTE
  // With 65 of 300 minutes played, 235 remain for the second badge. Seasons have no remaining
  // amount, and a secret badge gives away neither its tone nor its progress.
  const rows: [id: string, state: string, tone: string, progress: number, remaining: number | null][] = [
    ['totalPlaytimeMs-1', 'unlocked', 'time', 1, 0],
    ['totalPlaytimeMs-5', 'locked', 'time', 65 / 300, 5 * hour - 65 * MINUTE],
    ['autumn', 'unlocked', 'seasonal', 1, null],
    ['summer', 'expired', 'seasonal', 0, null],
    ['winter', 'upcoming', 'seasonal', 0, null],
    ['lateSessions', 'secret', 'secret', 0, null],
  ]
  for (const expected of rows) {
    const { id, state, tone, progress, remaining } =
      stats.badgeList().find(({ id }) => id === expected[0]) ?? assert.fail(expected[0])
    assert.deepEqual([id, state, tone, progress, remaining], expected)
  }
})

function idIndex(id: string): number {
  return BADGES.findIndex(badge => badge.id === id)
}

test('changing the clock during the game adds no time', () => {
  const before = stats.summary().totalPlaytimeMs
  stats.startSession('a.b')
  pass(MINUTE)
  // The date jumps 30 days ahead during the game, but the session still has the one minute that
  // `elapsed` has moved.
  mock.timers.setTime(Date.now() + 30 * 86_400_000)
  assert.equal(stats.endSession('exited')?.ms, MINUTE)
  // So far 66 minutes have really passed, so 70 ends the jump without going back before an earlier
  // session.
  mock.timers.setTime(start + 70 * MINUTE)
  assert.equal(stats.summary().totalPlaytimeMs, before + MINUTE)
})

test('a game that ends immediately counts as a start, but not as play time', () => {
  const { totalPlaytimeMs, launches } = stats.summary()
  events.length = 0
  stats.startSession('a.b')
  assert(!events.some(({ type }) => type === 'streak'), 'each day is celebrated once')
  // One second is returned as the length of the session but not added to the total. Only the
  // number of launches grows.
  pass(1000)
  assert.equal(stats.endSession('signal')?.ms, 1000)
  const after = stats.summary()
  assert.deepEqual([after.totalPlaytimeMs, after.launches], [totalPlaytimeMs, launches + 1])
})

test('play time from before the launcher was killed counts at the next start, whatever the clock says', async () => {
  const right = Date.now()
  // The session starts while the date is two days behind, and the date is put right in the middle.
  // Its length must still be 5 + 4 = 9 minutes, not two days more.
  mock.timers.setTime(right - 2 * 86_400_000)
  stats.startSession('a.b')
  pass(5 * MINUTE)
  mock.timers.setTime(right)
  pass(4 * MINUTE)
  saveAll()
  const { sessions, ...stored } = JSON.parse(readFileSync(paths.files.stats, 'utf8'))
  const address = import.meta.resolve('#app/main/services/stats/index.js')
  // Another query in the address makes Node load the module anew, with a state of its own. So
  // `next` and `follower` behave like later starts of the launcher that find the same file.
  const next: typeof stats = await import(`${address}?next`)
  const follower: typeof stats = await import(`${address}?follower`)
  // The null stands for a damaged entry, which must not get in the way of the others.
  writeFileSync(paths.files.stats, JSON.stringify({ ...stored, sessions: [null, ...sessions] }))
  next.init()
  const kept = follower.init()
  const lastSeen = Date.now()
  // An hour passes before the found session is closed. It ends when it was last seen, so the time
  // without the launcher doesn't count.
  mock.timers.setTime(lastSeen + 60 * MINUTE)
  const { ms, endedAt } = next.endSession('exited') ?? {}
  assert.deepEqual([ms, endedAt], [9 * MINUTE, lastSeen])
  assert.equal(
    next.summary().sessions.at(-1)?.instanceId,
    'a.b',
    'nothing is damaged that the first page shows',
  )
  mock.timers.setTime(lastSeen)
  // The game has outlived the launcher, and the next one may be killed, too.
  follower.continueSession()
  pass(MINUTE)
  // A continued session keeps noting when it was last seen. Otherwise a second kill would lose the
  // time since the first.
  assert.equal(kept.data.open?.seenAt, Date.now())
  follower.endSession('exited')
  // The first module still has its session open; it is closed here so that it doesn't run on into
  // the next test.
  stats.endSession('exited')
})

test('a reset keeps the first day and the running game', () => {
  stats.startSession('a.b')
  pass(5 * MINUTE)
  const { firstSeen, totalPlaytimeMs, session, badges } = stats.reset()
  // The total starts again from 0, but the running session keeps its 5 minutes and is later closed
  // with all of them.
  assert.deepEqual([firstSeen, totalPlaytimeMs, session?.runningMs], [start, 0, 5 * MINUTE])
  assert(badges.every(({ unlockedAt }) => unlockedAt === null))
  assert.equal(stats.endSession('exited')?.ms, 5 * MINUTE)
})

test("every badge that isn't secret has a goal or a season, and a unique id", () => {
  // The number is fixed here on purpose of the check: adding or removing a badge means changing
  // both lines.
  assert.equal(BADGES.length, 45)
  assert.equal(new Set(BADGES.map(({ id }) => id)).size, 45)
  assert.deepEqual(
    BADGES.filter(({ goal, season, hidden }) => !goal && !season && !hidden),
    [],
  )
  assert.equal(dayOf(new Date(2026, 0, 5, 23, 59).getTime()), '2026-01-05')
})

test('a season lasts until the end of its last day', () => {
  const now = Date.now()
  const seasonal = BADGES.find(({ season }) => season)
  const [month = 0, day = 0] = seasonal?.season?.last ?? []
  // The season's month counts from 1 and that of Date from 0, hence the subtraction. If the last
  // day ends a month, day + 1 rolls over into the next one.
  const states = [day, day + 1].map(date => {
    mock.timers.setTime(new Date(2027, month - 1, date, 20).getTime())
    return stats.badgeList().find(({ id }) => id === seasonal?.id)?.season?.state
  })
  mock.timers.setTime(now)
  assert.deepEqual(states, ['active', 'expired'])
})

test('this week is today and the six days before it', () => {
  const { weekMs, totalPlaytimeMs } = stats.summary()
  assert.equal(weekMs, totalPlaytimeMs)
  const now = Date.now()
  // Moves the date on from the same moment each time, not from the last call. Six days later the
  // session's day is the oldest of the seven; after seven days it has dropped out.
  const inDays = (days: number) => {
    mock.timers.setTime(now + days * 24 * 60 * MINUTE)
    const { weekMs, daysSinceInstall } = stats.summary()
    return [weekMs, daysSinceInstall]
  }
  assert.deepEqual(
    [inDays(6), inDays(7)],
    [
      [weekMs, 6],
      [0, 7],
    ],
  )
  // The date is still seven days ahead from the last call, which is the pause that ends the
  // current streak.
  const { current, best } = stats.summary().streak
  assert.deepEqual([current, best], [0, 1], 'the most days in a row are kept after a pause')
})

test('the latest sessions are kept, and a game that starts during another one ends its session', () => {
  stats.reset()
  const old = { instanceId: 'old', startedAt: 0, endedAt: 0, ms: 0, reason: 'exited' } as const
  // The store has 200 sessions before the new ones, but the summary shows only the latest 20,
  // newest first: two new ones and 18 old ones.
  stats.init().patch({ sessions: Array(200).fill(old) })
  mock.timers.setTime(new Date(2026, 9, 28, 22).getTime())
  events.length = 0
  stats.startSession('a.b')
  pass(4 * 60 * MINUTE)
  // Nobody ended “a.b”, so this start closes it with its 240 minutes. It ran from 22:00 to 2:00,
  // which earns the badges for long and late sessions.
  stats.startSession('c.d')
  pass(MINUTE)
  stats.endSession('exited')
  assert.deepEqual(
    stats.summary().sessions.map(({ instanceId, ms }) => [instanceId, ms / MINUTE]),
    [['c.d', 1], ['a.b', 240], ...Array(18).fill(['old', 0])],
  )
  const earned = events.flatMap(event => (event.type === 'badge' ? [event.badge.id] : []))
  assert.deepEqual(earned, ['autumn', 'totalPlaytimeMs-1', 'launches-1', 'longSessions', 'lateSessions'])
  events.length = 0
  // At 4:30 a session counts as early. The other badges have been earned since the reset, so this
  // is the only new one.
  mock.timers.setTime(new Date(2026, 10, 2, 4, 30).getTime())
  stats.startSession('a.b')
  pass(MINUTE)
  assert.deepEqual(
    stats.endSession('exited') && events.flatMap(event => (event.type === 'badge' ? [event.badge.id] : [])),
    ['earlySessions'],
  )
  // A lower value doesn't replace the peak: 3 after 12 still returns 12.
  assert.deepEqual([stats.recordPeak('mods', 12), stats.recordPeak('mods', 3)], [12, 12])
})
