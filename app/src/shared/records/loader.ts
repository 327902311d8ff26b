/** The mod loader recorded on an instance. */
export interface LoaderRecord {
  /** `fabric`, or the word of a loader that the launcher does not manage and leaves alone. */
  type: string
  version: string
  gameVersion: string
  /** Id of the launch profile stored in the instance's versions folder. */
  profile: string
  /** Time of the loader's install, ms since the epoch. */
  at: number
  /** The three API fields are absent until the API step has run, and null when no build exists. */
  apiFile?: string | null
  apiVersion?: string | null
  apiGameVersion?: string | null
}

export interface LoaderVersion {
  version: string
  stable: boolean
  /** Maven coordinate. */
  maven: string | null
}

/** The newest Fabric API build for a game version. */
export interface FabricApiBuild {
  version: string
  url: string
  sha1: string | null
  /** Base name of the file. */
  name: string
}

export interface LoaderStatus {
  type: string | null
  version: string | null
  gameVersion: string | null
  profile: string | null
  /** The recorded profile exists on disk. */
  installed: boolean
  /** File name of the Fabric API jar. */
  api: string | null
  apiReady: boolean
  ready: boolean
}

export interface LoaderPlan {
  /** The loader must be installed before a launch. */
  needed: boolean
  reason: string
  /** Present when a loader is recorded that the launcher does not manage. */
  foreign?: true
}

export interface FabricInstallResult {
  ok: true
  profile: string
  loaderVersion: string
  gameVersion: string
  /** Number of libraries that the profile lists. */
  libraries: number
  /** File name of the Fabric API jar, null when that step did not succeed. */
  api: string | null
  apiSkipped: string | null
}

export interface FabricApiReady {
  ok: true
  file: string
  version: string | null
  /** File names of the jars moved aside; absent when nothing had to be done. */
  removed?: string[]
  unchanged?: true
}

export interface FabricApiMissing {
  ok: false
  reason: string
  removed?: string[]
}

export type FabricApiResult = FabricApiReady | FabricApiMissing

export interface LoaderStatusReply {
  status: LoaderStatus
  plan: LoaderPlan
  instanceId: string
}

export interface LoaderInstallReply {
  result: FabricInstallResult
  status: LoaderStatus
}
