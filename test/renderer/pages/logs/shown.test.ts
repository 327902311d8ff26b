import { after, before, test } from 'node:test'
import type { BisectStatus } from '#app/shared/records/bisect.js'
import type { GameStatus } from '#app/shared/records/launch.js'
import type { LogAnalysis, LogFileInfo } from '#app/shared/records/logs.js'
import { EVENING, LEFT, NOW, REPLIES } from '../../evening.js'
import { late, NEVER, openStage, type PushedEvent, type Replies, refused, type Stage } from '../../shown.js'

const MINUTE = 60_000
const HOUR = 60 * MINUTE

const LATEST: LogFileInfo = {
  name: 'latest.log',
  path: '/games/kotipelto/logs/latest.log',
  kind: 'game',
  size: 81_234,
  modified: NOW - 2 * HOUR,
  crash: false,
}
const CRASH: LogFileInfo = {
  name: 'crash-2026-03-14.txt',
  path: '/games/kotipelto/crash-reports/crash-2026-03-14.txt',
  kind: 'crash',
  size: 12_345,
  modified: NOW - 3 * HOUR,
  crash: true,
}
const FILES: LogFileInfo[] = [
  {
    ...LATEST,
    name: 'launcher.log',
    path: '/data/logs/launcher.log',
    kind: 'launcher',
    size: 2_600_000,
    modified: NOW - 5 * MINUTE,
  },
  LATEST,
  CRASH,
  {
    ...LATEST,
    name: 'run-2026-03-12T19-05-00-000Z.log',
    path: '/games/kotipelto/logs/launcher/run.log',
    kind: 'launcher',
    size: 940,
    modified: NOW - 47 * HOUR,
  },
  {
    ...LATEST,
    name: '2026-03-10-2.log.gz',
    path: '/games/kotipelto/logs/2026-03-10-2.log.gz',
    size: 7000,
    modified: NOW - 4 * 24 * HOUR,
  },
]
const LINES = [
  '[20:01:02] [main/INFO]: Loading 12 mods',
  '[20:01:03] [main/WARN]: Lantern has no icon',
  '[20:01:04] [main/ERROR]: Wolf Pack failed to howl',
  '[20:01:05] [main/DEBUG]: 3 wolves sleep',
]

const META = {
  launcherVersion: '1.4.2',
  instanceId: 'redstone',
  instanceName: 'Redstone bench',
  version: '1.20.4',
  loader: 'Fabric 0.15.1',
  modCount: 5,
  canSearch: true,
}
const ANALYSIS: LogAnalysis = {
  ok: true,
  empty: false,
  isCrashReport: true,
  signature: 'mods-clash',
  title: 'Two mods don’t fit together',
  cause: 'Wolf Pack calls something that Lantern doesn’t have.',
  confidence: 'high',
  fixes: [
    { label: 'Update both mods', detail: 'The newest versions fit.', action: 'mods' },
    { label: 'Find another Lantern', detail: 'Some are older.', action: 'catalogue', search: 'Lantern' },
    { label: 'Search for it', detail: 'Half of the mods at a time.', action: 'find-mod' },
    {
      label: 'Give the game more memory',
      detail: 'It has 4 GB.',
      action: 'java-settings',
      setting: 'Memory',
    },
  ],
  suspects: [
    {
      name: 'Wolf Pack',
      fileName: 'wolfpack-2.jar',
      modId: 'wolfpack',
      loader: 'fabric',
      score: 17,
      why: 'Its code failed.',
      flagged: null,
    },
    {
      name: 'Lantern',
      fileName: 'lantern-1.jar',
      modId: 'lantern',
      loader: 'fabric',
      score: 6,
      why: 'It was called.',
      flagged: null,
    },
    {
      name: 'Pelto HUD',
      fileName: 'hud.jar',
      modId: 'hud',
      loader: 'fabric',
      score: 0,
      why: 'New since yesterday.',
      flagged: null,
      isServerMod: true,
    },
  ],
  evidence: [
    { label: 'Error', value: 'java.lang.NoSuchMethodError: dim' },
    { label: 'Where', value: 'org.wolfpack.Howl' },
  ],
  stats: { lines: 812, exceptions: 2, frames: 31, generatedAt: NOW - 3 * HOUR },
  source: CRASH.name,
  file: CRASH.path,
  at: NOW - 3 * HOUR,
  meta: META,
}

const NOTHING: LogAnalysis = {
  ...ANALYSIS,
  empty: true,
  signature: null,
  title: 'There is no log yet',
  cause: 'Start the game once.',
  fixes: [],
  suspects: [],
  evidence: [],
  file: '',
}

