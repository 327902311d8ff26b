/**
 * Diagnostic runs change settings, mods and servers, so they never touch the player's. They use a folder
 * that is emptied before the run and deleted after it, or the one in `PELTO_SMOKE_DIR`, which is kept.
 */
import { lstatSync, mkdirSync, readdirSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { application } from '../platform/index.js'

const LOCK = 'instance.lock'
const named = process.env.PELTO_SMOKE_DIR
/**
 * One folder for each user of this computer. Windows has no user ids, but gives each user a separate
 * temporary folder.
 */
const user = process.getuid?.() ?? 0
const folder = named || join(tmpdir(), `pelto-launcher-check-${user}`)

export function useCheckFolder(): void {
  if (!named) {
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    const status = lstatSync(folder)
    // Everything in this folder gets deleted, so it has to be a real folder of this user.
    if (!status.isDirectory() || status.uid !== user) throw new Error(`${folder} belongs to somebody else.`)
  }
  application.setDataFolder(folder)
}

/** Deletes what a killed run left behind. Call it only while holding the lock. */
export function emptyCheckFolder(): void {
  if (named) return
  for (const name of readdirSync(folder)) {
    if (name !== LOCK) rmSync(join(folder, name), { recursive: true, force: true })
  }
}

/** Call it at the very end of a run, once nothing writes there any more. */
export function removeCheckFolder(): void {
  if (!named) rmSync(folder, { recursive: true, force: true })
}
