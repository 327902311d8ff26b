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
 * Tells it once, before the game can't save its worlds any more. Most versions don't say so themselves. Players with a
 * small first drive keep the folder of the worlds on another.
 */
export function watchDisk(worlds: string, ended: Promise<unknown>): void {
  let wasThere = false
  let misses = 0
  const timer = setInterval(async () => {
    const room = await roomIn(worlds)
    wasThere ||= room !== undefined
    // Network drives are sometimes away for a moment.
    misses = room === undefined && wasThere ? misses + 1 : 0
    if (misses < MOST_MISSES && (room ?? LEAST_ROOM) >= LEAST_ROOM) return
    stop()
    troubles.emit(room === undefined ? 'gone' : 'full')
  }, LOOK_MS).unref()
  const stop = () => clearInterval(timer)
  ended.then(stop, stop)
}
