/** Tells when a game that was asked to end has saved its world. Large ones take much longer than everything else. */
import { readdir, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { worldsIn } from '../../instance-removal.js'

/** While a game saves, it writes to one file after the other, without pauses of this length. */
export const QUIET_MS = 1500
/** Longer than any computer needs. A game that writes for longer does something else. */
const LIMIT_MS = 120_000

/** Resolves once nothing in the worlds of a game folder has changed for a moment. */
export async function untilSaved(gameFolder: string): Promise<void> {
  const end = performance.now() + LIMIT_MS
  for (let before = await lastChange(gameFolder); performance.now() < end; ) {
    await sleep(QUIET_MS, undefined, { ref: false })
    const now = await lastChange(gameFolder)
    if (now === before) return
    before = now
  }
}

/** In the world that was opened last, because players may have hundreds. */
async function lastChange(gameFolder: string): Promise<number> {
  const worlds = await Promise.all(
    worldsIn(gameFolder).map(async world => ({ world, at: await changedAt(join(world, 'session.lock')) })),
  )
  const [open] = worlds.sort((one, other) => other.at - one.at)
  if (!open) return 0
  const entries = await readdir(open.world, { recursive: true, withFileTypes: true }).catch(() => [])
  const files = entries.filter(entry => entry.isFile()).map(({ parentPath, name }) => join(parentPath, name))
  return (await Promise.all(files.map(changedAt))).reduce((latest, at) => Math.max(latest, at), 0)
}

function changedAt(file: string): Promise<number> {
  return stat(file).then(
    ({ mtimeMs }) => mtimeMs,
    () => 0,
  )
}
