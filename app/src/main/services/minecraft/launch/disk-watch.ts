import { LEAST_ROOM, roomIn } from '../../../util/files.js'
import { Listeners } from '../../../util/listeners.js'

const LOOK_MS = 20_000

const nearlyFull = new Listeners<void>('launch')

/** Subscribes to disks that are nearly full during a game. */
export const onNearlyFull = nearlyFull.add

/**
 * Tells it once, before the game can't save its worlds any more. Most versions don't say so themselves. Players with a
 * small first drive keep the folder of the worlds on another.
 */
export function watchDisk(worlds: string, ended: Promise<unknown>): void {
  const timer = setInterval(async () => {
    const room = await roomIn(worlds)
    if (room === undefined || room >= LEAST_ROOM) return
    stop()
    nearlyFull.emit()
  }, LOOK_MS).unref()
  const stop = () => clearInterval(timer)
  ended.then(stop, stop)
}
