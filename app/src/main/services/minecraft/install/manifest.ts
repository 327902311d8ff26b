/** The game maker's list of versions, and the document for each of them. */

import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { MOJANG } from '../../../../shared/constants.js'
import { FAILURES } from '../../../../shared/failures.js'
import type { ManifestEntry, VersionEntry, VersionListing } from '../../../../shared/records/versions.js'
import { CodedError, messageOf } from '../../../util/errors.js'
import { makeFolder, writeWhole } from '../../../util/files.js'
import { hashBuffer } from '../../../util/hash.js'
import { HttpError, type RequestOptions, request } from '../../../util/http/index.js'
import { fieldsOf, numberOf, parseJson, readJson } from '../../../util/json.js'
import { logger } from '../../../util/logger.js'
import { isPlainObject } from '../../../util/objects.js'
import { paths } from '../../paths.js'
import type { ResolvedVersion, VersionDocument, VersionLibrary, VersionManifest } from '../types.js'
import { readManifest, readVersionDocument } from './version-document.js'

export interface DocumentOptions {
  /** Either of these ignores the cached copy. */
  force?: boolean
  refresh?: boolean
  /** Folders with one folder per version. They are searched in order before anything is downloaded. */
  localDirs?: readonly string[]
  /** Address of the document, for versions that aren't in the list. */
  url?: string
}

type StoredManifest = Pick<VersionManifest, 'latest' | 'versions'>

interface ManifestMeta {
  /** When the list was last downloaded or confirmed, ms since the epoch. */
  fetchedAt: number
  /** When that was last tried. */
  triedAt: number
  etag: string | null
  lastModified: string | null
}

const FRESH_MS = 300_000
/** How long the stored list waits for a newer one, and how long if the player has asked for that. */
const PATIENCE_MS = 4000
const FORCED_PATIENCE_MS = 15_000
const REQUEST = { timeout: 20_000, retries: 2, needsBody: true }
/** For what the launcher can do without. */
const HURRIED_REQUEST = { timeout: 8000, retries: 0, needsBody: true }
const MAX_MATCHES = 400
const MAX_CHAIN = 8

const log = logger.scope('versions')
let memory: StoredManifest | null = null

/**
 * The list of versions, at most five minutes old unless the network fails. Rejects if there is no copy at
 * all.
 */
export async function getManifest(force = false): Promise<VersionManifest> {
  const meta = await readMeta()
  const { fetchedAt, triedAt } = meta
  const age = Date.now() - triedAt
  if (!force && age >= 0 && age < FRESH_MS) {
    const known = memory ?? (await readStoredManifest())
    if (known)
      return remember(known, { fetchedAt, cached: true, ...(triedAt > fetchedAt && { stale: true }) })
  }
  const stored = await readStoredManifest()
  // Without a stored copy, the answer "not modified" would be useless.
  if (!stored) {
    return fetchManifest({ ...meta, etag: null, lastModified: null }).catch(cause => {
      throw new Error(`The list of game versions can’t be loaded. ${messageOf(cause)}`, { cause })
    })
  }
  const refreshed = refreshManifest(stored, meta)
  const late = sleep(force ? FORCED_PATIENCE_MS : PATIENCE_MS, null, { ref: false })
  // A later answer is used the next time.
  return (await Promise.race([refreshed, late])) ?? remember(stored, { fetchedAt, cached: true, stale: true })
}

/** Never rejects: the stored list is better than none. */
async function refreshManifest(stored: StoredManifest, meta: ManifestMeta): Promise<VersionManifest> {
  try {
    return await fetchManifest(meta)
  } catch (error) {
    const triedAt = Date.now()
    const isConfirmed = error instanceof HttpError && error.status === 304
    const fetchedAt = isConfirmed ? triedAt : meta.fetchedAt
    // The time of the attempt counts, so that the pages don't wait for a dead network again and again.
    await writeJson(metaFile(), { ...meta, fetchedAt, triedAt }).catch(() => {})
    if (isConfirmed) return remember(stored, { fetchedAt, cached: true })
    const reason = messageOf(error)
    log.warn('The list of versions could not be refreshed, using the stored one', { reason })
    return remember(stored, { fetchedAt, cached: true, stale: true, error: reason })
  }
}

export async function listVersions(force = false): Promise<VersionListing> {
  const { latest, versions, cached, stale = false, fetchedAt } = await getManifest(force === true)
  const kindOf = (id: string): VersionEntry['latestKind'] => {
    if (id === latest.release) return 'release'
    return id === latest.snapshot ? 'snapshot' : null
  }
  return {
    latest,
    versions: versions.map(entry => {
      const latestKind = kindOf(entry.id)
      return { ...entry, isLatest: latestKind !== null, latestKind }
    }),
    cached,
    stale,
    fetchedAt,
  }
}

/** Versions whose id contains the query. A query that begins with `^` is a regular expression. */
export async function searchVersions(query: string, force = false): Promise<VersionListing> {
  const listing = await listVersions(force)
  const wanted = query.trim().toLowerCase()
  const pattern = wanted.startsWith('^') ? new RegExp(wanted, 'i') : null
  const matches = listing.versions.filter(({ id }) =>
    pattern ? pattern.test(id) : id.toLowerCase().includes(wanted),
  )
  return { ...listing, versions: matches.slice(0, MAX_MATCHES), total: matches.length }
}

