/** The published releases of the server mods, with a checked copy of each that is used. */
import { rmSync, statSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type {
  BrandPayloadsStatus,
  ManifestModEntry,
  RefreshResult,
  ReleaseEvent,
  ReleaseManifest,
  ReleaseResolution,
  ResolvedRelease,
  ServerModRelease,
} from '../../shared/records/server-mods.js'
import { messageOf } from '../util/errors.js'
import { hashFile } from '../util/hash.js'
import { downloadFile } from '../util/http/index.js'
import { fieldsOf, mapOf, memberOf, numberOf, textOf } from '../util/json.js'
import { Listeners } from '../util/listeners.js'
import { logger } from '../util/logger.js'
import { isDisabled } from './brand-mods/switch.js'
import { JsonStore } from './json-store.js'
import * as service from './network-service/index.js'
import { readManifest } from './network-service/replies.js'
import { paths } from './paths.js'
import { managedLabel, servesVersion } from './server-mod-names.js'

export interface WantedRelease {
  /** The game version. Without one, the service decides. */
  mc?: string | null
  loader?: string | null
}

export type EnsureResult = { file: string; fetched: boolean } | { file: null; error: string }

interface CachedJar {
  sha256: string
  file: string
  size: number
  /** Milliseconds since the epoch. */
  at: number
}

interface StoredManifest {
  manifest: ReleaseManifest
  at: number
}

interface BrandPayloadsFile {
  version: 1
  /** By release id. */
  cache: Record<string, CachedJar>
  /** Release id by mod id. */
  pinned: Record<string, string>
  /** The newest list, for any game version. */
  manifest: ReleaseManifest | null
  manifestAt: number | null
  /** The newest list for each game version and loader. */
  manifests: Record<string, StoredManifest>
  /** The last release that was announced, by mod id. */
  announced: Record<string, string>
}

/**
 * How long a launch waits for new releases, and how long if the service didn't answer the last time. What comes
 * later is used by the next launch.
 */
const PATIENCE_MS = 5000
const AWAY_PATIENCE_MS = 1000
/** Lists of releases are kept for this many game versions, the latest ones. */
const LISTS_KEPT = 5
const LATE: RefreshResult = { ok: false, error: 'The service is taking too long to answer.' }
const JAR = { algorithm: 'sha256', timeout: 20_000, retries: 1, isPatient: false }
const NAME_LENGTH = 80
const REFRESH_AFTER_START_MS = 4000
const DEFAULTS: BrandPayloadsFile = {
  version: 1,
  cache: {},
  pinned: {},
  manifest: null,
  manifestAt: null,
  manifests: {},
  announced: {},
}

const log = logger.scope('server mods')
const listeners = new Listeners<ReleaseEvent>('server mods')
/** Running refreshes, by game version and loader. */
const refreshes = new Map<string, Promise<RefreshResult>>()
/** The refreshes for which a launch waits. What they bring is used right away. */
const awaited = new Set<string>()
/** Releases that are being looked for or downloaded, by id. */
const fetching = new Map<string, Promise<EnsureResult>>()
/** Whether the last refresh failed or took too long. */
let isAway = false
let store: JsonStore<BrandPayloadsFile> | undefined

/** Subscribes to new releases that the next game gets. Each is emitted once, when it has been downloaded. */
export const on = listeners.add

export function init(): void {
  store = new JsonStore({
    file: paths.files.brandPayloads,
    defaults: DEFAULTS,
    debounceMs: 400,
    clean: readStored,
    onCorrupt: backup =>
      log.warn(`The releases of the server mods could not be read. The file is kept as ${backup}`),
  })
  store.load()
}

/** Deletes unused releases and looks for new ones, a moment after the start, when there is time for it. */
export function refreshSoon(): void {
  setTimeout(() => {
    try {
      prune()
    } catch (error) {
      log.warn(`Old releases could not be removed: ${messageOf(error)}`)
    }
    if (!isDisabled()) void refresh()
  }, REFRESH_AFTER_START_MS).unref()
}

/** Asks for the published releases and downloads those that are used. Never rejects. */
export function refresh(wanted: WantedRelease = {}): Promise<RefreshResult> {
  const key = keyOf(wanted)
  const running = refreshes.get(key)
  if (running) return running
  const started = refreshNow(wanted)
    .catch((cause): RefreshResult => {
      const error = messageOf(cause)
      if (!isAway) log.info(`The releases of the server mods could not be refreshed: ${error}`)
      isAway = true
      return { ok: false, error }
    })
    .finally(() => refreshes.delete(key))
  refreshes.set(key, started)
  return started
}

/**
 * The checked jars for a game version and loader. If the service doesn't answer in time, those that are here
 * already are used.
 */
export async function resolve(wanted: WantedRelease): Promise<ReleaseResolution> {
  const key = keyOf(wanted)
  awaited.add(key)
  const late = sleep(isAway ? AWAY_PATIENCE_MS : PATIENCE_MS, LATE, { ref: false })
  const result = await Promise.race([refresh(wanted), late])
  awaited.delete(key)
  if (result === LATE) isAway = true
  const known = opened().data.manifests[key]
  if (!known) return { releases: [], absent: [], source: 'missing' }
  const fetched = result.ok ? result.fetched : []
  const others = presentReleases(known.manifest, wanted.mc)
  const releases = [
    ...fetched,
    ...others.filter(({ modId }) => !fetched.some(release => release.modId === modId)),
  ]
  return {
    releases: releases.map(release => ({ ...release, fetched: false })),
    absent: Object.entries(known.manifest.mods)
      .filter(([modId]) => !releases.some(release => release.modId === modId))
      .flatMap(([modId, entry]) => fittingReleases(modId, entry, wanted.mc).map(named(modId))),
    source: result.ok ? 'fresh' : 'stored',
    at: known.at,
  }
}

export function status(): BrandPayloadsStatus {
  const { manifest, manifestAt, pinned, cache } = opened().data
  return {
    refreshedAt: manifestAt,
    available: manifest !== null,
    mods: Object.entries(manifest?.mods ?? {}).map(([modId, entry]) => {
      const current = pickRelease(modId, entry)
      return {
        modId,
        label: label(modId),
        pinned: pinned[modId] ?? null,
        current: current && {
          ...summaryOf(current),
          mcVersions: current.mcVersions ?? [],
          source: 'release',
        },
        options: entry.releases.map(release => ({
          ...summaryOf(release),
          retiredAt: release.retiredAt ?? null,
          active: release.active === true,
          local: cachedJar(cache[release.id]) !== null,
        })),
      }
    }),
    cachedJars: Object.values(cache).filter(jar => cachedJar(jar) !== null).length,
  }
}

/**
 * Keeps a mod at one release, beginning with the next launch. Without a release, the mod follows the newest
 * one again.
 */
export function pin(modId: string, releaseId: string | null): BrandPayloadsStatus {
  const { manifest, cache, pinned } = opened().data
  const { [modId]: _before, ...others } = pinned
  if (releaseId) {
    const releases = manifest?.mods[modId]?.releases ?? []
    const isKnown = releases.some(({ id }) => id === releaseId) || cachedJar(cache[releaseId])
    if (!isKnown) throw new Error('This release is no longer offered. Refresh the list and choose another.')
  }
  keep({ pinned: releaseId ? { ...others, [modId]: releaseId } : others })
  log.info(releaseId ? `${modId} stays on release ${releaseId}` : `${modId} follows the newest release`)
  return status()
}

/** Deletes cached jars that are no longer used. */
export function prune(): { pruned: number } {
  const { cache, pinned, manifest, manifests } = opened().data
  const known = [manifest, ...Object.values(manifests).map(entry => entry.manifest)]
  const current = known.flatMap(entry => Object.values(entry?.mods ?? {}).map(mod => mod.current?.id))
  const needed = new Set([...Object.values(pinned), ...current])
  const removed = new Set<string>()
  for (const [id, { file }] of Object.entries(cache)) {
    if (needed.has(id)) continue
    try {
      rmSync(file, { force: true })
      removed.add(id)
    } catch (error) {
      log.warn(`The release ${id} could not be deleted: ${messageOf(error)}`)
    }
  }
  if (removed.size > 0) {
    const left = Object.entries(opened().data.cache).filter(([id]) => !removed.has(id))
    keep({ cache: Object.fromEntries(left) })
    log.info(`Old releases of the server mods deleted: ${removed.size}`)
  }
  return { pruned: removed.size }
}

/** The name of a server mod for the player. */
export function label(modId: string): string {
  return managedLabel(`${modId}-`)
}

/** Downloads a release, unless its jar is in the cache. */
export function ensure(release: ServerModRelease): Promise<EnsureResult> {
  const running = fetching.get(release.id)
  if (running) return running
  const started = ensureNow(release)
    .catch((cause): EnsureResult => {
      const error = messageOf(cause)
      log.warn(`The release ${release.id} could not be downloaded: ${error}`)
      return { file: null, error }
    })
    .finally(() => fetching.delete(release.id))
  fetching.set(release.id, started)
  return started
}

async function refreshNow(wanted: WantedRelease): Promise<RefreshResult> {
  const manifest = await service.serverMods(wanted, isAway)
  const at = Date.now()
  const lists = Object.entries({ ...opened().data.manifests, [keyOf(wanted)]: { manifest, at } })
  const newest = lists.sort(([, one], [, other]) => other.at - one.at).slice(0, LISTS_KEPT)
  keep({ manifest, manifestAt: at, manifests: Object.fromEntries(newest) })
  const fetched = await ensureReleases(manifest, wanted.mc)
  isAway = false
  announce(fetched, awaited.has(keyOf(wanted)))
  return { ok: true, manifest, fetched }
}

/** Leaves out mods whose jar can't be downloaded. Then the packaged one is used. */
async function ensureReleases(manifest: ReleaseManifest, mc?: string | null): Promise<ResolvedRelease[]> {
  const ready: ResolvedRelease[] = []
  for (const [modId, entry] of Object.entries(manifest.mods)) {
    const release = pickRelease(modId, entry, mc)
    if (!release) continue
    const result = await ensure(release)
    if (result.file) ready.push({ ...named(modId)(release), file: result.file, fetched: result.fetched })
  }
  return ready
}

/** Of each mod the best release whose jar is in the cache. */
function presentReleases({ mods }: ReleaseManifest, mc?: string | null): ResolvedRelease[] {
  return Object.entries(mods).flatMap(([modId, entry]) => {
    for (const release of fittingReleases(modId, entry, mc)) {
      const file = cachedJar(opened().data.cache[release.id])
      if (file) return { ...named(modId)(release), file, fetched: false }
    }
    return []
  })
}

function named(modId: string) {
  return ({ id: releaseId, fileName, sha256 }: ServerModRelease) => ({
    modId,
    releaseId,
    ...(fileName && { fileName }),
    ...(sha256 && { sha256 }),
  })
}

/** The pinned release, or else the current one, but never one for another game version. */
function pickRelease(modId: string, entry: ManifestModEntry, mc?: string | null): ServerModRelease | null {
  const { pinned } = opened().data
  const isWanted = ({ id }: ServerModRelease) => id === pinned[modId] || id === entry.current?.id
  return fittingReleases(modId, entry, mc).find(isWanted) ?? null
}

/** All releases for a game version: the pinned one, the current one, then the others as the service lists them. */
function fittingReleases(
  modId: string,
  { releases, current }: ManifestModEntry,
  mc?: string | null,
): ServerModRelease[] {
  const pinned = releases.find(({ id }) => id === opened().data.pinned[modId])
  return [pinned, current, ...releases]
    .filter(release => release !== undefined && release !== null)
    .filter(({ mcVersions }) => !mc || servesVersion(mcVersions, mc))
}

async function ensureNow(release: ServerModRelease): Promise<EnsureResult> {
  const { id, fileName, sha256, size = 0, path } = release
  if (!sha256 || !path) throw new Error('The service names no digest or no address for it.')
  const known = opened().data.cache[id]
  const present = known?.sha256 === sha256 && cachedJar(known)
  if (present && (await hashFile(present, 'sha256')) === sha256) return { file: present, fetched: false }

  const name = `${clean(id)}-${clean(fileName ?? 'server-mod.jar').slice(-NAME_LENGTH)}`
  const file = join(paths.cache, 'server-mods', name)
  try {
    const { bytes } = await downloadFile(service.serviceAddress(path), file, { ...JAR, expectedHash: sha256 })
    const jar = { sha256, file, size: bytes || size, at: Date.now() }
    keep({ cache: { ...opened().data.cache, [id]: jar } })
  } catch (error) {
    await rm(file, { force: true }).catch(() => {})
    throw error
  }
  log.info(`The release ${id} is here: ${fileName ?? 'without a name'}`)
  return { file, fetched: true }
}

/** The path of the jar, if it still exists and is complete. */
function cachedJar(jar: CachedJar | undefined): string | null {
  return jar && statSync(jar.file, { throwIfNoEntry: false })?.size === jar.size ? jar.file : null
}

function announce(releases: readonly ResolvedRelease[], isUsedNow: boolean): void {
  const { announced, pinned } = opened().data
  const news = releases.filter(({ fetched, modId, releaseId }) => fetched && announced[modId] !== releaseId)
  if (news.length === 0) return
  keep({
    announced: {
      ...announced,
      ...Object.fromEntries(news.map(({ modId, releaseId }) => [modId, releaseId])),
    },
  })
  if (isUsedNow || isDisabled()) return
  for (const { modId, releaseId, fileName } of news) {
    // The player has chosen this one, so it is no news, and often an older one.
    if (pinned[modId] === releaseId) continue
    const at = Date.now()
    listeners.emit({ type: 'release-delivered', modId, releaseId, ...(fileName && { fileName }), at })
  }
}

function summaryOf({ id, fileName, channel, note, uploadedAt }: ServerModRelease) {
  return {
    id,
    fileName: fileName ?? null,
    channel: channel ?? null,
    note: note ?? null,
    uploadedAt: uploadedAt ?? null,
  }
}

function keyOf({ mc, loader }: WantedRelease): string {
  return `${mc ?? ''}|${loader ?? ''}`
}

function clean(name: string): string {
  return name.replace(/[^\w.-]/g, '_')
}

/** Damaged entries count as missing. The next refresh downloads them again. */
function readStored(file: BrandPayloadsFile): BrandPayloadsFile {
  return {
    version: 1,
    cache: mapOf(file.cache, readJar) ?? {},
    pinned: mapOf(file.pinned, textOf) ?? {},
    manifest: readManifest(file.manifest) ?? null,
    manifestAt: numberOf(file.manifestAt) ?? null,
    manifests:
      mapOf(file.manifests, value => {
        const manifest = readManifest(memberOf(value, 'manifest'))
        return manifest && { manifest, at: numberOf(memberOf(value, 'at')) ?? 0 }
      }) ?? {},
    announced: mapOf(file.announced, textOf) ?? {},
  }
}

function readJar(value: unknown): CachedJar | undefined {
  const fields = fieldsOf(value)
  const [sha256, file, size] = [textOf(fields?.sha256), textOf(fields?.file), numberOf(fields?.size)]
  if (!sha256 || !file || size === undefined) return undefined
  return { sha256, file, size, at: numberOf(fields?.at) ?? 0 }
}

/** Saved immediately, so that a crash loses nothing. Each member is replaced as a whole. */
function keep(changes: Partial<BrandPayloadsFile>): void {
  opened().replace({ ...opened().data, ...changes })
  opened().flush()
}

function opened(): JsonStore<BrandPayloadsFile> {
  if (!store) throw new Error('The releases of the server mods are not ready yet.')
  return store
}
