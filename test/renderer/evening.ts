/**
 * What the launcher's pages show on a usual evening. No two things have the same name, number or time, so that a mix-up
 * can be seen.
 */
import { INITIAL_STATE } from '#app/main/page/initial-state.js'
import { SETTINGS_DEFAULTS, visibleSettingsSections } from '#app/shared/defaults.js'
import { LIMITS } from '#app/shared/limits.js'
import type { PublicAccount } from '#app/shared/records/accounts.js'
import type { InstanceView } from '#app/shared/records/instances.js'
import type { JavaInstallation } from '#app/shared/records/java.js'
import type { BrandStatus, ReleaseOption, ReleaseSummary } from '#app/shared/records/server-mods.js'
import type { ShellState } from '#app/shared/records/shell.js'
import type { BadgeRow } from '#app/shared/records/stats.js'
import type { VersionEntry } from '#app/shared/records/versions.js'
import type { Deed, Replies } from './shown.js'

/** The clock of every scene: a Saturday, half past eight in the evening in Helsinki. */
export const NOW = Date.UTC(2026, 2, 14, 18, 30)
/**
 * Times given as numbers are in milliseconds and counted from NOW, so they move along with it.
 * Days written as text, such as streak.lastDay, don't, and have to be changed by hand.
 */
const MINUTE = 60_000
const HOUR = 60 * MINUTE
const DAY = 24 * HOUR

/**
 * The entries of INSTANCES spread this record and override parts of it. Whatever an entry leaves
 * out stays as it is here, so a new one needs its own id, name, iconText and gameDir, or it passes
 * for Kotipelto. The zeros describe an instance that was never started. The spread is shallow:
 * sharesWith is one and the same array in all three entries.
 */
const INSTANCE: InstanceView = {
  id: 'kotipelto',
  name: 'Kotipelto',
  version: '1.21.11',
  loader: null,
  gameDirOverride: '',
  memory: null,
  jvmPreset: null,
  customJvmArgs: '',
  resolution: null,
  autoConnect: '',
  color: '#8cbbee',
  icon: '',
  iconText: 'KO',
  note: '',
  created: NOW - 90 * DAY,
  lastPlayed: 0,
  playtimeMs: 0,
  launchCount: 0,
  iconColor: '',
  modCount: 0,
  exists: true,
  gameDir: '/games/kotipelto',
  sharesWith: [],
}

/**
 * The order counts, because REPLIES takes entries by position: [0] is Kotipelto, [1] Redstone
 * bench and [2] Tyhjä. Some of its keys, such as 'instances:update redstone', also contain an id.
 * The totals in EVENING.stats fit this list, with 37 + 8 + 0 = 45 launches and 41 + 5 + 0 = 46
 * hours, but they are written out there, so a change here needs one there. The last entry is the
 * edge case: it has no version and was never played.
 */
export const INSTANCES: InstanceView[] = [
  {
    ...INSTANCE,
    loader: {
      type: 'fabric',
      version: '0.18.4',
      gameVersion: '1.21.11',
      profile: 'fabric-1.21.11',
      at: NOW - DAY,
    },
    memory: 6144,
    autoConnect: 'play.pelto.example',
    note: 'The evening world',
    lastPlayed: NOW - 3 * HOUR,
    playtimeMs: 41 * HOUR,
    launchCount: 37,
    modCount: 12,
  },
  {
    ...INSTANCE,
    id: 'redstone',
    name: 'Redstone bench',
    version: '1.20.4',
    iconText: 'RB',
    lastPlayed: NOW - 9 * DAY,
    created: NOW - 60 * DAY,
    playtimeMs: 5 * HOUR,
    launchCount: 8,
    gameDir: '/games/redstone',
  },
  {
    ...INSTANCE,
    id: 'empty',
    name: 'Tyhjä',
    version: '',
    iconText: 'TY',
    created: NOW - 2 * DAY,
    gameDir: '/games/empty',
  },
]

/**
 * The signed-in account, valid for 24 hours from its last login: 5 of them have passed and 19 are
 * left. EVENING uses this same object as the active account, and activeId has to match its id.
 */