/**
 * The document of a version: from the cache, a local folder, or the game maker. If the game maker has
 * replaced it, it is downloaded again; if that fails, the old one is used.
 */
export async function getVersionJson(id: string, options: DocumentOptions = {}): Promise<VersionDocument> {
  const name = versionFolder(id)
  const known =
    (options.force || options.refresh ? null : await readCached(name)) ??
    (await readLocal(name, options.localDirs ?? []))
  if (known && !(await isReplaced(known))) return known
  try {
    return await fetchDocument(name, options.url, known ? HURRIED_REQUEST : { ...REQUEST, isPatient: true })
  } catch (error) {
    if (!known) throw error
    log.warn(`The new document of version ${name} could not be loaded`, { reason: messageOf(error) })
    return known
  }
}

/** A version merged with everything it inherits from. Its own values come first. */
export async function resolveVersion(id: string, options: DocumentOptions = {}): Promise<ResolvedVersion> {
  const requested = await getVersionJson(id, options)
  const chain = await withAncestors(requested, options)
  const resolved: ResolvedVersion = {
    id,
    type: requested.type ?? 'release',
    inheritsFrom: null,
    chain: chain.map(document => document.id),
    libraries: [],
    arguments: { game: [], jvm: [] },
    legacyArguments: null,
    logging: null,
    mainClass: null,
    jar: null,
    assets: null,
    assetIndex: null,
    javaVersion: null,
    downloads: {},
    complianceLevel: 1,
    releaseTime: requested.releaseTime ?? null,
    gameReleaseTime: chain[0]?.releaseTime ?? null,
    time: requested.time ?? null,
    rootDocumentPath: cacheFile(versionFolder(chain[0]?.id ?? id)),
    sourceSha1: requested.sourceSha1 ?? null,
  }
  for (const document of chain) {
    resolved.mainClass = document.mainClass ?? resolved.mainClass
    resolved.jar = document.jar ?? resolved.jar
    resolved.assets = document.assets ?? resolved.assets
    resolved.assetIndex = document.assetIndex ?? resolved.assetIndex
    resolved.javaVersion = document.javaVersion ?? resolved.javaVersion
    resolved.logging = document.logging ?? resolved.logging
    resolved.complianceLevel = document.complianceLevel ?? resolved.complianceLevel
    resolved.legacyArguments =
      document.minecraftArguments ?? document.legacyArguments ?? resolved.legacyArguments
    resolved.libraries = mergeLibraries(resolved.libraries, document.libraries ?? [])
    resolved.arguments.game.push(...(document.arguments?.game ?? []))
    resolved.arguments.jvm.push(...(document.arguments?.jvm ?? []))
    Object.assign(resolved.downloads, document.downloads)
  }
  return resolved
}

/** The folder for metadata. Creates it if it is missing. */
export function metaDir(): string {
  makeFolder(join(paths.meta, 'versions'))
  return paths.meta
}

export function instanceVersionDir(instanceId: string, versionId: string): string {
  return join(paths.instanceVersions(instanceId), versionFolder(versionId))
}

/** The path of a version's document inside a folder of versions. */
export function documentPath(folder: string, versionId: string): string {
  const name = versionFolder(versionId)
  return join(folder, name, `${name}.json`)
}

/**
 * Turns a version id into a folder name, without characters that could lead elsewhere. Spaces stay, because
 * some versions are called `1.14 Pre-Release 5`.
 */
export function versionFolder(id: string): string {
  const name = id.replace(/[^A-Za-z0-9 ._-]/g, '').trim()
  if (name === '' || name === '.' || name === '..') throw new Error('The version has no valid id.')
  return name
}

/**
 * A library's name without its version. If a loader has another version of the same library, it replaces the
 * game's.
 */
export function libraryKey(coordinate: string): string | null {
  const [group, artifact, , ...classifier] = coordinate.split(':')
  return group && artifact ? [group, artifact, ...classifier].join(':') : null
}

async function withAncestors(
  requested: VersionDocument,
  { url: _, ...options }: DocumentOptions,
): Promise<VersionDocument[]> {
  const chain = [requested]
  let current = requested
  while (current.inheritsFrom && current.inheritsFrom !== current.id) {
    if (chain.length === MAX_CHAIN) {
      throw new Error(`Version ${requested.id} builds on too many other versions.`)
    }
    current = await getVersionJson(current.inheritsFrom, options)
    chain.unshift(current)
  }
  return chain
}

/**
 * Replaces inherited libraries by the document's own. Entries from the same document never replace each
 * other, because many versions list a library twice: once for macOS, and once for the rest.
 */
