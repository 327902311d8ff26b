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
  /** Versions and loader profiles that the instance has a document of. */
  installed: string[]
  /** Game versions whose files are there, with a mod loader or without. */
  games: string[]
  instanceId: string
  version: string
  loader: LoaderRecord | null
  /** The instance's version is installed. */
  ready: boolean
}
