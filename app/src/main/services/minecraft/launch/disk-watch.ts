import { LEAST_ROOM, roomIn } from '../../../util/files.js'
import { Listeners } from '../../../util/listeners.js'

const LOOK_MS = 20_000
const MOST_MISSES = 2

/** Why a running game soon can't save its worlds, or already can't. */
export type DiskTrouble = 'full' | 'gone'

const troubles = new Listeners<DiskTrouble>('launch')

/** Subscribes to disks that are nearly full or disappear during a game. */
export const onDiskTrouble = troubles.add

/**
 * Tells it before the game can't save its worlds any more. Most versions don't say so themselves. Players with a
 * small first drive keep the folder of the worlds on another.
 */
export function watchDisk(worlds: string, ended: Promise<unknown>): void {
  let wasThere = false
  let misses = 0
  let told: DiskTrouble | undefined
  const timer = setInterval(async () => {
    const room = await roomIn(worlds)
    wasThere ||= room !== undefined
    // Network drives are sometimes away for a moment.
    misses = room === undefined && wasThere ? misses + 1 : 0
    const isFull = room !== undefined && room < LEAST_ROOM
    const trouble = misses >= MOST_MISSES ? 'gone' : isFull ? 'full' : undefined
    if (trouble && trouble !== told) troubles.emit(trouble)
    // Otherwise, a disk with just enough room would be told of again and again.
    if (trouble || (room ?? 0) >= 2 * LEAST_ROOM) told = trouble
  }, LOOK_MS).unref()
  const stop = () => clearInterval(timer)
  ended.then(stop, stop)
}