const ACCOUNT: PublicAccount = {
  id: 'aino',
  name: 'Aino_P',
  uuid: '11111111-1111-4111-8111-111111111111',
  type: 'microsoft',
  source: 'microsoft',
  addedAt: NOW - 80 * DAY,
  lastLogin: NOW - 5 * HOUR,
  skins: [],
  activeSkin: null,
  cape: null,
  avatar: null,
  expiresAt: NOW + 19 * HOUR,
  needsRefresh: false,
  needsSignIn: false,
}

/**
 * Three situations for a page to tell apart: the active account, one from another source that is
 * still valid for 7 hours, and one that ran out 30 days ago and asks for a new sign-in.
 * needsSignIn is not worked out from expiresAt, so the two have to be kept in step by hand.
 */
export const ACCOUNTS: PublicAccount[] = [
  ACCOUNT,
  {
    ...ACCOUNT,
    id: 'veikko',
    name: 'Veikko77',
    uuid: '22222222-2222-4222-8222-222222222222',
    source: 'session',
    addedAt: NOW - 4 * DAY,
    lastLogin: NOW - 2 * DAY,
    expiresAt: NOW + 7 * HOUR,
  },
  {
    ...ACCOUNT,
    id: 'sisko',
    name: 'Sisko',
    uuid: '33333333-3333-4333-8333-333333333333',
    addedAt: NOW - 33 * DAY,
    lastLogin: NOW - 31 * DAY,
    expiresAt: NOW - 30 * DAY,
    needsSignIn: true,
  },
]

/**
 * The end and the length both come from minutes, so they can't disagree. session('kotipelto', 3,
 * 75) starts at 15:30 UTC, three hours before NOW, and ends at 16:45. hoursAgo counts back to the
 * start, not to the end, so a session lies in the past only if its minutes fit into those hours.
 */
const session = (instanceId: string, hoursAgo: number, minutes: number) => ({
  instanceId,
  startedAt: NOW - hoursAgo * HOUR,
  endedAt: NOW - hoursAgo * HOUR + minutes * MINUTE,
  ms: minutes * MINUTE,
  reason: 'exited' as const,
})

/**
 * An unlocked badge far beyond its goal: value is 45 and goal 1, yet progress stays at 1 and
 * remaining at 0. The 45 is the number of launches in EVENING.stats.
 */
const BADGE: BadgeRow = {
  id: 'first',
  icon: 'play',
  label: 'First steps',
  blurb: 'Started the game',
  stat: 'launches',
  goal: 1,
  kind: 'count',
  unit: 'launch',
  unitPlural: 'launches',
  tone: 'count',
  state: 'unlocked',
  unlockedAt: NOW - 12 * DAY,
  value: 45,
  progress: 1,
  remaining: 0,
  season: null,
  seen: true,
  share: null,
}
/**
 * Clears unlockedAt together with the state, or a locked badge would still carry a date from
 * twelve days ago. The figures of BADGE remain, so a locked badge with a goal has to bring its own
 * value, progress and remaining.
 */
const LOCKED: BadgeRow = { ...BADGE, state: 'locked', unlockedAt: null }
/**
 * For the locked badges with a goal, progress is value / goal and remaining is goal − value: 46 of
 * 100 hours gives 0.46 and 54 hours, 11 of 14 days gives 11 / 14 and 3 days. The 46 hours equal
 * totalPlaytimeMs and the 11 days equal streak.best. The secret badge has neither kind nor goal,
 * and its blurb is empty.
 */
const BADGES: BadgeRow[] = [
  BADGE,
  {
    ...LOCKED,
    id: 'hours',
    icon: 'clock',
    label: 'Hundred hours',
    blurb: 'Played for 100 hours',
    kind: 'time',
    tone: 'time',
    goal: 100 * HOUR,
    value: 46 * HOUR,
    progress: 0.46,
    remaining: 54 * HOUR,
  },
  {
    ...LOCKED,
    id: 'days',
    icon: 'flame',
    label: 'Two weeks',
    blurb: 'Played on 14 days in a row',
    kind: 'days',
    tone: 'days',
    unit: 'day',
    unitPlural: 'days',
    goal: 14,
    value: 11,
    progress: 11 / 14,
    remaining: 3,
  },
  {
    ...LOCKED,
    id: 'secret',
    icon: 'key',
    label: 'Secret',
    blurb: '',
    state: 'secret',
    tone: 'secret',
    kind: null,
    goal: null,
  },
]

