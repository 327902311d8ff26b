import { SETTINGS_DEFAULTS } from '../../../shared/defaults.js'
import { isPlainObject } from '../../../shared/objects.js'
import type { AccountList, EntitlementContext, LoginFlowEvent } from '../../../shared/records/accounts.js'
import type { BisectStatus } from '../../../shared/records/bisect.js'
import type { DiscordStatusReply } from '../../../shared/records/discord.js'
import type { InstanceList, InstanceView } from '../../../shared/records/instances.js'
import type { GameStoppedEvent, LaunchState, RunningGameStatus } from '../../../shared/records/launch.js'
import type { ModProgressEvent } from '../../../shared/records/mods.js'
import type { NetStatus } from '../../../shared/records/network.js'
import type { ScanEvent } from '../../../shared/records/scan.js'
import type { PingResult } from '../../../shared/records/servers.js'
import type {
  PerformanceProfile,
  SettingsDocument,
  SettingsPatch,
  SettingsSection,
} from '../../../shared/records/settings.js'
import type {
  AppInfo,
  ModsRoot,
  PageId,
  ShellRoot,
  ShellState,
  ToastKind,
} from '../../../shared/records/shell.js'
import type { BadgeRow, StatsSummary } from '../../../shared/records/stats.js'
import type { TelemetryContext } from '../../../shared/records/telemetry.js'
import type { UpdaterSnapshot } from '../../../shared/records/updater.js'
import type { DownloadEvent } from '../../../shared/records/versions.js'
import type { WallpaperState } from '../../../shared/records/wallpaper.js'
import type { BridgeApi } from '../core/ipc.js'
import { Store, type StorePatch, type ValueAt } from '../core/store.js'
import { error as errorToast, type ToastAction } from '../core/toast.js'
import { messageOf, setPath } from '../core/util.js'

export { debounce as debounced } from '../core/util.js'

/** The game's latest state. Only `running` is reliable: the rest may be left over from an earlier run. */
export interface PlayRoot
  extends Partial<Omit<RunningGameStatus, 'running'>>,
    Partial<Omit<GameStoppedEvent, 'type' | 'state' | 'instanceId' | 'captureFile'>> {
  running: boolean
  type?: string
  state?: LaunchState
  /** ms since the epoch. */
  at?: number
  error?: string
}

/** All events of one job, merged. */
export interface DownloadJob extends DownloadEvent {
  /** Time of the latest event, in ms since the epoch. */
  at: number
  /** No event has arrived for a while. */
  waits?: boolean
}

export interface NotificationInput {
  /** If there is an item with this id already, nothing changes. */
  id: string
  kind?: ToastKind
  title: string
  /** Plain text. */
  message?: string
  /** ms since the epoch, now by default. */
  at?: number
  icon?: string
  /** The page that a click opens. */
  page?: PageId
  /** The action that a click runs instead. */
  action?: ToastAction
  params?: Readonly<Record<string, unknown>>
  /** The instance that the page opens for. */
  instance?: Pick<InstanceView, 'id' | 'name'>
  celebrate?: boolean
}

/** An item in the notification centre. */
export interface NotificationItem extends NotificationInput {
  kind: ToastKind
  at: number
  icon: string
  /** The player has opened the tray since the item arrived. */
  read: boolean
}

/** Everything the page knows. Roots without a value yet are empty records. */
export interface ClientState {
  /** The first snapshot has arrived. */
  ready: boolean
  app: Partial<AppInfo>
  settings: SettingsDocument
  profile: Partial<PerformanceProfile>
  shell: ShellRoot
  instances: InstanceList
  accounts: AccountList
  play: PlayRoot
  stats: Partial<StatsSummary>
  /** Mods of the selected instance. */
  mods: Partial<ModsRoot>
  bisect: BisectStatus | null
  servers: { count: number; favourites: number }
  /** Latest ping of each server, by server id. */
  serverPings: Record<string, PingResult | null>
  /** ms since the epoch. */
  serverPingAt?: number
  /** Running and recent jobs, by job key. */
  downloads: Record<string, DownloadJob>
  modProgress: ModProgressEvent | null
  scanProgress: ScanEvent | null
  loginFlow: LoginFlowEvent | null
  updater: Partial<UpdaterSnapshot>
  discord: Partial<DiscordStatusReply>
  telemetry: Partial<TelemetryContext>
  lastTelemetry?: TelemetryContext
  badges: BadgeRow[]
  sections: SettingsSection[]
  entitlements: Pick<EntitlementContext, 'admin' | 'source' | 'reason'> & Partial<EntitlementContext>
  wallpaper: WallpaperState | null
  net: Pick<NetStatus, 'online' | 'checkedAt'> & Partial<NetStatus>
  api: { base?: string }
  /** Newest first. Missing until there is one. */
  notifications?: NotificationItem[]
}

