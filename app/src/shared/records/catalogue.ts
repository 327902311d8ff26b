import type { ModInstallResult, OtherVersions } from './mods.js'

export interface ModSearchQuery {
  query?: string
  /** How many hits are shown already. */
  offset?: number
}

/** What a mod must fit to run in an instance. */
export interface ModrinthTarget {
  gameVersion: string | null
  /** Lower case. */
  loader: string
  /** The instance has no loader yet, so `loader` is the default one. */
  loaderIsAssumed: boolean
}

/** One project found in the catalogue. */
export interface HitView {
  id: string
  slug: string
  title: string
  description: string
  author: string
  /** An https address. */
  icon: string | null
  downloads: number
  follows: number
  /** At most four. */
  categories: string[]
  /** Milliseconds since the epoch, 0 when unknown. */
  updated: number
}

export interface CatalogueHit extends HitView {
  /** It was installed from the catalogue for this game version, and its file is still there. */
  installed: boolean
}

export interface ModSearchResult extends ModrinthTarget {
  hits: CatalogueHit[]
  /** Number of all hits, not only of those on this page. */
  total: number
  offset: number
  pageSize: number
  cached: boolean
}

export interface ModrinthInstallRequest {
  projectId: string
  /** Without an id, the first suitable version is installed. */
  versionId?: string | null
}

export interface ModrinthInstallResult extends ModInstallResult {
  /** Names of installed mods that the new one needs, and that were switched on. */
  switchedOn: string[]
  /** Ids of all projects that the instance has now: the new mod, and those that it needs. */
  projects: string[]
  others: OtherVersions
  /** `name` is the title of the installed version. */
  project: { id: string; name: string }
  version: { id: string; number: string; file: string; url: string }
}
