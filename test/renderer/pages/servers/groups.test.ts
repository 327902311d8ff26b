/*
 * Checks how categoriseServers sorts saved servers into groups and counts them. One list of eleven
 * servers has several that fit more than one group, and the expected ids tell which group wins and
 * in what order its servers come. The time is passed in, so the age of a visit or a ping doesn't
 * depend on the clock.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { categoriseServers, RECENT_WINDOW_MS } from '#app/renderer/js/pages/servers/groups.js'
import type { PingResult, ServerView } from '#app/shared/records/servers.js'

const NOW = Date.UTC(2026, 5, 1)
const NOBODY = { online: 0, max: 0, sample: [] }
const OFFLINE: PingResult = {
  online: false,
  error: '',
  errorCode: 'TimedOut',
  checkedAt: NOW,
  players: NOBODY,
}

const online = (players: number, latencyMs = 20): PingResult => ({
  online: true,
  host: '',
  port: 1,
  address: '',
  resolvedViaSrv: false,
  latencyMs,
  checkedAt: NOW,
  version: { name: null, protocol: null },
  players: { ...NOBODY, online: players },
  motd: { segments: [], text: '' },
  favicon: null,
  enforcesSecureChat: false,
  previewsChat: false,
})
const server = (id: string, ping: PingResult | null, more: Partial<ServerView> = {}): ServerView => ({
  ...{ id, name: id, host: id, port: 1, note: '', tags: [], favourite: false, addedAt: 0, lastPlayed: 0 },
  ping,
  ...more,
})

test('each server is in one group, and those with players come first', () => {
  const lately = { lastPlayed: NOW - RECENT_WINDOW_MS + 1 }
  // “many” was also played lately and “tagged” has nine players, yet each is expected in one group
  // only. “long ago” was played exactly one window ago, which no longer counts as recent.
  const list = [
    server('dead favourite', OFFLINE, { favourite: true, tags: ['a'] }),
    server('tagged', online(9), { tags: ['b', 'a'] }),
    server('few', online(2, 30)),
    server('many', null, lately),
    server('lately', OFFLINE, lately),
    server('later', OFFLINE, { lastPlayed: NOW }),
    server('long ago', online(0, 40), { lastPlayed: NOW - RECENT_WINDOW_MS }),
    server('dead', OFFLINE),
    server('b new', null),
    server('a new', null),
    server('once full', { ...online(50), checkedAt: NOW - 6 * 60_000 }),
  ]
  // The second argument holds pings by id. “many” has none of its own and gets 40 players from
  // there, while the null for “few” leaves its own ping in force.
  const { groups, stats } = categoriseServers(list, { many: online(40, 31), few: null }, { now: NOW })
  assert.deepEqual(
    groups.map(({ id, servers }) => [id, ...servers.map(({ id }) => id)]),
    [
      ['favourites', 'dead favourite'],
      ['busy', 'many', 'few'],
      ['recent', 'later', 'lately'],
      ['quiet', 'long ago'],
      ['offline', 'a new', 'b new', 'dead', 'once full'],
      ['tag:b', 'tagged'],
    ],
  )
  // The ping of “once full” is six minutes old, so its 50 players don't count and only 8 servers
  // are pinged. The others have 9 + 2 + 40 + 0 = 51 players, and their latency is (20 + 30 + 31 +
  // 40) / 4 = 30.25, given as 30.
  assert.deepEqual(stats, {
    saved: 11,
    pinged: 8,
    online: 4,
    offline: 7,
    players: 51,
    favourites: 1,
    avgLatency: 30,
    tags: ['a', 'b'],
  })
  assert.equal(groups[1]?.hint, '42 players on 2 servers')
  assert.deepEqual(categoriseServers([], null).groups, [])
  const unpinged = [server('lately', null, lately), server('favourite', null, { favourite: true })]
  assert.deepEqual(
    categoriseServers(unpinged, {}, { now: NOW }).groups.map(({ hint }) => hint),
    ['1 server, not pinged yet', 'Ping them to see who is on'],
  )
})
