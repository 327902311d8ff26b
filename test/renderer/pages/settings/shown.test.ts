/*
 * Plays each section of the settings page, and then its search, against recorded text files. All
 * scenes start from a state in which many settings differ from those of the shared evening, so
 * that a control that shows the wrong setting stands out in the record. The sections go through
 * one loop that gives them the same replies, limits and typed texts, and adds the stories listed
 * under their id. One stage serves all tests, and each scene opens the window anew.
 */
import { after, before, test } from 'node:test'
import { SETTINGS_DEFAULTS, SETTINGS_SECTIONS, visibleSettingsSections } from '#app/shared/defaults.js'
import type { SettingsDocument } from '#app/shared/records/settings.js'
import type { ShellState } from '#app/shared/records/shell.js'
import { EVENING, REPLIES } from '../../evening.js'
import { type Deed, late, openStage, type PushedEvent, refused, type Stage } from '../../shown.js'

let stage: Stage

/**
 * Only the named settings change. Each section is spread first, because a section given without
 * that would lose its other settings.
 */
const { settings } = EVENING
/** Somebody has changed a little of everything. */
const CHANGED: SettingsDocument = {
  ...settings,
  general: { ...settings.general, startPage: 'instances', closeToTray: true },
  appearance: {
    ...settings.appearance,
    theme: 'dusk',
    glassOpacity: 0.7,
    blur: 12,
    radius: 8,
    rotateMinutes: 25,
    motion: 'reduced',
    cursorTrail: false,
    staticWallpaper: 'app://cache/own.png',
  },
  minecraft: { ...settings.minecraft, width: 1600, height: 900, jvmPreset: 'performance', fullscreen: true },
  java: { ...settings.java, minMemoryMb: 2048, maxMemoryMb: 6144, garbageCollector: 'zgc' },
  performance: { ...settings.performance, frameRateCap: 60, maxConcurrentDownloads: 3 },
  downloads: { ...settings.downloads, retries: 5, mirror: 'official' },
  notifications: { ...settings.notifications, sounds: true, badgeUnlocks: false },
  advanced: { ...settings.advanced, logLevel: 'debug', gameLogBuffer: 9000 },
  privacy: { ...settings.privacy, telemetry: 'off', shareModList: true },
  developer: { ...settings.developer, showFpsMeter: true },
}
/**
 * The right of an admin and the list of sections are set separately but belong together:
 * visibleSettingsSections(true) gives the sections that go with `admin: true`.
 */
const STATE: ShellState = {
  ...EVENING,
  settings: CHANGED,
  entitlements: { ...EVENING.entitlements, admin: true },
  sections: visibleSettingsSections(true),
  wallpaper: { ...EVENING.wallpaper, enabled: true, count: 7 },
}

/** Two colours and two themes stand for the others. */
const PRESSED =
  '.settings-body :is(button, input, textarea):not(.swatch:not(.swatch--pick):nth-child(n + 3), .theme-card:nth-child(n + 3))'
const TYPED = {
  Width: '1400',
  Height: '800',
  'Join a server on launch': 'mc.example.org',
  'Extra Java options': '-Xss4M',
  'Launcher service': 'https://other.example',
  'Microsoft client ID': '0123456789abcdef',
  'Discord client ID': '123456789012345678',
}

/** Something else than this page changes them, such as the palette or a file from another computer. */
const ELSEWHERE: PushedEvent = ['event:settings', SETTINGS_DEFAULTS]
const FULL = refused('The disk is full.')
/**
 * The search for Java ends well but finds none that fits, which is not the same as a refused
 * request: the reason is part of the reply.
 */
const TOO_OLD = {
  javas: [],
  resolution: { java: null, reason: 'It’s too old.', requiredMajor: 21 },
  requiredFor: '1.21.11',
}
/**
 * A mod without any version: nothing is pinned, current or on offer. Its label is what the search
 * for “maps…” can find.
 */
const UNPUBLISHED = { modId: 'maps', label: 'Pelto Maps', pinned: null, current: null, options: [] }
/**
 * Stories by the id of their section, each in a fresh window with that section open. Steps that go
 * to “General” and back open the section again, so that it is drawn with the reply or event set
 * just before. A late reply takes 4000 ms, so 5000 ms are enough for one; the installation of Java
 * waits 9000 ms, as its late reply may be followed by a late search: 4000 + 4000 = 8000. For the
 * memory, both limits start at 3072, so 4096 is above the maximum, and 2048 is then below the
 * minimum.
 */
