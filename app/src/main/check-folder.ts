/**
 * The diagnostic runs change settings, mods and servers: never the player's own. They work in a folder that is
 * empty when they begin and gone when they have ended, or in the one that `PELTO_SMOKE_DIR` names, which stays.
 */
import { readdirSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { application } from '../platform/index.js'

const LOCK = 'instance.lock'
const named = process.env.PELTO_SMOKE_DIR
const folder = named || join(tmpdir(), 'pelto-launcher-check')

export function useCheckFolder(): void {
  application.setDataFolder(folder)
}

/** A run that was killed has left its files. Only for whoever holds the lock. */
export function emptyCheckFolder(): void {
  if (named) return
  for (const name of readdirSync(folder)) {
    if (name !== LOCK) rmSync(join(folder, name), { recursive: true, force: true })
  }
}

/** For the very end of a run, when nobody writes any more. */
export function removeCheckFolder(): void {
  if (!named) rmSync(folder, { recursive: true, force: true })
}