/**
 * Parts that aren't named here, such as discord, come from INITIAL_STATE. A named part replaces
 * the initial one completely, which is why stats spreads its own defaults again. The figures have
 * to agree with each other: the sessions of 75, 95 and 180 minutes are the playtime of 14, 13 and
 * 12 March in recentDays, the first is also todayMs, and the four days listed make the current
 * streak of 4. mods.count repeats the modCount of Kotipelto. The session of 'gone' belongs to no
 * instance in the list, so a page has to cope with an unknown id.
 */
export const EVENING: ShellState = {
  ...INITIAL_STATE,
  app: { name: 'PeltoLauncher', version: '1.4.2', platform: 'linux', isDev: false },
  instances: { list: INSTANCES, selectedId: 'kotipelto', lastPlayedId: 'kotipelto' },
  accounts: { accounts: ACCOUNTS, activeId: 'aino', active: ACCOUNT },
  stats: {
    ...INITIAL_STATE.stats,
    badges: BADGES,
    firstSeen: NOW - 90 * DAY,
    daysSinceInstall: 90,
    launches: 45,
    lastLaunchAt: NOW - 3 * HOUR,
    totalPlaytimeMs: 46 * HOUR,
    todayMs: 75 * MINUTE,
    weekMs: 9.5 * HOUR,
    streak: { current: 4, best: 11, lastDay: '2026-03-14' },
    recentDays: [
      { day: '2026-03-11', ms: 20 * MINUTE },
      { day: '2026-03-12', ms: 3 * HOUR },
      { day: '2026-03-13', ms: 95 * MINUTE },
      { day: '2026-03-14', ms: 75 * MINUTE },
    ],
    sessions: [session('kotipelto', 3, 75), session('redstone', 26, 95), session('gone', 50, 180)],
  },
  mods: { instanceId: 'kotipelto', count: 12, bytes: 34_000_000, stats: { count: 12 } },
  badges: BADGES,
  servers: { count: 4, favourites: 1 },
  sections: visibleSettingsSections(false),
  api: { base: 'https://launcher.pelto.example' },
}

/**
 * Takes only the day and sets the time to 10:00 UTC, so '2025-12-09' becomes
 * '2025-12-09T10:00:00+00:00'. No version is the latest by default; an entry that is has to set
 * isLatest and latestKind after the spread.
 */
const version = (id: string, type: string, day: string): VersionEntry => ({
  id,
  type,
  releaseTime: `${day}T10:00:00+00:00`,
  url: `https://versions.example/${id}.json`,
  sha1: '',
  isLatest: false,
  latestKind: null,
})
/**
 * Sorted from new to old, with one latest entry for each kind that REPLIES names under latest:
 * 26w07a and 1.21.11. The search reply takes slice(2), which is 1.20.4 and b1.7.3, so a new entry
 * at the top would change what a search finds.
 */
const VERSIONS: VersionEntry[] = [
  { ...version('26w07a', 'snapshot', '2026-02-10'), isLatest: true, latestKind: 'snapshot' },
  { ...version('1.21.11', 'release', '2025-12-09'), isLatest: true, latestKind: 'release' },
  version('1.20.4', 'release', '2023-12-07'),
  version('b1.7.3', 'old_beta', '2011-07-08'),
]

const release = (id: string, fileName: string): ReleaseSummary => ({
  id,
  fileName,
  channel: null,
  note: null,
  uploadedAt: null,
  mcVersions: ['1.21.11'],
  source: 'release',
})
/**
 * local is the opposite of active, so an option has exactly one of the two: option('brand-8', …,
 * false) is local and not active.
 */
