/** What the installer and the launch hand to each other; none of it reaches the page. */
import type { AccountRecord } from '../../../shared/records/accounts.js'
import type { InstanceView } from '../../../shared/records/instances.js'
import type { RuntimeResolution } from '../../../shared/records/java.js'
import type { ServersDatResult } from '../../../shared/records/servers.js'
import type {
  DownloadFailure,
  DownloadProgress,
  DownloadTask,
  FileCount,
  InstallBreakdown,
  InstallSummary,
  JavaRequirement,
  LatestVersions,
  ManifestEntry,
} from '../../../shared/records/versions.js'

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

export interface VerifyProgress {
  phase: 'verify'
  label: string
  files: FileCount
}

// Starting

/** Everything a launch needs before anything is installed. */
export interface PreparedLaunch {
  instanceId: string
  instance: InstanceView
  /** Version or loader profile to install and start. */
  versionId: string
  plan: InstallPlan
  /** Its `java` is always set. */
  java: RuntimeResolution
  account: LaunchSpec['account']
  /** When the account's token was good for another minute, by `performance.now`. */
  accountAt: number
}

/** The finished command line of a launch. Holds the access token: never leaves the back end. */
export interface LaunchSpec {
  instanceId: string
  instance: InstanceView
  versionId: string
  version: ResolvedVersion
  javaResolution: RuntimeResolution
  /** Working folder of the game. */
  gameDirectory: string
  nativesDir: string
  /** Megabytes. */
  memory: { minMb: number; maxMb: number }
  resolution: { width: number; height: number; fullscreen: boolean }
  /** Without an account only the token is there, and empty. */
  account: Partial<AccountRecord> & Pick<AccountRecord, 'accessToken'>
  /** Class path, in order. */
  entries: string[]
  /** Every argument after the executable. */
  args: string[]
  demo: boolean
  /** The demo was wished for, but an account is used. */
  demoIgnored: boolean
  featuredServer: ServersDatResult
}
