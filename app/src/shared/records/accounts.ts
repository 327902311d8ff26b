import type { Playtime } from './stats.js'

export type AccountKind = 'microsoft' | 'session'

/** One skin of the game profile. */
export interface SkinEntry {
  id: string
  /** `ACTIVE` if the player wears this skin. */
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

/** A stored account. It contains tokens, so it never leaves the back end. */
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
  /** Missing in older records, which count as `microsoft`. */
  source?: AccountKind
  /** When the game services last accepted a pasted session, in ms since the epoch. */
  verifiedAt?: number
  /** When a pasted session expires, in ms since the epoch. */
  sessionEndsAt?: number | null
  /** The player has to sign in again. */
  needsSignIn?: boolean
}

/** Changes to an account. Missing members keep their values. */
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
  /** The sign-in has expired, and the player has to sign in again. */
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

/** A sign-in in progress. Its secrets are stored elsewhere. */
export interface PublicLoginFlow {
  id: string
  mode: LoginMode
  status: LoginStatus
  cancelled: boolean
  /** ms since the epoch. */
  startedAt: number
  /** Only for a sign-in in a window. */
  redirectUri?: string
  /** Only for a sign-in with a code: the player enters it at this address. */
  userCode?: string
  verificationUri?: string
  intervalMs?: number
  /** ms since the epoch. */
  expiresAt?: number
  /** Microsoft's own instructions for the player. */
  message?: string
  /** Why the sign-in failed, expired or was declined. */
  error?: string
  /** Both are set once the sign-in is complete. */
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

/** Reply to `accounts:beginLogin`. `configured` says whether a Microsoft client id is set. */
export type LoginStartReply = LoginStart & { configured: boolean }

/** For a cancelled sign-in, only the id and the status may be set. */
export type LoginFlowEvent = {
  type: 'login-flow'
  flowId: string
  status: LoginStatus
} & Partial<PublicLoginFlow>

export interface AccountsChangedEvent {
  type: 'accounts'
}

/** The player has signed in with the account that plays, or has chosen another one. */
export interface LoginEvent {
  type: 'login'
  id: string
}

export interface RefreshFailedEvent {
  type: 'refresh-failed'
  id: string
  error: string
}

/** A service refused a longer sign-in, so the game starts with the old one. */
export interface RenewalRefusedEvent {
  type: 'renewal-refused'
  id: string
  name: string
  /** For the player. */
  error: string
}

export type AccountEvent =
  AccountsChangedEvent | LoginEvent | RefreshFailedEvent | RenewalRefusedEvent | LoginFlowEvent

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
  /** An `https:` address. If it is missing, the current skin is sent again. */
  url?: string
}

// The admin flag

/** Where the value comes from: not checked yet, a developer's setting, the service, or a failed check. */
export type EntitlementSource = 'none' | 'override' | 'service' | 'failed'

export interface EntitlementSnapshot {
  admin: boolean
  source: EntitlementSource
  /** Explains the value in a sentence. */
  reason: string
  /** ms since the epoch, 0 before the first check. */
  checkedAt: number
  /** Base address of the last check. */
  api: string
  dev: boolean
}

export interface EntitlementContext extends EntitlementSnapshot {
  launcherId: string
  /** Base address for the next check. */
  baseUrl: string
}
