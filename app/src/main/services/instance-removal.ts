/**
 * Deletes the folder of an instance. What could stop that is found out before anything is gone, and the player is
 * told beforehand what it takes. Links in the folder are deleted, but never followed.
 */
import { existsSync, readdirSync, renameSync } from 'node:fs'
import { access, chmod, constants, lstat, readdir, rm } from 'node:fs/promises'
import { basename, join, relative } from 'node:path'
import type { InstanceFiles } from '../../shared/records/instances.js'
import { codeOf, messageOf } from '../util/errors.js'
import { diskTrouble, listFolder, replace } from '../util/files.js'
import { logger } from '../util/logger.js'
import { paths } from './paths.js'
import { mostWanted, nameOfWorld } from './world-data.js'

interface Look {
  folder: string
  names: string[]
  /** The names of those that are folders. */
  folders: string[]
  isUnread: boolean
}

/** Ends the name of a folder that is being deleted. */
const ASIDE = /\.removed-\d+$/
const NEEDED = constants.R_OK | constants.W_OK | constants.X_OK
/** One of these is in every world. */
const LEVELS = ['level.dat', 'level.dat_old']
/** Most files of a world are in these. */
const OF_WORLDS: ReadonlySet<string> = new Set([
  ...['advancements', 'data', 'datapacks', 'dimensions', 'DIM-1', 'DIM1', 'entities', 'playerdata', 'poi'],
  ...['region', 'stats'],
])
/**
 * The game can keep copies of worlds in `backups`. Mods that do so regularly have similar folders, and players put their
 * own copies beside the worlds.
 */
const KEEPS_WORLDS = /backup|(^|[\\/])saves$/i
const ARCHIVE = /\.(zip|7z|rar|tar|tgz|gz|xz|zst)$/i
const NAMES = new Intl.ListFormat('en-GB')

const log = logger.scope('instances')
/** The instances that are still in the list because the launcher was killed while it deleted them. */
export const halfDeleted: string[] = []

/** `current` is the folder where the instance's game runs now. */
export function filesOf(id: string, current: string): Omit<InstanceFiles, 'returns'> {
  const home = paths.instance(id)
  const isElsewhere = !paths.contains(home, current)
  // A link in the instance's folder is deleted with it, so the player needs the place behind it.
  const stays = paths.within(home, current) ? paths.real(current) : current
  const inside = foldersBelow(home)
  // If the instance's folder is a link, only that is deleted.
  const deleted = paths.contains(home, home) ? inside : []
  const worlds = deleted.filter(({ names }) => hasLevel(names)).map(({ folder }) => folder)
  const backups = deleted
    .filter(
      ({ folder }) =>
        ['', 'game'].includes(relative(home, folder)) || KEEPS_WORLDS.test(relative(home, folder)),
    )
    .flatMap(({ names }) => names.filter(name => ARCHIVE.test(name)))
  const all = [...inside, look(current), look(join(current, 'saves'))]
  return {
    folder: existsSync(home) ? home : null,
    worlds: worlds.length,
    worldNames: mostWanted(worlds).map(nameOfWorld),
    backups: backups.length,
    elsewhere: isElsewhere ? { folder: stays, worlds: worldsIn(current).length } : null,
    unread: all.find(({ isUnread }) => isUnread)?.folder ?? null,
  }
}

/** The folders of all worlds in a game folder. */
export function worldsIn(game: string): string[] {
  const saves = join(game, 'saves')
  return listFolder(saves)
    .map(name => join(saves, name))
    .filter(world => LEVELS.some(file => existsSync(join(world, file))))
}

/**
 * A folder and all folders in it. Links aren't followed. Players unpack downloaded worlds right between the others, so
 * there may be worlds in what looks like one.
 */
function foldersBelow(folder: string): Look[] {
  const found = look(folder)
  const isWorld = hasLevel(found.names)
  const others = found.folders.filter(name => !(isWorld && OF_WORLDS.has(name)))
  return [found, ...others.flatMap(name => foldersBelow(join(folder, name)))]
}

function look(folder: string): Look {
  try {
    const entries = readdirSync(folder, { withFileTypes: true })
    const folders = entries.filter(entry => entry.isDirectory()).map(({ name }) => name)
    return { folder, names: entries.map(({ name }) => name), folders, isUnread: false }
  } catch (error) {
    return { folder, names: [], folders: [], isUnread: codeOf(error) !== 'ENOENT' }
  }
}

function hasLevel(names: readonly string[]): boolean {
  return names.some(name => LEVELS.includes(name))
}

/**
 * Gives what is left after a failed deletion its place back, if that wasn't possible then. Otherwise it would be
 * deleted once the instance is removed, even if the player wants to keep the files.
 */
export function giveBack(id: string): void {
  const rest = restOf(id)
  if (rest === undefined) return
  const [from, to] = [paths.instance(rest), paths.instance(id)]
  try {
    renameSync(from, to)
  } catch (cause) {
    throw new Error(
      `A part of this instance is still in ${from}, and can’t be moved back to ${to}. Close the programs that use these folders, then try again. (${messageOf(cause)})`,
      { cause },
    )
  }
}

