import type { InstanceView } from './instances.js'
import type { LoaderRecord } from './loader.js'

// The catalogue

/** One version as the game maker's manifest lists it. */
export interface ManifestEntry {
  id: string
  /** `release`, `snapshot` and older kinds, as the manifest gives them. */
  type: string
  /** Date text. */
  releaseTime: string
  url: string
  sha1: string
}

export interface LatestVersions {
  release?: string
  snapshot?: string
}

export interface VersionManifest {
  latest: LatestVersions
  versions: ManifestEntry[]
  /** When the list was last downloaded or confirmed, ms since the epoch. */
  fetchedAt: number
  /** The answer did not come from a fresh download. */
  cached: boolean
  /** A refresh failed and the copy on disk was used. */
  stale?: boolean
  /** Why the refresh failed. */
  error?: string
}

export interface VersionEntry extends ManifestEntry {
  isLatest: boolean
  latestKind: 'release' | 'snapshot' | null
}

export interface VersionListing {
  latest: LatestVersions
  versions: VersionEntry[]
  cached: boolean
  stale: boolean
  /** ms since the epoch. */
  fetchedAt: number
  /** Number of matches before the list was cut; present for a search only. */
  total?: number
}

// Version documents

export interface OsRule {
  name?: string
  arch?: string
  /** Regular expression over the release text of the operating system. */
  version?: string
  /** Releases from `min` on and before `max`. */
  versionRange?: { min?: string; max?: string }
}

export interface VersionRule {
  /** `allow`; any other word disallows. */
  action: string
  os?: OsRule
  features?: Record<string, boolean>
}

/** The machine and the launch features that rules are tested against. */
export interface VersionRuleContext {
  os: { name: string; arch: string; version: string; platform: string }
  features: Record<string, boolean>
}

export interface FileDownload {
  url?: string
  sha1?: string
  /** Bytes. */
  size?: number
  /** Relative path, for libraries. */
  path?: string
}

/** Prefixes of archive entries that are left out when natives are extracted. */
export interface ExtractRule {
  exclude?: string[]
}

export interface VersionLibrary {
  /** Maven coordinate, group:artifact:version and optional classifiers. */
  name: string
  /** Base address of the library's own repository. */
  url?: string
  /** Loader profiles give digest and size beside the name. */
  sha1?: string
  size?: number
  rules?: VersionRule[]
  /** Classifier by operating system; may contain `${arch}`. */
  natives?: Record<string, string>
  downloads?: { artifact?: FileDownload; classifiers?: Record<string, FileDownload> }
  extract?: ExtractRule
}

export type VersionArgument = string | { rules?: VersionRule[]; value: string | string[] }

export interface AssetIndexReference extends FileDownload {
  id: string
  /** Bytes of all assets together. */
  totalSize?: number
}

export interface LoggingConfiguration {
  client?: { argument?: string; type?: string; file?: FileDownload & { id?: string } }
}

export interface JavaRequirement {
  component?: string
  majorVersion?: number
}

/**
 * A version document of the game maker, a loader profile in the same format, or a merged document that the
 * installer saved (there null stands for what no document of the chain gave).
 */
export interface VersionDocument {
  id: string
  inheritsFrom?: string | null
  type?: string
  time?: string | null
  releaseTime?: string | null
  mainClass?: string | null
  /** Id of the version whose client jar is used. */
  jar?: string | null
  assets?: string | null
  assetIndex?: AssetIndexReference | null
  downloads?: Record<string, FileDownload>
  logging?: LoggingConfiguration | null
  javaVersion?: JavaRequirement | null
  complianceLevel?: number
  libraries?: VersionLibrary[]
  arguments?: { game?: VersionArgument[]; jvm?: VersionArgument[] }
  /** Game arguments in one line, in documents before 1.13. */
  minecraftArguments?: string
  /** The same line in a merged document that was saved. */
  legacyArguments?: string | null
  /** Address that the document was downloaded from, and the SHA-1 digest of what came. */
  sourceUrl?: string
  sourceSha1?: string | null
  /** Set on a copy from the metadata cache, never stored. */
  cached?: boolean
}

