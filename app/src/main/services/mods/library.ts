/** Lists the mods of an instance with their details, and switches off banned clients. */
import { createHash } from 'node:crypto'
import { closeSync, openSync, readSync, renameSync, statSync } from 'node:fs'
import { readdir, stat } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { isDeepStrictEqual } from 'node:util'
import { withoutTurns } from '../../../shared/reading-direction.js'
import type {
  FlagHit,
  ListedMod,
  ModEvent,
  ModListResult,
  ModRecord,
  ModStats,
} from '../../../shared/records/mods.js'
import { codeOf, messageOf } from '../../util/errors.js'
import { diskTrouble } from '../../util/files.js'
import { isHeld } from '../../util/held.js'
import { Listeners } from '../../util/listeners.js'
import { logger } from '../../util/logger.js'
import { mapLimit } from '../../util/pool.js'
import { NoArchiveError, ZipError } from '../../util/zip.js'
import * as instances from '../instances.js'
import { isManaged } from '../server-mod-names.js'
import { isBlocking } from './flag-matcher.js'
import { judge } from './flags.js'
import { sharersOf } from './folder.js'
import { keptIcons, type ModIcon, readModIcon } from './icons.js'
import { someInside } from './inner-mods.js'
import { type JarMetadata, lookInto, readModMetadata } from './metadata.js'
import * as index from './mod-index.js'
import { disabledForm, enabledForm, freePath, isDisabled, isModFile } from './names.js'
import { addsContent } from './world-content.js'

type Status = index.Stamp

interface Reading {
  metadata: JarMetadata | null
  addsContent: boolean
  icon: ModIcon | null
  error: string | null
  isUnfinished: boolean
  /** Reading the same content again would give the same result. */
  isSettled: boolean
}

const MAX_JAR_BYTES = 512 * 1024 * 1024
const AT_ONCE = 6
/** Maximum time for which a listing blocks other work. */
const SLICE_MS = 8
/** An incomplete jar that has changed this recently is probably still being copied. */
const STILL_GROWING_MS = 10_000

const NAME_LENGTH = 200
const VERSION_LENGTH = 32
const DESCRIPTION_LENGTH = 400

const log = logger.scope('mods')
const listeners = new Listeners<ModEvent>('mods')
const counted = new Listeners<string>('mods')
const collator = new Intl.Collator()
/** The latest counts of each instance that has been listed. */
const countsOf = new Map<string, ModStats>()
/** Jars that were incomplete when they were last read. */
const unfinished = new Set<string>()

export const on = listeners.add
export const tell = listeners.emit
/** Subscribes to changes of the counts; listeners get the instance's id. */
export const onCounted = counted.add

/** The counts of the last listing; undefined if there was none. */
export function overview(instanceId: string): ModStats | undefined {
  const stats = countsOf.get(instanceId)
  // The instance may have another game folder by now.
  return stats?.dir === instances.modsPath(instanceId) ? stats : undefined
}

export async function list(instanceId: string): Promise<ModListResult> {
  const dir = instances.modsPath(instanceId)
  let files: string[]
  try {
    files = (await readdir(dir)).filter(isModFile)
  } catch {
    const result = { instanceId, dir, mods: [], stats: emptyModStats(dir), missing: true }
    keepCounts(instanceId, result.stats)
    return result
  }
  // Chosen now, because other listings may read new jars meanwhile. Until the end, a renamed jar is known by its old name.
  const gone = index.othersThan(instanceId, files)
  const records: ListedMod[] = []
  const unknown: string[] = []
  const hasIcon = keptIcons()
  let sliceEnds = performance.now() + SLICE_MS
  for (const name of files) {
    const record = recall(join(dir, name), instanceId, hasIcon)
    if (record) records.push(record)
    else unknown.push(name)
    if (performance.now() < sliceEnds) continue
    await nextTurn()
    sliceEnds = performance.now() + SLICE_MS
  }
  const { results, errors } = await mapLimit(unknown, AT_ONCE, name => describe(join(dir, name), instanceId))
  for (const [position, name] of unknown.entries()) {
    const record = results[position]
    if (record) records.push(record)
    else if (codeOf(errors[position]) === 'ENOENT') {
      // The file was switched or removed meanwhile.
      const other = join(dir, isDisabled(name) ? enabledForm(name) : disabledForm(name))
      const renamed = files.includes(basename(other))
        ? null
        : await describe(other, instanceId).catch(() => null)
      if (renamed) records.push(renamed)
    } else records.push(failedRecord(name, whyUnreadable(errors[position])))
  }
  index.forget(instanceId, gone)

  records.sort((one, other) => collator.compare(one.displayName, other.displayName))
  const mods = records.filter(({ fileName }) => !isManaged(join(dir, fileName)))
  const stats = { ...computeModStats(mods, dir), managedCount: records.length - mods.length }
  keepCounts(instanceId, stats)
  return { instanceId, dir, mods, stats, missing: false }
}

