/**
 * Each world has a list of the mods that it needs in its own folder. Players bring worlds to other instances and
 * computers and give them to friends, and the game opens them there without these mods, too.
 */
import { readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { withoutTurns } from '../../../../shared/reading-direction.js'
import { messageOf } from '../../../util/errors.js'
import { writeWholeSync } from '../../../util/files.js'
import { fieldsOf, listOf, mapOf, memberOf, numberOf, parseJson, textOf } from '../../../util/json.js'
import { logger } from '../../../util/logger.js'
import { savedAt, seedOf, ticksOf } from '../../world-data.js'

/** Those that add something to worlds, of one game. */
export interface WorldMods {
  /** Empty if nobody knows. */
  gameVersion: string
  mods: NeededMod[]
}

/** Those of the last game in which a world was open here. */
export interface NotedMods extends WorldMods {
  /** When it had saved the world. 0 if there was none yet, so that these only came with the world. */
  savedAt: number
  /** When the launcher saw the world first, if it wasn't open here yet. */
  broughtAt?: number
  /** The state in which it was searched for mods that weren't listed. */
  searched?: string
  /** Whether something of mods was found then, of whichever. */
  hasTraces?: boolean
  /** For how long the world had been played then, in ticks. */
  ticks?: number
  /** The players who have opened it here, by their ids without hyphens, and when it was saved last then. */
  players?: Record<string, number>
}

export interface NeededMod {
  id: string
  name: string
  /** Empty if nobody knows. */
  version: string
  /** Its file name when it's on. */
  file: string
  /** For how long the world had been played when it was open without this mod first, in ticks. */
  missedSince?: number
  /** When that game began. */
  missedAt?: number
  /** The world has only had it for so many ticks, and nobody has seen anything of it there. */
  triedFor?: number
}

/** In a list, this stands for the version of the game. */
export const GAME = 'minecraft'
/** And this for the mods of a world that was open with Forge, whichever they are. */
export const FORGE = 'Forge'
/** Half an hour: whoever has played for so long without a mod goes on without it. */
export const LOOK_TICKS = 30 * 60 * 20
const HOUR_TICKS = 2 * LOOK_TICKS
const TICK_MS = 50
const FILE = 'needed-mods.json'
/** The world may be a stranger's. */
const MAX_BYTES = 256 * 1024
/** The player reads these. */
const TEXT_LENGTH = 60

/** Each mod of hundreds of worlds is compared with each that is here. */
const plainIds = new Map<string, string>()

const log = logger.scope('launch')

/** Undefined if nobody has noted anything. */
export function modsOf(world: string): NotedMods | undefined {
  const file = join(world, FILE)
  try {
    const status = statSync(file)
    if (!status.isFile() || status.size > MAX_BYTES) return undefined
    const note = parseJson(readFileSync(file))
    const mods = readWorldMods(note)
    if (isOfOther(world, note)) return undefined
    const broughtAt = numberOf(memberOf(note, 'broughtAt'))
    const searched = textOf(memberOf(note, 'searched'))
    const hasTraces = memberOf(note, 'hasTraces')
    const ticks = numberOf(memberOf(note, 'ticks'))
    const players = mapOf(memberOf(note, 'players'), numberOf)
    return (
      mods && {
        ...mods,
        savedAt: numberOf(memberOf(note, 'savedAt')) ?? 0,
        ...(broughtAt !== undefined && { broughtAt }),
        ...(searched !== undefined && { searched }),
        ...(typeof hasTraces === 'boolean' && { hasTraces }),
        ...(ticks !== undefined && { ticks }),
        ...(players && { players }),
      }
    )
  } catch {
    return undefined
  }
}

/**
 * Players copy an old “New World” over the one with which they have tried the launcher, and its list stays there. Not
 * every `level.dat` tells the seed, but no world gains an hour of play in less time.
 */
function isOfOther(world: string, note: unknown): boolean {
  const [seed, noted] = [seedOf(world), textOf(memberOf(note, 'seed'))]
  if (seed !== undefined && noted !== undefined) return noted !== String(seed)
  const [ticks, before] = [ticksOf(world), numberOf(memberOf(note, 'ticks'))]
  const openHere = numberOf(memberOf(note, 'savedAt')) ?? 0
  if (ticks === undefined || before === undefined || openHere === 0) return false
  const passed = Math.max(savedAt(world) - openHere, 0) / TICK_MS
  return ticks - before > passed + HOUR_TICKS
}

/** Whether no other launcher has had the world since it was open here, so that this list tells of everything. */
export function wasOpenHereLast(world: string, noted: NotedMods): boolean {
  return noted.savedAt > 0 && noted.savedAt === savedAt(world)
}

export function readWorldMods(note: unknown): WorldMods | undefined {
  const mods = listOf(memberOf(note, 'mods'), readMod)
  return mods && { gameVersion: textOf(memberOf(note, 'gameVersion')) ?? '', mods }
}

function readMod(value: unknown): NeededMod | undefined {
  const { id, name, version, file } = fieldsOf(value) ?? {}
  const isWhole = [id, name, version, file].every(text => typeof text === 'string')
  const missedSince = numberOf(memberOf(value, 'missedSince'))
  const missedAt = numberOf(memberOf(value, 'missedAt'))
  const triedFor = numberOf(memberOf(value, 'triedFor'))
  if (!isWhole) return undefined
  return {
    id: String(id),
    name: shortened(String(name)),
    version: shortened(String(version)),
    file: String(file),
    ...(missedSince !== undefined && { missedSince }),
    ...(missedAt !== undefined && { missedAt }),
    ...(triedFor !== undefined && { triedFor }),
  }
}

function shortened(text: string): string {
  return withoutTurns(text).slice(0, TEXT_LENGTH)
}

export function noteMods(world: string, mods: NotedMods): void {
  if (isDeepStrictEqual(modsOf(world), mods)) return
  const seed = seedOf(world)
  try {
    const list = { ...mods, ...(seed !== undefined && { seed: String(seed) }) }
    writeWholeSync(join(world, FILE), JSON.stringify(list, null, 2))
  } catch (error) {
    // Players write-protect single worlds.
    log.warn(`The mods of a world could not be noted: ${messageOf(error)}`)
  }
}

/** A mod of which a world only tells the name. */
export function onlyNamed(name: string): NeededMod {
  return { id: name, name, version: '', file: '' }
}

/** Adds those that aren't in the list yet. */
export function withMore(mods: readonly NeededMod[], others: readonly NeededMod[]): NeededMod[] {
  return [...mods, ...others.filter(({ id }) => !mods.some(mod => mod.id === id))]
}

/** Whether nobody has ever seen this mod here. */
export function isOnlyNamed({ file }: NeededMod): boolean {
  return file === ''
}

export function isSameId(one: string, other: string): boolean {
  return plain(one) === plain(other)
}

/** Worlds name mods in another spelling. */
export function plain(id: string): string {
  const known = plainIds.get(id)
  if (known !== undefined) return known
  const found = id.toLowerCase().replaceAll(/[_-]/g, '')
  plainIds.set(id, found)
  return found
}