const mod = (label: string) => ({ file: `${label}.jar`, label })
const [BIRCH, CEDAR, MAPLE, ROWAN] = [mod('Birch'), mod('Cedar'), mod('Maple'), mod('Rowan')]
const ROUND: BisectStatus = {
  instanceId: 'redstone',
  startedAt: NOW - HOUR,
  phase: 'bisect',
  outcome: null,
  note: 'Cedar came along, because Birch needs it.',
  active: true,
  awaiting: true,
  played: true,
  round: 2,
  maxRounds: 5,
  roundsLeft: 3,
  culprit: null,
  suspectsServerMods: false,
  risksWorlds: false,
  candidates: [BIRCH, CEDAR, MAPLE, ROWAN],
  suspect: [BIRCH, MAPLE, ROWAN],
  tested: [BIRCH, CEDAR],
  history: [],
}
const ENDED = { ...ROUND, active: false, awaiting: false, phase: 'done', note: null } as const

const ANSWERS: Replies = {
  ...REPLIES,
  'logs:list': { files: FILES },
  'logs:read': { file: LATEST, lines: LINES, files: FILES },
  'logs:analyse': ANALYSIS,
  'logs:copyLines': { copied: 99 },
  'mods:bisect': { run: null },
  'mods:bisectStart': { run: ROUND },
  'mods:bisectReport': { run: { ...ROUND, round: 3, phase: 'confirm', suspect: [ROWAN], tested: [ROWAN] } },
  'mods:bisectCancel': { run: { ...ENDED, outcome: 'cancelled' } },
  'mods:bisectClear': { run: null },
  'mods:setEnabledBulk': { changed: 5, blocked: 0, blockedNames: [], failed: [] },
  'mods:setEnabled': { changed: true },
  'ai:explainCrash': { result: { text: 'VERDICT: The mods are from different years.' } },
}
const LONG = Array.from({ length: 900 }, (_, at) =>
  at === 500 ? 'java.lang.NoSuchMethodError: dim' : `Line ${at} ${'.'.repeat(90)}`,
)
const searching = (run: BisectStatus): Replies => ({ ...ANSWERS, 'mods:bisect': { run } })

const OTHER_LOG: LogFileInfo = { ...LATEST, name: 'redstone.log', path: '/games/redstone/logs/redstone.log' }
const MOVES: PushedEvent = ['event:state', { instances: { selectedId: 'redstone' } }]
const line = (seq: number, text: string) => ({ seq, time: NOW, level: 'info', text, source: 'game' }) as const

let stage: Stage
before(async () => {
  stage = await openStage()
})
after(() => stage.close())

test('the logs page opens the game’s newest log, and every button does what it says', () =>
  stage.plays('pages/logs/evening', {
    page: 'logs',
    state: EVENING,
    replies: ANSWERS,
    typed: { 'Search lines…': ' WOLVES' },
    stories: {
      'The page is left': LEFT,
      'The player opens a second file before the first one has been read': [
        {
          'logs:read /games/kotipelto/crash-reports/crash-2026-03-14.txt': late({
            file: CRASH,
            lines: ['A creeper'],
            files: FILES,
          }),
        },
        'Crash from',
        'Game from',
        5000,
        'Refresh',
      ],
      'Another instance is selected': [
        'Crash from',
        'Analyse',
        {
          'logs:list': { files: [OTHER_LOG] },
          'logs:read': { file: OTHER_LOG, lines: ['A spider'], files: [OTHER_LOG] },
        },
        MOVES,
      ],
      'Another instance is selected while a log is being analysed': [
        { 'logs:analyse': late(ANALYSIS) },
        'Analyse',
        MOVES,
        5000,
      ],
      'A game runs and ends': [
        ['event:gameState', { state: 'running', instanceId: 'kotipelto' }],
        'Live',
        ['event:gameLog', { type: 'line', lines: [line(11, 'Birds wake')], source: 'game' }],
        'Clear',
        ['event:gameLog', { type: 'line', lines: [line(12, 'Birds sing')], source: 'game' }],
        'latest.log',
        ['event:gameLog', { type: 'line', lines: [line(13, 'Birds sleep')], source: 'game' }],
        ['event:gameState', { state: 'stopped', instanceId: 'kotipelto' }],
        'Clear',
        'latest.log',
      ],
      'A crash is opened from its message': [
        ['event:nav', { page: 'home' }],
        ['event:nav', { page: 'logs', params: { analyse: true, file: CRASH.path } }],
      ],
      'Crashes are of several kinds': [
        { 'logs:analyse': { ...ANALYSIS, signature: null, suspects: ANALYSIS.suspects.slice(0, 1) } },
        'Analyse',
        {
          'logs:analyse': {
            ...ANALYSIS,
            suspects: [],
            evidence: [],
            signature: null,
            at: 0,
            meta: { ...META, modCount: 0, canSearch: false },
          },
        },
        'Analyse',
      ],
      'The error is in the middle of a long log': [
        'Search lines… ← NoSuch…',
        {
          'logs:analyse': { ...ANALYSIS, signature: 'far-away' },
          'logs:read': { file: CRASH, lines: LONG, files: FILES },
        },
        'Analyse',
      ],
    },
  }))