/** Other instances may have the same mods folder. */
function keepCounts(instanceId: string, stats: ModStats): void {
  for (const id of sharersOf(instanceId)) {
    const before = countsOf.get(id)
    const now = { ...stats, dir: instances.modsPath(id) }
    countsOf.set(id, now)
    if (!isDeepStrictEqual(before, now)) counted.emit(id)
  }
}

/**
 * The stored details of a jar, unless there is something to do for it. Works synchronously: with a thousand
 * files, waiting for each would take ten times as long.
 */
function recall(
  file: string,
  instanceId: string,
  hasIcon?: (address: string) => boolean,
): ModRecord | undefined {
  const status = statusOf(file)
  const fileName = basename(file)
  const known = status && index.find(instanceId, fileName, status)
  if (
    !known ||
    (known.blocking && !isDisabled(fileName)) ||
    (known.icon && !(hasIcon ?? keptIcons())(known.icon))
  )
    return undefined
  const addsContent = known.addsContent || index.wasSeenInWorlds(known.modId)
  const record = { ...known, ...placeOf(file, instanceId, status, known.blocking), file, addsContent }
  if (known.fileName !== fileName) index.remember(instanceId, status, record)
  return record
}

/** Undefined if the file can't be read. That must not stop the listing of all others. */
export function statusOf(file: string): Status | undefined {
  try {
    return statSync(file)
  } catch {
    return undefined
  }
}

/** Reads a jar, unless the index knows it. If it is enabled but banned, it is switched off. */
export async function describe(file: string, instanceId: string): Promise<ModRecord> {
  const known = recall(file, instanceId)
  if (known) return known
  const status = await stat(file)
  if (!status.isFile()) throw new Error('This is a folder, not a mod.')
  if (status.size > MAX_JAR_BYTES) throw new Error('This file is larger than 512 MB, too large for a mod.')
  const fileName = basename(file)

  const { metadata, icon, error, isUnfinished, isSettled, ...reading } = readJar(file, status)
  if (isUnfinished) {
    unfinished.add(file)
    const record = recordOf(file, instanceId, status, null, error)
    return { ...record, flagged: null, blocking: false, blocked: false }
  }
  unfinished.delete(file)
  const record = recordOf(file, instanceId, status, metadata, error)
  // Large mods often have nothing but a jar for each of their parts.
  record.addsContent =
    reading.addsContent ||
    index.wasSeenInWorlds(metadata?.id) ||
    (await someInside(file, metadata?.entryNames ?? [], addsContent))
  const { flagged } = record
  if (flagged && record.blocking && record.enabled) {
    const name = quarantineJar(file, flagged)
    // Not stored, so that every listing tries again to switch it off.
    if (name === null) return record
    tell({ type: 'flagged', instanceId, name, replaces: fileName, flag: flagged })
    return describe(join(dirname(file), name), instanceId)
  }
  if (icon) record.icon = icon.address
  const isComplete = !icon || (await icon.keep())
  if (isSettled && isComplete) index.remember(instanceId, status, record)
  return record
}

function readJar(file: string, status: Status): Reading {
  const reading: Reading = {
    metadata: null,
    addsContent: false,
    icon: null,
    error: null,
    isUnfinished: false,
    isSettled: true,
  }
  try {
    return lookInto(file, archive => {
      const metadata = readModMetadata(archive)
      return {
        ...reading,
        metadata,
        addsContent: addsContent(archive),
        icon: readModIcon(archive, metadata.logoPath),
      }
    })
  } catch (cause) {
    if (isBeingWritten(file, status, cause)) {
      return { ...reading, error: 'Another program is still busy with this file.', isUnfinished: true }
    }
    return { ...reading, error: whyUnreadable(cause), isSettled: cause instanceof ZipError }
  }
}

/** The values that depend on the file's place and name. Everything else comes from the jar's content. */
function placeOf(file: string, instanceId: string, { size, mtimeMs }: Status, blocking: boolean) {
  const fileName = basename(file)
  const enabled = !isDisabled(fileName)
  return {
    id: fileName,
    key: `${instanceId}/${fileName}`,
    fileName,
    baseName: enabledForm(fileName),
    enabled,
    blocked: blocking && !enabled,
    size,
    modified: mtimeMs,
  }
}

