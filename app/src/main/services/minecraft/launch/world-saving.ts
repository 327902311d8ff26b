/** Tells when a game that was asked to end has saved its world. Large ones take much longer than everything else. */
import { readdir, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { worldsIn } from '../../instance-removal.js'

/** How often to look for changes. All times are counted in looks, because the computer may sleep in between. */
export const QUIET_MS = 1500
/**
 * While a game saves a world, it may write nothing for 15 seconds: it first finishes what it's doing, and after each
 * dimension it waits until everything is on the disk, which can be slow. The player and their things come last.
 */
const LONGEST_PAUSE = 10
/** Two minutes, longer than any computer needs. A game that writes for longer does something else. */
const LIMIT = 80

/** Resolves once the worlds of a game that has started at this time haven't changed for a while. */
export async function untilSaved(gameFolder: string, startedAt: number): Promise<void> {
  const last = await lastOpened(gameFolder)
  const enough = last && last.at >= startedAt ? LONGEST_PAUSE : 1
  let before = last && (await lastChange(last.world))
  for (let look = 0, quiet = 0; look < LIMIT && quiet < enough; look += 1) {
    await sleep(QUIET_MS, undefined, { ref: false })
    const now = last && (await lastChange(last.world))
    quiet = now === before ? quiet + 1 : 0
    before = now
  }
}

/** The world that was opened last, and when. Only that one is watched, because players may have hundreds. */
async function lastOpened(gameFolder: string): Promise<{ world: string; at: number } | undefined> {
  const worlds = await Promise.all(
    worldsIn(gameFolder).map(async world => ({ world, at: await changedAt(join(world, 'session.lock')) })),
  )
  return worlds.sort((one, other) => other.at - one.at)[0]
}

async function lastChange(world: string): Promise<number> {
  const entries = await readdir(world, { recursive: true, withFileTypes: true }).catch(() => [])
  const files = entries.filter(entry => entry.isFile()).map(({ parentPath, name }) => join(parentPath, name))
  return (await Promise.all(files.map(changedAt))).reduce((latest, at) => Math.max(latest, at), 0)
}

function changedAt(file: string): Promise<number> {
  return stat(file).then(
    ({ mtimeMs }) => mtimeMs,
    () => 0,
  )
}
