/** Types that the installer and the launch share. None of this reaches the page. */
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
import type { GameWorlds } from './worlds/played.js'

export interface VersionManifest {
  latest: LatestVersions
  versions: ManifestEntry[]
  /** When the list was last downloaded or confirmed, ms since the epoch. */
  fetchedAt: number
  /** The list wasn't just downloaded. */
  cached: boolean
  /** Refreshing failed, so the copy on disk was used. */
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
  /** Releases from `min` up to, but not including, `max`. */
  versionRange?: { min?: string; max?: string }
}

export interface VersionRule {
  /** `allow`; any other word means the opposite. */
  action: string
  os?: OsRule
  features?: Record<string, boolean>
}

/** The computer and the launch features that rules are tested against. */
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

/** Beginnings of archive entry names that are skipped when natives are unpacked. */
export interface ExtractRule {
  exclude?: string[]
}

export interface VersionLibrary {
  /** Maven coordinate, group:artifact:version and optional classifiers. */
  name: string
  /** Base address of the library's own repository. */
  url?: string
  /** Loader profiles put the digest and size next to the name. */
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
  /** Size of all assets together, in bytes. */
  totalSize?: number
}

export interface LoggingConfiguration {
  client?: { argument?: string; type?: string; file?: FileDownload & { id?: string } }
}

/**
 * A version document of the game maker, a loader profile in the same format, or a merged document that the
 * installer has saved. In the latter, null means that no document had this value.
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
  /** All game arguments in one line, in documents before 1.13. */
  minecraftArguments?: string
  /** The same line in a merged document. */
  legacyArguments?: string | null
  /** The address that the document was downloaded from, and the SHA-1 digest of the download. */
  sourceUrl?: string
  sourceSha1?: string | null
  /** Set if the document came from the cache, and never stored. */
  cached?: boolean
}

/** A version, merged with all documents it inherits from. */
export interface ResolvedVersion {
  id: string
  type: string
  inheritsFrom: null
  /** Ids of these documents, root first. */
  chain: string[]
  libraries: VersionLibrary[]
  /** Both lists always exist. They are empty for versions before them. */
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
  /** When the game itself came out. A mod loader's `releaseTime` is its own. */
  gameReleaseTime: string | null
  time: string | null
  /** Where the first document of the chain is cached. */
  rootDocumentPath: string
  /** Digest of the downloaded document; null if it wasn't downloaded, such as a loader profile. */
  sourceSha1: string | null
}

// Downloads

export interface DownloadSummary {
  total: number
  completed: number
  /** Number of files that existed already. */
  cached: number
  fetched: number
  failed: DownloadFailure[]
  /** Received bytes. */
  bytes: number
  elapsedMs: number
  cancelled: boolean
  /** Tells the player why the remaining files weren't tried; missing if all of them were. */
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
  /** Variants of the same library have the same key. */
  key: string
  classifier: string
  /** The processor that the classifier names, or null. */
  arch: string | null
  extract: ExtractRule | null
}

export interface InstallPlan {
  version: ResolvedVersion
  /** Id of the version whose client jar runs. */
  jarId: string
  context: VersionRuleContext
  libraries: PlannedFile[]
  nativeLibraries: PlannedNative[]
  /** Native libraries that have no download for this computer. */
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
  /** Pairs of name and file; several names can share one file. */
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
  /** `file` and `files` are set once a library has been unpacked. */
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
  /** The version or loader profile to install and start. */
  versionId: string
  plan: InstallPlan
  /** Its `java` is never null. */
  java: RuntimeResolution
  account: LaunchSpec['account']
  /** When the token was last known to be valid for another minute, as `performance.now` counts. */
  accountAt: number
}

/** The complete command line of a launch. It contains the access token, so it never leaves the back end. */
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
  /** Without an account, it only has an empty token. */
  account: Partial<AccountRecord> & Pick<AccountRecord, 'accessToken'>
  /** Class path, in order. */
  entries: string[]
  /** Every argument after the executable. */
  args: string[]
  demo: boolean
  /** The demo was requested, but the player is signed in. */
  demoIgnored: boolean
  featuredServer: ServersDatResult
  worlds?: GameWorlds
}