/** A path inside the settings, with or without `settings.` in front. */
type SettingAt<P extends string> = ValueAt<SettingsDocument, P extends `settings.${infer Rest}` ? Rest : P>
type ShellAt<P extends string> = ValueAt<ShellRoot, P extends `shell.${infer Rest}` ? Rest : P>

interface Edit {
  path: string
  value: unknown
  /** Shown in the store before the back end has confirmed it. */
  echo: boolean
}

export type Attempt<T> = { ok: true; value: T } | { ok: false; error: unknown }

const NO_REASON = 'No reason was given. Try again, or look in the log.'
const WRITE_BACK_DELAY = 180 // ms after the last edit of a burst

/** Requests that close this page or depend on the saved settings. Queued edits are sent before them. */
const AFTER_EDITS = [
  ['app', 'quit'],
  ['app', 'relaunch'],
  ['window', 'close'],
  ['updater', 'install'],
  ['shell', 'command'],
  ['play', 'launch'],
  ['settings', 'export'],
  ['settings', 'resetAll'],
  ['settings', 'resetSection'],
] as const

/** Settings that exist only once the player has made a choice: a document without them clears them. */
const OPTIONAL_APPEARANCE = { wallpaperOpacity: null, staticWallpaper: null }

/** Edits by path, newest last, so that the newest one wins where paths overlap. */
const queued = new Map<string, Edit>()
/** Edits on their way to the back end, oldest request first. */
const sent = new Set<readonly Edit[]>()
let flushTimer: ReturnType<typeof setTimeout> | null = null
let boundApi: BridgeApi | null = null

/** Keeps the player's own edits on top of whatever arrives, until the back end has answered them. */
class PageStore extends Store<ClientState> {
  override patch(partial: StorePatch<ClientState>): string[] {
    return super.patch(partial.settings ? { ...partial, settings: withEdits(partial.settings) } : partial)
  }
}

export const store: Store<ClientState> = new PageStore({
  ready: false,
  app: {},
  settings: SETTINGS_DEFAULTS,
  profile: {},
  shell: { page: 'home', collapsed: false, sections: {}, firstRun: true, maximized: false },
  instances: { list: [], selectedId: null, lastPlayedId: null },
  accounts: { accounts: [], activeId: null, active: null },
  play: { running: false },
  stats: {},
  mods: {},
  bisect: null,
  servers: { count: 0, favourites: 0 },
  serverPings: {},
  downloads: {},
  modProgress: null,
  scanProgress: null,
  loginFlow: null,
  updater: {},
  discord: {},
  telemetry: {},
  badges: [],
  sections: [],
  entitlements: { admin: false, source: 'none', reason: 'Not checked yet.' },
  wallpaper: null,
  net: { online: true, checkedAt: 0 },
  api: {},
})

// ---------------------------------------------------------------- the api

/** Stores the API for all modules, and sends queued edits before requests that depend on them. */
export function bindApi(api: BridgeApi): BridgeApi {
  for (const [area, action] of AFTER_EDITS) {
    const methods: object | undefined = api[area]
    const request: unknown = methods && Reflect.get(methods, action)
    if (!methods || typeof request !== 'function') continue
    Reflect.set(methods, action, async (...args: unknown[]) => {
      await flushSettings()
      return Reflect.apply(request, undefined, args)
    })
  }
  boundApi = api
  return api
}

/** Null until the page has started. */
export function getApi(): BridgeApi | null {
  return boundApi
}

// ---------------------------------------------------------------- reading

export function patch(partial: StorePatch<ClientState>): string[] {
  return store.patch(partial)
}

/** A setting by its path, `appearance.theme`; without one the whole document. */
export function settings(): SettingsDocument
export function settings<P extends string>(path: P): SettingAt<P>
export function settings(path?: string): unknown {
  return path ? store.get(below('settings', path)) : store.state.settings
}

export function shell<P extends string>(path: P): ShellAt<P> | undefined
export function shell<P extends string, F>(path: P, fallback: F): NonNullable<ShellAt<P>> | F
export function shell(path: string, fallback?: unknown): unknown {
  return store.get(below('shell', path), fallback)
}

