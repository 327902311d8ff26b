/** `unknown` also if the jar couldn't be read. */
export type ModLoaderId = 'fabric' | 'quilt' | 'forge' | 'neoforge' | 'unknown'

export type FlagKind = 'client' | 'generic' | 'cracked' | 'utility'

/** `advisory` only shows a warning. `block` also keeps the jar switched off. */
export type FlagSeverity = 'advisory' | 'block'

/** A banned client that a jar was recognised as. */
export interface FlagHit {
  id: string
  label: string
  /** The pattern that matched. */
  evidence: string
  kind: FlagKind
  severity: FlagSeverity
}

/** A known, harmless package that a jar belongs to. */
export interface TrustedHit {
  id: string
  label: string
  what: string
  homepage: string | null
  license: string | null
  evidence: string
  /** The jar is identical to a published release, by its SHA-1. */
  exact: boolean
}

/** A row in the table of banned clients. Without `severity`, it blocks. */
export interface FlaggedClient {
  id: string
  label: string
  /** Lower-case words, with single spaces between them. */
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
  /** Folders in the jar, without a trailing slash. */
  namespaces: readonly string[]
  /** SHA-1 digests of published releases, in lower case. */
  sha1: readonly string[]
}

export interface ModRecord {
  /** The jar's current file name, not the mod's id. */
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
  /** The game versions that the mod declares, possibly as ranges. */
  mcVersions: string[]
  /** Ids of the mods that it needs. The game, its loader and Java aren't listed. */
  requires: string[]
  /** Other ids under which mods may require this one. */
  provides: string[]
  mixinCount: number
  classCount: number
  /** It brings blocks, items or parts of worlds, which get lost in worlds that are opened without it. */
  addsContent: boolean
  /** Address of the cached icon. */
  icon: string | null
  flagged: FlagHit | null
  trusted: TrustedHit | null
  /** The flag is severe enough to keep this jar switched off. */
  blocking: boolean
  /** The jar is `blocking` and switched off. */
  blocked: boolean
  enabled: boolean
  /** Bytes. */
  size: number
  /** Milliseconds since the epoch, with fractions. */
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

/** A mod in a list. If its jar couldn't be read, only the members in `AlwaysListed` are set. */
export type ListedMod = Pick<ModRecord, AlwaysListed> & Partial<Omit<ModRecord, AlwaysListed>>

/** Counts for the listed mods. Server mods are counted only in `managedCount`. */
export interface ModStats {
  count: number
  /** Changes whenever a file is added, removed, changed or renamed. */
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
  /** The mods folder; missing if it couldn't be read. */
  dir?: string
  /** Number of server mods, which aren't in the list; missing if the folder couldn't be read. */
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

/** All jars in the mods folder, including server mods. */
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
  /** The new file name. */
  id: string
  /** The old file name, if it has changed. */
  previous?: string
  changed: boolean
}

export interface BulkToggleResult {
  changed: number
  /** Mods that should have been enabled but stayed off. */
  blocked: number
  blockedNames: string[]
  /**
   * Mods that couldn't be switched, because their files couldn't be renamed. Some may also be counted above.
   */
  failed: { name: string; reason: string }[]
}

export interface ModRemoveResult {
  removed: string
  /** Full path of the file in the trash folder. */
  trash: string
}

/** Progress of copying a jar into the mods folder. */
export interface ModInstallProgress {
  name: string
  written: number
  total: number
  /** Which of the mods this is, counted from 1. */
  position: number
  /** How many there are. An archive is counted by itself. */
  count: number
}

/** Progress for the page. Every install ends with one `done` event, even if it fails. */
export interface ModProgressEvent extends ModInstallProgress {
  phase: 'copy' | 'done'
}

/** A flagged jar that has just been installed. */
export interface FlagNotice {
  instanceId: string
  /** The file name in the mods folder. */
  name: string
  display: string
  flag: FlagHit
  /** The pattern that matched. */
  signal: string
  /** The jar is installed, but switched off. */
  blocked: boolean
}

export interface ModInstallResult {
  installed: { name: string; blocked: boolean }[]
  duplicates: { name: string }[]
  /** How many of the `installed` mods are switched off. */
  blocked: number
  flagged: FlagNotice[]
  /** `source` is the name of the original file. */
  failed: { source: string; reason: string }[]
  /** Installed, but couldn't be read afterwards. */
  skipped: { name: string; reason: string }[]
  dir: string
}

/** Adds the new counts of the folder to a reply. */
export type WithModStats<T> = T & { stats: ModStats }

/** A version of a mod beside the one that was installed. */
export interface OtherVersion extends Pick<ListedMod, 'id' | 'displayName' | 'version'> {
  /** It's the newer one, so worlds lose what only it has added. */
  isMissed: boolean
}

export interface OtherVersions {
  /** They can't run in the instance's game. */
  switchedOff: OtherVersion[]
  /** The player should decide about these, because the game can use only one version of a mod. */
  stillOn: OtherVersion[]
}

export type ModInstallReply = WithModStats<ModInstallResult> & {
  instanceId: string
  mods: ListedMod[]
  others: OtherVersions
}

/** An enabled jar was recognised as a banned client and switched off. */
export interface ModFlaggedEvent {
  type: 'flagged'
  instanceId: string
  /** The new file name. */
  name: string
  /** The old file name. */
  replaces: string
  flag: FlagHit
}

export interface FolderChangeEvent {
  type: 'folder'
  instanceId: string
  stats: ModStats
  count: number
}

/** The player has brought a world into a running game that lacks mods for it. */
export interface ModsNeededEvent {
  type: 'needed'
  instanceId: string
  /** For the player. */
  world: string
  /** The names of some of them, for the player; null if they are for Forge, so that the game can't have them. */
  missing: string | null
}

/** The player has brought a world into a running game that is too old for it. */
export interface WorldTooNewEvent {
  type: 'tooNew'
  instanceId: string
  /** For the player. */
  world: string
}

/** The player has brought a world into a running game in which they would lose what they had with them there. */
export interface ThingsAtRiskEvent {
  type: 'things'
  instanceId: string
  /** For the player. */
  world: string
  /** Why, and what to do first, for the player. */
  reason: string
}

/** The player has opened a world that loses something in the running game. */
export interface WorldOpenedEvent {
  type: 'opened'
  instanceId: string
  /** For the player. */
  world: string
  /** The names of some mods that the game doesn't have; null if it is too old for the world. */
  missing: string | null
}

/** The player has installed mods that worlds from another launcher may need, and a game runs without them. */
export interface ModsTooLateEvent {
  type: 'tooLate'
  instanceId: string
  /** Some of the worlds, for the player. */
  world: string
  /** The names of some of the mods, for the player. */
  added: string
}

export type ModEvent =
  | ModFlaggedEvent
  | FolderChangeEvent
  | ModsNeededEvent
  | WorldTooNewEvent
  | ThingsAtRiskEvent
  | WorldOpenedEvent
  | ModsTooLateEvent
