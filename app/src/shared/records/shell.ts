import type { DeepPartial } from '../deep-partial.js'
import type { Limits } from '../limits.js'
import type { Theme } from '../themes.js'
import type { AccountList, EntitlementContext } from './accounts.js'
import type { DiscordStatusReply } from './discord.js'
import type { InstanceList } from './instances.js'
import type { GameStatus } from './launch.js'
import type { LogAnalysis } from './logs.js'
import type { ModCapacity, ModStats } from './mods.js'
import type { PerformanceProfile, SettingsDocument, SettingsSection } from './settings.js'
import type { Badge, BadgeRow, StatsSummary } from './stats.js'
import type { TelemetryContext } from './telemetry.js'
import type { UpdaterSnapshot } from './updater.js'
import type { WallpaperState } from './wallpaper.js'

/** The eight pages, in the order of the navigation. */
export type PageId = 'home' | 'instances' | 'mods' | 'servers' | 'scanner' | 'logs' | 'settings' | 'profile'

/** Facts about the application, the machine and the data folders. */
export interface AppInfo {
  name: string
  shortName: string
  version: string
  shellVersion: string
  engineVersion: string
  runtimeVersion: string
  scriptEngineVersion: string
  platform: string
  arch: string
  os: string
  hostname: string
  cpu: string
  cpuCount: number
  totalMemoryMb: number
  freeMemoryMb: number
  isDev: boolean
  packaged: boolean
  dataDir: string
  instanceDir: string
  apiBase: string
  launcherId: string
  buildVersion: string
  builtAt: string | null
  discordInvite: string
  limits: Limits
}

/** The description from which the page builds its API. */
export interface ChannelCatalog {
  invoke: string[]
  events: string[]
  /** Parameters of each request, in order. */
  specs: Record<string, { name: string; type: string; optional: boolean }[]>
}

export type OpenExternalResult = { opened: true; url: string } | { opened: false; reason: string }

export interface SettingsBundle {
  settings: SettingsDocument
  sections: SettingsSection[]
  themes: readonly Theme[]
  ramPresets: readonly number[]
  badges: readonly Badge[]
  profile: PerformanceProfile
}

export interface ShellRoot {
  page: string
  collapsed: boolean
  /** Which groups of the sidebar are open. */
  sections: Record<string, unknown>
  firstRun: boolean
  maximized: boolean
}

/** Use `count`. The other counts are only set after the mods have been listed. */
export type ModsRoot = { instanceId?: string; stats: Partial<ModStats> & { count: number } } & Omit<
  ModCapacity,
  'dir'
> &
  Partial<ModStats>

/** The back end's state, as a page gets it when it opens. */
export interface ShellState {
  app: { name: string; version: string; platform: string; isDev: boolean }
  settings: SettingsDocument
  profile: PerformanceProfile
  shell: ShellRoot
  instances: InstanceList
  accounts: AccountList
  play: GameStatus
  stats: StatsSummary
  mods: ModsRoot
  servers: { count: number; favourites: number }
  updater: UpdaterSnapshot
  discord: DiscordStatusReply
  telemetry: TelemetryContext
  badges: BadgeRow[]
  sections: SettingsSection[]
  entitlements: EntitlementContext
  wallpaper: WallpaperState
  api: { base: string }
}

/** Changed parts of the state. Records are merged, and all other values replaced. */
export type StatePatch = DeepPartial<ShellState> & { settingsChanged?: string[] }

export type ToastKind = 'info' | 'success' | 'warn' | 'error' | 'badge' | 'progress'

/** A button in a notification. `id` names an action of the page. If it names none, `path` is opened. */
export interface ToastAction {
  id: string
  label?: string
  payload?: Record<string, unknown>
  /** The instance to select when the page opens. */
  instance?: { id: string; name: string }
  path?: string
  /** The log file for `crash:analyse`. If it is missing, the latest log is used. */
  file?: string
  /** The result of `crash:analyse`, if it is known already. */
  analysis?: LogAnalysis
}

export interface ToastPayload {
  kind?: ToastKind
  title: string
  /** Plain text, because it may contain file and player names. */
  message?: string
  sticky?: boolean
  /** How long the notification is shown, in ms. With 0, it stays until it is closed. */
  life?: number
  /** Set for routine messages. */
  silent?: boolean
  /** It answers what the player has just done, so it also appears if they don't want to be disturbed. */
  isAnswer?: boolean
  /** The player's worlds are in danger, so it appears in any case, too. */
  isUrgent?: boolean
  /** It is about the game that runs, so it disappears when the next one starts. */
  isOfGame?: boolean
  celebrate?: boolean
  shake?: boolean
  /** Replaces a visible notification with the same id. */
  id?: string
  actions?: ToastAction[]
}

/** Asks the pages to open a page. */
export interface NavigationRequest {
  page: PageId
  params?: Record<string, unknown>
}

export type CancelledReply = { cancelled: true }

export interface CacheSizes {
  cache: number
  meta: number
  icons: number
  libraries: number
  assets: number
  versions: number
  instances: number
  /** The launcher's own Java. */
  runtimes: number
  /** Mods that the player has removed, and those that the launcher has replaced. */
  removedMods: number
  replacedMods: number
  total: number
  data: number
  /** The folder with the removed and replaced mods. */
  backupFolder: string
}

export interface CacheClearResult {
  /** Size of the deleted files in bytes. */
  cleared: number
  /** One error message for each folder that couldn't be cleared. */
  errors: string[]
}

export type ShellCommand =
  | 'refresh-mods'
  | 'analyse-log'
  | 'open-folder'
  | 'clear-cache'
  | 'reset-settings'
  | 'relaunch'
  | 'new-launcher-id'
