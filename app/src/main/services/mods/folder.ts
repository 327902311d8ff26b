import { messageOf } from '../../util/errors.js'
import { diskTrouble, makeFolder } from '../../util/files.js'
import * as instances from '../instances.js'

/** The name of the instance whose game runs with the mods of this one; undefined if there is none. */
export function playingWith(instanceId: string): string | undefined {
  const playing = sharersOf(instanceId).find(instances.isPlaying)
  return playing && instances.get(playing)?.name
}

/** Whether the launcher is installing something or starting a game with the mods of this instance. */
export function isWorkingWith(instanceId: string): boolean {
  // Asked for each file of an install, and finding the others reads the whole folder.
  return instances.isBusy(instanceId) || sharersOf(instanceId).some(instances.isBusy)
}

/** This instance, and all others with the same mods folder. */
export function sharersOf(instanceId: string): string[] {
  return [instanceId, ...(instances.get(instanceId)?.sharesWith ?? [])]
}

/** Creates an instance's mods folder if it's missing, and returns it. */
export function makeModsFolder(instanceId: string): string {
  const dir = instances.modsPath(instanceId)
  instances.requireGameFolder(instanceId)
  try {
    makeFolder(dir)
  } catch (cause) {
    throw new Error(diskTrouble(cause) ?? `The mods folder can’t be created: ${messageOf(cause)}`, { cause })
  }
  return dir
}