const option = (id: string, fileName: string, active: boolean): ReleaseOption => ({
  id,
  fileName,
  channel: null,
  note: null,
  uploadedAt: null,
  retiredAt: null,
  active,
  local: !active,
})
/**
 * Fits the version that java:detect is asked about, as its major equals requiredMajor, 21. The
 * other installations in REPLIES spread this one and must set version and major together, since
 * neither is derived from the other: '17.0.15' goes with 17.
 */
const JAVA: JavaInstallation = {
  path: '/usr/lib/jvm/21/bin/java',
  version: '21.0.9',
  major: 21,
  vendor: 'Debian',
  arch: '64-bit',
  bundled: false,
  source: 'Long-term support',
}
/**
 * Shows a mod without a pin beside one with a pin. Pelto Brand has pinned null, and its current
 * release is the active option, brand-9. Pelto Quests is pinned to quests-3, so that is its
 * current release although quests-4 is the active option. Whoever reads active as the release in
 * use gets the second mod wrong. The ids in pinned, current and options are plain text and have to
 * match by hand.
 */
const SERVER_MODS: BrandStatus = {
  mods: { disabled: false, forcedOff: false, reason: null, since: null, payload: [] },
  payloads: {
    refreshedAt: NOW - 5 * HOUR,
    available: true,
    cachedJars: 3,
    mods: [
      {
        modId: 'pelto-brand',
        label: 'Pelto Brand',
        pinned: null,
        current: release('brand-9', 'pelto-brand-1.9.jar'),
        options: [
          option('brand-9', 'pelto-brand-1.9.jar', true),
          option('brand-8', 'pelto-brand-1.8.jar', false),
        ],
      },
      {
        modId: 'pelto-quests',
        label: 'Pelto Quests',
        pinned: 'quests-3',
        current: release('quests-3', 'pelto-quests-0.3.jar'),
        options: [
          option('quests-4', 'pelto-quests-0.4.jar', true),
          option('quests-3', 'pelto-quests-0.3.jar', false),
        ],
      },
    ],
  },
}

