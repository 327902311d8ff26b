/**
 * The native libraries of a version, which differ between systems and processors. They are unpacked into the
 * instance.
 */

import { readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { NativesResult, NativesStatus, VerifyIssue } from '../../../../shared/records/versions.js'
import { makeFolder, sizeOf, writeWhole } from '../../../util/files.js'
import { hashBuffer, hashFile } from '../../../util/hash.js'
import { whenReleased } from '../../../util/held.js'
import { mapOf, textOf } from '../../../util/json.js'
import { logger } from '../../../util/logger.js'
import { isPlainObject } from '../../../util/objects.js'
import { isUnsafeEntry, ZipArchive, ZipError } from '../../../util/zip.js'
import { paths } from '../../paths.js'
import type { PlannedNative, VersionArgument } from '../types.js'
import { nativesSubdir } from './plan.js'

/** The record of what is in the natives folder. */
interface Marker {
  /** Empty while files are being replaced, because the folder can't be trusted then. */
  signature: string
  files: string[]
  /** Digests by file name. Records from older launchers have none. */
  digests: Record<string, string>
}

export interface ExtractOptions {
  version: string
  jvm: readonly VersionArgument[]
  /** Unpacks the libraries even if they exist. */
  force?: boolean
  onProgress?: (library: PlannedNative) => void
}

const MARKER = 'natives.json'
const NATIVE_FILE = /\.(dll|so|dylib|jnilib)$/i
const DEFAULT_EXCLUDE = ['META-INF/']
const MAX_SAMPLE = 20

const log = logger.scope('install')

/**
 * Fills an instance's natives folder with what a version needs. Does nothing if that was done before and all
 * files are still whole: after a power cut, the game would crash with half a library.
 */
export async function extractNatives(
  instanceId: string,
  libraries: readonly PlannedNative[],
  { version, jvm, force = false, onProgress }: ExtractOptions,
): Promise<NativesResult> {
  const folder = paths.instanceNatives(instanceId)
  const subfolder = nativesSubdir(jvm)
  const target = join(folder, subfolder)
  const signature = signatureOf(subfolder, libraries)
  const previous = await readMarker(folder)
  const result = { target, extracted: 0, cleared: 0, signature }
  if (!force && previous?.signature === signature) {
    const { missing, damaged } = await findBroken(folder, previous)
    if (missing.length + damaged.length === 0) {
      makeFolder(target)
      return { ...result, files: previous.files }
    }
  }

  const classifiers = libraries.map(library => library.classifier)
  const record = (state: Marker) => {
    const marker = { ...state, version, classifiers, at: new Date().toISOString() }
    return writeWhole(join(folder, MARKER), `${JSON.stringify(marker, null, 2)}\n`)
  }
  const written = new Map<string, string>()
  const old = previous?.files ?? []
  let complete = true
  makeFolder(target)
  await record({ signature: '', files: old, digests: {} })
  for (const file of old) {
    const path = paths.within(folder, file)
    if (path) await rm(path, { force: true })
  }
  for (const library of libraries) {
    const unpacked = await unpack(library, target)
    complete &&= unpacked !== null
    for (const [name, digest] of unpacked ?? [])
      written.set(subfolder ? `${subfolder}/${name}` : name, digest)
    onProgress?.(library)
  }
  const files = [...written.keys()].sort()
  await record({ signature: complete ? signature : '', files, digests: Object.fromEntries(written) })
  if (old.length > 0) log.info(`Replaced ${old.length} native libraries of an earlier version`)
  return { ...result, extracted: files.length, cleared: old.length, files }
}

/** Compares the natives folder with the record from when it was filled. */
export async function checkNatives(
  instanceId: string,
  libraries: readonly PlannedNative[],
): Promise<NativesStatus & { damaged: VerifyIssue[] }> {
  const folder = paths.instanceNatives(instanceId)
  const known = libraries.length > 0 ? await readMarker(folder) : undefined
  const files = known?.files ?? []
  const issue = (name: string, trouble: string): VerifyIssue => ({
    file: join(folder, name),
    name,
    group: 'natives',
    size: 0,
    reason: `This native library is ${trouble}.`,
  })
  const { missing, damaged } = known ? await findBroken(folder, known) : { missing: [], damaged: [] }
  return {
    expected: files.length,
    missing: missing.length,
    recorded: files.length > 0,
    items: missing.slice(0, MAX_SAMPLE).map(name => issue(name, 'missing')),
    more: Math.max(0, missing.length - MAX_SAMPLE),
    damaged: damaged.map(name => issue(name, 'damaged')),
  }
}

/**
 * Unpacks one library directly into the target folder, without subfolders. Returns the files with their
 * digests, or null if the library wasn't downloaded.
 */
async function unpack(
  { name, dest, extract }: PlannedNative,
  target: string,
): Promise<Map<string, string> | null> {
  if (!(await sizeOf(dest))) {
    log.warn(`The native library ${name} is missing`)
    return null
  }
  const exclude = extract?.exclude ?? DEFAULT_EXCLUDE
  let archive: ZipArchive | undefined
  try {
    // A virus scanner may be reading what was just downloaded.
    archive = await whenReleased(() => ZipArchive.open(dest))
    // The archive has folders, but the game looks in a single one. If names repeat, the last file counts.
    const entries = new Map<string, string>()
    for (const entry of archive.fileNames()) {
      const base = entry.split(/[\\/]/).at(-1) ?? ''
      const wanted = NATIVE_FILE.test(base) && !isUnsafeEntry(base)
      if (wanted && !exclude.some(prefix => entry.startsWith(prefix))) entries.set(base, entry)
    }
    const written = new Map<string, string>()
    for (const [base, entry] of entries) {
      const bytes = await archive.readAsync(entry)
      await writeWhole(join(target, base), bytes)
      written.set(base, hashBuffer(bytes))
    }
    return written
  } catch (error) {
    if (!(error instanceof ZipError)) throw error
    // Deleted, so that the next install downloads it again.
    await rm(dest, { force: true })
    throw new Error(`The native library ${name} was damaged. Install the version again.`, { cause: error })
  } finally {
    archive?.close()
  }
}

/** Changes if a library is added, removed or updated. */
function signatureOf(subfolder: string, libraries: readonly PlannedNative[]): string {
  const parts = libraries.map(({ relative, sha1 = '' }) => `${relative}#${sha1}`)
  return [subfolder || '.', ...parts.sort()].join(',')
}

async function findBroken(
  folder: string,
  { files, digests }: Marker,
): Promise<{ missing: string[]; damaged: string[] }> {
  const missing: string[] = []
  const damaged: string[] = []
  for (const name of files) {
    const path = join(folder, name)
    if (!(await sizeOf(path))) missing.push(name)
    else if (digests[name] && (await hashFile(path).catch(() => '')) !== digests[name]) damaged.push(name)
  }
  return { missing, damaged }
}

async function readMarker(folder: string): Promise<Marker | undefined> {
  try {
    const marker: unknown = JSON.parse(await readFile(join(folder, MARKER), 'utf8'))
    if (!isPlainObject(marker) || !Array.isArray(marker.files)) return undefined
    const files = marker.files.filter(file => typeof file === 'string')
    const signature = typeof marker.signature === 'string' ? marker.signature : ''
    return { signature, files, digests: mapOf(marker.digests, textOf) ?? {} }
  } catch {
    return undefined
  }
}
