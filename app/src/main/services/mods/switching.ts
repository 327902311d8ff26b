/** Switches mods on and off, and inspects single ones. */
import { existsSync, renameSync, statSync } from 'node:fs'
import { basename, join } from 'node:path'
import type {
  BulkToggleResult,
  FlagHit,
  ModCapacity,
  ModInspection,
  ModToggleResult,
} from '../../../shared/records/mods.js'
import { codeOf, messageOf } from '../../util/errors.js'
import { diskTrouble, flushFolder, listFolder, onceReleased, replace } from '../../util/files.js'
import { isHeld } from '../../util/held.js'
import { logger } from '../../util/logger.js'
import { mapLimit } from '../../util/pool.js'
import { ZipArchive } from '../../util/zip.js'
import * as instances from '../instances.js'
import { isManaged, managedLabel } from '../server-mod-names.js'
import { isBlocking } from './flag-matcher.js'
import { checkJarFlag } from './flags.js'
import { playingWith, sharersOf } from './folder.js'
import { describe, list, statusOf } from './library.js'
import { isMixinConfig } from './metadata.js'
import * as index from './mod-index.js'
import { disabledForm, enabledForm, fileNameOf, freePath, isDisabled, isModFile, ownNameOf } from './names.js'
import { spareIn } from './passed-over.js'

const MAX_TOP_LEVEL = 60
const NOT_THERE = 'This mod is no longer in the mods folder.'

/** The player tried to switch on a banned client. */
class BlockedError extends Error {}

const log = logger.scope('mods')

/** Counts every jar in the folder, even those that aren't listed. */
export function capacity(instanceId: string): ModCapacity {
  const dir = instances.modsPath(instanceId)
  const capacity: ModCapacity = { dir, bytes: 0, count: 0 }
  for (const name of modFiles(dir)) {
    const status = statusOf(join(dir, name))
    if (!status) continue
    capacity.bytes += status.size
    capacity.count += 1
  }
  return capacity
}

/**
 * Accepts the name with or without `.disabled`. If another program is reading the file, as virus scanners do with
 * new ones, this waits for a while; otherwise nothing can change meanwhile.
 */
export async function setEnabled(
  instanceId: string,
  file: string,
  enabled: boolean,
): Promise<ModToggleResult> {
  const result = await switchOne(instanceId, file, enabled)
  if (result.changed) await flushFolder(instances.modsPath(instanceId))
  return result
}

async function switchOne(instanceId: string, file: string, enabled: boolean): Promise<ModToggleResult> {
  const name = fileNameOf(file)
  const otherForm = isDisabled(name) ? enabledForm(name) : disabledForm(name)
  const current = present(instanceId, [name, otherForm])
  const dir = instances.modsPath(instanceId)
  if (isManaged(join(dir, current))) throw managedError(name)
  const wanted = enabled ? (ownNameOf(current) ?? enabledForm(current)) : disabledForm(current)
  if (wanted === current) return { id: current, changed: false }
  refuseBlocked(instanceId, current, wanted)
  let target = ''
  const findPlace = () => {
    target = freePath(dir, wanted)
    return target
  }
  try {
    // A game keeps its mods open until it ends.
    if (playingWith(instanceId)) renameSync(join(dir, current), findPlace())
    else await replace(join(dir, current), findPlace)
  } catch (error) {
    throw fileError(error, instanceId, current)
  }
  return { id: basename(target), previous: name, changed: true }
}

/**
 * Gives a mod that now has one of these names the wanted one, for a search that switches mods again and again.
 * If another mod was installed under one of them, that one is renamed. Works synchronously, so that nothing can
 * change meanwhile.
 */
export function renameAmong(instanceId: string, names: readonly string[], wanted: string): ModToggleResult {
  // The player may have switched on by hand what the search had switched off.
  const current = present(instanceId, [...names, ...names.map(enabledForm)])
  if (current === wanted) return { id: current, changed: false }
  refuseBlocked(instanceId, current, wanted)
  const dir = instances.modsPath(instanceId)
  const target = freePath(dir, wanted)
  try {
    onceReleased(() => renameSync(join(dir, current), target))
  } catch (error) {
    throw fileError(error, instanceId, current)
  }
  return { id: basename(target), previous: current, changed: true }
}

/** Switches on what a search has set aside in a mods folder. Returns the names of the mods that are still off. */
export function switchAsideOn(dir: string): string[] {
  return modFiles(dir).flatMap(name => {
    const own = ownNameOf(name)
    if (own === null) return []
    try {
      onceReleased(() => renameSync(join(dir, name), freePath(dir, own)))
      log.warn(`A search had left ${own} off. It’s back on`)
      return []
    } catch (error) {
      log.warn(`${name} could not be switched on again: ${messageOf(error)}`)
      return own
    }
  })
}

