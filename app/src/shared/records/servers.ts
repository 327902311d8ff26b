// Text of a server

export interface ChatStyle {
  /** `#` and six hexadecimal digits. */
  color?: string
  bold?: boolean
  italic?: boolean
  underline?: boolean
  strike?: boolean
  obfuscated?: boolean
}

export interface ChatSegment extends ChatStyle {
  text: string
}

// Pings

export type PingErrorCode =
  'InvalidAddress' | 'TimedOut' | 'NameNotResolved' | 'ConnectionRefused' | 'Unreachable'

export interface PlayerSample {
  name: string
  id: string | null
}

export interface ServerPlayers {
  online: number
  max: number
  sample: PlayerSample[]
}

export interface ServerModInfo {
  type: string | null
  mods: { id: string; version: string }[]
}

/** What a server says about itself. */
export interface ServerStatus {
  version: { name: string | null; protocol: number | null }
  players: ServerPlayers
  /** The message of the day. `text` has no formatting. */
  motd: { segments: ChatSegment[]; text: string }
  /** PNG as a data address. */
  favicon: string | null
  enforcesSecureChat: boolean
  previewsChat: boolean
  /** Missing for very old servers. */
  modInfo?: ServerModInfo | null
}

export interface OnlinePing extends ServerStatus {
  online: true
  host: string
  port: number
  /** The host that was contacted, taken from the SRV record if there is one. */
  address: string
  resolvedViaSrv: boolean
  /** Set if the server only answered the older kind of ping. */
  legacy?: true
  latencyMs: number
  /** ms since the epoch. */
  checkedAt: number
}

export interface OfflinePing {
  online: false
  /** Sentence for the player. */
  error: string
  errorCode: PingErrorCode
  checkedAt: number
  players: ServerPlayers
  /** These four are missing if the address is invalid. */
  host?: string
  port?: number
  address?: string
  resolvedViaSrv?: boolean
}

export type PingResult = OnlinePing | OfflinePing

// Saved servers

export interface ServerEntry {
  id: string
  name: string
  host: string
  port: number
  note: string
  tags: string[]
  favourite: boolean
  /** ms since the epoch. */
  addedAt: number
  /** ms since the epoch, 0 for never. */
  lastPlayed: number
}

/** A saved server with its last ping. */
export interface ServerView extends ServerEntry {
  ping: PingResult | null
}

/** A new server. The first of the four address fields that is set counts. */
export interface ServerInput {
  address?: string
  host?: string
  ip?: string
  hostname?: string
  port?: number | string
  name?: string
  note?: string
  /** A list, or one text with commas. */
  tags?: string[] | string
  favourite?: boolean
}

export interface ServerPatch {
  name?: string
  note?: string
  tags?: string[] | string | null
  favourite?: boolean
  address?: string
  /** Only counts together with an address. */
  port?: number | string
}

/** The result for any address, even if it isn't saved. */
export interface AdHocPing {
  host: string
  port: number
  /** `host:port`. */
  key: string
  ping: PingResult
  /** A saved server has the same host and port. */
  exists: boolean
}

export interface ServerPingedEvent {
  type: 'server'
  serverId: string
  server: ServerView
}

export interface AddressPingedEvent {
  type: 'address'
  /** `host:port`. */
  adHoc: string
  server: { id: string; name: string; host: string; port: number; ping: PingResult }
}

export interface AllPingedEvent {
  type: 'all'
  servers: ServerView[]
  /** ms since the epoch. */
  at: number
}

export type ServerEvent = ServerPingedEvent | AddressPingedEvent | AllPingedEvent

// The directory

export interface DirectoryEntry {
  name: string
  host: string
  port: number
  tags: string[]
  players?: number
  featured?: boolean
}

export interface ServerSearchResult {
  source: 'backend' | 'builtin'
  servers: DirectoryEntry[]
  /** Number of matches reported by the source. */
  total: number
}

// Requests of the page

export interface ServerListReply {
  servers: ServerView[]
  directory: DirectoryEntry[]
}

export interface ServerChangeReply {
  server: ServerView
  list: ServerView[]
}

export interface ServerRemoveReply {
  /** Id of the removed server. */
  removed: string
  list: ServerView[]
}

export type ServerPingReply =
  { server: ServerView; adHoc?: undefined } | { adHoc: AdHocPing; server?: undefined }

export interface ServerPingAllReply {
  servers: ServerView[]
  /** ms since the epoch. */
  at: number
}

export interface QuickConnectResult {
  /** The address that the instance will join when it starts. */
  address: string
  server: ServerView
  instanceId: string
}

// The game's own server list

/** What happened to the network's server in the game's own list. */
export type ServersDatResult = { file: string; entries: number } & (
  | { changed: true; reason?: undefined }
  | { changed: false; reason: 'disabled' | 'unreadable' | 'listed' | 'write-failed' }
)