/** The instance of that id, or the selected one. */
export function instance(id?: string | null): InstanceView | null {
  const { list, selectedId } = store.state.instances
  const wanted = id ?? selectedId
  return list.find(entry => entry.id === wanted) ?? null
}

/** The instance that a press of Play starts. */
export function playInstance(): InstanceView | null {
  const { list, lastPlayedId } = store.state.instances
  return instance() ?? list.find(entry => entry.id === lastPlayedId) ?? list[0] ?? null
}

export function activeAccount() {
  const { active, accounts } = store.state.accounts
  return active ?? accounts[0] ?? null
}

export function play(): PlayRoot {
  return store.get('play', { running: false })
}

export function badges(): BadgeRow[] {
  return store.get('badges', [])
}

export function isLowMemory(): boolean {
  return settings('performance.lowMemoryMode') === true
}

/** Reads the back end's state again. Returns null before the page has started. */
export async function refresh(): Promise<ShellState | null> {
  if (!boundApi) return null
  const state = await boundApi.shell.state()
  // The page itself decides what `shell` holds, and the player may have opened another page since the request.
  const { shell: _, ...others } = state
  patch(others)
  return state
}

/** Updates the play time. If the request fails, the pages keep their old figures. */
export async function readStatistics(): Promise<void> {
  const stats = await boundApi?.stats.summary().catch(() => null)
  if (stats) patch({ stats, badges: stats.badges })
}

// ---------------------------------------------------------------- changing settings

/**
 * Changes a setting. The page shows the change immediately, and edits in quick succession are sent together. With
 * `echo: false` the page waits until the back end has confirmed it.
 */
export function setSetting<P extends string>(
  path: P,
  value: SettingAt<P>,
  { immediate = false, echo = true }: { immediate?: boolean; echo?: boolean } = {},
): ReturnType<typeof flushSettings> | null {
  enqueue({ path, value, echo })
  if (immediate) return flushSettings()
  if (flushTimer !== null) clearTimeout(flushTimer)
  flushTimer = setTimeout(flushSettings, WRITE_BACK_DELAY)
  return null
}

/** Changes several settings in one request. Without `immediate` they wait for the next one. */
export function setSettings(
  edits: Iterable<readonly [path: string, value: unknown]>,
  { immediate = true }: { immediate?: boolean } = {},
): ReturnType<typeof flushSettings> | null {
  for (const [path, value] of edits) enqueue({ path, value, echo: true })
  return immediate ? flushSettings() : null
}

/** Sends the queued edits. Null when there were none or the back end refused them. */
export async function flushSettings(): Promise<{ changed: string[]; settings: SettingsDocument } | null> {
  if (flushTimer !== null) clearTimeout(flushTimer)
  flushTimer = null
  if (queued.size === 0 || !boundApi) return null
  const edits = [...queued.values()]
  queued.clear()
  sent.add(edits)
  try {
    const reply = await boundApi.settings.patch(applyEdits<SettingsPatch>({}, edits))
    sent.delete(edits)
    if (reply.settings) patch({ settings: reply.settings })
    return reply
  } catch (failure) {
    sent.delete(edits)
    errorToast('Couldn’t save your settings', messageOf(failure, NO_REASON))
    await refresh().catch(() => null)
    return null
  }
}

function enqueue(edit: Edit): void {
  queued.delete(edit.path)
  queued.set(edit.path, edit)
  if (edit.echo) patch({ settings: setPath(settings(), edit.path, edit.value) })
}

function withEdits(arrived: StorePatch<ClientState['settings']>): StorePatch<ClientState['settings']> {
  const document = isPlainObject(arrived.appearance)
    ? { ...arrived, appearance: { ...OPTIONAL_APPEARANCE, ...arrived.appearance } }
    : arrived
  const edits = [...sent, [...queued.values()]].flat()
  return applyEdits(
    document,
    edits.filter(edit => edit.echo),
  )
}

function applyEdits<T>(document: T, edits: readonly Edit[]): T {
  return edits.reduce((result, { path, value }) => setPath(result, path, value), document)
}

// ---------------------------------------------------------------- helpers

/** Waits for a request and shows a toast if it fails. Never rejects. */
export async function attempt<T>(
  promise: Promise<T>,
  { title = 'That didn’t work', silent = false }: { title?: string; silent?: boolean } = {},
): Promise<Attempt<T>> {
  try {
    return { ok: true, value: await promise }
  } catch (error) {
    if (!silent) errorToast(title, messageOf(error, NO_REASON))
    return { ok: false, error }
  }
}

function below(root: string, path: string): string {
  return path.startsWith(`${root}.`) ? path : `${root}.${path}`
}
