import type { SettingsDocument, SettingsSection } from './records/settings.js'

/** The complete settings, in the format of the settings file. */
export const SETTINGS_DEFAULTS: Readonly<SettingsDocument> = {
  general: {
    language: 'en',
    startPage: 'last',
    launchOnStartup: false,
    minimizeToTray: false,
    closeToTray: false,
    discordRichPresence: true,
    checkUpdatesOnStartup: true,
    wizardCompleted: false,
  },
  appearance: {
    theme: 'frost',
    accentMode: 'theme',
    accent: '#8cbbee',
    glassOpacity: 0.55,
    blur: 22,
    radius: 14,
    grain: 0.035,
    gradient: { enabled: true, from: '#2f6f8f', to: '#c98f77', angle: 135, speed: 22 },
    animatedBackground: true,
    parallax: 0.45,
    rotateBackground: true,
    rotateMinutes: 10,
    paletteFromWallpaper: true,
    vignette: 0.55,
    displayFont: 'grotesk',
    cursor: 'snow',
    cursorTrail: true,
    motion: 'full',
    numberStyle: 'short',
    zoom: 1,
    sidebarCompact: true,
  },
  minecraft: {
    instanceId: '',
    version: '',
    lastVersion: '',
    width: 1280,
    height: 720,
    fullscreen: false,
    closeLauncherOnLaunch: false,
    showGameLog: true,
    gameDir: '',
    useInstanceGameDir: true,
    jvmPreset: 'default',
    customJvmArgs: '',
    autoConnect: '',
    demo: false,
  },
  java: {
    autoDetect: true,
    javaPath: '',
    preferBundledRuntime: true,
    minMemoryMb: 1024,
    maxMemoryMb: 4096,
    garbageCollector: 'auto',
    customArgs: '',
  },
  performance: {
    lowMemoryMode: false,
    hardwareAcceleration: true,
    frameRateCap: 0,
    cacheAssets: true,
    watchFilesystem: true,
    animationQuality: 'high',
    maxConcurrentDownloads: 8,
  },
  downloads: {
    verifyChecksums: true,
    retries: 3,
    keepInstallers: false,
    mirror: 'auto',
    pauseOnMetered: false,
  },
  notifications: {
    toasts: true,
    sounds: false,
    updaterAlerts: true,
    badgeUnlocks: true,
    downloadComplete: true,
    doNotDisturb: false,
  },
  advanced: {
    apiBaseUrl: '',
    microsoftClientId: '',
    microsoftRedirectUri: '',
    discordClientId: '',
    logLevel: 'info',
    verboseIpc: false,
    keepLauncherOpen: true,
    experimental: false,
    gameLogBuffer: 4000,
  },
  privacy: {
    telemetry: 'on',
    crashReports: true,
    shareModList: false,
    anonymiseHostName: false,
    shareLauncherLogs: false,
    identifyAccount: true,
  },
  ai: { enabled: true, model: null, sendScanReports: true },
  developer: {
    enabled: false,
    devToolsOnStart: false,
    mockApi: false,
    allowPrereleaseUpdater: false,
    showFpsMeter: false,
  },
}

/** In the order of the settings page. `accounts` and `launcher` have no values of their own in the file. */
export const SETTINGS_SECTIONS: readonly SettingsSection[] = [
  {
    id: 'general',
    label: 'General',
    icon: 'sliders',
    blurb: 'How the launcher opens, closes and keeps up to date.',
  },
  {
    id: 'appearance',
    label: 'Appearance',
    icon: 'palette',
    blurb: 'What the launcher looks like.',
  },
  { id: 'minecraft', label: 'Game', icon: 'gamepad', blurb: 'What starts when you press Play.' },
  { id: 'java', label: 'Java', icon: 'cpu', blurb: 'What the game runs on.' },
  { id: 'accounts', label: 'Accounts', icon: 'user', blurb: 'Who plays on this computer.' },
  { id: 'launcher', label: 'Server mods', icon: 'rocket', blurb: 'Mods that Pelto SMP adds to your game.' },
  {
    id: 'performance',
    label: 'Performance',
    icon: 'gauge',
    blurb: 'For older computers and shared connections.',
  },
  {
    id: 'downloads',
    label: 'Downloads',
    icon: 'download',
    blurb: 'How files reach this computer.',
  },
  { id: 'notifications', label: 'Notifications', icon: 'bell', blurb: 'What may interrupt you.' },
  {
    id: 'advanced',
    label: 'Advanced',
    icon: 'terminal',
    blurb: 'For people who run the server network.',
    adminOnly: true,
  },
  { id: 'privacy', label: 'Privacy', icon: 'lock', blurb: 'What leaves this computer, and what doesn’t.' },
  {
    id: 'developer',
    label: 'Developer',
    icon: 'bug',
    blurb: 'Tools for people who work on the launcher.',
    adminOnly: true,
  },
]

/** Anything but `true` counts as no admin, so that a missing value never shows these sections. */
export function visibleSettingsSections(admin?: unknown): SettingsSection[] {
  return SETTINGS_SECTIONS.filter(section => !section.adminOnly || admin === true)
}

/** The most that a game should have on a computer with this much memory, both in MB. */
export function advisedMemory(machineMb: number): number {
  const half = Math.round(machineMb / 2 / 512) * 512
  return Math.max(2048, Math.min(half, 8192))
}

/** What it has until the player chooses. If the memory runs out, the game ends without saving. */
export function usualMemory(machineMb: number): number {
  return Math.min(SETTINGS_DEFAULTS.java.maxMemoryMb, advisedMemory(machineMb))
}

/** Memory sizes to choose from for an instance, in MB. */
export const RAM_PRESETS: readonly number[] = [2048, 4096, 6144, 8192, 12288, 16384]
