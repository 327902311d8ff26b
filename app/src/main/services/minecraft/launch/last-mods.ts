/**
 * Knows which mods the worlds in a game folder need, and notices if the next game wouldn't have them: with a drive that
 * isn't connected, because a virus scanner has taken one for malware, or because the player has brought the worlds
 * from another folder. The game would open all the same, and worlds would lose what these mods have added.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { ListedMod, ModLoaderId } from '../../../../shared/records/mods.js'
import {
  addLastMods,
  bornAt,
  type GameThen,
  gamesElsewhere,
  lastGame,
  type PlayedMod,
} from '../../instance-recovery.js'
import { worldsIn } from '../../instance-removal.js'
import * as instances from '../../instances.js'
import * as mods from '../../mods/index.js'
import { compareVersions } from '../../mods/version-ranges.js'
import * as fabric from '../install/fabric.js'

const OTHER_LOADERS: ReadonlySet<ModLoaderId> = new Set(['forge', 'neoforge', 'quilt'])

export interface MissingMod {
  mod: PlayedMod
  /** For the player. */
  name: string
  /** It's still there, but off. */
  isOff: boolean
}

/** A world that wasn't there when the last game started. */
interface NewWorld {
  bornAt: number
  /** The content of its main file, which every game changes. Empty if that can't be read. */
  level: string
}

/**
 * The mods that this instance's worlds will need once they were open in the next game, and those that they needed
 * before: the player may only have agreed to play without them on a server, and can bring other worlds at any time.
 */
export async function neededMods(instanceId: string): Promise<PlayedMod[]> {
  const listed = (await mods.list(instanceId)).mods
  const ignored = ignoredMods(instanceId, listed)
  const present = listed
    .filter(mod => mod.enabled && mod.addsContent && !ignored.includes(mod))
    .map(({ modId, displayName, version, baseName }) => ({
      id: modId ?? '',
      name: displayName,
      version: version ?? '',
      file: baseName,
    }))
  return [...present, ...missingMods(instanceId, listed).map(({ mod }) => mod)]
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

/** Players bring worlds from one game folder to another, mostly for a new version of the game. */
function earlierMods(instanceId: string): PlayedMod[] {
  const { mods } = lastGameOf(instanceId)
  const brought = newWorldsOf(instanceId)
  if (brought.length === 0) return mods
  const theirs = gamesElsewhere(instances.modsPath(instanceId)).flatMap(game => modsOf(brought, game))
  return [...mods, ...theirs.filter(({ id }) => !mods.some(mod => mod.id === id))]
}

/** Call it before an instance is removed: others may have worlds of it, and nobody else knows their mods. */
export function passOnMods(instanceId: string): void {
  const remaining = instances.list().filter(({ id }) => id !== instanceId)
  for (const { id, sharesWith } of new Map(remaining.map(other => [other.gameDir, other])).values()) {
    const dir = instances.modsPath(id)
    const here = sharesWith.includes(instanceId) ? lastGameOf(id).mods : []
    const brought = newWorldsOf(id)
    const theirs = [...here, ...gamesElsewhere(dir, [instanceId]).flatMap(game => modsOf(brought, game))]
    const heirs = sharesWith.filter(other => other !== instanceId)
    if (theirs.length > 0) addLastMods(dir, [id, ...heirs], theirs)
  }
}

function newWorldsOf(instanceId: string): NewWorld[] {
  const { worlds } = lastGameOf(instanceId)
  return worldsIn(instances.gamePath(instanceId))
    .filter(world => !worlds.includes(bornAt(world)))
    .map(world => ({ bornAt: bornAt(world), level: levelOf(world) }))
}

/** The mods of a game elsewhere, if one of these worlds comes from there. */
function modsOf(brought: readonly NewWorld[], game: GameThen): PlayedMod[] {
  const { folder, mods, worlds, startedAt, endedAt } = game
  if (mods.length === 0 || brought.length === 0) return []
  const isMoved = brought.some(
    ({ bornAt: at }) => at > 0 && (worlds.includes(at) || (at > startedAt && at < endedAt)),
  )
  return isMoved || haveCopy(brought, worldsIn(folder)) ? mods : []
}

/** Whether a world was copied, and neither it nor the copy has been open since. The copy may have another name. */
function haveCopy(brought: readonly NewWorld[], others: readonly string[]): boolean {
  const levels = new Set(brought.map(({ level }) => level))
  return others.map(levelOf).some(level => level !== '' && levels.has(level))
}

function levelOf(world: string): string {
  try {
    return readFileSync(join(world, 'level.dat'), 'latin1')
  } catch {
    return ''
  }
}

function missingAmong(earlier: readonly PlayedMod[], listed: readonly ListedMod[]): MissingMod[] {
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

/** Whether this file has become another mod, although it may have kept its name. */
function isAnother({ enabled, modId }: ListedMod, id: string): boolean {
  return enabled && Boolean(modId && id) && modId !== id
}

function isOlder(mod: ListedMod, version: string): boolean {
  return Boolean(mod.version && version) && compareVersions(mod.version ?? '', version) < 0
}
