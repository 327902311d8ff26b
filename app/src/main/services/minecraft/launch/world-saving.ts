/** Tells when a game that was asked to end has saved its world. Large ones take much longer than everything else. */
import { open, readdir, readFile, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { isHeld } from '../../../util/held.js'
import { worldsIn } from '../../instance-removal.js'

/** How often to look for changes. All times are counted in looks, because the computer may sleep in between. */
export const QUIET_MS = 1500
/**
 * While a game saves a world, it may write nothing for half a minute: after each dimension it waits until everything is on
 * the disk, and a cheap USB stick takes that long for a few hundred chunks. The player and their things come last.
 */
const LONGEST_PAUSE = 20
/** Half an hour. Thousands of chunks take minutes on an old disk, but a game that never stops does something else. */
const LIMIT = 1200
/**
 * The clock of another computer with the worlds may be wrong by hours, and so may the own one until it has been set after
 * its start. If too many worlds are watched, a game that hangs is only ended later.
 */
const CLOCKS_DIFFER_MS = 24 * 60 * 60_000

/** Resolves once the worlds of a game that has started at this time haven't changed for a while. */
export async function untilSaved(gameFolder: string, startedAt: number): Promise<void> {
  const worlds = await openedSince(startedAt - CLOCKS_DIFFER_MS, gameFolder)
  const enough = worlds.length > 0 ? LONGEST_PAUSE : 1
  let before = await stateOf(worlds)
  let quiet = 0
  let since = Date.now()
  for (let look = 0; look < LIMIT; look += 1) {
    await sleep(QUIET_MS, undefined, { ref: false })
    const now = await stateOf(worlds)
    quiet += 1
    if (now === before) {
      if (quiet < enough) continue
      if (!(await hasSavedChunks(worlds, since))) return
    }
    before = now
    quiet = 0
    since = Date.now()
  }
}

/** Mostly one, and the copies of it that the player has made meanwhile. Others aren't watched, because there may be hundreds. */
async function openedSince(time: number, gameFolder: string): Promise<string[]> {
  const worlds = worldsIn(gameFolder)
  const areOpen = await Promise.all(worlds.map(world => wasOpenedSince(time, world)))
  return worlds.filter((_, index) => areOpen[index])
}

/**
 * The game writes both files when it opens a world. On Windows, the time of the lock may stay that of an earlier game, but
 * nobody else can read it as long as the world is open.
 */
async function wasOpenedSince(time: number, world: string): Promise<boolean> {
  const lock = join(world, 'session.lock')
  const written = await Promise.all([lock, join(world, 'level.dat')].map(statusOf))
  return written.some(status => status && status.mtimeMs >= time) || readFile(lock).then(() => false, isHeld)
}

/** Differs after each change. Windows tells the new time of a file only once the game has closed it, but its size at once. */
async function stateOf(worlds: readonly string[]): Promise<string> {
  const files = await Promise.all(worlds.map(filesIn))
  const found = await Promise.all(files.flat().map(statusOf))
  const latest = found.reduce((time, status) => Math.max(time, status?.mtimeMs ?? 0), 0)
  const bytes = found.reduce((sum, status) => sum + (status?.size ?? 0), 0)
  return `${latest} ${bytes}`
}

/**
 * Chunks mostly find room in their region file, so its size stays the same. But after the places of its chunks, it has the
 * times at which they were saved.
 */
async function hasSavedChunks(worlds: readonly string[], since: number): Promise<boolean> {
  const files = (await Promise.all(worlds.map(filesIn))).flat()
  // One after the other, because the game needs the disk.
  for (const file of files.filter(file => /\.mc[ar]$/.test(file))) {
    const seconds = await chunkTimes(file).catch(() => [])
    if (seconds.some(second => second * 1000 >= since && second * 1000 <= Date.now())) return true
  }
  return false
}

async function chunkTimes(region: string): Promise<number[]> {
  const file = await open(region)
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(4096), 0, 4096, 4096)
    return Array.from({ length: bytesRead / 4 }, (_, chunk) => buffer.readUInt32BE(chunk * 4))
  } finally {
    await file.close()
  }
}

async function filesIn(world: string): Promise<string[]> {
  const entries = await readdir(world, { recursive: true, withFileTypes: true }).catch(() => [])
  return entries.filter(entry => entry.isFile()).map(({ parentPath, name }) => join(parentPath, name))
}

function statusOf(file: string) {
  return stat(file).catch(() => undefined)
}