/** A version merged with everything it inherits from. */
export interface ResolvedVersion {
  id: string
  type: string
  inheritsFrom: null
  /** Ids of the documents used, root first. */
  chain: string[]
  libraries: VersionLibrary[]
  /** Both lists are always there, empty for versions that predate them. */
  arguments: { game: VersionArgument[]; jvm: VersionArgument[] }
  legacyArguments: string | null
  logging: LoggingConfiguration | null
  mainClass: string | null
  jar: string | null
  assets: string | null
  assetIndex: AssetIndexReference | null
  javaVersion: JavaRequirement | null
  downloads: Record<string, FileDownload>
  complianceLevel: number
  releaseTime: string | null
  time: string | null
  /** Where the root document of the chain is cached. */
  rootDocumentPath: string
  /** Digest of the downloaded document; null for documents that came from elsewhere, as loader profiles do. */
  sourceSha1: string | null
}

// Downloads

export interface DownloadTask {
  url: string
  /** Absolute path of the file. */
  dest: string
  sha1?: string
  /** Declared bytes. */
  size?: number
  group?: string
  /** Display name; the base name of `dest` when absent. */
  label?: string
  optional?: boolean
  /** Carried along for whoever reads the failures. */
  name?: string
  relative?: string
}

export interface DownloadFailure extends DownloadTask {
  error: string
}

export interface DownloadGroup {
  id: string
  /** Numbers of files. */
  total: number
  completed: number
  failed: number
  /** Declared and received bytes. */
  bytes: number
  received: number
}

export interface FileCount {
  completed: number
  total: number
}

export interface ByteCount {
  received: number
  total: number
  /** 0 to 100, null while the total is unknown. */
  percent: number | null
}

export interface DownloadProgress {
  label: string
  files: FileCount
  bytes: ByteCount
  /** Bytes per second. */
  speed: number
  etaMs: number | null
  /** `percent` is a share of files, not of bytes. */
  groups: (DownloadGroup & { percent: number })[]
  /** Number of failed files. */
  failed: number
  done: boolean
}

export interface DownloadSummary {
  total: number
  completed: number
  /** Files that were already there. */
  cached: number
  fetched: number
  failed: DownloadFailure[]
  /** Received bytes. */
  bytes: number
  elapsedMs: number
  cancelled: boolean
  /** Why the rest was given up, for the player; absent when every file was tried. */
  stoppedBy?: string
}

// The install plan

export type FileGroup = 'client' | 'logging' | 'libraries' | 'natives' | 'assets'

export interface PlannedFile extends DownloadTask {
  name: string
  group: FileGroup
}

export interface PlannedNative extends PlannedFile {
  relative: string
  /** Variants of one library share a key. */
  key: string
  classifier: string
  /** Family of the processor, null when the classifier names none. */
  arch: string | null
  extract: ExtractRule | null
}

export interface InstallPlan {
  version: ResolvedVersion
  /** Id of the version whose client jar is run. */
  jarId: string
  context: VersionRuleContext
  libraries: PlannedFile[]
  nativeLibraries: PlannedNative[]
  /** Native libraries without a download for this machine. */
  skippedNatives: string[]
  clientJar: PlannedFile | null
  loggingConfig: PlannedFile | null
  javaVersion: JavaRequirement | null
}

// Installing

export interface AssetObject {
  /** SHA-1 digest. */
  hash: string
  size: number
}

export interface AssetIndex {
  /** Each with its name; several names can share one file. */
  objects: [name: string, object: AssetObject][]
  virtual?: boolean
  map_to_resources?: boolean
}

export interface AssetIndexResult {
  id: string
  /** Path of the index file. */
  file: string
  index: AssetIndex
  cached: boolean
}

export interface NativesResult {
  /** Folder that the natives were written to. */
  target: string
  extracted: number
  /** Files of an older extraction that were removed. */
  cleared: number
  signature: string
  files: string[]
}

export interface InstallSummary {
  version: string
  jarId: string
  chain: string[]
  mainClass: string | null
  assetIndex: string | null
  natives: NativesResult
  nativeCount: number
  skippedNatives: string[]
  /** Assets copied for versions that read them by name. */
  legacyAssets: number
  /** Numbers of files: planned, finished, already there, fetched. */
  files: number
  downloaded: number
  reused: number
  fetched: number
  /** Required files that could not be had. */
  failed: DownloadFailure[]
  optionalFailed: number
  /** Received and planned bytes. */
  bytes: number
  totalBytes: number
  elapsedMs: number
  javaVersion: JavaRequirement | null
  cancelled?: undefined
}

