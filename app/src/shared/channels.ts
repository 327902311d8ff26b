/**
 * Every request that the page makes and every event that the back end pushes: names, limits and types in one table.
 * The handlers and the page's API take their types from here. A request without a handler is answered with
 * `E_NO_HANDLER`.
 */

import { LIMITS } from './limits.js'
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
  InstanceFiles,
  InstanceLeftover,
  InstanceList,
  InstancePatch,
  InstanceSelectReply,
} from './records/instances.js'
import type { JavaBrowseReply, JavaDetection, JavaReply, RuntimeInstallReply } from './records/java.js'
import type { GameStateEvent, GameStatus, KillResult, LaunchRequest, LaunchResult } from './records/launch.js'
import type { LoaderInstallReply, LoaderStatusReply } from './records/loader.js'
import type { GameLogEvent, LogAnalysis, LogFileInfo, LogReadResult, LogTailReply } from './records/logs.js'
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
import type { SettingsDocument, SettingsImport, SettingsPatch } from './records/settings.js'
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
  ReportResult,
  ServiceHealth,
  TelemetryContext,
  TelemetryPreview,
  VersionPolicy,
} from './records/telemetry.js'
import { REPORT_KINDS } from './records/telemetry.js'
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
import { SESSION_CHARACTERS } from './session-text.js'

/**
 * The part of a parameter that exists at run time. It is plain data: the functions below fill it
 * in and check no values themselves. A limit that isn’t given is left out of the object, so code
 * that reads it has to expect `undefined`.
 */
export interface ArgSpec {
  /**
   * For a request this is the key under which the parameter is passed to `takes`, and the same key
   * names the value in `RequestArgs`. For an event it is the text passed to `pushes`.
   */
  name: string
  /**
   * Each kind has a function of the same name below, which ties it to a TypeScript type: `flag` to
   * `boolean`, `numeric` to `number`, `list` to an array. A new kind needs such a function as
   * well, or the handler’s type is not known.
   */
  type: 'text' | 'numeric' | 'flag' | 'record' | 'list'
  /**
   * Read in two ways: as data at run time, and by `OptionalKeys` as a type. The function
   * `optional` sets it. Required parameters don’t have it at all.
   */
  optional?: boolean
  /** For `text`: the maximum length. */
  maxLength?: number
  /** For `text`: the permitted values. */
  values?: readonly string[]
  /** For `numeric`: the smallest and largest permitted value. */
  min?: number
  max?: number
  /**
   * For `record` and `list`: the maximum length of the value as JSON text. By default
   * `LIMITS.ipcPayloadBytes`.
   */
  maxSize?: number
}

/** `value` is never set. It only carries the type that the handler gets. */
type Parameter<Value> = Omit<ArgSpec, 'name'> & { value?: Value }
/**
 * `unknown` accepts the value type of each parameter, so one object can mix texts, flags and
 * records. `takes` still infers the exact type of each, because it extends this type and doesn’t
 * convert to it.
 */
type Parameters = Record<string, Parameter<unknown>>
/**
 * Reads the type back out of the unset `value`. For a `text` with `values: LOG_LEVELS` the result
 * is the union of the four levels and not `string`.
 */
type ValueOf<P> = P extends Parameter<infer Value> ? Value : never
/**
 * Gives each key either itself or `never`, then indexes by all the keys. That makes a union in
 * which `never` disappears. For `brand:pin` the keys are `modId` and `releaseId`, and only
 * `releaseId` is left. A plain `optional?: boolean` doesn’t extend `{ optional: true }`, so a
 * parameter that was not wrapped counts as required.
 */
type OptionalKeys<P> = { [K in keyof P]: P[K] extends { optional: true } ? K : never }[keyof P]
/**
 * Two mapped types are joined because the `?` belongs to a mapped type as a whole. For `brand:pin`
 * this gives `{ modId: string } & { releaseId?: string }`.
 */
type ArgsOf<P> = { [K in Exclude<keyof P, OptionalKeys<P>>]: ValueOf<P[K]> } & {
  [K in OptionalKeys<P>]?: ValueOf<P[K]>
}

