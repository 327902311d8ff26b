/**
 * Types of every request that the page makes and every event that the back end pushes. The handlers and the
 * page's API both use them. A request without a handler is answered with `E_NO_HANDLER`.
 */
import type {
  AccountChangeReply,
  AccountList,
  AccountProfile,
  EntitlementSnapshot,
  LoginFlowEvent,
  LoginStartReply,
  SkinChange,
} from './records/accounts.js'
import type {
  AssistantStatus,
  ChatTurn,
  CompletionResult,
  ExplanationResult,
  KeyHint,
  ModelEntry,
  ScanPreview,
} from './records/assistant.js'
import type { BisectReply } from './records/bisect.js'
import type { ModrinthInstallResult, ModSearchQuery, ModSearchResult } from './records/catalogue.js'
import type { CrashAnalysis } from './records/crash.js'
import type {
  DiscordLinkReply,
  DiscordRefreshReply,
  DiscordStatus,
  DiscordStatusReply,
  LinkEvent,
} from './records/discord.js'
import type {
  IconPick,
  InstanceChangeResult,
  InstanceCreate,
  InstanceList,
  InstancePatch,
  InstanceSelectReply,
} from './records/instances.js'
import type { JavaBrowseReply, JavaDetection, JavaReply, RuntimeInstallReply } from './records/java.js'
import type { GameStateEvent, GameStatus, KillResult, LaunchRequest, LaunchResult } from './records/launch.js'
import type { LoaderInstallReply, LoaderStatusReply } from './records/loader.js'
import type {
  GameLogEvent,
  LogAnalysis,
  LogFileInfo,
  LogLevel,
  LogReadResult,
  LogTailReply,
} from './records/logs.js'
import type {
  BulkToggleResult,
  ModCapacity,
  ModInspection,
  ModInstallReply,
  ModListResult,
  ModProgressEvent,
  ModRemoveResult,
  ModToggleResult,
  WithModStats,
} from './records/mods.js'
import type { NetStatus } from './records/network.js'
import type { ScanEvent, ScanHistoryItem, ScanPickReply, ScanReport } from './records/scan.js'
import type { BrandStatus } from './records/server-mods.js'
import type {
  QuickConnectResult,
  ServerChangeReply,
  ServerEvent,
  ServerInput,
  ServerListReply,
  ServerPatch,
  ServerPingAllReply,
  ServerPingReply,
  ServerRemoveReply,
  ServerSearchResult,
} from './records/servers.js'
import type { SettingsDocument, SettingsPatch } from './records/settings.js'
import type {
  AppInfo,
  CacheClearResult,
  CacheSizes,
  CancelledReply,
  ChannelCatalog,
  NavigationRequest,
  OpenExternalResult,
  SettingsBundle,
  ShellState,
  StatePatch,
  ToastPayload,
} from './records/shell.js'
import type { BadgesReply, StatsSummary } from './records/stats.js'
import type {
  AnnouncementsReply,
  ReportKind,
  ReportResult,
  ServiceHealth,
  TelemetryContext,
  TelemetryPreview,
  VersionPolicy,
} from './records/telemetry.js'
import type { UpdaterState } from './records/updater.js'
import type {
  DownloadEvent,
  InstalledVersions,
  JobCancelReply,
  VerifyReport,
  VersionInstallRequest,
  VersionInstallResult,
  VersionListing,
  VersionPicked,
  VersionSuggestions,
} from './records/versions.js'
import type { WallpaperState } from './records/wallpaper.js'

type None = Record<never, never>
interface Id {
  id: string
}
interface OptionalId {
  id?: string
}
interface Force {
  force?: boolean
}
interface Request<Args, Reply> {
  args: Args
  reply: Reply
}

export interface Requests {
  'app:info': Request<None, AppInfo>
  'app:channels': Request<None, ChannelCatalog>
  'app:openExternal': Request<{ url: string }, OpenExternalResult>
  'app:openPath': Request<{ target: string }, { opened: string } | { revealed: string }>
  'app:relaunch': Request<None, { relaunching: true }>
  'app:quit': Request<None, { quitting: true }>
  'app:completeWizard': Request<None, { completed: true }>

  'window:minimize': Request<None, { minimized: true }>
  'window:toggleMaximize': Request<None, { maximized: boolean }>
  /** While a game runs the player is asked first, with `event:closing`. */
  'window:close': Request<None, { closed: boolean }>
  'window:setAlwaysOnTop': Request<{ value: boolean }, { alwaysOnTop: boolean }>
  'window:setZoom': Request<{ factor: number }, { zoom: number }>

  'settings:getAll': Request<None, SettingsBundle>
  'settings:patch': Request<{ patch: SettingsPatch }, { changed: string[]; settings: SettingsDocument }>
  'settings:replace': Request<{ settings: SettingsPatch }, { changed: string[] }>
  'settings:resetSection': Request<{ section: string }, { section: string; settings: SettingsDocument }>
  'settings:resetAll': Request<None, { settings: SettingsDocument }>
  'settings:export': Request<None, { saved: string } | CancelledReply>
  'settings:import': Request<None, { imported: number; file: string } | CancelledReply>

