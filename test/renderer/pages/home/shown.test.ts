/*
 * Plays the home page through situations from a usual evening to one where most requests are
 * refused. Each test hands a named scene to one shared stage: a starting state, replies for the
 * channels, and optionally events, stories and a selector for what to press. Scenes are built from
 * the same evening and override only what matters to them. Times count from the fixed NOW, so that
 * durations come out the same in each run.
 */
import { after, before, test } from 'node:test'
import { EVENING, INSTANCES, LEFT, NOW, RENAMED, REPLIES } from '../../evening.js'
import { late, NEVER, openStage, type PushedEvent, refused, type Stage } from '../../shown.js'

/**
 * Opened once and used by all tests in turn, so each scene has to bring its full state and
 * replies.
 */
let stage: Stage

const MINUTE = 60_000
/**
 * Start and duration must agree: 95 minutes are 5,700,000 ms, and the game began that long before
 * NOW.
 */
const PLAYING = {
  running: true,
  instanceId: 'redstone',
  instanceName: 'Redstone bench',
  startedAt: NOW - 95 * MINUTE,
  runningMs: 95 * MINUTE,
  pid: 4242,
  versionId: '1.20.4',
  captureFile: '/games/redstone/log.txt',
} as const
/**
 * An account that is linked but has no roles or picture. Only the scene without a connection uses
 * it.
 */
const LINK = {
  id: '1',
  username: 'aino',
  discriminator: null,
  avatar: null,
  linkedAt: NOW,
  mc: null,
  roles: [],
  rolesSyncedAt: null,
}
/** One more than the chart has room for. */
const FIFTEEN_DAYS = Array.from({ length: 15 }, (_, at) => ({ day: `Day ${at + 1}`, ms: (at + 1) * MINUTE }))
/**
 * Limits pressing to the main area and the running work in scenes where the rest of the page is
 * nothing special.
 */
const ACTIONS = '.hero, .work'
/**
 * Carries just the selection, so the list of instances stays as it was.
 */
const selects = (selectedId: string): PushedEvent => ['event:state', { instances: { selectedId } }]
/**
 * The shared jobId makes all steps of the story belong to one job, even when it starts over after
 * it was cancelled or has failed.
 */
const install = {
  jobId: 'install_1',
  cancellable: true,
  instanceId: 'kotipelto',
  version: '1.21.11',
} as const

before(async () => {
  stage = await openStage()
})

after(() => stage.close())

// The steps of a story run in order, and a reply set in one holds for those after it. That's why
// “Cancel” stands there twice: it's first turned down and then granted. A string names a control
// by its words, including a picture's file name, as in “picture launcher_mark.png Redstone bench
// II”; after the renaming, only the new name fits.
test('the home page shows and does the right things on a usual evening', () =>
  stage.plays('pages/home/evening', {
    page: 'home',
    state: EVENING,
    replies: REPLIES,
    stories: {
      'The page is left': LEFT,
      'A game is prepared, runs and ends': [
        ['event:gameState', { state: 'preparing', instanceId: 'kotipelto', at: NOW + 5000 }],
        // A step that takes no time isn't worth a panel.
        ['event:download', { type: 'progress', phase: 'verify', completed: 3, total: 40 }],
        5000,
        ['event:download', { type: 'progress', phase: 'download', completed: 10, total: 40 }],
        ['event:gameState', { state: 'running', instanceId: 'kotipelto', startedAt: NOW }],
        65_000,
        selects('redstone'),
        ['event:gameState', { state: 'stopped', instanceId: 'kotipelto' }],
      ],
      'An install fails, is cancelled and succeeds': [
        ['event:download', { ...install, phase: 'download', files: { completed: 9, total: 40 } }],
        9000,
        { 'versions:cancel': { cancelled: false } },
        'Cancel',
        { 'versions:cancel': { cancelled: true } },
        'Cancel',
        ['event:download', { ...install, phase: 'cancelled' }],
        ['event:download', { ...install, phase: 'verify', completed: 10, total: 40 }],
        ['event:download', { ...install, phase: 'error', message: 'The disk is full.' }],
        ['event:download', { ...install, phase: 'download', files: { completed: 20, total: 40 } }],
        ['event:download', { ...install, phase: 'done' }],
        7000,
        [
          'event:download',
          { ...install, phase: 'done', summary: { version: '1.21.11', files: 40, failed: [{}, {}] } },
        ],
      ],
      'It’s only known late that the instance isn’t installed': [
        { 'versions:installed': late({ ready: false, version: '1.21.11' }) },
        selects('empty'),
        selects('kotipelto'),
        { 'versions:installed': { ready: true } },
        selects('redstone'),
        5000,
        { 'versions:installed': { ready: false, version: '1.21.11' } },
        selects('kotipelto'),
        selects('empty'),
      ],
      'Instances get other names': [RENAMED, 'picture launcher_mark.png Redstone bench II'],
      'News come for the figures and the badges': [
        ['event:state', { stats: { todayMs: 90 * MINUTE, launches: 46, badges: [] }, badges: [] }],
        ['event:state', { stats: { recentDays: FIFTEEN_DAYS } }],
        ['event:state', { accounts: { accounts: [], activeId: null, active: null } }],
      ],
    },
  }))