/** `args` and `reply` are never set either. They only carry types. */
interface Request<Args, Reply> {
  /**
   * The only field that exists at run time. The other two have to be optional, because `gives`
   * returns an object that holds nothing but this list.
   */
  parameters: readonly ArgSpec[]
  args?: Args
  reply?: Reply
}

/**
 * For records whose keys are left open, such as the data of a report or the payload of a shell
 * command. A handler has to check the type of each field before it uses it.
 */
type Fields = Record<string, unknown>

/**
 * The `const` type parameter keeps the literal texts of `values`, so the handler gets their union.
 * Without `values` there is nothing to infer from and the type falls back to `string`. Called
 * without options, it sets neither a maximum length nor permitted values.
 */
const text = <const Value extends string = string>(
  options: { maxLength?: number; values?: readonly Value[] } = {},
): Parameter<Value> => ({ type: 'text', ...options })
/**
 * A bound can be given alone or left out. For the zoom factor the result is `{ type: 'numeric',
 * min: 0.5, max: 2 }`. Whether a number has to be whole can’t be said here.
 */
const numeric = (options: { min?: number; max?: number } = {}): Parameter<number> => ({
  type: 'numeric',
  ...options,
})
/**
 * Takes no options, because a boolean has no limits to set.
 */
const flag = (): Parameter<boolean> => ({ type: 'flag' })
/**
 * `Value` has to be written at the call, since the options say nothing about it. It is gone at run
 * time: `record<SettingsPatch>({ maxSize: 65536 })` leaves only the type `record` and the size.
 * The table can’t tell which fields a record should have, so that knowledge has to be in the
 * handler.
 */
const record = <Value>(options: { maxSize?: number } = {}): Parameter<Value> => ({
  type: 'record',
  ...options,
})
/**
 * `Item` is the type of one entry, and the handler gets an array of them. `maxSize` covers the
 * JSON text of the whole list, not the number of entries: the chat history shares its 20,000
 * characters among all its turns.
 */
const list = <Item>(options: { maxSize?: number } = {}): Parameter<Item[]> => ({ type: 'list', ...options })
/**
 * Makes a copy with the mark added. The return type has to name the literal `true`, because
 * `OptionalKeys` looks for exactly that. With a plain `boolean` the argument would count as
 * required in the handler’s type.
 */
const optional = <Value>(parameter: Parameter<Value>): Parameter<Value> & { optional: true } => ({
  ...parameter,
  optional: true,
})

/** Lists the parameters in order, because the page sends them by position. Required ones come first. */
const takes = <const P extends Parameters>(parameters: P) => ({
  // Two calls are needed because TypeScript can’t infer one type argument while another is written
  // out. `takes` infers the parameters, then `gives` is told the reply. The order is that of the
  // object’s keys. JavaScript moves keys that look like whole numbers to the front, so a parameter
  // must not have such a name. `brand:setEnabled` becomes `[{ name: 'enabled', type: 'flag' }]`.
  gives: <Reply>(): Request<ArgsOf<P>, Reply> => ({
    parameters: Object.entries(parameters).map(([name, parameter]) => ({ name, ...parameter })),
  }),
})
/**
 * Short form for requests without parameters: their list is empty. It can be taken off its object
 * because it uses the `parameters` of the enclosing call and not `this`.
 */
const gives = takes({}).gives

/** Every event carries a single object. */
const pushes = <Payload>(name = 'payload'): ArgSpec & { payload?: Payload } => ({ name, type: 'record' })

/**
 * `as const` keeps the four texts as literal types. The same array then serves as the permitted
 * values at run time and as the type of `level` in `diag:logWrite`.
 */
const LOG_LEVELS = ['debug', 'info', 'warn', 'error'] as const

/**
 * Has no type annotation on purpose of inference: with `Record<string, …>` the channel names and
 * the types of each request would be lost, and the types at the end of the table are made from
 * them. Swapping two parameters changes their positions, so it changes the request even though the
 * names stay the same. A new optional parameter goes after the required ones, as `id` does after
 * `payload` in `accounts:setSkin`. Reply types are promises to the compiler, and nothing here
 * compares them with what a handler returns.
 */
