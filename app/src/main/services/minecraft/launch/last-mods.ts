/**
 * Knows which mods the worlds in a game folder need, and notices if the next game wouldn't have them: with a drive that
 * isn't connected, because a virus scanner has taken one for malware, or because the player has brought the worlds
 * from another folder. The game would open all the same, and worlds would lose what these mods have added.
 */
import { basename, join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import type { ListedMod, ModLoaderId } from '../../../../shared/records/mods.js'
import {
  addLastMods,
  changedAt,
  type GameThen,
  isForged,
  lastGame,
  modsNamedBy,
  type PlayedMod,
} from '../../instance-recovery.js'
import { worldsIn } from '../../instance-removal.js'
import * as instances from '../../instances.js'
import * as mods from '../../mods/index.js'
import { compareVersions } from '../../mods/version-ranges.js'
import * as fabric from '../install/fabric.js'
import type { NotedGame } from './launch-notes.js'
import { modsOf, noteMods, type WorldMods } from './world-mods.js'

const OTHER_LOADERS: ReadonlySet<ModLoaderId> = new Set(['forge', 'neoforge', 'quilt'])

/** The worlds of the running game. If the launcher ends first, they count as opened with all of its mods. */
const worldsAtStart = new Map<string, { state: string; noted: WorldMods; ifClosed: WorldMods }>()

export interface MissingMod {
  mod: PlayedMod
  /** For the player. */
  name: string
  /** It's still there, but off. */
  isOff: boolean
}

/**
 * The mods that this instance's worlds will need once they were open in the next game, and those that they needed
 * before: the player may only have agreed to play without them on a server. What only single worlds have brought with
 * them isn't included.
 */
export async function neededMods(instanceId: string): Promise<PlayedMod[]> {
  const listed = (await mods.list(instanceId)).mods
  const ignored = ignoredMods(instanceId, listed)
  const passedOver = await mods.passedOver(listed)
  const loaded = listed.filter(mod => !passedOver.has(mod))
  const present = loaded
    .filter(mod => mod.enabled && mod.addsContent && !ignored.includes(mod))
    .map(({ modId, displayName, version, baseName }) => ({
      id: modId ?? '',
      name: displayName,
      version: version ?? '',
      file: baseName,
    }))
  // No world needs a mod that was switched off before there were any.
  if (!mayHaveWorlds(instanceId)) return present
  return [...present, ...missingAmong(lastGameOf(instanceId).mods, loaded).map(({ mod }) => mod)]
}

/** The mods that the instance's loader leaves out without a word, because they're made for another one. */
export function ignoredMods(instanceId: string, listed: readonly ListedMod[]): ListedMod[] {
  const foreign = listed.filter(({ enabled, loader }) => enabled && OTHER_LOADERS.has(loader))
  const isFabric = foreign.length > 0 && !fabric.plan(instances.requireInstance(instanceId)).foreign
  return isFabric ? foreign : []
}

/** Whether there are worlds, or were in the last game: their drive may come back while the next one runs. */
export function mayHaveWorlds(instanceId: string): boolean {
  return worldsIn(instances.gamePath(instanceId)).length > 0 || lastGameOf(instanceId).hadWorlds
}

export function lastGameOf(instanceId: string): GameThen {
  const { sharesWith } = instances.requireInstance(instanceId)
  return lastGame(instances.modsPath(instanceId), [instanceId, ...sharesWith])
}

/**
 * The mods that earlier games had and the next one wouldn't, unless the player has removed them. An older version of
 * a mod doesn't know what the newer one has added.
 */
export function missingMods(instanceId: string, listed: readonly ListedMod[]): MissingMod[] {
  return missingAmong(earlierMods(instanceId), listed)
}

/**
 * The names of the mods that the player has removed, as long as there are worlds that weren't open without them. Most
 * want to play without these mods, but some to update them, and then forget one.
 */
export function removedMods(instanceId: string, listed: readonly ListedMod[]): string[] {
  const ofWorlds = worldsIn(instances.gamePath(instanceId)).flatMap(world => modsOf(world)?.removed ?? [])
  const removed = [...lastGameOf(instanceId).removed, ...ofWorlds].filter(({ id }) => id !== '')
  return [...new Set(missingAmong(removed, listed).map(({ name }) => name))]
}

/** Those of the last game here, and of worlds that the player has brought. */
function earlierMods(instanceId: string): PlayedMod[] {
  return unique([...lastGameOf(instanceId).mods, ...broughtMods(instanceId).flatMap(({ mods }) => mods)])
}

/** What each world needs besides the mods of the last game here. */
export function broughtMods(instanceId: string): { world: string; mods: PlayedMod[] }[] {
  const players = playersOf(instanceId, instances.modsPath(instanceId))
  const { mods: last, removed, worldsThen } = lastGameOf(instanceId)
  return worldsIn(instances.gamePath(instanceId)).map(world => {
    const { player = 0, mods = [], removed: removedThere = [] } = modsOf(world) ?? {}
    if (!players.includes(player)) return { world, mods: [...mods, ...removedThere] }
    const noted = worldsThen.includes(basename(world)) ? [...last, ...removed] : last
    // The player has removed the other mods while this world was put away.
    return { world, mods: without(mods, noted) }
  })
}

/**
 * The mods that a world from another launcher names, if none of them is here. One is enough, because the names aren't
 * always those by which the loader knows the mods. Worlds that were open here have a better list.
 */
export function strangeMods(world: string, listed: readonly ListedMod[], until?: number): string[] {
  const named = modsOf(world) || isForged(world) ? [] : modsNamedBy(world, until)
  const isHere = ({ enabled, modId, provides = [] }: ListedMod) =>
    enabled && isAmong([modId ?? '', ...provides], named)
  return listed.some(isHere) ? [] : named
}

/** The ids of all mods that the loader finds, also inside the jars of others. */
export async function idsInside(listed: readonly ListedMod[]): Promise<string[]> {
  const parts = await Promise.all(
    listed.map(({ enabled, file }) => (enabled && file ? mods.readParts(file) : [])),
  )
  return parts.flat().flatMap(({ ids }) => ids)
}

/** Whether one of these ids is among the names. */
export function isAmong(ids: readonly string[], named: readonly string[]): boolean {
  const plain = (id: string) => id.toLowerCase().replaceAll(/[_-]/g, '')
  return ids.some(id => named.some(name => plain(name) === plain(id)))
}

/** Those that none of the others can replace. */
function without(mods: readonly PlayedMod[], others: readonly PlayedMod[]): PlayedMod[] {
  return mods.filter(mod => !others.some(other => isAsNew(other, mod)))
}

function unique(mods: readonly PlayedMod[]): PlayedMod[] {
  return [...new Map(mods.map(mod => [`${mod.id} ${mod.version} ${mod.file}`, mod])).values()]
}

/** Whether this is the other mod, and knows everything that it has added. */
function isAsNew(mod: PlayedMod, other: PlayedMod): boolean {
  const isSame = mod.id === other.id && (mod.id !== '' || mod.name === other.name)
  return isSame && !(mod.version && other.version && compareVersions(mod.version, other.version) < 0)
}

/**
 * Call it when a game starts, before that is noted, so that its worlds keep their mods in mind wherever the player
 * brings them.
 */
export async function noteWorlds(instanceId: string, needed: readonly PlayedMod[]): Promise<void> {
  const player = instances.requireInstance(instanceId).created
  const worlds = broughtMods(instanceId).map(brought => ({ ...brought, state: stateOf(brought.world) }))
  const { mods: listed } = await mods.list(instanceId)
  for (const { world, mods: brought, state } of worlds) {
    if (strangeMods(world, listed).length > 0) continue
    const before = modsOf(world)
    const earlier = unique([...(before?.mods ?? []), ...(before?.removed ?? [])])
    const next = unique([...needed, ...brought])
    const removed = without(earlier, next)
    const noted = { player, mods: next, removed }
    if (!isDeepStrictEqual(before ?? { player, mods: [], removed: [] }, noted)) await noteMods(world, noted)
    // Without a list, nobody knows which of these mods the world was open with.
    const ifClosed = before ? { ...noted, mods: earlier.filter(mod => !removed.includes(mod)) } : noted
    worldsAtStart.set(world, { state, noted, ifClosed })
  }
}

/**
 * Call it when a game has ended. Worlds that have arrived meanwhile keep their own lists. Those that were open no longer
 * need what the player had removed, and the others don't need what is new.
 */
export async function noteNewWorlds({ instanceId, startedAt, folder }: NotedGame): Promise<void> {
  if (folder === undefined) return
  const { mods: played, startedAt: notedAt } = lastGame(join(folder, 'mods'), [instanceId])
  // A round of a search for a broken mod leaves no note.
  if (notedAt < startedAt || notedAt > Date.now()) return
  const player = instances.requireInstance(instanceId).created
  for (const world of worldsIn(folder)) {
    const known = modsOf(world)
    const then = worldsAtStart.get(world)
    worldsAtStart.delete(world)
    if (!known) {
      const isSaved = changedAt(join(world, 'level.dat')) > startedAt
      // Whoever lists the mods first takes the news that they have changed.
      const isStrange = async () => strangeMods(world, (await mods.list(instanceId)).mods).length > 0
      if (isSaved || (played.length > 0 && !(await isStrange())))
        await noteMods(world, { player, mods: played, removed: [] })
    } else if (then && isDeepStrictEqual(known, then.noted)) {
      const next = stateOf(world) === then.state ? then.ifClosed : { ...known, removed: [] }
      if (!isDeepStrictEqual(known, next)) await noteMods(world, next)
    }
  }
}

/** Changes each time a game opens the world, whatever clock its disk has. */
function stateOf(world: string): string {
  return ['session.lock', 'level.dat'].map(name => changedAt(join(world, name))).join(' ')
}

/** When those instances were created that have played with this mods folder. */
function playersOf(instanceId: string, modsFolder: string): number[] {
  const { sharesWith } = instances.requireInstance(instanceId)
  return [instanceId, ...sharesWith]
    .filter(id => lastGame(modsFolder, [id]).startedAt < Number.POSITIVE_INFINITY)
    .map(id => instances.requireInstance(id).created)
}

/** Call it before an instance is removed: others may play in the same folder, and nobody else knows its mods. */
export function passOnMods(instanceId: string): void {
  const [heir, ...others] = instances.requireInstance(instanceId).sharesWith
  const { mods } = lastGameOf(instanceId)
  if (heir !== undefined && mods.length > 0) addLastMods(instances.modsPath(heir), [heir, ...others], mods)
}

/** Which of these mods aren't among those that are listed, or only in an older version. */
export function missingAmong(earlier: readonly PlayedMod[], listed: readonly ListedMod[]): MissingMod[] {
  return earlier.flatMap(mod => {
    const { id, name, version, file } = mod
    const forms = mods.formsOf(file)
    const older = listed.filter(other => isLoaded(other) && other.modId === id && isOlder(other, version))
    // Another version of a mod may have another file name. If that is off, it's because of the version that is gone.
    const same = listed
      .filter(other => !older.includes(other))
      .filter(
        other =>
          (forms.includes(other.fileName) && !isAnother(other, id)) ||
          (isLoaded(other) && (other.modId === id || other.provides?.includes(id) === true)),
      )
    if (same.some(({ enabled }) => enabled)) return []
    return { mod, name: older.length > 0 ? `${name} ${version}` : name, isOff: same.length > 0 }
  })
}

/** The loader reads no other spelling of the ending. */
function isLoaded({ enabled, fileName }: ListedMod): boolean {
  return enabled && fileName.endsWith('.jar')
}

/** Whether this file has become another mod, or none, although it may have kept its name. */
function isAnother({ enabled, modId }: ListedMod, id: string): boolean {
  return enabled && id !== '' && modId !== undefined && modId !== id
}

function isOlder(mod: ListedMod, version: string): boolean {
  return Boolean(mod.version && version) && compareVersions(mod.version ?? '', version) < 0
}
