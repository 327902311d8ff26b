import { after, before, test } from 'node:test'
import { SETTINGS_SECTIONS, visibleSettingsSections } from '#app/shared/defaults.js'
import type { SettingsDocument } from '#app/shared/records/settings.js'
import type { ShellState } from '#app/shared/records/shell.js'
import { EVENING, REPLIES } from '../../evening.js'
import { openStage, type Stage } from '../../shown.js'

let stage: Stage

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

before(async () => {
  stage = await openStage()
})

after(() => stage.close())

for (const { id, label } of [...SETTINGS_SECTIONS, { id: 'backup', label: 'Backup and reset' }]) {
  test(`each control of “${label}” shows and changes its own setting`, () =>
    stage.plays(`pages/settings/${id}`, {
      page: 'settings',
      state: STATE,
      replies: { ...REPLIES, 'entitlements:refresh': STATE.entitlements },
      first: [label],
      within: '.settings-body',
      press: PRESSED,
      typed: TYPED,
    }))
}
