/** The game's sounds, languages and pictures: thousands of small files that all versions share. */

import { statSync } from 'node:fs'
import { readdir, readFile } from 'node:fs/promises'
import { join, sep } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { MOJANG } from '../../../../shared/constants.js'
import { messageOf } from '../../../util/errors.js'
import { copyWhole, diskTrouble, sizeOf, writeWhole } from '../../../util/files.js'
import { hashBuffer, hashFile } from '../../../util/hash.js'
import { request } from '../../../util/http/index.js'
import { parseJson } from '../../../util/json.js'
import { logger } from '../../../util/logger.js'
import { isPlainObject } from '../../../util/objects.js'
import { mapLimit } from '../../../util/pool.js'
import * as instances from '../../instances.js'
import { paths } from '../../paths.js'
import type { AssetIndex, AssetIndexResult, AssetObject, PlannedFile, ResolvedVersion } from '../types.js'

export interface AssetIndexOptions {
  /** Downloads the index even if it exists. */
  refresh?: boolean
  signal?: AbortSignal
}

const log = logger.scope('install')
const FILES_AT_ONCE = 16
/** Maximum time for which the main thread is blocked. */
const SLICE_MS = 4

/**
 * The list of a version's assets. The stored one is used if its digest is still the published one, or if the
 * published one can't be had. Null if the version has no assets.
 */
export async function loadAssetIndex(
  { assetIndex, assets }: ResolvedVersion,
  { refresh = false, signal }: AssetIndexOptions = {},
): Promise<AssetIndexResult | null> {
  const id = assetIndex?.id ?? assets
  if (!id) return null
  const file = paths.within(join(paths.assets, 'indexes'), `${id}.json`)
  if (!file) throw new Error(`The list of assets has no valid name: ${id}`)

  const stored = refresh ? undefined : await readFile(file).catch(() => undefined)
  const known = stored && (await readIndex(stored, assetIndex?.sha1))
  if (known) return { id, file, index: known, cached: true }

  // Versions share lists, which are published anew now and then. So this one may come from another version.
  const older = stored && (await readIndex(stored, undefined))
  try {
    const { body, index } = await fetchIndex(id, assetIndex, { isPatient: !older, signal })
    // Saved unchanged, so that its digest can be checked again.
    await writeWhole(file, body)
    return { id, file, index, cached: false }
  } catch (error) {
    if (!older || signal?.aborted) throw error
    log.warn(`The new list of assets ${id} could not be loaded: ${messageOf(error)}`)
    return { id, file, index: older, cached: true }
  }
}

async function fetchIndex(
  id: string,
  assetIndex: ResolvedVersion['assetIndex'],
  { isPatient, signal }: { isPatient: boolean; signal: AbortSignal | undefined },
): Promise<{ body: Buffer; index: AssetIndex }> {
  const url = assetIndex?.url ?? `${MOJANG.pistonBase}mc/assets/${encodeURIComponent(id)}.json`
  const response = await request(url, {
    // With an older list, nobody should have to wait long.
    timeout: isPatient ? 30_000 : 8000,
    retries: isPatient ? 2 : 0,
    isPatient,
    needsBody: true,
    ...(signal && { signal }),
  })
  const body = await response.buffer()
  const index = await readIndex(body, assetIndex?.sha1)
  if (!index) throw new Error('The list of assets is damaged. Try again in a few minutes.')
  return { body, index }
}

/** Path of an asset, both in the folder of objects and on the server. */
export function assetPath(hash: string): string {
  return `${hash.slice(0, 2)}/${hash}`
}

/** One download for each different file, because several names can share one. */
export function* assetTasks({ index }: AssetIndexResult): Generator<PlannedFile & { sha1: string }, void> {
  const folder = objectsFolder()
  const seen = new Set<string>()
  for (const [name, { hash, size }] of index.objects) {
    if (seen.has(hash)) continue
    seen.add(hash)
    const url = MOJANG.resourcesBase + assetPath(hash)
    yield { name, group: 'assets', url, dest: objectFile(folder, hash), sha1: hash, size }
  }
}

/** The downloads whose file is missing or has the wrong size. */
export async function missingAssets(assets: AssetIndexResult): Promise<PlannedFile[]> {
  const missing: PlannedFile[] = []
  const folders = new Set(await readdir(objectsFolder()).catch(() => []))
  let pause = performance.now() + SLICE_MS
  for (const task of assetTasks(assets)) {
    // Reading a size takes microseconds. Asking another thread to do it would take much longer.
    const isThere =
      folders.has(task.sha1.slice(0, 2)) && statSync(task.dest, { throwIfNoEntry: false })?.size === task.size
    if (!isThere) missing.push(task)
    if (performance.now() < pause) continue
    await setImmediate()
    pause = performance.now() + SLICE_MS
  }
  return missing
}

/**
 * Copies assets for old versions, which find them by name: up to 1.5 in the game folder, later ones in a
 * folder of the index. Returns the number of copied files. Existing files stay, unless `recheck` finds that
 * they differ.
 */
export async function copyNamedAssets(
  instanceId: string,
  { id, index }: AssetIndexResult,
  { signal, recheck = false }: { signal?: AbortSignal; recheck?: boolean } = {},
): Promise<number> {
  if (!index.virtual && !index.map_to_resources) return 0
  const folder = index.map_to_resources
    ? join(instances.gamePath(instanceId), 'resources')
    : join(paths.assets, 'virtual', id)
  const objects = objectsFolder()
  const { results, errors } = await mapLimit(index.objects, FILES_AT_ONCE, async ([name, { hash }]) => {
    const target = paths.within(folder, name)
    if (signal?.aborted || !target || target === folder) return false
    const isThere = (await sizeOf(target)) !== undefined
    if (isThere && !(recheck && (await hashFile(target)) !== hash)) return false
    return copyAsset(objectFile(objects, hash), target)
  })
  const failure = errors.find(error => error !== undefined)
  if (failure) throw failure
  return results.filter(Boolean).length
}

function objectsFolder(): string {
  return join(paths.assets, 'objects')
}

function objectFile(folder: string, hash: string): string {
  return `${folder}${sep}${hash.slice(0, 2)}${sep}${hash}`
}

/** Returns false if there is nothing to copy. */
async function copyAsset(source: string, target: string): Promise<boolean> {
  try {
    await copyWhole(source, target)
    return true
  } catch (error) {
    const trouble = diskTrouble(error)
    if (trouble) throw new Error(trouble, { cause: error })
    return false
  }
}

/**
 * Undefined if this isn't an index with the expected digest. Pauses between long steps, so that other work
 * gets a turn.
 */
async function readIndex(body: Buffer, sha1: string | undefined): Promise<AssetIndex | undefined> {
  if (sha1 && hashBuffer(body) !== sha1) return undefined
  await setImmediate()
  const document = parseJson(body)
  if (!isPlainObject(document) || !isPlainObject(document.objects)) return undefined
  await setImmediate()
  const objects = Object.entries(document.objects).filter(isAsset)
  await setImmediate()
  return { objects, virtual: document.virtual === true, map_to_resources: document.map_to_resources === true }
}

/** The digest becomes part of a path, so it has to be checked. */
function isAsset(entry: [string, unknown]): entry is [string, AssetObject] {
  const [, object] = entry
  if (!isPlainObject(object)) return false
  const { hash, size } = object
  return typeof size === 'number' && typeof hash === 'string' && /^[0-9a-f]{40}$/.test(hash)
}