export interface InstallCancelled {
  cancelled: true
  version: string
}

export type InstallResult = InstallSummary | InstallCancelled

export interface InstallBreakdown {
  client: number
  libraries: number
  natives: number
  assets: number
}

export type InstallProgress =
  | { phase: 'plan'; label: string; version: string }
  | {
      phase: 'start'
      version: string
      /** Number of planned files and the sum of their sizes. */
      files: number
      bytes: number
      breakdown: InstallBreakdown
    }
  | ({ phase: 'download'; queueComplete: boolean } & Omit<DownloadProgress, 'done'>)
  /** `file` and `files` are there once a library has been handled. */
  | { phase: 'natives'; label: string; file?: string; files?: FileCount }
  | { phase: 'assets-index'; label: string }
  | { phase: 'profile'; label: string }
  | { phase: 'done'; summary: InstallSummary }

// Checking an installation

export interface VerifyIssue {
  /** Path on disk. */
  file: string
  name: string
  group: string
  /** Bytes. */
  size: number
  reason: string
}

/** The first issues and how many there are beyond them. */
export interface VerifySample {
  items: VerifyIssue[]
  more: number
}

export interface VerifyCount {
  count: number
  bytes: number
  sample: VerifySample
}

export interface NativesStatus extends VerifySample {
  expected: number
  missing: number
  /** A record of the extracted files was found. */
  recorded: boolean
}

export interface VerifyReport {
  ok: true
  version: string
  jarId: string
  chain: string[]
  javaVersion: JavaRequirement | null
  installed: boolean
  healthy: boolean
  checked: number
  intact: number
  missing: VerifyCount
  corrupt: VerifyCount
  natives: NativesStatus
  /** The instance's saved version document exists. */
  profile: boolean
  bytesToFetch: number
  elapsedMs: number
}

export interface VerifyProgress {
  phase: 'verify'
  label: string
  files: FileCount
}

/** What the final event of a check carries. */
export interface VerifySummary {
  /** Number of files checked. */
  files: number
  elapsedMs: number
  failed: []
  checked: true
  healthy: boolean
  /** Missing and corrupt files, natives included. */
  broken: number
}

// Jobs on the page

export type JobPhase =
  | 'plan'
  | 'start'
  | 'prepare'
  | 'loader'
  | 'download'
  | 'java'
  | 'natives'
  | 'assets-index'
  | 'verify'
  | 'profile'
  | 'done'
  | 'error'
  | 'cancelled'

/**
 * Progress of an install, a check or a runtime download as the page gets it. Every progress record of those
 * jobs fits in; a field means what the record of its phase says.
 */
export interface DownloadEvent {
  phase: JobPhase
  /** Absent on what a launch installs. */
  jobId?: string
  instanceId?: string
  /** Present on version installs, which `versions:cancel` can stop. */
  cancellable?: true
  /** Kind of the launch event that was passed on. */
  type?: 'progress' | 'java' | 'versionInstall'
  label?: string
  /** What went wrong, in phase `error`. */
  message?: string
  summary?: InstallSummary | VerifySummary
  version?: string
  files?: number | FileCount
  bytes?: number | ByteCount
  breakdown?: InstallBreakdown
  file?: string
  queueComplete?: boolean
  speed?: number
  etaMs?: number | null
  groups?: DownloadProgress['groups']
  failed?: number
  completed?: number
  total?: number
  percent?: number | null
  received?: number
  bytesPerSecond?: number
  cached?: boolean
}

// Requests of the page

export interface VersionInstallRequest {
  instanceId?: string
  version?: string
  /** Check the assets that are already there by their digests. */
  recheck?: boolean
}

export interface VersionInstallResult {
  jobId: string
  summary: InstallResult
}

export type JobCancelReply = { cancelled: true } | { cancelled: false; reason: string }

/** Versions to choose from. */
export interface VersionSuggestions {
  /** Id of the latest release. */
  suggested: string | null
  latest: LatestVersions
  versions: VersionEntry[]
}

/** Reply of `versions:pick` once a version was chosen. */
export interface VersionPicked {
  instance: InstanceView
}

export interface InstalledVersions {
  installed: string[]
  instanceId: string
  version: string
  loader: LoaderRecord | null
  /** The instance's version is installed. */
  ready: boolean
}
