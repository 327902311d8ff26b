/**
 * Tells what mods have given to players: the game deletes whatever it doesn't know of a player when they open a world, and
 * whatever lies where it has no place itself.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { gunzipSync } from 'node:zlib'
import { messageOf } from '../../../util/errors.js'
import { changedAt } from '../../../util/file-times.js'
import { fieldsOf, parseJson } from '../../../util/json.js'
import { logger } from '../../../util/logger.js'
import { type NbtCompound, type NbtTag, parse, TAG } from '../../../util/nbt.js'
import { type Chunk, chunkAt, ownersOf } from './blocks.js'
import { plain } from './mod-list.js'

interface Place {
  /** Whoever enlarges it changes one of these classes of the game. Since 26.1, they have their real names. */
  classes: readonly string[]
  isLarger(player: NbtCompound): boolean
}

/** Before 26.1, and since. */
const FOLDERS = ['playerdata', join('players', 'data')]
const ADVANCEMENT_FOLDERS = ['advancements', join('players', 'advancements')]
/** Recipes are only hints, and many mods make players a little faster or stronger. */
const MINOR = ['recipeBook', 'attributes', 'Attributes']
/** Libraries leave notes there that nobody misses. */
const OF_THINGS = ['components', 'tag']
/** Many mods have a few goals that everybody reaches soon. */
const FEW_GOALS = 4
const RECIPE = /:recipes?\//
/** The game writes the files of a world one after the other. */
export const SAVING_MS = 60 * 1000
const MAX_BYTES = 64 * 1024 * 1024
/** A server's world can have thousands of players. */
const MOST_FILES = 20
const MOST_BEDS = 4
const POCKETS = 'Inventory'
const ENDER_CHEST = 'EnderItems'
const PLACES: readonly Place[] = [
  {
    classes: ['class_1730', 'class_2336', 'PlayerEnderChestContainer', 'EnderChestBlock'],
    isLarger: player => itemsIn(player, ENDER_CHEST).some(item => numberIn(item, 'Slot') >= 27),
  },
  {
    classes: ['class_1661', 'Inventory'],
    // What players wear begins at 100.
    isLarger: player => {
      const places = itemsIn(player, POCKETS).map(item => numberIn(item, 'Slot'))
      return places.some(place => place >= 36 && place < 100)
    },
  },
  {
    classes: ['class_1799', 'class_1792', 'class_1263', 'ItemStack', 'Item', 'Container'],
    isLarger: player =>
      [POCKETS, ENDER_CHEST]
        .flatMap(name => itemsIn(player, name))
        .some(item => Math.max(numberIn(item, 'count'), numberIn(item, 'Count')) > 99),
  },
]

const log = logger.scope('launch')

/** What a game has saved of the players of a world since that time, for those who have played there last. */
export function playersIn(world: string, since: number): NbtCompound[] {
  const files = filesOf(world, FOLDERS, since).map(file => ({ file, time: changedAt(file) }))
  const latest = files.sort((one, other) => other.time - one.time).slice(0, MOST_FILES)
  return latest.flatMap(({ file }) => readPlayer(file))
}

/** Where these players have their beds. Most homes are around them. */
export function bedsOf(players: readonly NbtCompound[]): Chunk[] {
  return players.slice(0, MOST_BEDS).flatMap(player => {
    const respawn = player.value.get('respawn')
    const position = respawn?.type === TAG.COMPOUND ? respawn.value.get('pos') : undefined
    if (position?.type === TAG.INT_ARRAY) {
      const [x = 0, , z = 0] = position.value
      return chunkAt(x, z)
    }
    // Before 1.21.5.
    return player.value.has('SpawnX') ? chunkAt(numberIn(player, 'SpawnX'), numberIn(player, 'SpawnZ')) : []
  })
}

/** The classes that mods have changed for things which these players had with them at the end of a game. */
export function changedForPlayers(players: readonly NbtCompound[]): string[] {
  return PLACES.filter(({ isLarger }) => players.some(isLarger)).flatMap(({ classes }) => classes)
}

/** The mods in which players of this world have reached more than a few goals. */
export function ownersOfGoals(world: string, since: number): string[] {
  const reached = filesOf(world, ADVANCEMENT_FOLDERS, since).flatMap(readAdvancements)
  return ownersOf(reached).filter(
    owner => reached.filter(name => name.startsWith(`${owner}:`)).length > FEW_GOALS,
  )
}

/** The mods that have left something with these players, such as what they have unlocked. */
export function ownersForPlayers(players: readonly NbtCompound[]): string[] {
  return ownersOf(players.flatMap(player => namesIn(player, [...MINOR, ...OF_THINGS])))
}