const STORIES: Record<string, Record<string, readonly Deed[]>> = {
  general: {
    'A change can’t be saved': [
      { 'settings:patch': FULL },
      'Start with the computer',
      'Reset section…',
      { 'settings:resetSection': FULL },
      'Reset it',
    ],
    'Server mods are found although their list comes late': [
      { 'brand:status': late({ mods: { disabled: false }, payloads: { mods: [UNPUBLISHED] } }) },
      'Search settings… ← maps…',
      5000,
    ],
  },
  appearance: {
    'The folder with the pictures is empty': [
      ['event:state', { wallpaper: { count: 0 } }],
      'General',
      'Appearance',
    ],
  },
  java: {
    'The launcher chooses again': [
      ['event:settings', { java: { autoDetect: false, javaPath: '/opt/java/bin/java' } }],
      'General',
      'Java',
      'Choose Java for me',
    ],
    'There is no Java': [
      {
        'java:detect': {
          javas: [],
          resolution: { java: null, reason: 'none is there', requiredMajor: 21 },
          requiredFor: '1.21.11',
        },
      },
      'Search again',
      { 'java:installRuntime': FULL },
      'Install Java 21',
      { 'java:installRuntime': late({}), 'java:detect': late(TOO_OLD) },
      'Install Java 21',
      9000,
      'Search again',
      { 'java:detect': FULL },
      'Search again',
      5000,
      'Search again',
    ],
    'The chosen Java doesn’t fit': [
      {
        'java:detect': TOO_OLD,
      },
      'Browse…',
      { 'java:browse': refused('This is no Java.') },
      'Browse…',
    ],
    'An option is wrong in two ways': ['Extra Java options ← Kettu', 'Extra Java options ← Xss4M…'],
    'A limit of the memory pushes the other one along': [
      ['event:settings', { java: { minMemoryMb: 3072, maxMemoryMb: 3072 } }],
      'Minimum memory ← 4096',
      'Maximum memory ← 2048',
      '2 GB',
    ],
  },
  minecraft: {
    'All instances share one folder': [
      ['event:settings', { minecraft: { useInstanceGameDir: false } }],
      'General',
      'Game',
      'Use the instance’s folder',
    ],
    'Another instance is selected': [['event:state', { instances: { selectedId: 'empty' } }]],
    'The section is reset': [
      'Reset section…',
      { 'settings:resetSection': late({ section: 'minecraft', settings: SETTINGS_DEFAULTS }) },
      'Reset it',
      ELSEWHERE,
      5000,
    ],
  },
  launcher: {
    'The list of server mods comes at the second attempt': [
      { 'brand:status': refused('The list is damaged.') },
      'General',
      'Server mods',
      {
        'brand:status': {
          mods: { disabled: true, forcedOff: true },
          payloads: { available: false, mods: [UNPUBLISHED], cachedJars: 0 },
        },
      },
      'General',
      'Server mods',
      {
        'brand:refresh': late({
          ...REPLIES['brand:refresh'],
          refresh: { ok: false, error: 'The service is asleep.' },
        }),
      },
      'Check for new versions',
      5000,
      { 'brand:refresh': FULL },
      'Check for new versions',
    ],
    'The server mods are on again': [
      ['event:toast', { id: 'server-mods', kind: 'warn', title: 'The server mods are off', sticky: true }],
      ['event:toast', { kind: 'warn', title: 'A mod is gone', sticky: true }],
      { 'brand:status': { ...REPLIES['brand:status'], mods: { disabled: true, payload: [] } } },
      'General',
      'Server mods',
      'Install server mods',
      '1 unread notification',
    ],
    'The player wants the server mods after all, and the first answer comes last': [
      { 'brand:setEnabled': late({ ...REPLIES['brand:status'], mods: { disabled: true, payload: [] } }) },
      'Install server mods',
      { 'brand:setEnabled': REPLIES['brand:status'] },
      'Install server mods',
      5000,
    ],
    'The server mods can’t be switched off': [{ 'brand:setEnabled': FULL }, 'Install server mods'],
  },
  accounts: {
    'Somebody signs out in another window': [
      ['event:state', { accounts: { accounts: [], activeId: null, active: null } }],
      { 'accounts:list': late(refused('The key store is locked.')) },
      'Refresh',
      5000,
    ],
  },
  privacy: {
    'An earlier preview comes late': [
      { 'telemetry:preview': late({ enabled: true, payload: { mods: 3 } }) },
      'Badge',
      { 'telemetry:preview': { enabled: false, payload: { error: 7 } } },
      'Crash',
      5000,
      { 'telemetry:preview': FULL },
      'Install',
      { 'shell:command': FULL },
      'New number…',
      'Get a new one',
    ],
  },
  advanced: {
    'The service doesn’t answer': [
      { 'telemetry:health': { ok: false, reachable: false, at: 0, latencyMs: null, error: null } },
      'General',
      'Advanced',
    ],
  },
  developer: {
    'Nothing can be done': [
      { 'diag:clearCache': late(FULL), 'diag:openDevTools': FULL, 'app:relaunch': FULL },
      'Clear the cache',
      5000,
      'Open',
      'Restart',
    ],
  },
  backup: {
    'Files fail, and everything is reset': [
      { 'settings:export': FULL, 'settings:import': refused('This is no file of settings.') },
      'Export settings…',
      'Import…',
      'Reset all settings…',
      'Type “reset” ← rest…',
      'Reset all',
      'Type “reset” ← reset',
    ],
  },
}