test('a crash is explained with its suspects, and each fix leads to its place', () =>
  stage.plays('pages/logs/crash', {
    page: 'logs',
    state: EVENING,
    replies: ANSWERS,
    first: ['Analyse'],
    within: '.logs__analysis',
  }))

test('while a game runs, its lines appear as it writes them', () => {
  const events: PushedEvent[] = [
    ['event:gameLog', { type: 'backlog', lines: [line(1, 'Birds wake'), line(2, '[main/ERROR]: No worms')] }],
    [
      'event:gameLog',
      { type: 'line', lines: [line(2, 'Seen before'), line(3, 'Birds sing')], source: 'game' },
    ],
  ]
  const play: GameStatus = {
    running: true,
    instanceId: 'kotipelto',
    instanceName: 'Kotipelto',
    startedAt: NOW - MINUTE,
    runningMs: MINUTE,
    pid: 4321,
    versionId: '1.21.11',
    captureFile: '',
  }
  return stage.plays('pages/logs/playing', {
    page: 'logs',
    state: { ...EVENING, play },
    replies: ANSWERS,
    events,
    press: '.logs__body',
  })
})

test('the search for a broken mod asks how the round went, and says what it has found', async () => {
  const scene = { page: 'logs', state: EVENING, within: '.bisect, #spoken' } as const
  const events: PushedEvent[] = [['event:modBisect', { run: ROUND }]]
  const later = (run: Partial<BisectStatus>): PushedEvent => [
    'event:modBisect',
    { run: { ...ROUND, ...run } },
  ]
  await stage.plays('pages/logs/search-round', {
    ...scene,
    replies: ANSWERS,
    events,
    stories: {
      'The search goes on': [
        later({ phase: 'bare', tested: [], round: 1, played: false }),
        'Start this round',
        ['event:gameState', { state: 'running', instanceId: 'redstone' }],
        later({ phase: 'confirm', tested: [MAPLE], suspect: [MAPLE], round: 4 }),
        later({ phase: 'confirm', tested: [BIRCH], suspect: [MAPLE], round: 5, roundsLeft: 1 }),
        later({ ...ENDED, outcome: 'combination' }),
        later({ ...ENDED, outcome: 'not-mods' }),
        later({ ...ENDED, outcome: 'error', note: 'The folder is gone.' }),
        { 'mods:bisectClear': refused('The disk is full.') },
        'Done',
        ['event:modBisect', { run: null }],
      ],
      'Nothing can be saved': [
        {
          'mods:bisectReport': refused('The disk is full.'),
          'mods:bisectCancel': refused('The disk is full.'),
        },
        'It crashed',
        'Cancel',
        'Stop searching',
      ],
    },
  })
  const culprit: BisectStatus = { ...ENDED, outcome: 'culprit', culprit: MAPLE }
  await stage.plays('pages/logs/search-found', { ...scene, replies: searching(culprit) })
  const server: BisectStatus = { ...ENDED, outcome: 'not-mods', suspectsServerMods: true }
  await stage.plays('pages/logs/search-server-mods', {
    ...scene,
    replies: searching(server),
    events: [['event:modBisect', { run: server }]],
    // Another search in this instance would find nothing new.
    first: ['Analyse'],
    within: '.bisect, .logs__analysis',
    press: '.bisect',
    stories: {
      'Another search suspects them again': [
        'Switch off the server mods',
        ['event:modBisect', { run: null }],
        'Find the broken mod',
        ['event:modBisect', { run: server }],
      ],
    },
  })
})

test('without logs, or if they can’t be read, the page says so', async () => {
  await stage.plays('pages/logs/empty', {
    page: 'logs',
    state: {
      ...EVENING,
      settings: { ...EVENING.settings, privacy: { ...EVENING.settings.privacy, crashReports: false } },
    },
    replies: { ...ANSWERS, 'logs:list': { files: [] }, 'logs:analyse': NOTHING },
  })
  const refusal = refused('The folder is gone.')
  await stage.plays('pages/logs/refused', {
    page: 'logs',
    state: EVENING,
    replies: {
      ...ANSWERS,
      'logs:read': refusal,
      'logs:analyse': refusal,
      'logs:reveal': refusal,
      'logs:copyLines': refusal,
    },
  })
})

test('while a log is analysed or an answer is saved, the logs page shows that', () =>
  stage.plays('pages/logs/waiting', {
    page: 'logs',
    state: EVENING,
    replies: {
      ...searching(ROUND),
      'logs:analyse': NEVER,
      'mods:bisectReport': NEVER,
      'mods:bisectCancel': NEVER,
      'play:launch': NEVER,
    },
    press: '.bisect, .logs__analysis',
  }))