/** Whether these players have anything under one of these names, down to an enchantment of an old sword. */
export function hasThingsOf(players: readonly NbtCompound[], names: readonly string[]): boolean {
  const found = new Set(
    players.flatMap(player => namesIn(player, MINOR)).map(name => plain(name.split(':')[0] ?? '')),
  )
  return names.some(name => found.has(plain(name)))
}

/** The mods of the items that these players have with them, also of those in boxes and bags. */
export function ownersOfItems(players: readonly NbtCompound[]): string[] {
  return ownersOf(players.flatMap(idsIn))
}

function idsIn(tag: NbtTag): string[] {
  if (tag.type === TAG.LIST) return tag.value.flatMap(idsIn)
  if (tag.type !== TAG.COMPOUND) return []
  const id = tag.value.get('id')
  // Other things have an id, too, such as what a data pack has changed.
  const isItem = id?.type === TAG.STRING && (tag.value.has('count') || tag.value.has('Count'))
  const inside = [...tag.value.values()].flatMap(idsIn)
  return isItem ? [id.value, ...inside] : inside
}

function filesOf(world: string, folders: readonly string[], since: number): string[] {
  return folders
    .flatMap(folder => filesIn(join(world, folder)))
    .filter(file => /\.(dat|json)$/.test(file) && changedAt(file) >= since)
}

/** All names and texts in there. */
function namesIn(tag: NbtTag, without: readonly string[]): string[] {
  if (tag.type === TAG.STRING) return [tag.value]
  if (tag.type === TAG.LIST) return tag.value.flatMap(item => namesIn(item, without))
  if (tag.type !== TAG.COMPOUND) return []
  return [...tag.value].flatMap(([name, value]) =>
    without.includes(name) ? [] : [name, ...namesIn(value, without)],
  )
}

/**
 * Whether this player has things of their own in this world, as a guest of another one. `openedAt` is when they had it open
 * themselves last: then, these were those that everybody gets who opens it.
 */
export function hasThings(world: string, player: string, openedAt = 0): boolean {
  const files = filesOf(world, FOLDERS, openedAt + SAVING_MS)
  return files.some(file => {
    if (playerOf(file) !== player) return false
    const [saved] = readPlayer(file)
    return !saved || thingsOf(saved).length > 0
  })
}

/**
 * Whether this player, who had the world open last, would lose things there: a server has had it since. The game gives them
 * those of `level.dat` again, which it otherwise saves together with theirs.
 */
export function hasOtherThings(world: string, player: string): boolean {
  const own = filesOf(world, FOLDERS, 0).find(file => playerOf(file) === player)
  const [saved] = own === undefined ? [] : readPlayer(own)
  if (!saved) return false
  const data = readPlayer(join(world, 'level.dat'))[0]?.value.get('Data')
  const before = data?.type === TAG.COMPOUND ? data.value.get('Player') : undefined
  if (before?.type !== TAG.COMPOUND) return false
  const things = thingsOf(saved)
  return things.length > 0 && !isDeepStrictEqual(things, thingsOf(before))
}

/**
 * Also what they wear, and what the animal or boat carries that they ride. Their names only, because each version of the game
 * writes them in another way.
 */
function thingsOf(player: NbtCompound): string[] {
  return idsIn(player).sort()
}

function playerOf(file: string): string {
  return basename(file, '.dat').replaceAll('-', '')
}

function filesIn(folder: string): string[] {
  try {
    return readdirSync(folder).map(name => join(folder, name))
  } catch {
    return []
  }
}

function readPlayer(file: string): NbtCompound[] {
  return readOne(file, data => [parse(gunzipSync(data, { maxOutputLength: MAX_BYTES })).root])
}

function readAdvancements(file: string): string[] {
  return readOne(file, data =>
    Object.keys(fieldsOf(parseJson(data)) ?? {}).filter(name => !RECIPE.test(name)),
  )
}

function readOne<T>(file: string, read: (data: Buffer) => T[]): T[] {
  try {
    return read(readFileSync(file))
  } catch (error) {
    log.warn(`What a player has could not be read: ${messageOf(error)}`)
    return []
  }
}

function itemsIn(player: NbtCompound, name: string): NbtTag[] {
  const items = player.value.get(name)
  return items?.type === TAG.LIST ? items.value : []
}

function numberIn(item: NbtTag, name: string): number {
  const tag = item.type === TAG.COMPOUND ? item.value.get(name) : undefined
  return typeof tag?.value === 'number' ? tag.value : 0
}