  'entitlements:refresh': Request<None, EntitlementSnapshot>

  'wallpaper:next': Request<None, { wallpaper: WallpaperState }>
  'wallpaper:rescan': Request<None, { wallpaper: WallpaperState }>

  'shell:state': Request<None, ShellState>
  'shell:setPage': Request<{ page: string }, { page: string }>
  /** `id` is a `ShellCommand`; each command has a reply of its own. */
  'shell:command': Request<{ id: string; payload?: Record<string, unknown> }, unknown>

  'mods:list': Request<None, ModListResult>
  'mods:refresh': Request<None, ModListResult>
  'mods:setEnabled': Request<{ id: string; enabled: boolean }, WithModStats<ModToggleResult>>
  'mods:setEnabledBulk': Request<{ enabled: boolean }, WithModStats<BulkToggleResult>>
  'mods:delete': Request<Id, WithModStats<ModRemoveResult>>
  'mods:reveal': Request<Id, { revealed: string }>
  'mods:install': Request<{ payload: { paths: (string | { path: string })[] } }, ModInstallReply>
  'mods:revealFolder': Request<None, { revealed: string }>
  'mods:capacity': Request<None, ModCapacity>
  'mods:inspect': Request<Id, ModInspection>
  'mods:browse': Request<{ query?: ModSearchQuery }, ModSearchResult>
  'mods:installProject': Request<
    { projectId: string; versionId?: string },
    WithModStats<ModrinthInstallResult>
  >
  'mods:bisect': Request<OptionalId, BisectReply>
  'mods:bisectStart': Request<OptionalId, BisectReply>
  'mods:bisectReport': Request<{ crashed: boolean }, BisectReply>
  'mods:bisectCancel': Request<None, BisectReply>
  'mods:bisectClear': Request<None, BisectReply>

  'brand:status': Request<None, BrandStatus>
  'brand:refresh': Request<None, BrandStatus>
  'brand:pin': Request<{ modId: string; releaseId?: string }, BrandStatus>
  'brand:setEnabled': Request<{ enabled: boolean }, BrandStatus>

  'servers:list': Request<None, ServerListReply>
  'servers:add': Request<{ payload: ServerInput }, ServerChangeReply>
  'servers:update': Request<{ id: string; patch: ServerPatch }, ServerChangeReply>
  'servers:remove': Request<Id, ServerRemoveReply>
  'servers:ping': Request<{ id?: string; target?: string }, ServerPingReply>
  'servers:pingAll': Request<None, ServerPingAllReply>
  'servers:search': Request<{ query: string }, ServerSearchResult>
  'servers:quickConnect': Request<Id, QuickConnectResult>

  'logs:list': Request<None, { files: LogFileInfo[] }>
  'logs:read': Request<{ file?: string; lines?: number }, LogReadResult>
  'logs:liveStart': Request<None, LogTailReply>
  'logs:liveStop': Request<None, { tailing: false }>
  'logs:clear': Request<{ file?: string }, { cleared: true }>
  'logs:reveal': Request<None, { revealed: string }>
  'logs:analyse': Request<{ file?: string }, LogAnalysis>
  'logs:copyReport': Request<{ analysis: Partial<CrashAnalysis> }, { copied: number }>

  'accounts:list': Request<None, AccountList>
  'accounts:beginLogin': Request<None, LoginStartReply>
  'accounts:addSession': Request<{ token: string }, AccountChangeReply>
  'accounts:cancelLogin': Request<{ flowId: string }, { cancelled: boolean }>
  'accounts:remove': Request<Id, AccountList>
  'accounts:setActive': Request<Id, AccountList>
  'accounts:profile': Request<OptionalId, AccountProfile>
  'accounts:refreshSkin': Request<OptionalId, AccountChangeReply>
  'accounts:setSkin': Request<{ payload: SkinChange; id?: string }, AccountChangeReply>

  'scan:run': Request<{ path: string; force?: boolean }, { report: ScanReport }>
  'scan:pick': Request<None, ScanPickReply>
  'scan:history': Request<None, { scans: ScanHistoryItem[] }>
  'scan:detail': Request<Id, { report: ScanReport | null }>
  'scan:forget': Request<Id, { removed: boolean }>
  'scan:clear': Request<None, { removed: number }>
  'scan:reveal': Request<Id, { revealed: string }>
  'scan:copyReport': Request<Id, { copied: true; characters: number }>

