/**
 * Finds the player's instances and worlds again if their list or the settings are lost. Each instance has left a
 * folder, with a note about its last game.
 */
import { type Dirent, existsSync, readdirSync, readFileSync, utimesSync } from 'node:fs'
import { basename, dirname, join, relative, sep } from 'node:path'
import type { InstanceRecord, InstanceView } from '../../shared/records/instances.js'
import { gameOf } from '../../shared/version-name.js'
import { messageOf } from '../util/errors.js'
import { bornAt, changedAt, statusOf } from '../util/file-times.js'
import { writeWholeSync } from '../util/files.js'
import { fieldsOf, listOf, memberOf, parseJson, textOf } from '../util/json.js'
import { logger } from '../util/logger.js'
import { isHarmless } from '../util/objects.js'
import { worldsIn } from './instance-removal.js'
import { paths } from './paths.js'
import { versionOfWorld } from './world-data.js'

/** What a game was started with. */
export interface LastGame {
  instance: InstanceRecord
  /** The setting for the folder in which all games run; null if each instance had its own. */
  sharedFolder: string | null
  /** Where it ran. */
  gameFolder: string
  /** Whether the worlds there have got a list of the mods that they need. Earlier launchers made none. */
  worldsNoted: true
  /** See the function of that name, if it's another one. The player may only have been on a server. */
  foreignVersion?: string | undefined
  /** What its player had agreed to risk, and until when that counts. */
  risks: Record<string, number>
}

/** Players change between their own folder and the one for all instances. */
const FOLDERS_KEPT = 5
/** Some disks store times in steps of this length. */
const TIME_STEP_MS = 2000

const log = logger.scope('instances')

export function noteLastGame({ gameFolder, ...game }: LastGame): void {
  const path = noteOf(game.instance.id)
  const notes = foldersIn(paths.instances).map(({ name }) => noteOf(name))
  const before = Math.max(0, ...notes.map(changedAt))
  try {
    const others = foldersOf(game.instance.id).filter(folder => !isFolder(folder, gameFolder))
    const folders = [gameFolder, ...others].slice(0, FOLDERS_KEPT)
    const savesBorn = worldsIn(gameFolder).length > 0 ? bornAt(join(gameFolder, 'saves')) : undefined
    writeWholeSync(path, JSON.stringify({ ...game, folders, savesBorn }, null, 2))
    // The clock may have been set back since the game before. The newest note still has to be that of the last one.
    const at = new Date(before + TIME_STEP_MS)
    if (changedAt(path) <= before) utimesSync(path, at, at)
  } catch (error) {
    log.warn(`The last game of ${game.instance.id} could not be noted: ${messageOf(error)}`)
  }
}

/** Whether one of these instances was played in this folder. */
export function wasPlayedIn(gameFolder: string, ids: readonly string[]): boolean {
  return ids.flatMap(foldersOf).some(folder => isFolder(folder, gameFolder))
}

/** Whether all worlds in this folder that were there in its last game have a list of the mods that they need. */
export function areWorldsNoted(gameFolder: string, ids: readonly string[]): boolean {
  const players = ids.filter(id => foldersOf(id).some(folder => isFolder(folder, gameFolder)))
  return players.every(id => memberOf(readNote(noteOf(id)), 'worldsNoted') === true)
}

/**
 * In which game folder the worlds of this instance were, if its next game would show none of them. Players who have deleted
 * them all still have the same `saves`.
 */
export function missedWorlds(id: string, gameFolder: string): string | undefined {
  const [noted] = foldersOf(id)
  if (noted === undefined || worldsIn(gameFolder).length > 0) return undefined
  const last = [paths.sharedGame, paths.instanceGame(id)].find(folder => isFolder(noted, folder)) ?? noted
  if (!isFolder(last, gameFolder)) return worldsIn(last).length > 0 ? last : undefined
  const savesBorn = memberOf(readNote(noteOf(id)), 'savesBorn')
  return savesBorn && savesBorn !== bornAt(join(gameFolder, 'saves')) ? gameFolder : undefined
}

function foldersOf(id: string): string[] {
  return listOf(memberOf(readNote(noteOf(id)), 'folders'), textOf) ?? []
}

/** Whether this noted folder is the same. The data folder may have moved since, even from another computer. */
function isFolder(noted: string, folder: string): boolean {
  const data = dirname(paths.instances)
  const isOurs = paths.within(data, folder) !== null
  return noted === folder || (isOurs && noted.endsWith(sep + relative(data, folder)))
}

/** Whether the folder of an instance knows of any game. */
export function knowsGame(id: string): boolean {
  return existsSync(noteOf(id))
}

export function lastRisks(id: string): [part: string, until: number][] {
  return Object.entries(fieldsOf(memberOf(readNote(noteOf(id)), 'risks')) ?? {}).flatMap(([part, until]) =>
    typeof until === 'number' ? [[part, until]] : [],
  )
}

/**
 * Call it when the player chooses a game folder, because its worlds may be all that this instance has, and when they remove
 * the instance: only its name leads back to its files.
 */
export function noteInstance({ id, name, gameDirOverride }: InstanceRecord): void {
  const note = fieldsOf(readNote(noteOf(id)))
  const instance = { ...fieldsOf(note?.instance), id, name, gameDirOverride }
  changeNote(noteOf(id), { ...note, instance })
}

/** The ids of the instances that had this name in their last game, or when they were removed. */
export function idsNoted(name: string): string[] {
  return foldersIn(paths.instances)
    .map(folder => folder.name)
    .filter(id => {
      const noted = fieldsOf(memberOf(readNote(noteOf(id)), 'instance'))
      return noted?.id === id && noted.name === name
    })
}

