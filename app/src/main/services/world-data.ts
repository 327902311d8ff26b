/** What the game notes about a world in its `level.dat`. */
import { readFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { gunzipSync } from 'node:zlib'
import { withoutTurns } from '../../shared/reading-direction.js'
import { bornAt, changedAt, statusOf } from '../util/file-times.js'
import { asString, type NbtTag, parse, TAG } from '../util/nbt.js'
import { compareVersions } from './mods/version-ranges.js'

interface WorldData {
  /** Empty if the player hasn't given it one. */
  name: string
  version: string | undefined
  savedAt: number | undefined
  /** How long it was played; undefined if it doesn't say. */
  ticks: number | undefined
  isForged: boolean
  /** The ids of mods. */
  mods: string[]
  /** Whether no mod was there when it was saved last; undefined if it doesn't say. */
  isPlain: boolean | undefined
  /** Those of `NOTED_SINCE` that are there. */
  notes: string[]
  /** The number from which its landscape was made; undefined if it doesn't say. */
  seed: bigint | undefined
  /** The id of the player who had it open last, without hyphens; undefined if it doesn't say. */
  player: string | undefined
}

/** Real files have some kilobytes, but players also download worlds. */
const MAX_LEVEL_BYTES = 64 * 1024 * 1024
const MOST_MODS = 500
/** The beginnings of the list of mods that Forge and NeoForge keep in each world. */
const FORGE_MARKS = ['fml', 'FML'].map(name =>
  Buffer.from([TAG.COMPOUND, 0, name.length, ...Buffer.from(name)]),
)
/** The data packs of mods are named after them. Fabric's own and those of the game say nothing about mods. */
const PACK_OF_MOD = /^(?!minecraft:|fabric:)([a-z][\w-]{1,63}):/
/** Whatever else is there comes with a mod, a mod loader or an experiment of the game. */
const PLAIN_PACK = /^(vanilla|bukkit|spigot|paper|purpur)$|^file\//i
/** The release of 1.9, the first version that asks before it opens newer worlds. */
export const ASKING_SINCE = Date.parse('2016-02-29')
/** What the game notes in each world, and the releases of 1.9 and 1.8, the first versions that did. */
const NOTED_SINCE = [
  ['Version', ASKING_SINCE],
  ['BorderSize', Date.parse('2014-09-02')],
] as const
/** The third number counts fixes. */
const RELEASE = /^(\d+\.\d+)(\.\d+)*$/
const NAME_LENGTH = 60
/** The game counts twenty in a second. */
export const HOUR_TICKS = 60 * 60 * 20
const TRIED_TICKS = HOUR_TICKS / 2
const DAY_MS = 24 * 60 * 60 * 1000
/** A slow disk takes a while, and worlds can be on another computer. But friends send small ones within minutes. */
const WRITTEN_WITHIN_MS = 60 * 1000
/** For how long a world may still be arriving. */
export const LONGEST_COPY_MS = 60 * 60 * 1000
/** A file that changes twice within this time can keep its time. */
const SETTLED_MS = 5000
const NOTHING: WorldData = {
  name: '',
  version: undefined,
  savedAt: undefined,
  ticks: undefined,
  isForged: false,
  mods: [],
  isPlain: undefined,
  notes: [],
  seed: undefined,
  player: undefined,
}

/** By the file and its state. Players have hundreds of worlds, and each start of a game asks several times about all. */
const read = new Map<string, { state: string; data: WorldData }>()

/** For the player, with quotation marks. The folder keeps the first name that the world had. */
export function nameOfWorld(world: string): string {
  const folder = basename(world)
  const { name } = dataOf(world)
  return name && name !== folder ? `“${name}” (folder “${folder}”)` : `“${folder}”`
}

/** First the one that the player will probably open next, then those that were played for longest, and so have most to lose. */
export function mostWanted(worlds: readonly string[]): string[] {
  const [latest = [], ...others] = worlds.toSorted((one, other) => savedAt(other) - savedAt(one))
  return [latest, others.sort((one, other) => (ticksOf(other) ?? 0) - (ticksOf(one) ?? 0))].flat()
}

/** Whether a world seems to be a copy of another one, though its folder has another name. Many worlds have the same first name. */
export function isCopyOf(original: string, world: string): boolean {
  const [one, other] = [original, world].map(dataOf)
  if (!one?.name || one.name !== other?.name) return false
  if (one.seed !== undefined && other.seed !== undefined && one.seed !== other.seed) return false
  return (other.ticks ?? 0) >= (one.ticks ?? 0)
}

/** The number from which the landscape of a world was made; undefined if it doesn't say. */
export function seedOf(world: string): bigint | undefined {
  return dataOf(world).seed
}

/** Another world can have the name of one that is gone, but not its age. */
export function markOf(world: string): string {
  return `${basename(world)} ${bornAt(world)}`
}

/** The game version that saved this world last. Worlds from before 1.9 don't say. */
export function versionOfWorld(world: string): string | undefined {
  return dataOf(world).version
}

/**
 * Whether this world was last open in a newer version than one of that time, which wouldn't ask before it opens such a
 * world. Versions since 1.9 ask the player themselves.
 */
export function isNewerThan(released: number, world: string): boolean {
  const notes = NOTED_SINCE.filter(([, since]) => released < since)
  return notes.some(([name]) => dataOf(world).notes.includes(name))
}

/** Whether a world was last open in a newer release than this one, apart from fixes. */
export function wasPlayedAfter(release: string, world: string): boolean {
  return isLaterRelease(versionOfWorld(world) ?? '', release)
}

/** Apart from fixes. Snapshots and betas are in no order that their names would tell. */
export function isLaterRelease(version: string, other: string): boolean {
  const [one, two] = [version, other].map(version => RELEASE.exec(version)?.[1])
  return one !== undefined && two !== undefined && compareVersions(one, two) > 0
}

/** Whether a world was last open with Forge or NeoForge. */
export function isForged(world: string): boolean {
  return dataOf(world).isForged
}

/**
 * The ids of mods that a world was last open with. Fabric only notes those that bring optional data packs: most that do
 * also add blocks or landscapes.
 */
export function modsNamedBy(world: string): readonly string[] {
  return dataOf(world).mods
}

/** Whether a world was last open without mods, like most that players download. Worlds from before 1.13 don't say. */
export function isPlain(world: string): boolean {
  return dataOf(world).isPlain ?? false
}

/** Whether a game has opened this world since that time, here: friends send worlds that they have just left. */
export function wasOpenSince(time: number, world: string): boolean {
  // Other computers and some disks have another time or time zone.
  if (changedAt(join(world, 'level.dat')) < time - DAY_MS) return false
  return savedAt(world) >= Math.max(time, bornAt(world))
}

/** Whether the last game that has saved this world did it here: friends also copy theirs over the player's. */
export function wasSavedHere(world: string): boolean {
  return savedAt(world) >= writtenAt(world) - WRITTEN_WITHIN_MS
}

/** When this state of a world came here. */
export function writtenAt(world: string): number {
  return statusOf(join(world, 'level.dat'))?.ctimeMs ?? 0
}

/** For how long this world was played, in ticks; undefined if it doesn't say. */
export function ticksOf(world: string): number | undefined {
  return dataOf(world).ticks
}

/** The id of the player who had this world open last, without hyphens. */
export function lastPlayerOf(world: string): string | undefined {
  return dataOf(world).player
}

/** Whether the player has only had a look at this world, as to try a mod in it. */
export function isHardlyPlayed(world: string): boolean {
  return (dataOf(world).ticks ?? TRIED_TICKS) < TRIED_TICKS
}

/** When a game has saved this world last, as it has noted that itself: a copied file can be new. */
export function savedAt(world: string): number {
  return dataOf(world).savedAt ?? changedAt(join(world, 'level.dat'))
}

function dataOf(world: string): WorldData {
  const file = join(world, 'level.dat')
  const status = statusOf(file)
  if (!status) return NOTHING
  const { mtimeMs, size, ino } = status
  const state = `${mtimeMs} ${size} ${ino}`
  const known = read.get(file)
  if (known?.state === state) return known.data
  const data = readData(file)
  if (Date.now() - mtimeMs > SETTLED_MS) read.set(file, { state, data })
  return data
}

function readData(file: string): WorldData {
  try {
    const level = gunzipSync(readFileSync(file), { maxOutputLength: MAX_LEVEL_BYTES })
    const isForged = FORGE_MARKS.some(mark => level.includes(mark))
    const data = readLevel(level)
    return { ...NOTHING, ...data, isForged: isForged || data.isForged === true }
  } catch {
    return NOTHING
  }
}

function readLevel(level: Buffer): Partial<WorldData> {
  const data = dataIn(level)
  const packs = memberOf(memberOf(data, 'DataPacks'), 'Enabled')
  const enabled = textsIn(packs)
  // Whatever has ever opened it.
  const brands = textsIn(memberOf(data, 'ServerBrands'))
  const isForged = brands.some(name => /forge$/i.test(name ?? '')) && !brands.includes('fabric')
  const lastPlayed = memberOf(data, 'LastPlayed')
  const time = memberOf(data, 'Time')
  // The first one since 1.16.
  const seed = memberOf(memberOf(data, 'WorldGenSettings'), 'seed') ?? memberOf(data, 'RandomSeed')
  return {
    // Players choose colours for names, too.
    name: withoutTurns(asString(memberOf(data, 'LevelName')) ?? '')
      .replaceAll(/§./gu, '')
      .trim()
      .slice(0, NAME_LENGTH),
    version: asString(memberOf(memberOf(data, 'Version'), 'Name')),
    isForged,
    savedAt: lastPlayed?.type === TAG.LONG ? Number(lastPlayed.value) : undefined,
    ticks: time?.type === TAG.LONG ? Number(time.value) : undefined,
    isPlain:
      enabled.length > 0
        ? enabled.every(name => PLAIN_PACK.test(name ?? '')) &&
          brands.every(name => PLAIN_PACK.test(name ?? ''))
        : undefined,
    mods: enabled.flatMap(name => PACK_OF_MOD.exec(name ?? '')?.[1] ?? []).slice(0, MOST_MODS),
    notes: NOTED_SINCE.map(([name]) => name).filter(name => memberOf(data, name)),
    seed: seed?.type === TAG.LONG ? seed.value : undefined,
    player: playerIn(memberOf(data, 'Player')),
  }
}

function playerIn(player: NbtTag | undefined): string | undefined {
  const id = memberOf(player, 'UUID')
  if (id?.type === TAG.INT_ARRAY) return [...id.value].map(part => hexOf(BigInt(part), 32)).join('')
  // Before 1.16.
  const parts = ['UUIDMost', 'UUIDLeast'].map(name => memberOf(player, name))
  const found = parts.flatMap(part => (part?.type === TAG.LONG ? hexOf(part.value, 64) : []))
  return found.length === 2 ? found.join('') : undefined
}

function hexOf(value: bigint, bits: number): string {
  return BigInt.asUintN(bits, value)
    .toString(16)
    .padStart(bits / 4, '0')
}

/** Undefined if the list of Forge's mods is too long, for example. */
function dataIn(level: Buffer): NbtTag | undefined {
  try {
    return parse(level).root.value.get('Data')
  } catch {
    return undefined
  }
}

function textsIn(tag: NbtTag | undefined): (string | undefined)[] {
  return tag?.type === TAG.LIST ? tag.value.map(asString) : []
}

function memberOf(tag: NbtTag | undefined, name: string): NbtTag | undefined {
  return tag?.type === TAG.COMPOUND ? tag.value.get(name) : undefined
}