/** What the back end answers if all goes well. */
export const REPLIES: Replies = {
  'app:info': {
    name: 'PeltoLauncher',
    version: '1.4.2',
    totalMemoryMb: 16384,
    freeMemoryMb: 9000,
    cpu: 'Aurora 5',
    cpuCount: 6,
    os: 'Debian 13',
    arch: 'x64',
    platform: 'linux',
    hostname: 'tupa',
    dataDir: '/data',
    instanceDir: '/games',
    launcherId: 'pelto-4711',
    discordInvite: 'https://discord.example/pelto',
    packaged: true,
    isDev: false,
    limits: LIMITS,
  },
  'app:openExternal': { opened: true, url: '' },
  'accounts:list': EVENING.accounts,
  'accounts:remove': EVENING.accounts,
  'accounts:setActive': EVENING.accounts,
  'brand:pin': SERVER_MODS,
  'brand:refresh': { ...SERVER_MODS, refresh: { ok: true, manifest: { mods: {} }, fetched: [] } },
  'brand:setEnabled': SERVER_MODS,
  'brand:status': SERVER_MODS,
  'diag:cacheSize': {
    cache: 110_000_000,
    meta: 4_000_000,
    icons: 2_000_000,
    libraries: 130_000_000,
    assets: 460_000_000,
    versions: 51_000_000,
    instances: 1_900_000_000,
    runtimes: 210_000_000,
    removedMods: 17_000_000,
    replacedMods: 9_000_000,
    total: 2_893_000_000,
    data: 2_900_000_000,
    backupFolder: '/data/removed-mods',
  },
  'diag:clearCache': { cleared: 108_000_000, errors: [] },
  'discord:status': EVENING.discord,
  'instances:create': { instance: INSTANCES[1], list: INSTANCES },
  'instances:files': {
    folder: '/games/kotipelto',
    worlds: 3,
    worldNames: ['“Lighthouse”', '“Old town”', '“Test”'],
    backups: 2,
    elsewhere: null,
    unread: null,
    returns: false,
  },
  'instances:leftover': null,
  'instances:list': EVENING.instances,
  'instances:remove': { instance: INSTANCES[1], list: INSTANCES.slice(1) },
  'instances:select': { instance: INSTANCES[1], id: 'redstone' },
  'instances:update': { instance: INSTANCES[0], list: INSTANCES },
  'instances:update redstone': { instance: INSTANCES[1], list: INSTANCES },
  'instances:update empty': { instance: INSTANCES[2], list: INSTANCES },
  'java:browse': { java: { ...JAVA, path: '/opt/java/bin/java', version: '25.0.1', major: 25 } },
  'java:detect': {
    javas: [JAVA, { ...JAVA, path: '/data/java/17/bin/java', version: '17.0.15', major: 17, bundled: true }],
    resolution: { java: JAVA, reason: 'it fits', requiredMajor: 21 },
    requiredFor: '1.21.11',
  },
  'settings:export': { saved: '/home/aino/pelto.json' },
  'settings:import': { cancelled: true },
  'settings:resetAll': { settings: SETTINGS_DEFAULTS },
  'settings:resetSection': { section: '', settings: SETTINGS_DEFAULTS },
  'shell:command': { launcherId: 'pelto-4712' },
  'telemetry:health': { ok: true, reachable: true, at: NOW, latencyMs: 34, error: null },
  'telemetry:announcements': {
    announcements: [
      {
        id: 'a',
        at: NOW - DAY,
        title: 'Spring map',
        message: 'It opens on Sunday.',
        link: 'https://pelto.example/spring',
      },
      { id: 'b', at: NOW - 2 * DAY, title: 'Short break', message: 'Tonight at three.', kind: 'warn' },
    ],
    fetchedAt: NOW - HOUR,
  },
  'versions:install': {
    jobId: 'install_1',
    summary: { version: '1.21.11', files: 3600, failed: [], fetched: 40 },
  },
  'versions:installed': { ready: true },
  'versions:manifest': {
    latest: { release: '1.21.11', snapshot: '26w07a' },
    versions: VERSIONS,
    cached: false,
    stale: false,
    fetchedAt: NOW - MINUTE,
  },
  'versions:search': {
    latest: { release: '1.21.11', snapshot: '26w07a' },
    versions: VERSIONS.slice(2),
    cached: true,
    stale: false,
    fetchedAt: NOW - MINUTE,
    total: 1,
  },
  'versions:verify': {
    version: '1.21.11',
    installed: true,
    healthy: true,
    checked: 3600,
    intact: 3600,
    missing: { count: 0, bytes: 0, sample: { items: [], more: 0 } },
    corrupt: { count: 0, bytes: 0, sample: { items: [], more: 0 } },
    natives: { expected: 4, missing: 0, items: [] },
    profile: true,
    bytesToFetch: 0,
    elapsedMs: 2100,
  },
  'versions:verify redstone': {
    version: '1.20.4',
    installed: true,
    healthy: false,
    checked: 3500,
    intact: 3490,
    missing: { count: 7, bytes: 900_000, sample: { items: [], more: 0 } },
    corrupt: { count: 3, bytes: 40_000, sample: { items: [], more: 0 } },
    natives: { expected: 4, missing: 0, items: [] },
    profile: true,
    bytesToFetch: 940_000,
    elapsedMs: 2200,
  },
}

/** What is open has to follow, and whatever is pressed next. */
export const RENAMED: Deed = [
  'event:state',
  {
    instances: {
      list: INSTANCES.map(instance => ({ ...instance, name: `${instance.name} II`, sharesWith: ['gone'] })),
    },
  },
]

/** For a story of each page: once it was left, news are no longer its matter. */
export const LEFT: readonly Deed[] = [
  ['event:nav', { page: 'settings' }],
  ['event:gameState', { state: 'running', instanceId: 'kotipelto' }],
  [
    'event:state',
    { instances: { selectedId: 'redstone' }, mods: { instanceId: 'redstone', files: 'z', count: 9 } },
  ],
  ['event:gameState', { state: 'stopped', instanceId: 'kotipelto' }],
]
