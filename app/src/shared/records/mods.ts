/** `unknown` also stands for a jar that could not be read. */
export type ModLoaderId = 'fabric' | 'quilt' | 'forge' | 'neoforge' | 'unknown'

export type FlagKind = 'client' | 'generic' | 'cracked' | 'utility'

/** An `advisory` hit is shown, a `block` hit also keeps the jar switched off. */
export type FlagSeverity = 'advisory' | 'block'

/** The flagged client that a jar matches. */
export interface FlagHit {
  id: string
  label: string
  /** The pattern that matched. */
  evidence: string
  kind: FlagKind
  severity: FlagSeverity
}

/** The known, harmless package that a jar belongs to. */
export interface TrustedHit {
  id: string
  label: string
  what: string
  homepage: string | null
  license: string | null
  evidence: string
  /** The jar's SHA-1 is that of a published release. */
  exact: boolean
}

/** A row of the table of flagged clients; without a severity it blocks. */
export interface FlaggedClient {
  id: string
  label: string
  /** Lower-case words, each pattern with single blanks between them. */
  patterns: readonly string[]
  kind: FlagKind
  severity?: FlagSeverity
}

export interface TrustedPackage {
  id: string
  label: string
  what: string
  homepage: string
  license: string
  modId: string
  /** Folders in the jar, without a slash at the end. */
  namespaces: readonly string[]
  /** Of published releases, in lower case. */
  sha1: readonly string[]
}

export interface ModRecord {
  /** The jar's file name as it is now, not the mod id. */
  id: string
  /** Instance id, "/" and file name. */
  key: string
  fileName: string
  /** The file name without ".disabled". */
  baseName: string
  displayName: string
  /** Absent when the jar could not be read. */
  modId?: string | null
  version: string | null
  authors: string[]
  description: string
  loader: ModLoaderId
  /** Game versions as the mod declares them; may be ranges. */
  mcVersions: string[]
  /** Ids of the mods it can't run without; the game, its loader and Java are left out. */
  requires: string[]
  /** Further ids that it answers to, for mods that require it. */
  provides: string[]
  mixinCount: number
  classCount: number
  /** Address of the cached icon. */
  icon: string | null
  flagged: FlagHit | null
  trusted: TrustedHit | null
  /** The flag keeps this jar from being enabled. */
  blocking: boolean
  /** `blocking`, and switched off. */
  blocked: boolean
  enabled: boolean
  /** Bytes. */
  size: number
  /** Milliseconds since the epoch, fractions kept. */
  modified: number
  error: string | null
  /** Full path of the jar. */
  file: string
}

type AlwaysListed =
  | 'id'
  | 'fileName'
  | 'baseName'
  | 'displayName'
  | 'enabled'
  | 'loader'
  | 'flagged'
  | 'icon'
  | 'authors'
  | 'size'
  | 'error'

/** One row of a listing. A jar that could not be described has only the fields that are always there. */
export type ListedMod = Pick<ModRecord, AlwaysListed> & Partial<Omit<ModRecord, AlwaysListed>>

/** Counts of the listed mods; the server's own mods are in none of them but `managedCount`. */
export interface ModStats {
  count: number
  /** Another text whenever a file has come, gone, changed or got another name. */
  files: string
  enabled: number
  disabled: number
  bytes: number
  flagged: number
  /** Flagged jars that are kept switched off. */
  blocked: number
  /** Jars that are still being copied. */
  unfinished: number
  byLoader: Partial<Record<ModLoaderId, number>>
  /** The mods folder; absent when it could not be read. */
  dir?: string
  /** The server's own jars, left out of the list; absent when the folder could not be read. */
  managedCount?: number
}

export interface ModListResult {
  instanceId: string
  dir: string
  mods: ListedMod[]
  stats: ModStats
  /** The mods folder could not be read. */
  missing: boolean
}

/** Every jar in the mods folder, the server's own included. */
export interface ModCapacity {
  dir: string
  bytes: number
  count: number
}

export interface ModInspection extends ModRecord {
  entryCount: number
  mixinConfigs: string[]
  signaturesPresent: boolean
  /** The first two levels of the archive, at most 60 paths. */
  topLevel: string[]
}

export interface ModToggleResult {
  /** The file name after the change. */
  id: string
  /** The file name before; only when it changed. */
  previous?: string
  changed: boolean
}

export interface BulkToggleResult {
  changed: number
  /** Mods that stayed switched off although they were to be enabled. */
  blocked: number
  blockedNames: string[]
  /** Mods whose files could not be renamed, also among those above. */
  failed: { name: string; reason: string }[]
}

export interface ModRemoveResult {
  removed: string
  /** Full path of the file in the trash folder. */
  trash: string
}

/** Bytes copied so far of the jar that is being installed. */
export interface ModInstallProgress {
  name: string
  written: number
  total: number
}

/** What the page gets: every install, failed ones too, ends with one `done` record. */
export interface ModProgressEvent extends ModInstallProgress {
  phase: 'copy' | 'done'
}

/** A flagged jar among those just installed. */
export interface FlagNotice {
  /** The file name as it lies in the mods folder. */
  name: string
  display: string
  flag: FlagHit
  /** The pattern that matched. */
  signal: string
  /** The jar was put in place switched off. */
  blocked: boolean
}

export interface ModInstallResult {
  installed: { name: string; blocked: boolean }[]
  duplicates: { name: string }[]
  /** How many of `installed` were put in place switched off. */
  blocked: number
  flagged: FlagNotice[]
  /** `source` is the base name of the file that was offered. */
  failed: { source: string; reason: string }[]
  /** Installed, but unreadable afterwards. */
  skipped: { name: string; reason: string }[]
  dir: string
}

/** Replies to changes carry the counts of the folder after the change. */
export type WithModStats<T> = T & { stats: ModStats }

export type ModInstallReply = WithModStats<ModInstallResult> & { mods: ListedMod[] }

/** An enabled jar matched a blocking flag and was switched off. */
export interface ModFlaggedEvent {
  type: 'flagged'
  instanceId: string
  /** The new file name. */
  name: string
  /** The file name before. */
  replaces: string
  flag: FlagHit
}

export interface FolderChangeEvent {
  type: 'folder'
  instanceId: string
  stats: ModStats
  count: number
}

export type ModEvent = ModFlaggedEvent | FolderChangeEvent