const REQUESTS = {
  'app:info': gives<AppInfo>(),
  'app:channels': gives<ChannelCatalog>(),
  'app:openExternal': takes({ url: text({ maxLength: 2048 }) }).gives<OpenExternalResult>(),
  'app:openPath': takes({ target: text({ maxLength: 1024 }) }).gives<
    { opened: string } | { revealed: string }
  >(),
  'app:relaunch': gives<{ relaunching: true }>(),
  'app:quit': gives<{ quitting: true }>(),
  'app:completeWizard': gives<{ completed: true }>(),

  'window:minimize': gives<{ minimized: true }>(),
  'window:toggleMaximize': gives<{ maximized: boolean }>(),
  /** If a game is running, the player is asked first, with `event:closing`. */
  'window:close': gives<{ closed: boolean }>(),
  'window:setAlwaysOnTop': takes({ value: flag() }).gives<{ alwaysOnTop: boolean }>(),
  'window:setZoom': takes({ factor: numeric({ min: 0.5, max: 2 }) }).gives<{ zoom: number }>(),

  'settings:getAll': gives<SettingsBundle>(),
  'settings:patch': takes({ patch: record<SettingsPatch>({ maxSize: 65536 }) }).gives<{
    changed: string[]
    settings: SettingsDocument
  }>(),
  'settings:replace': takes({ settings: record<SettingsPatch>({ maxSize: 262144 }) }).gives<{
    changed: string[]
  }>(),
  'settings:resetSection': takes({ section: text({ maxLength: 40 }) }).gives<{
    section: string
    settings: SettingsDocument
  }>(),
  'settings:resetAll': gives<{ settings: SettingsDocument }>(),
  'settings:export': gives<{ saved: string } | CancelledReply>(),
  'settings:import': gives<SettingsImport | CancelledReply>(),

  'entitlements:refresh': gives<EntitlementSnapshot>(),

  'wallpaper:next': gives<{ wallpaper: WallpaperState }>(),
  'wallpaper:rescan': gives<{ wallpaper: WallpaperState }>(),

  'shell:state': gives<ShellState>(),
  'shell:setPage': takes({ page: text({ maxLength: 32 }) }).gives<{ page: string }>(),
  /** `id` is a `ShellCommand`. Each command has its own kind of reply. */
  'shell:command': takes({
    id: text({ maxLength: 64 }),
    payload: optional(record<Fields>({ maxSize: 16384 })),
  }).gives<unknown>(),

  'mods:list': gives<ModListResult>(),
  'mods:refresh': gives<ModListResult>(),
  'mods:setEnabled': takes({ id: text(), enabled: flag(), instanceId: optional(text()) }).gives<
    WithModStats<ModToggleResult>
  >(),
  'mods:setEnabledBulk': takes({ enabled: flag(), instanceId: optional(text()) }).gives<
    WithModStats<BulkToggleResult>
  >(),
  'mods:delete': takes({ id: text(), instanceId: optional(text()) }).gives<WithModStats<ModRemoveResult>>(),
  'mods:reveal': takes({ id: text() }).gives<{ revealed: string }>(),
  'mods:install': takes({
    payload: record<{ paths: (string | { path: string })[] }>(),
  }).gives<ModInstallReply>(),
  'mods:revealFolder': gives<{ revealed: string }>(),
  'mods:capacity': gives<ModCapacity>(),
  'mods:inspect': takes({ id: text() }).gives<ModInspection>(),
  'mods:browse': takes({
    query: optional(record<ModSearchQuery>({ maxSize: 4096 })),
  }).gives<ModSearchResult>(),
  'mods:installProject': takes({
    projectId: text({ maxLength: 64 }),
    versionId: optional(text({ maxLength: 64 })),
    instanceId: optional(text()),
  }).gives<WithModStats<ModrinthInstallResult>>(),
  'mods:bisect': takes({ id: optional(text()) }).gives<BisectReply>(),
  'mods:bisectStart': takes({ id: optional(text()) }).gives<BisectReply>(),
  'mods:bisectReport': takes({ crashed: flag() }).gives<BisectReply>(),
  'mods:bisectCancel': gives<BisectReply>(),
  'mods:bisectClear': gives<BisectReply>(),

  'brand:status': gives<BrandStatus>(),
  'brand:refresh': gives<BrandStatus>(),
  'brand:pin': takes({
    modId: text({ maxLength: 32 }),
    releaseId: optional(text({ maxLength: 32 })),
  }).gives<BrandStatus>(),
  'brand:setEnabled': takes({ enabled: flag() }).gives<BrandStatus>(),

  'servers:list': gives<ServerListReply>(),
  'servers:add': takes({ payload: record<ServerInput>() }).gives<ServerChangeReply>(),
  'servers:update': takes({ id: text(), patch: record<ServerPatch>() }).gives<ServerChangeReply>(),
  'servers:remove': takes({ id: text() }).gives<ServerRemoveReply>(),
  'servers:ping': takes({
    id: optional(text()),
    target: optional(text({ maxLength: 256 })),
  }).gives<ServerPingReply>(),
  'servers:pingAll': gives<ServerPingAllReply>(),
  'servers:search': takes({ query: text({ maxLength: 64 }) }).gives<ServerSearchResult>(),
  'servers:quickConnect': takes({ id: text() }).gives<QuickConnectResult>(),

  'logs:list': gives<{ files: LogFileInfo[] }>(),
  'logs:read': takes({
    file: optional(text({ maxLength: 256 })),
    lines: optional(numeric({ min: 10, max: 5000 })),
  }).gives<LogReadResult>(),
  'logs:liveStart': gives<LogTailReply>(),
  'logs:liveStop': gives<{ tailing: false }>(),
  'logs:clear': takes({ file: optional(text({ maxLength: 256 })) }).gives<{ cleared: true }>(),
  'logs:reveal': gives<{ revealed: string }>(),
  'logs:analyse': takes({ file: optional(text({ maxLength: 256 })) }).gives<LogAnalysis>(),
  /** Copies lines for others to read, without anything that says who the player is. */
  'logs:copyLines': takes({ text: text({ maxLength: LIMITS.copiedLog }) }).gives<{ copied: number }>(),
  'logs:copyReport': takes({ analysis: record<Partial<LogAnalysis>>() }).gives<{ copied: number }>(),

  'accounts:list': gives<AccountList>(),
  'accounts:beginLogin': gives<LoginStartReply>(),
  'accounts:addSession': takes({
    token: text({ maxLength: SESSION_CHARACTERS }),
  }).gives<AccountChangeReply>(),
  'accounts:cancelLogin': takes({ flowId: text({ maxLength: 128 }) }).gives<{ cancelled: boolean }>(),
  'accounts:remove': takes({ id: text() }).gives<AccountList>(),
  'accounts:setActive': takes({ id: text() }).gives<AccountList>(),
  'accounts:profile': takes({ id: optional(text()) }).gives<AccountProfile>(),
  'accounts:refreshSkin': takes({ id: optional(text()) }).gives<AccountChangeReply>(),
  'accounts:setSkin': takes({
    payload: record<SkinChange>(),
    id: optional(text()),
  }).gives<AccountChangeReply>(),

  'scan:run': takes({ path: text({ maxLength: 1024 }), force: optional(flag()) }).gives<{
    report: ScanReport
  }>(),
  'scan:pick': gives<ScanPickReply>(),
  'scan:history': gives<{ scans: ScanHistoryItem[] }>(),
  'scan:detail': takes({ id: text({ maxLength: 64 }) }).gives<{ report: ScanReport | null }>(),
  'scan:forget': takes({ id: text({ maxLength: 64 }) }).gives<{ removed: boolean }>(),
  'scan:clear': gives<{ removed: number }>(),
  'scan:reveal': takes({ id: text({ maxLength: 64 }) }).gives<{ revealed: string }>(),
  'scan:copyReport': takes({ id: text({ maxLength: 64 }) }).gives<{ copied: true; characters: number }>(),

  'ai:status': gives<{ status: AssistantStatus }>(),
  'ai:chat': takes({
    prompt: text({ maxLength: 2000 }),
    history: optional(list<ChatTurn>({ maxSize: 20000 })),
    page: optional(text({ maxLength: 32 })),
  }).gives<{ result: CompletionResult }>(),
  'ai:setKey': takes({ key: text({ maxLength: 200 }) }).gives<{
    status: AssistantStatus
    key: KeyHint | null
  }>(),
  'ai:clearKey': gives<{ status: AssistantStatus }>(),
  'ai:models': takes({ force: optional(flag()) }).gives<{ models: ModelEntry[]; total: number }>(),
  'ai:test': gives<{ result: CompletionResult }>(),
  'ai:resetUsage': gives<{ status: AssistantStatus }>(),
  'ai:explainScan': takes({ id: text({ maxLength: 64 }) }).gives<{ result: ExplanationResult }>(),
  'ai:previewScan': takes({ id: text({ maxLength: 64 }) }).gives<{ preview: ScanPreview }>(),
  'ai:explainCrash': takes({
    log: text({ maxLength: 40000 }),
    instance: optional(text({ maxLength: 120 })),
    version: optional(text({ maxLength: 64 })),
    exitCode: optional(numeric({ min: -1, max: 65535 })),
    /** The log file that this is a part of. */
    file: optional(text({ maxLength: 256 })),
  }).gives<{ result: ExplanationResult }>(),

  'instances:list': gives<InstanceList>(),
  'instances:create': takes({ payload: record<InstanceCreate>() }).gives<InstanceChangeResult>(),
  'instances:update': takes({ id: text(), patch: record<InstancePatch>() }).gives<InstanceChangeResult>(),
  /** What `instances:remove` deletes and what it keeps. */
  'instances:files': takes({ id: text() }).gives<InstanceFiles>(),
  'instances:leftover': takes({ name: text() }).gives<InstanceLeftover | null>(),
  'instances:remove': takes({ id: text(), deleteFiles: optional(flag()) }).gives<InstanceChangeResult>(),
  'instances:select': takes({ id: text() }).gives<InstanceSelectReply>(),
  'instances:pickIcon': gives<IconPick>(),

  'versions:manifest': takes({ force: optional(flag()) }).gives<VersionListing>(),
  'versions:search': takes({
    query: text({ maxLength: 64 }),
    force: optional(flag()),
  }).gives<VersionListing>(),
  /** With an id, that version is chosen for an instance, or the selected one. Without one, the reply suggests some. */
  'versions:pick': takes({ id: optional(text()), instanceId: optional(text()) }).gives<
    VersionSuggestions | VersionPicked
  >(),
  'versions:installed': takes({ id: optional(text()) }).gives<InstalledVersions>(),
  'versions:verify': takes({ id: optional(text()), version: optional(text()) }).gives<VerifyReport>(),
  'versions:install': takes({ payload: record<VersionInstallRequest>() }).gives<VersionInstallResult>(),
  'versions:cancel': takes({ jobId: text() }).gives<JobCancelReply>(),

  'loader:status': takes({ id: optional(text()) }).gives<LoaderStatusReply>(),
  'loader:install': takes({
    id: optional(text()),
    loaderVersion: optional(text({ maxLength: 32 })),
  }).gives<LoaderInstallReply>(),

  'java:detect': takes({ force: optional(flag()) }).gives<JavaDetection>(),
  'java:validate': takes({ path: text({ maxLength: 1024 }) }).gives<JavaReply>(),
  'java:browse': gives<JavaBrowseReply>(),
  'java:installRuntime': takes({ major: numeric({ min: 8, max: 30 }) }).gives<RuntimeInstallReply>(),

  'play:launch': takes({ payload: optional(record<LaunchRequest>()) }).gives<LaunchResult>(),
  'play:kill': gives<KillResult>(),
  'play:status': gives<GameStatus>(),

  'stats:summary': gives<StatsSummary>(),
  'stats:reset': gives<StatsSummary>(),
  'stats:badges': gives<BadgesReply>(),

  'telemetry:report': takes({
    kind: text({ values: REPORT_KINDS }),
    data: optional(record<Fields>()),
  }).gives<ReportResult>(),
  'telemetry:preview': takes({ kind: text({ values: REPORT_KINDS }) }).gives<TelemetryPreview>(),
  'telemetry:announcements': takes({ force: optional(flag()) }).gives<AnnouncementsReply>(),
  'telemetry:versionPolicy': takes({ force: optional(flag()) }).gives<VersionPolicy>(),
  'telemetry:health': gives<ServiceHealth>(),

  'net:status': gives<NetStatus>(),
  'net:check': gives<NetStatus>(),

  'discord:status': gives<DiscordStatusReply>(),
  'discord:link': gives<DiscordLinkReply>(),
  'discord:cancel': gives<DiscordStatus>(),
  'discord:unlink': gives<DiscordStatus>(),
  'discord:refresh': gives<DiscordRefreshReply>(),

  'updater:check': takes({ silent: optional(flag()) }).gives<UpdaterState>(),
  'updater:download': gives<UpdaterState>(),
  'updater:install': gives<{ installing: true }>(),

  'diag:logWrite': takes({
    level: text({ values: LOG_LEVELS }),
    scope: text({ maxLength: 64 }),
    message: text({ maxLength: 4096 }),
  }).gives<{ logged: true }>(),
  'diag:report': gives<{ file: string; bytes: number }>(),
  'diag:openDevTools': gives<{ opened: true }>(),
  'diag:cacheSize': gives<CacheSizes>(),
  'diag:clearCache': gives<CacheClearResult>(),
}

