import { existsSync } from 'node:fs'
import { dirname } from 'node:path'
import { messageOf } from '../../util/errors.js'
import { diskTrouble, makeFolder } from '../../util/files.js'
import * as instances from '../instances.js'
import { paths } from '../paths.js'

/** The name of the instance whose game runs with the mods of this one; undefined if there is none. */
export function playingWith(instanceId: string): string | undefined {
  const playing = sharersOf(instanceId).find(instances.isPlaying)
  return playing && instances.get(playing)?.name
}

/** Whether the launcher is installing something or starting a game with the mods of this instance. */
export function isWorkingWith(instanceId: string): boolean {
  return sharersOf(instanceId).some(instances.isBusy)
}

/** This instance, and all others with the same mods folder. */
export function sharersOf(instanceId: string): string[] {
  return [instanceId, ...(instances.get(instanceId)?.sharesWith ?? [])]
}

/**
 * Creates an instance's mods folder if it's missing, and returns it. A game folder that the player has chosen is
 * never created: it may be on a drive that isn't connected, or have been moved, and mods would end up in an empty
 * one.
 */
export function makeModsFolder(instanceId: string): string {
  const dir = instances.modsPath(instanceId)
  const game = dirname(dir)
  if (!existsSync(game) && paths.within(dirname(paths.instances), game) === null) {
    throw new Error(
      `The game folder ${game} is missing. Connect its drive, or choose the folder again if you’ve moved it.`,
    )
  }
  try {
    makeFolder(dir)
  } catch (cause) {
    throw new Error(diskTrouble(cause) ?? `The mods folder can’t be created: ${messageOf(cause)}`, { cause })
  }
  return dir
}
