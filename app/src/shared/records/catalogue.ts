import type { ModInstallResult } from './mods.js'

export interface ModSearchQuery {
  query?: string
  /** The number of hits already shown. */
  offset?: number
}

/** What an instance needs from the catalogue. */
export interface ModrinthTarget {
  gameVersion: string | null
  /** Lower case. */
  loader: string
  /** The instance records no loader, so `loader` is the default. */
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

export interface ModSearchResult extends ModrinthTarget {
  hits: HitView[]
  /** All hits of the search, not only those of this page. */
  total: number
  offset: number
  pageSize: number
  cached: boolean
}

export interface ModrinthInstallRequest {
  projectId: string
  /** Without it the first compatible version is taken. */
  versionId?: string | null
}

export interface ModrinthInstallResult extends ModInstallResult {
  /** Names of the mods that were there but off, and that the new one needs. */
  switchedOn: string[]
  /** `name` is the title of the installed version. */
  project: { id: string; name: string }
  version: { id: string; number: string; file: string; url: string }
}