/**
 * An event has one spec where a request has a list. `event:state` becomes `{ name: 'patch', type:
 * 'record' }`, and events that give no name use `payload`. This table has no annotation either, so
 * that `EventChannel` and `Events` can read its keys and payload types.
 */
const PUSHES = {
  'event:state': pushes<StatePatch>('patch'),
  'event:toast': pushes<ToastPayload>('toast'),
  'event:nav': pushes<NavigationRequest>('target'),
  'event:modProgress': pushes<ModProgressEvent>(),
  'event:download': pushes<DownloadEvent>(),
  'event:gameLog': pushes<GameLogEvent>(),
  'event:gameState': pushes<GameStateEvent>(),
  'event:loginFlow': pushes<LoginFlowEvent>(),
  'event:serverPing': pushes<ServerEvent>(),
  'event:updater': pushes<UpdaterState>(),
  'event:telemetry': pushes<TelemetryContext>(),
  'event:settings': pushes<SettingsDocument>(),
  'event:shell': pushes<{ maximized: boolean }>(),
  /** The player is closing the window while a game is running. */
  'event:closing': pushes<Record<never, never>>(),
  'event:entitlements': pushes<EntitlementSnapshot>(),
  'event:scanProgress': pushes<ScanEvent>(),
  'event:net': pushes<NetStatus>(),
  'event:modBisect': pushes<BisectReply>(),
  'event:discord': pushes<LinkEvent>(),
}

