import type { InstanceView } from './instances.js'
import type { LoaderRecord } from './loader.js'

// The catalogue

/** A version in the game maker's list. */
export interface ManifestEntry {
  id: string
  /** `release`, `snapshot` or an older kind, as in the game maker's list. */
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
  /** Number of all matches, of which only some are listed; only set for a search. */
  total?: number
}

export interface JavaRequirement {
  component?: string
  majorVersion?: number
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
  /** Name to display. By default, the file name of `dest`. */
  label?: string
  optional?: boolean
  /** Not used by the download itself, but included in its failures. */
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
  /** Expected and received bytes. */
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
  /** `percent` counts files, not bytes. */
  groups: (DownloadGroup & { percent: number })[]
  /** Number of failed files. */
  failed: number
  done: boolean
}

export interface NativesResult {
  /** The folder for the native libraries. */
  target: string
  extracted: number
  /** Number of files that were deleted because an older version had left them. */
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
  /** Number of assets that were copied, because old versions read them by name. */
  legacyAssets: number
  /** Numbers of files: planned, finished, existing and downloaded. */
  files: number
  downloaded: number
  reused: number
  fetched: number
  /** Required files that couldn't be downloaded. */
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

/** The first problems, and the number of further ones. */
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
  /** There is a list of the files that were unpacked. */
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

/** The content of a check's final event. */
export interface VerifySummary {
  /** Number of files checked. */
  files: number
  elapsedMs: number
  failed: []
  checked: true
  healthy: boolean
  /** Number of missing and damaged files, including native libraries. */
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
 * Progress of an install, a file check or a Java download, for the page. It combines the progress records of
 * all these jobs, so the meaning of a field depends on the phase.
 */
export interface DownloadEvent {
  phase: JobPhase
  /** Missing for installs that belong to a launch. */
  jobId?: string
  instanceId?: string
  /** Set for installs of a version, which `versions:cancel` can stop. */
  cancellable?: true
  /** Type of the launch event that this comes from. */
  type?: 'progress' | 'java' | 'versionInstall'
  label?: string
  /** The error, in phase `error`. */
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
  /** Also compare the digests of assets that exist already. */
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

/** Reply to `versions:pick` when a version was chosen. */
export interface VersionPicked {
  instance: InstanceView
}

export interface InstalledVersions {
  /** Versions and loader profiles that have a document in the instance. */
  installed: string[]
  /** Game versions whose files are installed, with or without a mod loader. */
  games: string[]
  instanceId: string
  version: string
  loader: LoaderRecord | null
  /** The instance's version is installed. */
  ready: boolean
}
