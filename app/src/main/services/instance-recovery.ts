/**
 * Finds the player's instances and worlds again if their list or the settings are lost. Each instance has left a
 * folder, with a note about its last game.
 */
import { type Dirent, existsSync, readdirSync, readFileSync, type Stats, statSync, utimesSync } from 'node:fs'
import { basename, dirname, join, relative, sep } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { gunzipSync } from 'node:zlib'
import type { InstanceRecord } from '../../shared/records/instances.js'
import { gameOf } from '../../shared/version-name.js'
import { messageOf } from '../util/errors.js'
import { writeWholeSync } from '../util/files.js'
import { fieldsOf, listOf, memberOf, numberOf, parseJson, textOf } from '../util/json.js'
import { logger } from '../util/logger.js'
import { asString, type NbtTag, parse, TAG } from '../util/nbt.js'
import { isHarmless } from '../util/objects.js'
import { worldsIn } from './instance-removal.js'
import { compareVersions } from './mods/version-ranges.js'
import { paths } from './paths.js'

/** What a game was started with. */
export interface LastGame {
  instance: InstanceRecord
  /** The setting for the folder in which all games run; null if each instance had its own. */
  sharedFolder: string | null
  modsFolder: string
  /** Those that its worlds need. */
  mods: PlayedMod[]
  /** Whether there were any worlds when it started. */
  hadWorlds: boolean
  /** What its player had agreed to risk, and until when that counts. */
  risks: Record<string, number>
}

/** What the note about a game says. */
export interface GameThen extends Pick<LastGame, 'mods' | 'hadWorlds'> {
  /** The mods that the player has removed since. */
  removed: PlayedMod[]
  /** The names of the worlds that were there each time. */
  worldsThen: string[]
  version: string
  startedAt: number
  /** 0 if nobody knows. */
  endedAt: number
}

export interface PlayedMod {
  /** What the mod is called in its jar; empty if that can't be read. */
  id: string
  name: string
  /** Empty if nobody knows. */
  version: string
  /** Without ".disabled"; empty if the player has removed the mod since. */
  file: string
}

const REMOVED = ''
/** Players change between their own folder and the one for all instances. */
const FOLDERS_KEPT = 5
/** Real files have some kilobytes, but players also download worlds. */
const MAX_LEVEL_BYTES = 64 * 1024 * 1024
/**
 * The beginnings of the list of mods that Forge and NeoForge keep in each world. Players can have hundreds of worlds, and
 * to parse them all would take seconds.
 */
const FORGE_MARKS = ['fml', 'FML'].map(name =>
  Buffer.from([TAG.COMPOUND, 0, name.length, ...Buffer.from(name)]),
)
/** The data packs of mods are named after them. Fabric's own and those of the game say nothing about mods. */
const PACK_OF_MOD = /^(?!minecraft:|fabric:)([a-z][\w-]{1,63}):/
/** What the game notes in each world, and the releases of 1.9 and 1.8, the first versions that did. */
const NOTED_SINCE = [
  ['Version', Date.parse('2016-02-29')],
  ['BorderSize', Date.parse('2014-09-02')],
] as const
/** Some disks store times in steps of this length. */
const TIME_STEP_MS = 2000

const log = logger.scope('instances')

export function noteLastGame(game: LastGame): void {
  const path = noteOf(game.instance.id)
  const notes = foldersIn(paths.instances).map(({ name }) => noteOf(name))
  const before = Math.max(0, ...notes.map(changedAt))
  try {
    const earlier = gamesIn([readNote(path)]).filter(then => !hadMods(then, game.modsFolder))
    const note = { ...game, startedAt: Date.now(), earlier: earlier.slice(0, FOLDERS_KEPT) }
    writeWholeSync(path, JSON.stringify(note, null, 2))
    // The clock may have been set back since the game before. The newest note still has to be that of the last one.
    const at = new Date(before + TIME_STEP_MS)
    if (changedAt(path) <= before) utimesSync(path, at, at)
  } catch (error) {
    log.warn(`The last game of ${game.instance.id} could not be noted: ${messageOf(error)}`)
  }
}

/** A round of a search for a broken mod changes nothing, because the note is still that of the game before. */
export function noteGameEnd(id: string, endedAt: number): void {
  const note = fieldsOf(readNote(noteOf(id)))
  if (note?.startedAt !== undefined && note.endedAt === undefined)
    changeNote(noteOf(id), { ...note, endedAt })
}

/** A world keeps this when the player moves or renames it. 0 on disks that don't tell. */
export function bornAt(file: string): number {
  return statusOf(file)?.birthtimeMs ?? 0
}

/** What the last game with this mods folder had. It was one of these instances'. */
export function lastGame(modsFolder: string, ids: readonly string[]): GameThen {
  const [latest] = gamesIn(latestNotes(ids)).filter(game => hadMods(game, modsFolder))
  return readGame(latest)
}

