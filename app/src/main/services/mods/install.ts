/** Installs mods from jars, or from ZIP archives that contain them. */
import { createReadStream, createWriteStream, existsSync } from 'node:fs'
import { rm, stat } from 'node:fs/promises'
import { basename, dirname, join, posix } from 'node:path'
import { Transform } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { withoutTurns } from '../../../shared/reading-direction.js'
import type { ModInstallProgress, ModInstallResult } from '../../../shared/records/mods.js'
import { amount } from '../../util/amount.js'
import { messageOf } from '../../util/errors.js'
import {
  deletedByOthers,
  diskTrouble,
  flushFolder,
  lackOfRoom,
  replace,
  writeWhole,
} from '../../util/files.js'
import { hashFile } from '../../util/hash.js'
import { untilReleased, whenReleased } from '../../util/held.js'
import { fieldsOf, listOf, memberOf, parseJson } from '../../util/json.js'
import { logger } from '../../util/logger.js'
import { Semaphore } from '../../util/pool.js'
import { isUnsafeEntry, ZipArchive, ZipError } from '../../util/zip.js'
import * as instances from '../instances.js'
import { isBlocking } from './flag-matcher.js'
import { checkJarFlag } from './flags.js'
import { makeModsFolder } from './folder.js'
import { describe, startsLikeArchive, whyUnreadable } from './library.js'
import { disabledForm, enabledForm, isDisabled, isModFile, withMark } from './names.js'
import { stagingFolder } from './staging.js'

export type InstallSource = string | { path: string }

interface Placed {
  name: string
  duplicate: boolean
  blocked: boolean
}

type Place = Pick<ModInstallProgress, 'position' | 'count'>
type OnCopy = (copied: Omit<ModInstallProgress, keyof Place>, place?: Place) => void

const MAX_NAME_LENGTH = 120
const CUT_NAME_LENGTH = 100
/** Leaves room for a number, and for the endings of disabled mods and temporary files. */
const MAX_INSTALLED_BYTES = 210
const MAX_JAR_BYTES = 512 * 1024 * 1024
const MAX_ARCHIVE_BYTES = 4 * 1024 ** 3
const CHUNK_BYTES = 1024 * 1024
/** Windows opens a device of this name instead of the file, whatever its ending. */
const DEVICE_NAME = /^(con|prn|aux|nul|com[\d¹²³]|lpt[\d¹²³])\s*\./i
/** What the two common kinds of modpacks call their list. */
const PACK_LISTS = ['manifest.json', 'modrinth.index.json']
const MAX_LIST_BYTES = 4 * 1024 * 1024
/** What players bring together with their mods. Some worlds have blocks from the scripts of a modpack. */
const COMPANION = /(?:^|\/)(saves|config|kubejs|scripts|datapacks)\//
/** Folder for macOS's own notes about the files of an archive. */
const MAC_NOTES = '__MACOSX'

const log = logger.scope('mods')
/** One at a time, so that the second of two identical jars is recognised. */
const placing = new Semaphore(1)

/**
 * If a source fails, the result says why, and the others are still installed. Throws if the instance was
 * removed. Call it inside `whileArriving`.
 */
export async function install(
  instanceId: string,
  sources: readonly InstallSource[],
  onProgress?: (progress: ModInstallProgress) => void,
): Promise<ModInstallResult> {
  instances.requireInstance(instanceId)
  const dir = makeModsFolder(instanceId)
  const result: ModInstallResult = {
    installed: [],
    duplicates: [],
    blocked: 0,
    flagged: [],
    failed: [],
    skipped: [],
    dir,
  }
  const place = async () => {
    for (const [index, source] of sources.entries()) {
      const path = typeof source === 'string' ? source : source.path
      if (typeof path !== 'string' || path === '') continue
      const own = { position: index + 1, count: sources.length }
      const onCopy: OnCopy = (copied, place = own) => onProgress?.({ ...copied, ...place })
      try {
        for await (const { name, duplicate, blocked } of placeAll(path, dir, onCopy)) {
          if (duplicate) result.duplicates.push({ name })
          else result.installed.push({ name, blocked })
        }
      } catch (error) {
        const reason = diskTrouble(error) ?? messageOf(error)
        log.warn(`${basename(path)} could not be installed: ${reason}`)
        result.failed.push({ source: basename(path), reason })
      }
    }
    if (result.installed.length > 0) await flushFolder(dir)
    result.blocked = result.installed.filter(({ blocked }) => blocked).length
    for (const { name } of [...result.installed]) await examine(join(dir, name), instanceId, result)
  }
  await instances.workIn(instanceId, place)
  return result
}

