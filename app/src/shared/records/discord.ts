export interface DiscordLink {
  id: string
  username: string
  discriminator: string | null
  avatar: string | null
  /** Milliseconds since the epoch. */
  linkedAt: number
  /** The game account that was active when Discord was linked. */
  mc: { uuid: string; name: string } | null
  /** Names of the player's roles on the server. */
  roles: string[]
  rolesSyncedAt: number | null
}

export interface PendingLink {
  code: string
  url: string
  startedAt: number
  expiresAt: number
  /** The page has opened. Without a browser on this computer, the player has to open it elsewhere. */
  isOpen: boolean
}

export interface DiscordStatus {
  /** A client id is set. */
  configured: boolean
  linked: DiscordLink | null
  pending: PendingLink | null
  /** Roles are updated when the player earns badges. */
  roleSync: boolean
}

export type DiscordLinkReply =
  | { started: true; url: string; code: string; expiresAt: number; isOpen: boolean }
  | ({ started: false; reason: 'pending' } & PendingLink)

export type RoleSyncReason = 'not-linked' | 'role-sync-off' | 'not-a-member' | 'failed'

/** `granted`, `revoked` and `roles` are role names. */
export type RoleSyncResult =
  | { ok: true; granted: string[]; revoked: string[]; roles: string[] }
  | { ok: false; reason: RoleSyncReason; detail: string | null; inviteUrl: string | null }

export type DiscordRefreshReply = RoleSyncResult & { status: DiscordStatus }

export type LinkStatus = 'started' | 'linked' | 'expired' | 'cancelled' | 'declined'

export type LinkEvent =
  | { type: 'link'; status: 'started'; url: string; code: string; expiresAt: number }
  | { type: 'link'; status: 'linked'; user: DiscordLink; code: string }
  | { type: 'link'; status: Exclude<LinkStatus, 'started' | 'linked'>; code: string }
  | ({ type: 'roles' } & RoleSyncResult)
  | { type: 'unlinked' }

export interface PresenceStatus {
  enabled: boolean
  configured: boolean
  connected: boolean
  connecting: boolean
  /** Discord runs on this computer. */
  hasDiscord: boolean
  /** `game`, or `page:` and a page id; null for nothing. */
  showing: string | null
  /** What will be shown once connected, in the same form as `showing`. */
  wanted: string | null
}

/** Details for a page's activity. The service adds any that are missing. */
export interface PresenceContext {
  modCount?: number
  version?: string
}

export interface GamePresence {
  version?: string
  instanceName?: string
  loader?: string
  /** Name of the server that the game joins. */
  server?: string
  /** Milliseconds since the epoch. */
  startedAt: number
}

export type DiscordStatusReply = DiscordStatus & { presence: PresenceStatus }