function recordOf(
  file: string,
  instanceId: string,
  status: Status,
  metadata: JarMetadata | null,
  error: string | null,
): ModRecord {
  const { flagged, trusted } = judge(basename(file), metadata)
  const blocking = isBlocking(flagged)
  const place = placeOf(file, instanceId, status, blocking)
  return {
    ...place,
    displayName: cleanName(metadata?.name) || displayNameFromFile(place.baseName) || place.fileName,
    ...(metadata && { modId: metadata.id }),
    version: cleanVersion(metadata?.version),
    authors: metadata?.authors ?? [],
    description: cleanDescription(metadata?.description),
    loader: metadata?.loader ?? 'unknown',
    mcVersions: metadata?.mcVersions ?? [],
    requires: metadata?.requires ?? [],
    provides: metadata?.provides ?? [],
    mixinCount: metadata?.mixinCount ?? 0,
    classCount: metadata?.entryNames.filter(name => name.endsWith('.class')).length ?? 0,
    addsContent: false,
    icon: null,
    flagged,
    trusted,
    blocking,
    error,
    file,
  }
}

/** Switches a jar off. Returns its new file name, or null if that failed. */
function quarantineJar(file: string, { label }: FlagHit): string | null {
  const name = basename(file)
  try {
    const target = freePath(dirname(file), disabledForm(name))
    renameSync(file, target)
    log.warn(`${name} was switched off: ${label}`)
    return basename(target)
  } catch (error) {
    // Another listing has already switched it off.
    if (codeOf(error) === 'ENOENT') throw error
    log.error(`${name} could not be switched off: ${messageOf(error)}`)
    return null
  }
}

/** Whether a jar is still being copied: it then has a beginning, but no directory, which comes last. */
function isBeingWritten(file: string, { size, mtimeMs }: Status, cause: unknown): boolean {
  if (codeOf(cause) === 'EBUSY') return true
  if (!(cause instanceof NoArchiveError) || Math.abs(Date.now() - mtimeMs) > STILL_GROWING_MS) return false
  return size === 0 || startsLikeArchive(file)
}

/** Why a mod's file can't be read, and what the player can do. */
export function whyUnreadable(cause: unknown): string {
  if (cause instanceof ZipError) return `${cause.message} Download the mod again.`
  if (isHeld(cause)) return 'Another program is using this file. Close it, then try again.'
  const code = codeOf(cause)
  return code === 'EACCES' || code === 'EPERM'
    ? 'You’re not allowed to read this file. Check that it belongs to you.'
    : (diskTrouble(cause) ?? messageOf(cause))
}

/** Whether a file begins like a ZIP archive. */
export function startsLikeArchive(file: string): boolean {
  const start = Buffer.alloc(2)
  const fd = openSync(file, 'r')
  try {
    readSync(fd, start)
    return start.toString('latin1') === 'PK'
  } finally {
    closeSync(fd)
  }
}

function failedRecord(name: string, error: string): ListedMod {
  log.warn(`${name} could not be read: ${error}`)
  return {
    id: name,
    fileName: name,
    baseName: name,
    displayName: displayNameFromFile(name),
    enabled: !isDisabled(name),
    loader: 'unknown',
    flagged: null,
    icon: null,
    authors: [],
    size: 0,
    error,
  }
}

function computeModStats(records: readonly ListedMod[], dir: string): ModStats {
  const stats: ModStats = emptyModStats(dir)
  const files = createHash('sha1')
  for (const { fileName, size, modified, enabled, flagged, loader, file } of records) {
    files.update(`${fileName}/${size}/${modified}/`)
    stats.count += 1
    stats.bytes += size
    stats[enabled ? 'enabled' : 'disabled'] += 1
    if (flagged) stats.flagged += 1
    if (!enabled && isBlocking(flagged)) stats.blocked += 1
    if (file && unfinished.has(file)) stats.unfinished += 1
    stats.byLoader[loader] = (stats.byLoader[loader] ?? 0) + 1
  }
  stats.files = files.digest('base64url')
  return stats
}

function emptyModStats(dir: string): ModStats {
  return {
    dir,
    files: '',
    count: 0,
    enabled: 0,
    disabled: 0,
    bytes: 0,
    flagged: 0,
    blocked: 0,
    unfinished: 0,
    byLoader: {},
  }
}

/** Some names end in invisible characters. */
function cleanName(value: string | null | undefined): string {
  return withoutTurns(value ?? '')
    .slice(0, NAME_LENGTH)
    .replace(/\s+/g, ' ')
    .replace(/^[\s\p{Cf}]+|[\s\p{Cf}]+$/gu, '')
}

export function cleanVersion(value: string | null | undefined): string | null {
  return value?.slice(0, VERSION_LENGTH) || null
}

/** Joined into one line, without the game's colour codes. */
function cleanDescription(value: string | undefined): string {
  return (value ?? '').replace(/\s+/g, ' ').replace(/§./gu, '').trim().slice(0, DESCRIPTION_LENGTH)
}

/** For a jar that doesn't say its name. Its version has dots and hyphens, so nothing is changed. */
function displayNameFromFile(name: string): string {
  return withoutTurns(enabledForm(name)).replace(/\.jar$/i, '')
}
