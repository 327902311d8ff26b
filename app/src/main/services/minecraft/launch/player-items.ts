/**
 * Tells whether players keep things where the game itself has no place for them. Mods give them larger stacks and pockets,
 * and without these the game deletes whatever it finds there.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { gunzipSync } from 'node:zlib'
import { messageOf } from '../../../util/errors.js'
import { changedAt } from '../../../util/file-times.js'
import { logger } from '../../../util/logger.js'
import { type NbtCompound, type NbtTag, parse, TAG } from '../../../util/nbt.js'

interface Place {
  /** Whoever enlarges it changes one of these classes of the game. Since 26.1, they have their real names. */
  classes: readonly string[]
  isLarger(player: NbtCompound): boolean
}

/** Before 26.1, and since. */
const FOLDERS = ['playerdata', join('players', 'data')]
const MAX_BYTES = 64 * 1024 * 1024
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

/** The classes that mods have changed for things which players of this world had with them at the end of a game. */
export function changedForPlayers(world: string, since: number): string[] {
  const players = FOLDERS.flatMap(folder => filesIn(join(world, folder)))
    .filter(file => file.endsWith('.dat') && changedAt(file) >= since)
    .flatMap(readPlayer)
  return PLACES.filter(({ isLarger }) => players.some(isLarger)).flatMap(({ classes }) => classes)
}

/** Whether this player has things of their own in this world, and not only as the one who has opened it. */
export function hasThings(world: string, player: string): boolean {
  const files = FOLDERS.flatMap(folder => filesIn(join(world, folder)))
  return files.some(file => basename(file).replaceAll('-', '') === `${player}.dat`)
}

function filesIn(folder: string): string[] {
  try {
    return readdirSync(folder).map(name => join(folder, name))
  } catch {
    return []
  }
}

function readPlayer(file: string): NbtCompound[] {
  try {
    return [parse(gunzipSync(readFileSync(file), { maxOutputLength: MAX_BYTES })).root]
  } catch (error) {
    log.warn(`The things of a player could not be read: ${messageOf(error)}`)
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
