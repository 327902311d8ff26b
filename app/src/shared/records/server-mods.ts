export type ServerModId = 'pelto-brand' | 'pelto-quests'

export interface BrandModsStatus {
  disabled: boolean
  /** An environment variable has switched them off for this run, whatever the player has chosen. */
  forcedOff: boolean
  reason: string | null
  /** When the player switched them off, in ms since the epoch. */
  since: number | null
  /** File names of the packaged jars. */
  payload: string[]
}

/** `at` is the time of the event in milliseconds since the epoch. */
export type BrandModsEvent = { at: number } & (
  | { type: 'switched-off'; reason: string }
  | { type: 'switched-on' }
  /** `removed` counts the jars that were moved away. `have` lists the game versions with server mods. */
  | { type: 'unserved-version'; instanceId: string; reason: string; removed: number; have: string[] }
  | { type: 'api-missing'; instanceId: string; reason: string; removed: number }
  /** `installed` and `refreshed` are file names. */
  | { type: 'synced'; instanceId: string; installed: string[]; refreshed: string[]; removed: number }
)

/** A published build, as the release service describes it. Only the id is always set. */
export interface ServerModRelease {
  id: string
  fileName?: string
  channel?: string
  note?: string
  /** Milliseconds since the epoch. */
  uploadedAt?: number
  mcVersions?: string[]
  active?: boolean
  /** Milliseconds since the epoch. */
  retiredAt?: number | null
  sha256?: string
  /** Bytes. */
  size?: number
  /** Path below the service's base address. */
  path?: string
}

export interface ManifestModEntry {
  releases: ServerModRelease[]
  current: ServerModRelease | null
}

export interface ReleaseManifest {
  /** By mod id. */
  mods: Record<string, ManifestModEntry>
}

/** A release whose checked jar is in the cache. */
export interface ResolvedRelease {
  modId: string
  releaseId: string
  file: string
  /** The jar's own name; missing if the release doesn't name one. */
  fileName?: string
  /** The digest that the service names. */
  sha256?: string
  /** The jar has just been downloaded. */
  fetched: boolean
}

export interface ReleaseResolution {
  releases: ResolvedRelease[]
  /** Releases of mods whose jar isn't here yet. An instance may still have one of them. */
  absent: Omit<ResolvedRelease, 'file' | 'fetched'>[]
  source: 'fresh' | 'stored' | 'missing'
  /** When the release list was downloaded; missing if there is none. */
  at?: number
}

export type RefreshResult =
  { ok: true; manifest: ReleaseManifest; fetched: ResolvedRelease[] } | { ok: false; error: string }

export interface ReleaseSummary {
  id: string
  fileName: string | null
  channel: string | null
  note: string | null
  uploadedAt: number | null
  mcVersions: string[]
  source: 'release'
}

export interface ReleaseOption {
  id: string
  fileName: string | null
  channel: string | null
  note: string | null
  uploadedAt: number | null
  retiredAt: number | null
  active: boolean
  /** The jar is in the cache. */
  local: boolean
}

export interface ModReleaseStatus {
  modId: string
  label: string
  /** Id of the release to which the player has pinned this mod. */
  pinned: string | null
  current: ReleaseSummary | null
  options: ReleaseOption[]
}

export interface BrandPayloadsStatus {
  /** When the stored release list was downloaded, in ms since the epoch. */
  refreshedAt: number | null
  available: boolean
  mods: ModReleaseStatus[]
  cachedJars: number
}

export interface ReleaseEvent {
  type: 'release-delivered'
  modId: string
  releaseId: string
  fileName?: string
  at: number
}

/** Reply to every request about server mods. */
export interface BrandStatus {
  mods: BrandModsStatus
  payloads: BrandPayloadsStatus
  /** Only set after a refresh. */
  refresh?: RefreshResult
}