  'ai:status': Request<None, { status: AssistantStatus }>
  'ai:chat': Request<{ prompt: string; history?: ChatTurn[]; page?: string }, { result: CompletionResult }>
  'ai:setKey': Request<{ key: string }, { status: AssistantStatus; key: KeyHint | null }>
  'ai:clearKey': Request<None, { status: AssistantStatus }>
  'ai:models': Request<Force, { models: ModelEntry[]; total: number }>
  'ai:test': Request<None, { result: CompletionResult }>
  'ai:resetUsage': Request<None, { status: AssistantStatus }>
  'ai:explainScan': Request<Id, { result: ExplanationResult }>
  'ai:previewScan': Request<Id, { preview: ScanPreview }>
  'ai:explainCrash': Request<
    { log: string; instance?: string; version?: string; exitCode?: number },
    { result: ExplanationResult }
  >

  'instances:list': Request<None, InstanceList>
  'instances:create': Request<{ payload: InstanceCreate }, InstanceChangeResult>
  'instances:update': Request<{ id: string; patch: InstancePatch }, InstanceChangeResult>
  'instances:remove': Request<{ id: string; deleteFiles?: boolean }, InstanceChangeResult>
  'instances:select': Request<Id, InstanceSelectReply>
  'instances:pickIcon': Request<None, IconPick>

  'versions:manifest': Request<Force, VersionListing>
  'versions:search': Request<{ query: string; force?: boolean }, VersionListing>
  /** With an id the version is chosen for the selected instance, without one it suggests some. */
  'versions:pick': Request<OptionalId, VersionSuggestions | VersionPicked>
  'versions:installed': Request<OptionalId, InstalledVersions>
  'versions:verify': Request<{ id?: string; version?: string }, VerifyReport>
  'versions:install': Request<{ payload: VersionInstallRequest }, VersionInstallResult>
  'versions:cancel': Request<{ jobId: string }, JobCancelReply>

  'loader:status': Request<OptionalId, LoaderStatusReply>
  'loader:install': Request<{ id?: string; loaderVersion?: string }, LoaderInstallReply>

  'java:detect': Request<Force, JavaDetection>
  'java:validate': Request<{ path: string }, JavaReply>
  'java:browse': Request<None, JavaBrowseReply>
  'java:installRuntime': Request<{ major: number }, RuntimeInstallReply>

  'play:launch': Request<{ payload?: LaunchRequest }, LaunchResult>
  'play:kill': Request<None, KillResult>
  'play:status': Request<None, GameStatus>

  'stats:summary': Request<None, StatsSummary>
  'stats:reset': Request<None, StatsSummary>
  'stats:badges': Request<None, BadgesReply>

  'telemetry:report': Request<{ kind: ReportKind; data?: Record<string, unknown> }, ReportResult>
  'telemetry:preview': Request<{ kind: ReportKind }, TelemetryPreview>
  'telemetry:announcements': Request<Force, AnnouncementsReply>
  'telemetry:versionPolicy': Request<Force, VersionPolicy>
  'telemetry:health': Request<None, ServiceHealth>

  'net:status': Request<None, NetStatus>
  'net:check': Request<None, NetStatus>

  'discord:status': Request<None, DiscordStatusReply>
  'discord:link': Request<None, DiscordLinkReply>
  'discord:cancel': Request<None, DiscordStatus>
  'discord:unlink': Request<None, DiscordStatus>
  'discord:refresh': Request<None, DiscordRefreshReply>

  'updater:check': Request<{ silent?: boolean }, UpdaterState>
  'updater:download': Request<None, UpdaterState>
  'updater:install': Request<None, { installing: true }>

  'diag:logWrite': Request<{ level: LogLevel; scope: string; message: string }, { logged: true }>
  'diag:report': Request<None, { file: string; bytes: number }>
  'diag:openDevTools': Request<None, { opened: true }>
  'diag:cacheSize': Request<None, CacheSizes>
  'diag:clearCache': Request<None, CacheClearResult>
}

export interface Events {
  'event:state': StatePatch
  'event:toast': ToastPayload
  'event:nav': NavigationRequest
  'event:modProgress': ModProgressEvent
  'event:download': DownloadEvent
  'event:gameLog': GameLogEvent
  'event:gameState': GameStateEvent
  'event:loginFlow': LoginFlowEvent
  'event:serverPing': ServerEvent
  'event:updater': UpdaterState
  'event:telemetry': TelemetryContext
  'event:settings': SettingsDocument
  'event:shell': { maximized: boolean }
  /** The player closes the window while a game runs. */
  'event:closing': Record<never, never>
  'event:entitlements': EntitlementSnapshot
  'event:scanProgress': ScanEvent
  'event:net': NetStatus
  'event:modBisect': BisectReply
  'event:discord': LinkEvent
}

export type RequestChannel = keyof Requests
export type EventChannel = keyof Events
export type RequestArgs<C extends RequestChannel> = Requests[C]['args']
export type RequestReply<C extends RequestChannel> = Requests[C]['reply']

/** The envelope of every answer to the page. */
export type IpcReply<T = unknown> =
  { ok: true; data: T | null } | { ok: false; code: string | number; message: string }