// Empties the accounts, instances and figures one by one on top of the evening, so fields not
// named here keep their usual values. The announcements are empty and marked as offline, which
// isn't the same as a refused request.
test('a new player is greeted, and can sign in and make an instance', () =>
  stage.plays('pages/home/new', {
    page: 'home',
    state: {
      ...EVENING,
      accounts: { accounts: [], activeId: null, active: null },
      badges: [],
      instances: { list: [], selectedId: null, lastPlayedId: null },
      stats: {
        ...EVENING.stats,
        badges: [],
        daysSinceInstall: 0,
        launches: 0,
        lastLaunchAt: 0,
        totalPlaytimeMs: 0,
        todayMs: 0,
        weekMs: 0,
        streak: { current: 0, best: 0, lastDay: null },
        recentDays: [],
        sessions: [],
      },
    },
    replies: { ...REPLIES, 'telemetry:announcements': { announcements: [], fetchedAt: 0, offline: true } },
  }))

test('during a game, the home page says which one is running, and Play stops it', async () => {
  // The running game is in the figures as well as in play, with the same values, so both parts of
  // the page tell the same story.
  const stats = { ...EVENING.stats, session: { ...PLAYING } }
  // Shared by both scenes. The pid in the reply is that of the running game.
  const scene = { page: 'home', replies: { ...REPLIES, 'play:kill': { killed: true, pid: 4242 } } } as const
  // Selects the instance that is running. The second scene leaves this out and keeps the evening's
  // own selection.
  const instances = { ...EVENING.instances, selectedId: 'redstone' }
  await stage.plays('pages/home/playing', {
    ...scene,
    state: { ...EVENING, instances, stats, play: PLAYING },
    press: ACTIONS,
  })
  // Only the play area is pressed here, as the other actions are covered by the scene before.
  await stage.plays('pages/home/playing-another', {
    ...scene,
    state: { ...EVENING, stats, play: PLAYING },
    press: '.play',
  })
})

// The preparation began a minute ago, so its panel isn't held back as for a step that has only
// just started. Both jobs are at a quarter: 30 of 120 files, and 500,000 of 2,000,000 bytes.
test('while a game is being prepared and a mod is added, both can be followed', () =>
  stage.plays('pages/home/preparing', {
    page: 'home',
    state: {
      ...EVENING,
      play: { running: false, state: 'preparing', instanceId: 'kotipelto', at: NOW - MINUTE },
    },
    replies: REPLIES,
    events: [
      ['event:download', { phase: 'java', type: 'java', completed: 30, total: 120, instanceId: 'kotipelto' }],
      ['event:modProgress', { phase: 'copy', name: 'lantern.jar', written: 500_000, total: 2_000_000 }],
    ],
    press: ACTIONS,
  }))

// Files are at 25% (900 of 3600) but bytes at 30%, so it shows which of them the page goes by. The
// remaining 280,000,000 bytes at 9,000,000 a second take about 31 seconds, which fits etaMs. The
// finished job comes last, and mustn't push the running one aside.
test('an install for another instance can be followed and cancelled', () =>
  stage.plays('pages/home/installing', {
    page: 'home',
    state: EVENING,
    replies: { ...REPLIES, 'versions:cancel': { cancelled: true } },
    events: [
      [
        'event:download',
        {
          phase: 'download',
          jobId: 'install_1',
          cancellable: true,
          instanceId: 'redstone',
          version: '1.20.4',
          files: { completed: 900, total: 3600 },
          bytes: { received: 120_000_000, total: 400_000_000, percent: 30 },
          speed: 9_000_000,
          etaMs: 31_000,
        },
      ],
      // What is running matters more than what has ended.
      ['event:download', { phase: 'done', jobId: 'install_2', cancellable: true, instanceId: 'kotipelto' }],
    ],
    press: ACTIONS,
  }))

// The game's files are missing as well, so an install would be due but can't be had. The
// announcements are pressed too, because their request is refused here.
test('without a connection, the home page offers nothing that needs one', () =>
  stage.plays('pages/home/offline', {
    page: 'home',
    state: { ...EVENING, discord: { ...EVENING.discord, linked: LINK } },
    replies: {
      ...REPLIES,
      'net:status': { online: false, checkedAt: NOW, since: NOW - MINUTE, latencyMs: null },
      'telemetry:announcements': refused('No answer.'),
      'versions:installed': { ready: false, version: '1.21.11' },
    },
    press: `${ACTIONS}, .announce`,
  }))

// Nearly every refusal has its own reason, so a message can be traced to the request behind it.
// The question about installed files is never answered, which is a different case from a refusal:
// the page has to manage without knowing.
test('the home page says why something didn’t work', () =>
  stage.plays('pages/home/refused', {
    page: 'home',
    state: { ...EVENING, instances: { ...EVENING.instances, list: INSTANCES.slice(0, 2) } },
    replies: {
      ...REPLIES,
      'app:openExternal': refused('There is no browser.'),
      'diag:cacheSize': refused('The folder can’t be read.'),
      'diag:clearCache': refused('A file is in use.'),
      'instances:select': refused('The list can’t be saved.'),
      'play:launch': refused('The disk is full.'),
      'stats:summary': refused('The figures are lost.'),
      'versions:installed': NEVER,
      'versions:pick': refused('The list can’t be saved.'),
    },
  }))
