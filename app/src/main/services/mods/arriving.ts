/**
 * Mods that are on their way into a folder. Lines break, and players close the launcher meanwhile. Worlds from another
 * launcher have no list of their mods yet, so nobody would miss these before the game has opened the worlds.
 */
import { existsSync, readFileSync, rmSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { messageOf } from '../../util/errors.js'
import { writeWholeSync } from '../../util/files.js'
import { fieldsOf, parseJson } from '../../util/json.js'
import { logger } from '../../util/logger.js'
import * as instances from '../instances.js'

const NOTE = 'missing-mods.json'
/** Later, the player hardly wants them any more. */
const KEPT_MS = 30 * 24 * 60 * 60 * 1000

const log = logger.scope('mods')
/** The mods folders into which the launcher is installing something, once for each install. */
const growing: string[] = []

/** Whether mods for this instance are still on their way. */
export function areArriving(instanceId: string): boolean {
  return growing.includes(instances.modsPath(instanceId))
}

/**
 * Runs an install. No game of the instance starts until it's done. `names` are what the player has chosen: they count as
 * missing if it fails, or if the launcher ends first.
 */
export async function whileArriving<T>(
  instanceId: string,
  names: readonly string[],
  install: () => Promise<T>,
): Promise<T> {
  const folder = instances.modsPath(instanceId)
  const note = noteIn(folder)
  growing.push(folder)
  try {
    noteMissing(note, names)
    const result = await install()
    noteMissing(note, [], names)
    return result
  } finally {
    growing.splice(growing.indexOf(folder), 1)
  }
}

/** What the player has chosen for this instance, and what has never been installed completely. */
export function neverArrived(instanceId: string): string[] {
  return Object.keys(readMissing(noteIn(instances.modsPath(instanceId))))
}

/** Beside the mods folder, because instances can share that. */
function noteIn(modsFolder: string): string {
  return join(dirname(modsFolder), NOTE)
}

function noteMissing(file: string, missing: readonly string[], arrived: readonly string[] = []): void {
  // The folder may be on a drive that isn't connected. It must not seem to be there.
  if (!existsSync(dirname(file))) return
  try {
    const others = Object.entries(readMissing(file)).filter(([name]) => !arrived.includes(name))
    const all = [...others, ...missing.map(name => [name, Date.now()] as const)]
    if (all.length > 0) writeWholeSync(file, JSON.stringify(Object.fromEntries(all), null, 2))
    else rmSync(file, { force: true })
  } catch (error) {
    log.warn(`The mods that are being installed could not be noted: ${messageOf(error)}`)
  }
}

function readMissing(file: string): Record<string, number> {
  if (!existsSync(file)) return {}
  try {
    const noted = Object.entries(fieldsOf(parseJson(readFileSync(file))) ?? {})
    return Object.fromEntries(
      noted.flatMap(([name, at]) =>
        typeof at === 'number' && at > Date.now() - KEPT_MS ? [[name, at]] : [],
      ),
    )
  } catch (error) {
    log.warn(`The mods that were being installed are not known: ${messageOf(error)}`)
    return {}
  }
}