function mergeLibraries(inherited: VersionLibrary[], own: VersionLibrary[]): VersionLibrary[] {
  const ownByKey = new Map<string, VersionLibrary[]>()
  for (const library of own) {
    const key = libraryKey(library.name)
    if (key) ownByKey.set(key, [...(ownByKey.get(key) ?? []), library])
  }
  const merged = new Set<VersionLibrary>()
  for (const library of inherited) {
    const replacements = ownByKey.get(libraryKey(library.name) ?? '') ?? [library]
    for (const replacement of replacements) merged.add(replacement)
  }
  for (const library of own) if (libraryKey(library.name)) merged.add(library)
  return [...merged]
}

async function fetchManifest({ etag, lastModified }: ManifestMeta): Promise<VersionManifest> {
  const headers: Record<string, string> = {}
  if (etag) headers['if-none-match'] = etag
  if (lastModified) headers['if-modified-since'] = lastModified
  const response = await request(MOJANG.versionManifest, { ...REQUEST, headers })
  const reply = parseJson(await response.text())
  const manifest = readManifest(reply)
  if (!manifest)
    throw new Error('Your network may want you to sign in first. Open any web page in your browser.')
  const fetchedAt = Date.now()
  try {
    // Unchanged, because a later launcher may understand more of it. The same applies to all documents.
    await writeJson(manifestFile(), reply)
    await writeJson(metaFile(), {
      fetchedAt,
      triedAt: fetchedAt,
      etag: response.headers.get('etag'),
      lastModified: response.headers.get('last-modified'),
    })
  } catch (error) {
    // A full disk is no reason not to show the list.
    log.warn('The list of versions could not be saved', { reason: messageOf(error) })
  }
  return remember(manifest, { fetchedAt, cached: false })
}

function remember(
  manifest: StoredManifest,
  marks: Omit<VersionManifest, keyof StoredManifest>,
): VersionManifest {
  memory = { latest: manifest.latest, versions: manifest.versions }
  return { ...memory, ...marks }
}

async function readStoredManifest(): Promise<StoredManifest | null> {
  return readManifest(await readJson(manifestFile()))
}

async function readMeta(): Promise<ManifestMeta> {
  const meta = await readJson(metaFile())
  const { fetchedAt, triedAt, etag, lastModified } = isPlainObject(meta) ? meta : {}
  return {
    fetchedAt: numberOf(fetchedAt) ?? 0,
    triedAt: numberOf(triedAt) ?? numberOf(fetchedAt) ?? 0,
    etag: typeof etag === 'string' ? etag : null,
    lastModified: typeof lastModified === 'string' ? lastModified : null,
  }
}

async function readCached(name: string): Promise<VersionDocument | null> {
  const document = readVersionDocument(await readJson(cacheFile(name)))
  return document && { ...document, cached: true }
}

async function readLocal(name: string, folders: readonly string[]): Promise<VersionDocument | null> {
  for (const folder of folders) {
    const found = await readJson(documentPath(folder, name))
    const document = readVersionDocument(found)
    if (document?.id !== name) continue
    await writeJson(cacheFile(name), found).catch(() => {})
    return document
  }
  return null
}

/** Checked against the last known list of versions, without a request. */
async function isReplaced({ id, sourceSha1 }: VersionDocument): Promise<boolean> {
  if (!sourceSha1) return false
  memory ??= await readStoredManifest()
  const published = memory?.versions.find(entry => entry.id === id)?.sha1
  return Boolean(published) && published !== sourceSha1
}

async function fetchDocument(
  name: string,
  url: string | undefined,
  options: RequestOptions,
): Promise<VersionDocument> {
  const entry = url ? { url, sha1: '' } : await findEntry(name)
  const response = await request(entry.url, { ...options, expectJson: false })
  const body = await response.buffer()
  const sha1 = hashBuffer(body)
  if (entry.sha1 && entry.sha1 !== sha1) {
    throw new Error(`The description of version ${name} is damaged. Try again in a few minutes.`)
  }
  const reply = parseJson(body)
  const document = readVersionDocument(reply)
  if (!document) throw new Error(`The description of version ${name} can’t be used: it has no id.`)
  const source = { sourceUrl: entry.url, sourceSha1: sha1 }
  await writeJson(cacheFile(name), { ...fieldsOf(reply), ...source }).catch(error =>
    log.warn(`The description of version ${name} could not be saved`, { reason: messageOf(error) }),
  )
  return { ...document, ...source }
}

async function findEntry(name: string): Promise<ManifestEntry> {
  const isWanted = ({ id }: ManifestEntry) => id === name
  const { versions, cached } = await getManifest()
  // The version may be newer than the stored list.
  const entry =
    versions.find(isWanted) ?? (cached ? (await getManifest(true)).versions.find(isWanted) : undefined)
  if (!entry)
    throw new CodedError(
      FAILURES.version,
      `"${name}" is not a known version of the game. Choose another one.`,
    )
  return entry
}

function manifestFile(): string {
  return join(metaDir(), 'version_manifest.json')
}

function metaFile(): string {
  return join(metaDir(), 'version_manifest.meta.json')
}

function cacheFile(name: string): string {
  return join(metaDir(), 'versions', `${name}.json`)
}

function writeJson(path: string, value: unknown): Promise<void> {
  return writeWhole(path, JSON.stringify(value))
}