before(async () => {
  stage = await openStage()
})

// The window is shared, so it is closed only after the last section and the search have been
// played.
after(() => stage.close())

/**
 * The label isn't only for the title of the test: it is pressed to open the section, so it has to
 * match the name of the control on the page.
 */
const OTHER_SECTIONS = [
  { id: 'backup', label: 'Backup and reset' },
  { id: 'shortcuts', label: 'Shortcuts' },
]
// The tests are registered while the module loads, before there is a stage; they only use it when
// they run. Each section listed here has to be reachable in STATE, since a label that no control
// has or begins with makes the scene throw. The id names the record, so two sections mustn't share
// one.
for (const { id, label } of [...SETTINGS_SECTIONS, ...OTHER_SECTIONS]) {
  // Only the body is shown and pressed, but what the section asks for when it opens is still
  // recorded, because `first` is given. The reply to 'entitlements:refresh' repeats those of
  // STATE, so that a refresh doesn't take the admin's right away. A section that has defaults gets
  // the story in which all settings change elsewhere. For the others the spread of false adds
  // nothing, and neither does that of undefined for an id without stories.
  test(`each control of “${label}” shows and changes its own setting`, () =>
    stage.plays(`pages/settings/${id}`, {
      page: 'settings',
      state: STATE,
      replies: { ...REPLIES, 'entitlements:refresh': STATE.entitlements },
      first: [label],
      within: '.settings-body',
      press: PRESSED,
      typed: TYPED,
      stories: {
        ...(Object.hasOwn(SETTINGS_DEFAULTS, id) && { 'Settings change elsewhere': [ELSEWHERE] }),
        ...STORIES[id],
      },
    }))
}

// The “…” after “ram” leaves the search without a change event or Enter, so the outline shows what
// is found while the player still types. “wallpapers” has none and is confirmed. The list of
// sections is part of the scene here, as the search may change it, too. To keep the record short,
// only its fourth item is pressed, and buttons in the body that are among the first three children
// of their parent.
test('the search finds settings by players’ own words, and leads to them', () =>
  stage.plays('pages/settings/search', {
    page: 'settings',
    state: STATE,
    replies: REPLIES,
    first: ['Search settings… ← ram…'],
    within: '.settings-nav, .settings-body',
    press: '.settings-nav__item:nth-child(4), .settings-body button:nth-child(-n + 3)',
    stories: {
      'A word finds nothing': ['Search settings… ← xyzzy…', 'Memory', 'Search settings… ← wallpapers'],
      'The search is left': ['Search settings… ← xyzzy…', 'Sound', '<Escape>'],
    },
  }))
