import type { DeepPartial } from '../deep-partial.js'
import type { ThemeId } from '../themes.js'
import type { LogLevel } from './logs.js'

/** `last` opens the page that was open last. */
export type StartPage = 'last' | 'home' | 'instances' | 'servers'
export type AccentMode = 'theme' | 'custom'
export type DisplayFont = 'grotesk' | 'pixel'
export type CursorStyle = 'snow' | 'system'
export type MotionLevel = 'full' | 'reduced' | 'off'
/** `short` writes 12.3k, `full` writes 12,345. */
export type NumberStyle = 'short' | 'full'
/** `minimal` only exists in older settings, and means the same as `default`. */
export type JvmPreset = 'default' | 'performance' | 'low-latency' | 'minimal'
export type GarbageCollector = 'auto' | 'g1' | 'zgc' | 'serial'
export type AnimationQuality = 'high' | 'medium' | 'low'
export type DownloadMirror = 'auto' | 'official' | 'fabric'
export type TelemetryMode = 'on' | 'off'

export interface GeneralSettings {
  language: string
  startPage: StartPage
  launchOnStartup: boolean
  minimizeToTray: boolean
  closeToTray: boolean
  discordRichPresence: boolean
  checkUpdatesOnStartup: boolean
  wizardCompleted: boolean
}

export interface GradientSettings {
  enabled: boolean
  from: string
  to: string
  /** Degrees. */
  angle: number
  /** Seconds for one round of the animation. */
  speed: number
}

export interface AppearanceSettings {
  theme: ThemeId
  accentMode: AccentMode
  accent: string
  glassOpacity: number
  /** Pixels. */
  blur: number
  /** Pixels. */
  radius: number
  grain: number
  gradient: GradientSettings
  animatedBackground: boolean
  parallax: number
  rotateBackground: boolean
  rotateMinutes: number
  paletteFromWallpaper: boolean
  vignette: number
  displayFont: DisplayFont
  cursor: CursorStyle
  cursorTrail: boolean
  motion: MotionLevel
  numberStyle: NumberStyle
  zoom: number
  sidebarCompact: boolean
  /** From 0.05 to 1. If it is missing, 0.28 is used. */
  wallpaperOpacity?: number
  /** Address of the picture to show while the slideshow is off; empty for none. */
  staticWallpaper?: string
}

export interface MinecraftSettings {
  /** The selected instance; empty when none. */
  instanceId: string
  version: string
  lastVersion: string
  width: number
  height: number
  fullscreen: boolean
  closeLauncherOnLaunch: boolean
  showGameLog: boolean
  /** Empty for the default folder. */
  gameDir: string
  useInstanceGameDir: boolean
  jvmPreset: JvmPreset
  customJvmArgs: string
  /** Server address to join on launch; empty for none. */
  autoConnect: string
  demo: boolean
}

export interface JavaSettings {
  autoDetect: boolean
  /** The player's own Java executable; empty for none. */
  javaPath: string
  preferBundledRuntime: boolean
  minMemoryMb: number
  maxMemoryMb: number
  garbageCollector: GarbageCollector
  customArgs: string
}

export interface PerformanceSettings {
  lowMemoryMode: boolean
  hardwareAcceleration: boolean
  /** Frames per second; 0 for no cap. */
  frameRateCap: number
  cacheAssets: boolean
  watchFilesystem: boolean
  animationQuality: AnimationQuality
  maxConcurrentDownloads: number
}

export interface DownloadSettings {
  verifyChecksums: boolean
  retries: number
  keepInstallers: boolean
  mirror: DownloadMirror
  pauseOnMetered: boolean
}

export interface NotificationSettings {
  toasts: boolean
  sounds: boolean
  updaterAlerts: boolean
  badgeUnlocks: boolean
  downloadComplete: boolean
  doNotDisturb: boolean
}

export interface AdvancedSettings {
  /** Base address of the launcher's own service. */
  apiBaseUrl: string
  /** If this or one of the next two is empty, the built-in value is used. */
  microsoftClientId: string
  microsoftRedirectUri: string
  discordClientId: string
  logLevel: LogLevel
  verboseIpc: boolean
  keepLauncherOpen: boolean
  experimental: boolean
  /** How many lines of the game's output are kept. */
  gameLogBuffer: number
}

export interface PrivacySettings {
  telemetry: TelemetryMode
  crashReports: boolean
  shareModList: boolean
  anonymiseHostName: boolean
  shareLauncherLogs: boolean
  identifyAccount: boolean
}

export interface AiSettings {
  enabled: boolean
  /** Null until the player chooses a model. */
  model: string | null
  sendScanReports: boolean
}

export interface DeveloperSettings {
  enabled: boolean
  devToolsOnStart: boolean
  mockApi: boolean
  allowPrereleaseUpdater: boolean
  showFpsMeter: boolean
}

export interface SettingsDocument {
  general: GeneralSettings
  appearance: AppearanceSettings
  minecraft: MinecraftSettings
  java: JavaSettings
  performance: PerformanceSettings
  downloads: DownloadSettings
  notifications: NotificationSettings
  advanced: AdvancedSettings
  privacy: PrivacySettings
  ai: AiSettings
  developer: DeveloperSettings
}

/** Changes to some settings. Missing members keep their values. */
export type SettingsPatch = DeepPartial<SettingsDocument>

/** A file with which players can move their settings to another computer. */
export interface SettingsExportFile extends SettingsPatch {
  /** ISO 8601, UTC. */
  _exportedAt: string
  _launcherVersion: string
}

/** Lines of options for Java, by the paths of their settings. */
export type JavaOptions = Partial<Record<'minecraft.customJvmArgs' | 'java.customArgs', string>>

export interface SettingsImport {
  /** How many settings have changed. */
  imported: number
  file: string
  /** Options in the file that were left out, because the player has to agree first. */
  javaOptions: JavaOptions
  /** Whether the file would have shared more about the player than they do now. That was left out, too. */
  wantsMore: boolean
}

export type SettingsSectionId =
  | 'general'
  | 'appearance'
  | 'minecraft'
  | 'java'
  | 'accounts'
  | 'launcher'
  | 'performance'
  | 'downloads'
  | 'notifications'
  | 'advanced'
  | 'privacy'
  | 'developer'

/** An entry in the navigation of the settings page. */
export interface SettingsSection {
  id: SettingsSectionId
  label: string
  /** Name in the icon sprite. */
  icon: string
  blurb: string
  adminOnly?: true
}

/** The effective settings, after low-memory mode has overridden some. */
export interface PerformanceProfile {
  lowMemoryMode: boolean
  hardwareAcceleration: boolean
  frameRateCap: number
  animationQuality: AnimationQuality
  motion: MotionLevel
  blurEnabled: boolean
  particles: boolean
  cursor: CursorStyle
  watchFilesystem: boolean
}