/** The names of the player's own mods that are on. */
export function enabledFiles(instanceId: string): string[] {
  const dir = instances.modsPath(instanceId)
  return modFiles(dir).filter(name => !isDisabled(name) && !isManaged(join(dir, name)))
}

/** Whether one of these files is in the mods folder. */
export function hasAny(instanceId: string, names: readonly string[]): boolean {
  const known = new Set(modFiles(instances.modsPath(instanceId)))
  return names.some(name => known.has(name))
}

/** The first of these files that exists. */
function present(instanceId: string, names: readonly string[]): string {
  const dir = instances.modsPath(instanceId)
  const current = names.find(name => existsSync(join(dir, name)))
  if (current === undefined) throw new Error(NOT_THERE)
  return current
}

function refuseBlocked(instanceId: string, current: string, wanted: string): void {
  const flag = isDisabled(wanted) ? null : flagOf(instanceId, join(instances.modsPath(instanceId), current))
  if (!flag || !isBlocking(flag)) return
  throw new BlockedError(
    `${flag.label} can’t be switched on: this file was recognised by "${flag.evidence}", and clients like that aren’t allowed here.`,
  )
}

/**
 * If a mod can't be switched, the others still are. Of one that is there in several releases, only one is switched on:
 * the game would take an older one as soon as that is the only one that can run in its next version.
 */
export async function setEnabledBulk(instanceId: string, enabled: boolean): Promise<BulkToggleResult> {
  const blockedNames: string[] = []
  const failed: BulkToggleResult['failed'] = []
  let changed = 0
  const dir = instances.modsPath(instanceId)
  const spare = enabled ? await spareFiles(instanceId) : []
  const names = modFiles(dir)
    .filter(name => isDisabled(name) === enabled && !isManaged(join(dir, name)))
    .filter(name => !spare.includes(name))
  // At once, so that a program that holds all of them costs only one wait.
  const { errors } = await mapLimit(names, names.length, async name => {
    if ((await switchOne(instanceId, name, enabled)).changed) changed += 1
  })
  if (changed > 0) await flushFolder(dir)
  for (const [position, name] of names.entries()) {
    const error = errors[position]
    if (error === undefined) continue
    const reason = messageOf(error)
    log.warn(`${name} could not be switched: ${reason}`)
    if (enabled) blockedNames.push(name)
    if (!(error instanceof BlockedError)) failed.push({ name, reason })
  }
  return { changed, blocked: blockedNames.length, blockedNames, failed }
}

/** Instances with other versions of the game can have the same mods. */
async function spareFiles(instanceId: string): Promise<string[]> {
  const { mods } = await list(instanceId)
  const games = sharersOf(instanceId).map(id => instances.requireInstance(id).version)
  const spare = await Promise.all(games.map(game => spareIn(game, mods)))
  return mods.filter(mod => spare.every(mods => mods.includes(mod))).map(({ fileName }) => fileName)
}

export async function inspect(instanceId: string, file: string): Promise<ModInspection> {
  const path = resolveModFile(instanceId, fileNameOf(file))
  const archive = ZipArchive.open(path)
  archive.close()
  const names = archive.fileNames()
  const topLevel = new Set<string>()
  for (const name of names) {
    if (topLevel.size === MAX_TOP_LEVEL) break
    topLevel.add(name.split('/', 2).join('/'))
  }
  return {
    ...(await describe(path, instanceId)),
    entryCount: names.length,
    mixinConfigs: names.filter(isMixinConfig),
    signaturesPresent: names.some(name => /^META-INF\//i.test(name) && /\.(SF|RSA|DSA)$/i.test(name)),
    topLevel: [...topLevel],
  }
}

/** The path of an existing mod. */
export function resolveModFile(instanceId: string, name: string): string {
  if (!isModFile(name)) throw new Error(`"${name}" is not the name of a mod file.`)
  const path = join(instances.modsPath(instanceId), name)
  if (!existsSync(path)) throw new Error(NOT_THERE)
  return path
}

/** Explains to the player why a mod's file can't be changed, and what to do. */
export function fileError(cause: unknown, instanceId: string, name: string): Error {
  const code = codeOf(cause)
  if (code === 'EBUSY' || isHeld(cause)) {
    const who = playingWith(instanceId) ? 'the running game' : 'another program'
    return new Error(`${name} is in use by ${who}. Close it, then try again.`, { cause })
  }
  if (code === 'ENOENT') return new Error(NOT_THERE, { cause })
  return new Error(diskTrouble(cause) ?? `${name} can’t be moved: ${messageOf(cause)}`, { cause })
}

function modFiles(dir: string): string[] {
  return listFolder(dir).filter(isModFile)
}

function flagOf(instanceId: string, path: string): FlagHit | null {
  const known = index.find(instanceId, basename(path), statSync(path))
  return known ? known.flagged : checkJarFlag(path)
}

export function managedError(name: string): Error {
  return new Error(`${managedLabel(name)} belongs to the server network. The launcher manages it for you.`)
}