async function examine(file: string, instanceId: string, result: ModInstallResult): Promise<void> {
  try {
    const { fileName, displayName, flagged } = await describe(file, instanceId)
    if (!flagged) return
    const blocked = isDisabled(fileName)
    result.flagged.push({
      instanceId,
      name: fileName,
      display: displayName,
      flag: flagged,
      signal: flagged.evidence,
      blocked,
    })
  } catch (error) {
    const name = basename(file)
    if (existsSync(file) || existsSync(join(dirname(file), disabledForm(name)))) {
      result.skipped.push({ name, reason: messageOf(error) })
      return
    }
    result.installed = result.installed.filter(mod => mod.name !== name)
    result.failed.push({ source: name, reason: deletedByOthers(file).message })
  }
}

async function* placeAll(path: string, dir: string, onCopy: OnCopy): AsyncGenerator<Placed> {
  const status = await stat(path).catch(() => undefined)
  if (!status) throw new Error('This file is no longer there.')
  if (!status.isFile()) throw new Error('This is a folder. Drop the mod files inside it instead.')
  // A virus scanner may still be reading a new download.
  await untilReleased(path).catch(cause => {
    throw new Error(whyUnreadable(cause), { cause })
  })
  if (!startsLikeArchive(path))
    throw new Error('This isn’t a working mod file. Download it again from the mod’s own page.')
  if (/\.zip$/i.test(path)) yield* placeFromArchive(path, dir, onCopy)
  else yield await placeModFile(path, basename(path), dir, onCopy)
}

async function* placeFromArchive(path: string, dir: string, onCopy: OnCopy): AsyncGenerator<Placed> {
  const archive = ZipArchive.open(path)
  let staging: string | undefined
  try {
    const jars = archive.entryList.filter(({ name, isDirectory }) => !isDirectory && isJarEntry(name))
    const others = modsNamedIn(archive)
    const incomplete = `This modpack also needs ${amount(others, 'file')} that its own launcher downloads. Install its other mods before you open its worlds.`
    const saves = join(dirname(dir), 'saves')
    if (jars.length === 0) {
      const level = archive.fileNames().find(name => posix.basename(name) === 'level.dat')
      const hint = level === undefined ? '' : ` ${placeForWorld(posix.basename(posix.dirname(level)), saves)}`
      throw new Error(others > 0 ? incomplete : `There are no mods in this archive.${hint}`)
    }
    const total = jars.reduce((sum, { uncompressedSize }) => sum + uncompressedSize, 0)
    if (total > MAX_ARCHIVE_BYTES) throw new Error('The mods in this archive are too large.')
    staging = await stagingFolder()
    for (const [index, entry] of jars.entries()) {
      const place = { position: index + 1, count: jars.length }
      // A fixed name, so that the entry can't lead out of this folder.
      const file = join(staging, 'unpacked.jar')
      await writeWhole(file, await archive.readAsync(entry, MAX_JAR_BYTES))
      yield await placeModFile(file, posix.basename(entry.name), dir, copied => onCopy(copied, place))
    }
    if (others > 0) throw new Error(incomplete)
    const companions = [...new Set(archive.names().flatMap(name => COMPANION.exec(name)?.[1] ?? []))]
    if (companions.length > 0) {
      throw new Error(
        `Only its mods were installed. It also has these folders, which its worlds may need: ${companions.join(', ')}.`,
      )
    }
  } finally {
    archive.close()
    if (staging) await rm(staging, { recursive: true, force: true }).catch(() => {})
  }
}

/** Many worlds have the same name, and file managers would mix two of them. */
function placeForWorld(name: string, saves: string): string {
  const isTaken = name !== '.' && existsSync(join(saves, name))
  return `Its world belongs into a folder of its own in ${saves}.${isTaken ? ` You have a “${name}” there already, so give this one another name first.` : ''}`
}