/** The last games of these notes, then those that the same instances have played in other folders before. */
function gamesIn(notes: readonly unknown[]): Record<string, unknown>[] {
  const games = listOf(notes, fieldsOf) ?? []
  const earlier = games.flatMap(game => listOf(game.earlier, fieldsOf) ?? [])
  return [...games.map(({ earlier: _, ...game }) => game), ...earlier]
}

function readGame(note: unknown): GameThen {
  const mods = listOf(memberOf(note, 'mods'), readPlayedMod) ?? []
  return {
    version: textOf(memberOf(note, 'instance', 'version')) ?? '',
    mods: mods.filter(({ file }) => file !== REMOVED),
    removed: mods.filter(({ file }) => file === REMOVED),
    worldsThen: listOf(memberOf(note, 'worldsThen'), textOf) ?? [],
    hadWorlds: memberOf(note, 'hadWorlds') === true,
    startedAt: numberOf(memberOf(note, 'startedAt')) ?? Number.POSITIVE_INFINITY,
    endedAt: numberOf(memberOf(note, 'endedAt')) ?? 0,
  }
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

/** Call it when the player removes a mod: their worlds have to do without it, until they install it again. */
export function forgetLastMod(modsFolder: string, ids: readonly string[], file: string): void {
  const worlds = worldsIn(dirname(modsFolder)).map(world => basename(world))
  changeLastGames(modsFolder, ids, game => {
    const mods = listOf(game.mods, readPlayedMod) ?? []
    const before = listOf(game.worldsThen, textOf) ?? worlds
    return {
      ...game,
      mods: mods.map(mod => (mod.file === file ? { ...mod, file: REMOVED } : mod)),
      worldsThen: worlds.filter(name => before.includes(name)),
    }
  })
}

/**
 * Call it when the player installs a mod: worlds that needed an older version of it need this one from now on. An older
 * one doesn't take the place of a newer one that the player has removed: they may have wanted to update it.
 */
export function replaceLastMod(
  modsFolder: string,
  ids: readonly string[],
  installed: Pick<PlayedMod, 'id' | 'version' | 'file'>,
): void {
  const replaced = (mod: PlayedMod) => {
    if (mod.id !== installed.id) return mod
    const isKnown = Boolean(mod.version && installed.version)
    const isNewer = isKnown && compareVersions(mod.version, installed.version) > 0
    if (!isNewer) return { ...mod, ...installed }
    return mod.file === REMOVED ? { ...mod, file: installed.file } : mod
  }
  changeLastMods(modsFolder, ids, mods => mods.map(replaced))
}

/** Adds mods to those of the last games of these instances with this folder, even if there were none so far. */
export function addLastMods(
  modsFolder: string,
  ids: readonly [string, ...string[]],
  added: readonly PlayedMod[],
): void {
  if (!gamesIn(latestNotes(ids)).some(game => hadMods(game, modsFolder))) {
    const note = fieldsOf(readNote(noteOf(ids[0])))
    const earlier = [{ modsFolder, mods: [] }, ...(listOf(note?.earlier, fieldsOf) ?? [])]
    changeNote(noteOf(ids[0]), { ...note, earlier })
  }
  const isAdded = (mod: PlayedMod) => added.some(({ id, file }) => id === mod.id && file === mod.file)
  changeLastMods(modsFolder, ids, mods => [...mods.filter(mod => !isAdded(mod)), ...added])
}

function changeLastMods(
  modsFolder: string,
  ids: readonly string[],
  change: (mods: readonly PlayedMod[]) => PlayedMod[],
): void {
  changeLastGames(modsFolder, ids, game => ({
    ...game,
    mods: change(listOf(game.mods, readPlayedMod) ?? []),
  }))
}

function changeLastGames(
  modsFolder: string,
  ids: readonly string[],
  change: (game: Record<string, unknown>) => Record<string, unknown>,
): void {
  const changed = (game: Record<string, unknown>) => (hadMods(game, modsFolder) ? change(game) : game)
  for (const path of ids.map(noteOf)) {
    const note = fieldsOf(readNote(path))
    if (!note) continue
    const earlier = (listOf(note.earlier, fieldsOf) ?? []).map(changed)
    const next = { ...changed(note), ...(earlier.length > 0 && { earlier }) }
    if (!isDeepStrictEqual(next, note)) changeNote(path, next)
  }
}

/** Call it when the player chooses a game folder: its worlds may be all that this instance has. */
export function noteGameFolder({ id, gameDirOverride }: InstanceRecord): void {
  const note = fieldsOf(readNote(noteOf(id)))
  const instance = { ...fieldsOf(note?.instance), id, gameDirOverride }
  changeNote(noteOf(id), { ...note, instance })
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

/** Whether a game had this mods folder. The data folder may have moved since, even from another computer. */
function hadMods(game: unknown, modsFolder: string): boolean {
  const noted = textOf(memberOf(game, 'modsFolder')) ?? ''
  const data = dirname(paths.instances)
  const isOurs = paths.within(data, modsFolder) !== null
  return noted === modsFolder || (isOurs && noted.endsWith(sep + relative(data, modsFolder)))
}

/** The last known setting for the shared folder; undefined if each instance had its own, or nobody knows. */
export function lastSharedFolder(): string | undefined {
  const [folder] = latestNotes(foldersIn(paths.instances).map(({ name }) => name))
    .map(note => memberOf(note, 'sharedFolder'))
    // Notes about instances that were never played don't say.
    .filter(folder => folder !== undefined)
  return typeof folder === 'string' ? folder : undefined
}

/** The stored records of all instances that have a folder, or what can be guessed of them. */
export function findInstances(): (Record<string, unknown> & { id: string })[] {
  return foldersIn(paths.instances)
    .filter(({ name }) => /^[\w-]+$/.test(name))
    .map(({ name: id }) => {
      const known = fieldsOf(memberOf(readNote(noteOf(id)), 'instance'))
      // Players also copy these folders, even from others, and Java's options can start any program.
      return known?.id === id ? { ...guess(id), ...known, id, customJvmArgs: '' } : guess(id)
    })
}

/** The version that an instance was played with last; empty if nobody can tell. */
export function lastVersion(id: string): string {
  const noted = textOf(memberOf(readNote(noteOf(id)), 'instance', 'version')) ?? gameOf(lastPlayed(id))
  // Players also put the worlds of other launchers there.
  return noted || (versionOfWorlds(paths.instanceGame(id)) ?? '')
}

function noteOf(id: string): string {
  return join(paths.instances, id, 'last-game.json')
}

export function readPlayedMod(value: unknown): PlayedMod | undefined {
  const { id, name, version = '', file } = fieldsOf(value) ?? {}
  return typeof id === 'string' &&
    typeof name === 'string' &&
    typeof version === 'string' &&
    typeof file === 'string'
    ? { id, name, version, file }
    : undefined
}

function latestNotes(ids: readonly string[]): unknown[] {
  return newestFirst(ids.map(noteOf).filter(path => existsSync(path))).map(readNote)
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

function versionOfWorlds(game: string): string | undefined {
  const files = worldsIn(game).map(world => join(world, 'level.dat'))
  const [newest = ''] = newestFirst(files.filter(path => existsSync(path)))
  return versionOfWorld(dirname(newest))
}

/** The game version that saved this world last. Worlds from before 1.9 don't say. */
export function versionOfWorld(world: string): string | undefined {
  const version = dataOf(world)?.get('Version')
  return asString(version?.type === TAG.COMPOUND ? version.value.get('Name') : undefined)
}

/**
 * Whether this world was last open in a newer version than one of that time, which wouldn't ask before it opens such a
 * world. Versions since 1.9 ask the player themselves.
 */
export function isNewerThan(released: number, world: string): boolean {
  const notes = NOTED_SINCE.filter(([, since]) => released < since)
  const data = notes.length > 0 ? dataOf(world) : undefined
  return notes.some(([name]) => data?.has(name))
}

function dataOf(world: string): ReadonlyMap<string, NbtTag> | undefined {
  try {
    const data = parse(levelOf(world)).root.value.get('Data')
    return data?.type === TAG.COMPOUND ? data.value : undefined
  } catch {
    return undefined
  }
}

/** Whether a world was last open with Forge or NeoForge. */
export function isForged(world: string): boolean {
  try {
    const level = levelOf(world)
    return FORGE_MARKS.some(mark => level.includes(mark))
  } catch {
    return false
  }
}

/**
 * The ids of mods that a world was last open with. Fabric only notes those that bring optional data packs: most that do
 * also add blocks or landscapes. None if the world may have been saved after `until`.
 */
export function modsNamedBy(world: string, until = Number.POSITIVE_INFINITY): string[] {
  const data = dataOf(world)
  const savedAt = data?.get('LastPlayed')
  if (until < Number.POSITIVE_INFINITY && !(savedAt?.type === TAG.LONG && savedAt.value <= until)) return []
  const packs = data?.get('DataPacks')
  const enabled = packs?.type === TAG.COMPOUND ? packs.value.get('Enabled') : undefined
  const names = enabled?.type === TAG.LIST ? enabled.value.map(asString) : []
  return names.flatMap(name => PACK_OF_MOD.exec(name ?? '')?.[1] ?? [])
}

function levelOf(world: string): Buffer {
  return gunzipSync(readFileSync(join(world, 'level.dat')), { maxOutputLength: MAX_LEVEL_BYTES })
}

function newestFirst(files: readonly string[]): string[] {
  const times = files.map(file => ({ file, at: changedAt(file) }))
  return times.toSorted((one, other) => other.at - one.at).map(({ file }) => file)
}

/** 0 if nobody can tell. */
export function changedAt(file: string): number {
  return statusOf(file)?.mtimeMs ?? 0
}

/** Undefined if the file can't be reached, as behind a link to a drive that isn't connected. */
function statusOf(file: string): Stats | undefined {
  try {
    return statSync(file)
  } catch {
    return undefined
  }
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
