/*
 * Plays the profile page for different players: with a running, a renewable and an expired
 * sign-in, or with no account at all. A helper puts one account into the state as the active one,
 * and a shared set of answers is overridden per test with refusals or with replies that never
 * come. Badges are built with progress figures that fit their goals. The tests share one stage and
 * therefore play their scenes one after another.
 */
import { after, before, test } from 'node:test'
import type { BadgeRow } from '#app/shared/records/stats.js'
import { ACCOUNTS, EVENING, LEFT, NOW, RENAMED, REPLIES } from '../../evening.js'
import { NEVER, openStage, type Replies, refused, type Stage } from '../../shown.js'

const HOUR = 3_600_000
const DAY = 24 * HOUR

/**
 * The defaults describe a locked badge on its way: 45 of 100 gives a progress of 0.45 with 55
 * remaining. Whoever changes goal or value has to change progress and remaining too, as nothing is
 * calculated here.
 */
const badge = (id: string, label: string, more: Partial<BadgeRow>): BadgeRow => ({
  id,
  icon: 'flame',
  label,
  blurb: `${label} is for patience`,
  stat: 'launches',
  goal: 100,
  kind: 'count',
  unit: 'launch',
  unitPlural: 'launches',
  tone: 'count',
  state: 'locked',
  unlockedAt: null,
  value: 45,
  progress: 0.45,
  remaining: 55,
  season: null,
  seen: true,
  share: null,
  ...more,
})
/**
 * The progress is cut to two digits, not rounded: 11 of 14 is 0.785… and stands as 0.78, 8 of 9 is
 * 0.888… and stands as 0.88. Careful lacks just one scan, which calls for the singular. The secret
 * badge has no goal.
 */
const BADGES = [
  badge('first', 'First hour', { state: 'unlocked', unlockedAt: NOW - 40 * DAY, icon: 'clock' }),
  badge('launches', 'Hundred launches', {}),
  badge('time', 'Long evenings', {
    tone: 'time',
    kind: 'time',
    goal: 50 * HOUR,
    value: 46 * HOUR,
    progress: 0.92,
    remaining: 4 * HOUR,
  }),
  badge('days', 'Fortnight', {
    tone: 'days',
    kind: 'days',
    goal: 14,
    value: 11,
    progress: 0.78,
    remaining: 3,
  }),
  badge('scans', 'Careful', { goal: 9, value: 8, progress: 0.88, remaining: 1, unit: 'scan' }),
  badge('secret', 'Secret', { tone: 'secret', state: 'secret', goal: null }),
]
/**
 * The badges are in the state twice, under stats and on their own, and both places have to hold
 * the same list.
 */
const STATE = {
  ...EVENING,
  app: { ...EVENING.app, packaged: true, dataDir: '/data/pelto' },
  stats: { ...EVENING.stats, badges: BADGES },
  badges: BADGES,
}
/**
 * Destructuring may give undefined for a missing entry, hence the check before TIRED is built.
 */
const [AINO, VEIKKO, SISKO] = ACCOUNTS
/** Her sign-in has run out since the last game, but renews itself. */
const TIRED = AINO && {
  ...AINO,
  expiresAt: NOW - HOUR,
  needsRefresh: true,
  activeSkin: { id: 'fox', state: 'ACTIVE', url: '', variant: 'SLIM' },
  skins: [{ id: 'fox', state: 'ACTIVE', url: '', variant: 'SLIM' }],
}
/**
 * Leaving the argument out, or passing undefined, selects Aino. The list stays ACCOUNTS in any
 * case, so the changes in TIRED are only found in active.
 */
const as = (active = AINO) => ({
  ...STATE,
  accounts: { accounts: ACCOUNTS, active: active ?? null, activeId: active?.id ?? null },
})
const ANSWERS: Replies = {
  ...REPLIES,
  'app:info': STATE.app,
  'discord:refresh': {
    ok: true,
    granted: ['Field hand', 'Miller'],
    revoked: [],
    roles: [],
    status: EVENING.discord,
  },
  'diag:report': { file: '/data/pelto/reports/report.txt' },
}

let stage: Stage
before(async () => {
  stage = await openStage()
})
after(() => stage.close())

// The page opens with Veikko and without badges. The pushed state then brings Aino, 46 launches
// and the badges, so the page has to take all of them from the event rather than from its first
// drawing.
test('the profile shows who plays and what they have reached, and every button does what it says', () =>
  stage.plays('pages/profile/evening', {
    page: 'profile',
    state: { ...as(VEIKKO), stats: EVENING.stats, badges: [] },
    replies: { ...ANSWERS, 'stats:summary': EVENING.stats },
    events: [['event:state', { accounts: as().accounts, stats: { launches: 46, badges: BADGES } }]],
    stories: {
      'The page is left': LEFT,
      'Instances get other names': [RENAMED],
      'The connection goes, and somebody else plays': [
        ['event:net', { online: false, checkedAt: NOW }],
        ['event:state', { accounts: as(SISKO).accounts }],
        ['event:net', { online: true, checkedAt: NOW }],
        ['event:state', { accounts: { accounts: [], active: null, activeId: null } }],
      ],
    },
  }))

test('the card of an account says how long its sign-in lasts', async () => {
  const card = {
    page: 'profile',
    replies: ANSWERS,
    within: '.player',
  } as const
  // Aino's sign-in ended an hour ago but can be renewed. Only the last of the three plays leaves
  // press at its default.
  await stage.plays('pages/profile/tired', { ...card, state: as(TIRED), press: '.none' })
  await stage.plays('pages/profile/session', { ...card, state: as(VEIKKO), press: '.none' })
  await stage.plays('pages/profile/expired', { ...card, state: as(SISKO) })
})

// Builds on EVENING rather than STATE, so the badges made above are not part of it. A lastLaunchAt
// of 0 goes with the empty list of sessions.
test('before the first game and sign-in, the profile says what will be there', () =>
  stage.plays('pages/profile/new', {
    page: 'profile',
    state: {
      ...EVENING,
      accounts: { accounts: [], active: null, activeId: null },
      stats: { ...EVENING.stats, sessions: [], launches: 0, lastLaunchAt: 0 },
    },
    replies: ANSWERS,
  }))

test('what the profile can’t do without a connection, or is refused, is said', async () => {
  // The same refusal answers all six requests, so one reason has to turn up wherever a button
  // fails.
  const refusal = refused('The skin service is resting.')
  const replies: Replies = {
    ...ANSWERS,
    'accounts:refreshSkin': refusal,
    'accounts:setActive': refusal,
    'accounts:remove': refusal,
    'discord:refresh': refusal,
    'diag:report': refusal,
    'app:openPath': refusal,
  }
  await stage.plays('pages/profile/refused', { page: 'profile', state: as(), replies })
  // Going offline comes as an event after the page has opened with a connection. It is limited to
  // the player's card.
  await stage.plays('pages/profile/offline', {
    page: 'profile',
    state: as(),
    replies,
    events: [['event:net', { online: false, checkedAt: NOW }]],
    within: '.player',
    press: '.none',
  })
})

// NEVER leaves the request open, which holds the button in its waiting state for as long as the
// scene lasts; a late answer would end it.
test('while the profile waits for an answer, the button that was pressed says so', () =>
  stage.plays('pages/profile/waiting', {
    page: 'profile',
    state: as(),
    replies: {
      ...ANSWERS,
      'accounts:refreshSkin': NEVER,
      'accounts:setActive': NEVER,
      'discord:refresh': NEVER,
      'diag:report': NEVER,
    },
    press: '.player, .listing, .computer, .panel__head',
  }))
