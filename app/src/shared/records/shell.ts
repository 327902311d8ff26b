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

/** What the page builds its api from. */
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

/** `count` is the one to read; the counts of a listing come and go with it. */
export type ModsRoot = { instanceId?: string; stats: Partial<ModStats> & { count: number } } & Omit<
  ModCapacity,
  'dir'
> &
  Partial<ModStats>

/** The back end's state as the pages start from it. */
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

/** Changed parts of the state: records merge member by member, every other value replaces what was there. */
export type StatePatch = DeepPartial<ShellState> & { settingsChanged?: string[] }

export type ToastKind = 'info' | 'success' | 'warn' | 'error' | 'badge' | 'progress'

/** A button under a notification. `id` names the page's behaviour; `path` is opened when it names none. */
export interface ToastAction {
  id: string
  label?: string
  payload?: Record<string, unknown>
  /** What a page is opened for, which then becomes the selected one. */
  instance?: { id: string; name: string }
  path?: string
  /** The log that `crash:analyse` reads; the latest one when absent. */
  file?: string
  /** What `crash:analyse` would find, where that is known already. */
  analysis?: LogAnalysis
}

export interface ToastPayload {
  kind?: ToastKind
  title: string
  /** Plain text: it may carry file and player names. */
  message?: string
  sticky?: boolean
  /** Display time in ms; 0 keeps it until dismissed. */
  life?: number
  /** A routine notice. */
  silent?: boolean
  celebrate?: boolean
  shake?: boolean
  /** Replaces a shown notification of the same id. */
  id?: string
  actions?: ToastAction[]
}

/** Asks the pages to go somewhere. */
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
  total: number
  data: number
}

export interface CacheClearResult {
  /** Bytes that the cleared folders held. */
  cleared: number
  /** One text for each folder that could not be cleared. */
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