/** Most modpacks only have a list of their mods, with numbers from a catalogue in place of names. */
function modsNamedIn(archive: ZipArchive): number {
  const name = PACK_LISTS.find(name => archive.has(name))
  const list = name && parseJson(archive.read(name, MAX_LIST_BYTES))
  return listOf(memberOf(list, 'files'), fieldsOf)?.length ?? 0
}

function isJarEntry(name: string): boolean {
  return isModFile(posix.basename(name)) && !isUnsafeEntry(name) && !name.includes(MAC_NOTES)
}

/** Copies a jar into the mods folder. It appears whole or not at all, and never replaces another file. */
function placeModFile(source: string, sourceName: string, dir: string, onCopy: OnCopy): Promise<Placed> {
  return placing.run(() => whenReleased(() => copyModFile(source, sourceName, dir, onCopy)))
}

async function copyModFile(source: string, sourceName: string, dir: string, onCopy: OnCopy): Promise<Placed> {
  refuseIncomplete(source)
  const blocked = isBlocking(checkJarFlag(source, sourceName))
  const wanted = sanitizeInstallName(sourceName)
  const name = blocked ? disabledForm(wanted) : wanted
  const { size } = await stat(source)

  let hash: Promise<string> | undefined
  let number = 0
  const candidate = () => join(dir, number === 0 ? name : withMark(name, ` (${number})`))
  for (; existsSync(candidate()); number += 1) {
    if ((await stat(candidate())).size !== size) continue
    hash ??= hashFile(source)
    if ((await hashFile(candidate())) === (await hash)) return { name, duplicate: true, blocked }
  }

  const lack = await lackOfRoom(dir, size)
  if (lack) throw lack
  // If a launcher was killed while copying, its unfinished file is overwritten.
  const temporary = join(dir, `${name}.copy`)
  let written = 0
  const counter = new Transform({
    transform(chunk: Buffer, _encoding, done) {
      written += chunk.length
      onCopy({ name, written, total: size })
      done(null, chunk)
    },
  })
  try {
    await pipeline(
      createReadStream(source, { highWaterMark: Math.min(CHUNK_BYTES, size + 1) }),
      counter,
      createWriteStream(temporary, { flush: true }),
    )
    if (written !== size) throw new Error('This file changed while it was copied. Try again.')
    await replace(temporary, () => {
      // The name may have been taken meanwhile, for example by a mod that was switched on.
      while (existsSync(candidate())) number += 1
      return candidate()
    })
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => {})
    throw error
  }
  return { name: basename(candidate()), duplicate: false, blocked }
}

/** The list of a jar's content comes last, so it's missing if a download broke off. */
function refuseIncomplete(jar: string): void {
  try {
    ZipArchive.open(jar).close()
  } catch (cause) {
    if (!(cause instanceof ZipError)) throw cause
    throw new Error('This mod file is incomplete or damaged. Download it again.', { cause })
  }
}

/** A file name that is valid on every system, and that the loader reads. */
export function sanitizeInstallName(given: string): string {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: those are what Windows refuses in names.
  const valid = withoutTurns(given).replace(/[\u0000-\u001f<>:"|?*]/g, '_')
  const plain = valid.replace(/^[\s.]+/, '').trimEnd()
  // Fabric ignores jars that end in capital letters.
  const loadable = plain.replace(/\.jar(\.disabled)?$/i, ending => ending.toLowerCase())
  const name = DEVICE_NAME.test(loadable) ? `_${loadable}` : loadable
  if (!isModFile(name)) throw new Error(`"${name}" is not a mod. Mods are files that end in .jar.`)
  if (name.length <= MAX_NAME_LENGTH) return withMark(name, '', MAX_INSTALLED_BYTES)
  // Cutting an emoji in two would leave half a character.
  const start = name.slice(0, CUT_NAME_LENGTH).replace(/[\uD800-\uDBFF]$/, '')
  return withMark(start + enabledForm(name).slice(-4), '', MAX_INSTALLED_BYTES)
}