/** Call it when the player changes the setting for the shared folder, because they may lose the settings. */
export function noteSharedFolder(sharedFolder: string | null): void {
  const [latest] = newestFirst(foldersIn(paths.instances).map(({ name }) => noteOf(name)))
  if (latest !== undefined) changeNote(latest, { ...fieldsOf(readNote(latest)), sharedFolder })
}

function changeNote(path: string, note: object): void {
  try {
    const before = statusOf(path)
    writeWholeSync(path, JSON.stringify(note, null, 2))
    // It tells which game was the last one.
    if (before) utimesSync(path, before.atime, before.mtime)
  } catch (error) {
    log.warn(`The note about an instance could not be changed: ${messageOf(error)}`)
  }
}

/** The last known setting for the shared folder; undefined if each instance had its own, or nobody knows. */
export function lastSharedFolder(): string | undefined {
  const notes = newestFirst(foldersIn(paths.instances).map(({ name }) => noteOf(name)))
  const [folder] = notes
    .map(path => memberOf(readNote(path), 'sharedFolder'))
    // Notes about instances that were never played don't say.
    .filter(folder => folder !== undefined)
  return typeof folder === 'string' ? folder : undefined
}

/** The stored records of all instances that have a folder, or what can be guessed of them. */
export function findInstances(): (Record<string, unknown> & { id: string })[] {
  return idsOfFolders().map(id => {
    const known = fieldsOf(memberOf(readNote(noteOf(id)), 'instance'))
    // Players also copy these folders, even from others, and Java's options can start any program.
    return known?.id === id ? { ...guess(id), ...known, id, customJvmArgs: '' } : guess(id)
  })
}

/** Whether a folder still has the name that it had in its last game. Otherwise, it's a copy that somebody has put aside. */
export function isNoted(id: string): boolean {
  return memberOf(readNote(noteOf(id)), 'instance', 'id') === id
}

/** Of all instances that have a folder, also removed ones. */
export function idsOfFolders(): string[] {
  const names = foldersIn(paths.instances).map(({ name }) => name)
  return names.filter(name => /^[\w-]+$/.test(name))
}

/** The version that an instance was played with last; empty if nobody can tell. */
export function lastVersion(id: string): string {
  const noted = textOf(memberOf(readNote(noteOf(id)), 'instance', 'version')) ?? gameOf(lastPlayed(id))
  // Players also put the worlds of other launchers there.
  return noted || (versionOfWorlds(paths.instanceGame(id)) ?? '')
}

/**
 * The version in which the worlds in the folder of this instance were played, if nobody has chosen another one for them:
 * players copy the folder from their old computer, and let instances of different versions share one.
 */
export function foreignVersion({ id, created, gameDir }: InstanceView): string | undefined {
  const note = readNote(noteOf(id))
  const played = fieldsOf(memberOf(note, 'instance'))
  if (played?.created !== created) return textOf(played?.version)
  const last = versionOfWorlds(gameDir)
  const isForeign = !wasPlayedIn(gameDir, [id]) || last === textOf(memberOf(note, 'foreignVersion'))
  return isForeign ? last : undefined
}

function noteOf(id: string): string {
  return join(paths.instances, id, 'last-game.json')
}

function readNote(path: string): unknown {
  try {
    const note = parseJson(readFileSync(path))
    return isHarmless(note) ? note : undefined
  } catch {
    return undefined
  }
}

function guess(id: string): Pick<InstanceRecord, 'id' | 'version' | 'loader' | 'created'> {
  const profile = lastPlayed(id)
  const version = gameOf(profile)
  const loader = {
    type: 'fabric',
    version: profile.split('-')[2] ?? '',
    gameVersion: version,
    profile,
    at: Date.now(),
  }
  return { id, version, loader: profile === version ? null : loader, created: Date.now() }
}

/** Guesses the name from the id: `old-worlds` probably was "Old worlds". */
export function nameOf(id: string): string {
  return id.charAt(0).toUpperCase() + id.slice(1).replaceAll('-', ' ')
}

/**
 * The version that was played last, with its mod loader. Empty if nobody can tell: the wrong one would convert the
 * worlds for good, so the player chooses.
 */
function lastPlayed(id: string): string {
  const folder = paths.instanceVersions(id)
  const newest = newestFirst(foldersIn(folder).map(({ name }) => join(folder, name))).map(path =>
    basename(path),
  )
  const games = new Set(newest.map(gameOf))
  const played = games.size > 1 ? versionOfWorlds(paths.instanceGame(id)) : newest.map(gameOf)[0]
  return newest.find(name => gameOf(name) === played) ?? ''
}

/** The version in which the world was played that was saved last. */
export function versionOfWorlds(game: string): string | undefined {
  const files = worldsIn(game).map(world => join(world, 'level.dat'))
  const [newest = ''] = newestFirst(files.filter(path => existsSync(path)))
  return versionOfWorld(dirname(newest))
}

function newestFirst(files: readonly string[]): string[] {
  const times = files.map(file => ({ file, at: changedAt(file) }))
  return times.toSorted((one, other) => other.at - one.at).map(({ file }) => file)
}

/**
 * Folders and links, even to files or to nothing: players move large folders to another drive, which may not be
 * connected, and leave a link.
 */
export function foldersIn(folder: string): Dirent[] {
  try {
    const entries = readdirSync(folder, { withFileTypes: true })
    return entries.filter(entry => entry.isDirectory() || entry.isSymbolicLink())
  } catch {
    return []
  }
}
