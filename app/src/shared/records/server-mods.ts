export type ServerModId = 'pelto-brand' | 'pelto-quests'

export interface BrandModsStatus {
  disabled: boolean
  /** Switched off by the environment for this run; the stored switch has no say. */
  forcedOff: boolean
  reason: string | null
  /** When the stored switch was turned off, milliseconds since the epoch. */
  since: number | null
  /** File names of the packaged jars. */
  payload: string[]
}

/** `at` is the time of the event in milliseconds since the epoch. */
export type BrandModsEvent = { at: number } & (
  | { type: 'switched-off'; reason: string }
  | { type: 'switched-on' }
  /** `removed` counts the jars taken out; `have` lists the game versions that are served. */
  | { type: 'unserved-version'; instanceId: string; reason: string; removed: number; have: string[] }
  | { type: 'api-missing'; instanceId: string; reason: string; removed: number }
  /** `installed` and `refreshed` are file names. */
  | { type: 'synced'; instanceId: string; installed: string[]; refreshed: string[]; removed: number }
)

/** One published build as the release service describes it; anything but the id may be missing. */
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

/** A release whose verified jar lies in the cache. */
export interface ResolvedRelease {
  modId: string
  releaseId: string
  file: string
  /** The jar's own name; absent when the release names none. */
  fileName?: string
  /** Downloaded just now. */
  fetched: boolean
}

export interface ReleaseResolution {
  releases: ResolvedRelease[]
  source: 'fresh' | 'stored' | 'missing'
  /** When the manifest used was fetched; absent without one. */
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
  /** Id of the release the player pinned. */
  pinned: string | null
  current: ReleaseSummary | null
  options: ReleaseOption[]
}

export interface BrandPayloadsStatus {
  /** When the stored manifest was fetched, milliseconds since the epoch. */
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

/** The reply of every request about the server's mods. */
export interface BrandStatus {
  mods: BrandModsStatus
  payloads: BrandPayloadsStatus
  /** Only after a refresh. */
  refresh?: RefreshResult
}
