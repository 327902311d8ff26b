/** Tells when a game that was asked to end has saved its world. Large ones take much longer than everything else. */
import { readdir, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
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
/** If the worlds are on another computer, their times are those of its clock. */
const CLOCKS_DIFFER_MS = 5 * 60_000

/** Resolves once the worlds of a game that has started at this time haven't changed for a while. */
export async function untilSaved(gameFolder: string, startedAt: number): Promise<void> {
  const open = await openedSince(startedAt - CLOCKS_DIFFER_MS, gameFolder)
  const enough = open.length > 0 ? LONGEST_PAUSE : 1
  let before = await stateOf(open)
  for (let look = 0, quiet = 0; look < LIMIT && quiet < enough; look += 1) {
    await sleep(QUIET_MS, undefined, { ref: false })
    const now = await stateOf(open)
    quiet = now === before ? quiet + 1 : 0
    before = now
  }
}

/** Mostly one, and the copies of it that the player has made meanwhile. Others aren't watched, because there may be hundreds. */
async function openedSince(time: number, gameFolder: string): Promise<string[]> {
  const worlds = worldsIn(gameFolder)
  const locks = await Promise.all(worlds.map(world => statusOf(join(world, 'session.lock'))))
  return worlds.filter((_, index) => (locks[index]?.mtimeMs ?? 0) >= time)
}

/** Differs after each change. Windows tells the new time of a file only once the game has closed it, but its size at once. */
async function stateOf(worlds: readonly string[]): Promise<string> {
  const files = await Promise.all(worlds.map(filesIn))
  const found = await Promise.all(files.flat().map(statusOf))
  const latest = found.reduce((time, status) => Math.max(time, status?.mtimeMs ?? 0), 0)
  const bytes = found.reduce((sum, status) => sum + (status?.size ?? 0), 0)
  return `${latest} ${bytes}`
}

async function filesIn(world: string): Promise<string[]> {
  const entries = await readdir(world, { recursive: true, withFileTypes: true }).catch(() => [])
  return entries.filter(entry => entry.isFile()).map(({ parentPath, name }) => join(parentPath, name))
}

function statusOf(file: string) {
  return stat(file).catch(() => undefined)
}
