import type { Playtime } from './stats.js'

export type AccountKind = 'microsoft' | 'session'

/** One skin of the game profile. */
export interface SkinEntry {
  id: string
  /** `ACTIVE` marks the one that is worn. */
  state: string
  url: string
  /** Arm model, `CLASSIC` or `SLIM`. */
  variant: string
}

export interface CapeEntry {
  id: string
  url: string
  alias: string
}

/** One stored account. Holds tokens: never leaves the back end. */
export interface AccountRecord {
  /** Game profile id. */
  id: string
  /** The same id, as the player's UUID. */
  uuid: string
  name: string
  accessToken: string
  refreshToken: string | null
  /** ms since the epoch; both are null for a pasted session. */
  tokenExpiresAt: number | null
  msTokenExpiresAt: number | null
  /** Xbox user id and user hash. */
  xuid: string | null
  uhs: string | null
  skins: SkinEntry[]
  activeSkin: SkinEntry | null
  cape: CapeEntry | null
  /** App-local address of the cached image. */
  avatar: string | null
  /** ms since the epoch. */
  lastLogin: number
  addedAt: number
  /** Absent on older records, which count as `microsoft`. */
  source?: AccountKind
  /** Last time the game services accepted a pasted session, ms since the epoch. */
  verifiedAt?: number
  /** When a pasted session says that it runs out, ms since the epoch. */
  sessionEndsAt?: number | null
  /** Nothing but a new sign-in helps. */
  needsSignIn?: boolean
}

/** What an update of an account may carry; members that are absent stay as stored. */
export type AccountPatch = Pick<AccountRecord, 'id'> & Partial<Omit<AccountRecord, 'id' | 'addedAt'>>

/** An account as the page sees it. */
export interface PublicAccount {
  id: string
  name: string
  uuid: string
  type: 'microsoft'
  source: AccountKind
  addedAt: number
  lastLogin: number
  skins: SkinEntry[]
  activeSkin: SkinEntry | null
  cape: CapeEntry | null
  avatar: string | null
  /** ms since the epoch. */
  expiresAt: number | null
  needsRefresh: boolean
  /** The sign-in is over, and only the player can begin a new one. */
  needsSignIn: boolean
}

export interface AccountList {
  accounts: PublicAccount[]
  activeId: string | null
  active: PublicAccount | null
}

// Signing in

export type LoginMode = 'window' | 'device'

export type LoginStatus =
  | 'starting'
  | 'waiting'
  | 'exchanging'
  | 'finishing'
  | 'done'
  | 'error'
  | 'expired'
  | 'declined'
  | 'cancelled'

/** One sign-in under way. Its secrets are kept elsewhere. */
export interface PublicLoginFlow {
  id: string
  mode: LoginMode
  status: LoginStatus
  cancelled: boolean
  /** ms since the epoch. */
  startedAt: number
  /** Window sign-in only. */
  redirectUri?: string
  /** Device sign-in only: the code that the player enters at the address. */
  userCode?: string
  verificationUri?: string
  intervalMs?: number
  /** ms since the epoch. */
  expiresAt?: number
  /** Microsoft's own instruction for the player. */
  message?: string
  /** Why the sign-in failed, expired or was declined. */
  error?: string
  /** Both are there once the sign-in is done. */
  account?: PublicAccount
  name?: string
}

export interface WindowLoginStart {
  flowId: string
  mode: 'window'
  status: 'waiting'
  expiresAt: number
}

export interface DeviceLoginStart {
  flowId: string
  mode: 'device'
  userCode: string
  verificationUri: string
  expiresAt: number
  intervalMs: number
  message?: string
}

export type LoginStart = WindowLoginStart | DeviceLoginStart

/** Reply of `accounts:beginLogin`; `configured` tells whether a Microsoft client id is set. */
export type LoginStartReply = LoginStart & { configured: boolean }

/** A cancelled sign-in may send its id and status alone. */
export type LoginFlowEvent = {
  type: 'login-flow'
  flowId: string
  status: LoginStatus
} & Partial<PublicLoginFlow>

export interface AccountsChangedEvent {
  type: 'accounts'
}

export interface RefreshFailedEvent {
  type: 'refresh-failed'
  id: string
  error: string
}

export type AccountEvent = AccountsChangedEvent | RefreshFailedEvent | LoginFlowEvent

// Requests of the page

export interface AccountChangeReply {
  account: PublicAccount
  accounts: AccountList
}

export interface AccountProfile {
  account: PublicAccount
  playtime: Playtime
}

export interface SkinChange {
  variant?: string
  /** `https:` address; the current skin's when absent. */
  url?: string
}

// The admin flag

/** Where the flag's value comes from: no check yet, the developer's override, the service, or a failed check. */
export type EntitlementSource = 'none' | 'override' | 'service' | 'failed'

export interface EntitlementSnapshot {
  admin: boolean
  source: EntitlementSource
  /** Sentence that explains the value. */
  reason: string
  /** ms since the epoch, 0 before the first check. */
  checkedAt: number
  /** Base address that the last check used. */
  api: string
  dev: boolean
}

export interface EntitlementContext extends EntitlementSnapshot {
  launcherId: string
  /** Base address that a check would use now. */
  baseUrl: string
}
