/**
 * Each world has a list of the mods that it needs in its own folder. Players bring worlds to other instances and
 * computers and give them to friends, and the game opens them there without these mods, too.
 */
import { readFileSync, statSync } from 'node:fs'
import { basename, join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { withoutTurns } from '../../../../shared/reading-direction.js'
import { messageOf } from '../../../util/errors.js'
import { writeWholeSync } from '../../../util/files.js'
import {
  fieldsOf,
  listOf,
  mapOf,
  memberOf,
  numberOf,
  parseJson,
  textOf,
  withoutGaps,
} from '../../../util/json.js'
import { logger } from '../../../util/logger.js'
import { HOUR_TICKS, savedAt, seedOf, ticksOf } from '../../world-data.js'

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
  /** Whether something of it was seen there. False if the launcher has looked, and couldn't read everything. */
  isUsed?: boolean
}

/** In a list, this stands for the version of the game. */
export const GAME = 'minecraft'
/** And this for the mods of a world that was open with Forge, whichever they are. */
export const FORGE = 'Forge'
/** Whoever has played for so long without a mod goes on without it. */
export const LOOK_TICKS = HOUR_TICKS / 2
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
    const note = fieldsOf(parseJson(readFileSync(file)))
    const mods = readWorldMods(note)
    if (!note || !mods) return undefined
    const noted: NotedMods = withoutGaps({
      ...mods,
      savedAt: numberOf(note.savedAt) ?? 0,
      broughtAt: numberOf(note.broughtAt),
      searched: textOf(note.searched),
      hasTraces: typeof note.hasTraces === 'boolean' ? note.hasTraces : undefined,
      ticks: numberOf(note.ticks),
      players: mapOf(note.players, numberOf),
    })
    return isOfOther(world, noted, textOf(note.seed)) ? undefined : noted
  } catch {
    return undefined
  }
}

/**
 * Players copy an old “New World” over the one with which they have tried the launcher, and its list stays there. Not
 * every `level.dat` tells the seed, but no world gains an hour of play in less time.
 */
function isOfOther(world: string, noted: NotedMods, notedSeed: string | undefined): boolean {
  const seed = seedOf(world)
  if (seed !== undefined && notedSeed !== undefined) return notedSeed !== String(seed)
  const ticks = ticksOf(world)
  if (ticks === undefined || noted.ticks === undefined || noted.savedAt === 0) return false
  const passed = Math.max(savedAt(world) - noted.savedAt, 0) / TICK_MS
  return ticks - noted.ticks > passed + HOUR_TICKS
}

/** When a game has saved the world last here; 0 if it was never open here. */
export function openHereAt(world: string): number {
  return modsOf(world)?.savedAt ?? 0
}

/** Whether no other launcher has had the world since it was open here, so that its list tells of everything. */
export function wasOpenHereLast(world: string): boolean {
  const openedAt = openHereAt(world)
  return openedAt > 0 && openedAt === savedAt(world)
}

export function readWorldMods(note: unknown): WorldMods | undefined {
  const mods = listOf(memberOf(note, 'mods'), readMod)
  return mods && { gameVersion: textOf(memberOf(note, 'gameVersion')) ?? '', mods }
}

function readMod(value: unknown): NeededMod | undefined {
  const { id, name, version, file, missedSince, missedAt, triedFor, isUsed } = fieldsOf(value) ?? {}
  if (![id, name, version, file].every(text => typeof text === 'string')) return undefined
  return withoutGaps({
    id: String(id),
    name: shortened(String(name)),
    version: shortened(String(version)),
    // A stranger's list mustn't lead out of the mods folder.
    file: basename(String(file)),
    missedSince: numberOf(missedSince),
    missedAt: numberOf(missedAt),
    triedFor: numberOf(triedFor),
    isUsed: typeof isUsed === 'boolean' ? isUsed : undefined,
  })
}

function shortened(text: string): string {
  return withoutTurns(text).slice(0, TEXT_LENGTH)
}

export function noteMods(world: string, mods: NotedMods): void {
  if (isDeepStrictEqual(modsOf(world), mods)) return
  try {
    const list = { ...mods, seed: seedOf(world)?.toString() }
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