/**
 * A union of the keys of the table, so adding a row there adds the channel here, and a misspelt
 * channel name is a compile error wherever this type is asked for.
 */
export type RequestChannel = keyof typeof REQUESTS
export type EventChannel = keyof typeof PUSHES
/**
 * `args` is declared optional, so its type includes `undefined`, which `NonNullable` takes away. A
 * request without parameters gets an object type without keys.
 */
export type RequestArgs<C extends RequestChannel> = NonNullable<(typeof REQUESTS)[C]['args']>
/**
 * Infers the reply from `Request` instead of using `NonNullable` on the field, because `null` can
 * be a real reply. `instances:leftover` gives `InstanceLeftover | null`, and `NonNullable` would
 * drop the `null`. It would also turn the `unknown` of `shell:command` into `{}`.
 */
export type RequestReply<C extends RequestChannel> =
  (typeof REQUESTS)[C] extends Request<infer _, infer Reply> ? Reply : never
/**
 * Maps each event to what it carries. `NonNullable` only removes the `undefined` of the optional
 * field, since no payload in the table is `null`. `Events['event:shell']` is `{ maximized: boolean
 * }`.
 */
export type Events = { [C in EventChannel]: NonNullable<(typeof PUSHES)[C]['payload']> }

/** The parameters of each request. */
export const INVOKE: Readonly<Record<string, readonly ArgSpec[]>> = Object.fromEntries(
  Object.entries(REQUESTS).map(([channel, { parameters }]) => [channel, parameters]),
)
/**
 * The same object as `PUSHES`, not a copy, seen through a type without the payloads. Its keys are
 * the known event names, whereas `INVOKE` can be indexed with any text, and a name that isn’t in
 * it gives `undefined` although the type doesn’t say so.
 */
export const EVENTS: Readonly<Record<EventChannel, ArgSpec>> = PUSHES

/** What every reply to the page is wrapped in. */
export type IpcReply<T = unknown> =
  { ok: true; data: T | null } | { ok: false; code: string | number; message: string }