/** Deletes the folder of an instance. After a failure, what is left has its place back. */
export async function deleteFolder(id: string): Promise<void> {
  const folder = paths.instance(id)
  const asideId = `${id}.removed-${Date.now()}`
  const aside = paths.instance(asideId)
  let sizes: ReadonlyMap<string, number> | undefined
  try {
    await makeDeletable(folder)
    // On some systems that fails while a program uses the folder, so nothing is lost.
    await replace(folder, aside)
    sizes = await worldSizes(asideId)
    await rm(aside, { recursive: true, force: true })
  } catch (cause) {
    log.warn('The folder of an instance could not be deleted', { folder, reason: messageOf(cause) })
    const loss = sizes && lossBetween(sizes, await worldSizes(asideId))
    const isStranded =
      existsSync(aside) &&
      (await replace(aside, folder).then(
        () => false,
        () => true,
      ))
    const outcome = loss
      ? `Only a part of ${folder} could be deleted.`
      : `The folder ${folder} can’t be deleted.`
    const reason = isStranded ? reasonOf(cause) : reasonOf(cause).replaceAll(aside, folder)
    const rest = isStranded && `What is left is in ${aside}.`
    throw new Error([outcome, reason, loss, rest].filter(Boolean).join(' '), { cause })
  }
}

/**
 * Gives all rests their places back. Call it if the list of instances is lost: then nobody knows which of them are from
 * a deletion that has failed, with worlds in them.
 */
export function giveBackAll(): void {
  for (const id of removed().map(idOf)) {
    try {
      if (existsSync(paths.instance(id))) continue
      giveBack(id)
      halfDeleted.push(id)
    } catch (error) {
      log.warn(messageOf(error))
    }
  }
}

/**
 * Ends the deletions during which the launcher was killed. An instance that is still in the list gets back what is
 * left of its folder, before anything else creates a new one.
 */
export async function finishDeletions(isListed: (id: string) => boolean): Promise<void> {
  const names = removed().filter(name => !isListed(name))
  for (const id of names.map(idOf)) {
    if (!isListed(id) || existsSync(paths.instance(id))) continue
    giveBack(id)
    halfDeleted.push(id)
  }
  for (const name of names.filter(name => !isListed(idOf(name)))) {
    await rm(join(paths.instances, name), { recursive: true, force: true }).catch(error =>
      log.warn('The rest of a removed instance is still there', { name, reason: messageOf(error) }),
    )
  }
}

/** What is left of the folder of an instance with this id, and waits to be deleted. */
export function restOf(id: string): string | undefined {
  return removed().find(name => idOf(name) === id)
}

function idOf(name: string): string {
  return name.replace(ASIDE, '')
}

function removed(): string[] {
  return listFolder(paths.instances).filter(name => ASIDE.test(name))
}

function reasonOf(cause: unknown): string {
  if (codeOf(cause) === 'ENOENT') return 'It doesn’t exist. Remove the instance without its files.'
  // Windows reports an open file like a missing permission.
  if (process.platform === 'win32') return 'Close the programs that use it and try again.'
  return diskTrouble(cause) ?? `A file in it is protected. (${messageOf(cause)})`
}

/** Some programs write-protect folders, and then nothing in them can be deleted. */
async function makeDeletable(home: string): Promise<void> {
  const changed: { folder: string; mode: number }[] = []
  try {
    await walk(home, async (folder, mode) => {
      if (await isFree(folder)) return
      // The player is told the folder around what failed.
      const inside = `${folder}/.`
      await chmod(inside, mode | 0o700)
      changed.push({ folder, mode })
      await access(inside, NEEDED)
    })
  } catch (error) {
    for (const { folder, mode } of changed.reverse()) await chmod(folder, mode).catch(() => {})
    throw error
  }
}

/** An empty folder can be deleted even if it belongs to somebody else. */
function isFree(folder: string): Promise<boolean> {
  return access(folder, NEEDED).then(
    () => true,
    () =>
      readdir(folder).then(
        names => names.length === 0,
        () => false,
      ),
  )
}

/** How many files each world has, by its name. */
async function worldSizes(id: string): Promise<Map<string, number>> {
  const sizes = new Map<string, number>()
  for (const world of worldsIn(paths.instanceGame(id))) {
    sizes.set(basename(world), await walk(world).catch(() => 0))
  }
  return sizes
}

function lossBetween(before: ReadonlyMap<string, number>, after: ReadonlyMap<string, number>): string {
  const damaged = [...before].filter(([name, size]) => after.get(name) !== size)
  if (damaged.length === 0) return 'Its worlds are all still there.'
  return `These worlds have lost files: ${NAMES.format(damaged.map(([name]) => `“${name}”`))}.`
}

/** Visits a folder and those in it, each before it is read. Returns how many files and folders it has. */
async function walk(
  folder: string,
  visit: (folder: string, mode: number) => unknown = () => {},
): Promise<number> {
  const status = await lstat(folder)
  if (!status.isDirectory()) return 0
  await visit(folder, status.mode)
  const entries = await readdir(folder, { withFileTypes: true })
  let count = entries.length
  for (const entry of entries) if (entry.isDirectory()) count += await walk(join(folder, entry.name), visit)
  return count
}
