/** The mod loader of an instance, as it is stored. */
export interface LoaderRecord {
  /** `fabric`, or the name of a loader that the launcher doesn't manage. */
  type: string
  version: string
  gameVersion: string
  /** Id of the launch profile in the instance's versions folder. */
  profile: string
  /** When the loader was installed, in ms since the epoch. */
  at: number
  /**
   * These three are missing until the Fabric API has been looked up, and null if there is none for this
   * version.
   */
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
  /** The launch profile exists on disk. */
  installed: boolean
  /** File name of the Fabric API jar. */
  api: string | null
  apiReady: boolean
  ready: boolean
}

export interface LoaderPlan {
  /** The loader has to be installed before the game starts. */
  needed: boolean
  reason: string
  /** Set if the instance has a loader that the launcher doesn't manage. */
  foreign?: true
}

export interface FabricInstallResult {
  ok: true
  profile: string
  loaderVersion: string
  gameVersion: string
  /** Number of libraries that the profile lists. */
  libraries: number
  /** File name of the Fabric API jar; null if it couldn't be installed. */
  api: string | null
  apiSkipped: string | null
}

export interface FabricApiReady {
  ok: true
  file: string
  version: string | null
  /** File names of older jars that were moved away; missing if there were none. */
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
