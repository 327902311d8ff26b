import { dirname, join } from 'node:path'
import type { ModRemoveResult } from '../../../shared/records/mods.js'
import { flushFolder, listFolder, makeFolder, moveFile } from '../../util/files.js'
import { logger } from '../../util/logger.js'
import * as instances from '../instances.js'
import { paths } from '../paths.js'
import { isManaged } from '../server-mod-names.js'
import { enabledForm, fileNameOf, isDisabled, ownNameOf } from './names.js'
import { fileError, managedError, resolveModFile } from './switching.js'

const log = logger.scope('mods')
let lastRemoval = 0

/** The mod files that the player has removed from this instance, and not cleared away. */
export function removedFiles(instanceId: string): { name: string; removedAt: number }[] {
  const trash = trashFolder(instanceId)
  return listFolder(trash).flatMap(time =>
    listFolder(join(trash, time)).map(name => ({ name, removedAt: Number(time) })),
  )
}

/** Where the files of mods are that are off or were removed, by the names that they have when they're on. */
export function unusedFiles(instanceId: string): ReadonlyMap<string, string> {
  const unused = new Map<string, string>()
  const removed = removedFiles(instanceId).sort((one, other) => one.removedAt - other.removedAt)
  for (const { name, removedAt } of removed) {
    unused.set(enabledForm(name), join(trashFolder(instanceId), String(removedAt), name))
  }
  const dir = instances.modsPath(instanceId)
  const present = listFolder(dir)
  for (const name of present.filter(isDisabled)) unused.set(enabledForm(name), join(dir, name))
  for (const name of present) unused.delete(ownNameOf(name) ?? name)
  return unused
}

export function trashFolder(instanceId: string): string {
  return join(paths.backups, 'mods', 'removed', instanceId)
}

/** Moves the file to the trash folder, from which nothing is ever deleted. */
export async function remove(instanceId: string, file: string): Promise<ModRemoveResult> {
  const name = fileNameOf(file)
  const path = resolveModFile(instanceId, name)
  if (isManaged(path)) throw managedError(name)
  // Makes every folder unique, even if two instances remove a mod at the same moment.
  lastRemoval = Math.max(Date.now(), lastRemoval + 1)
  // With its own name, the player can copy it back.
  const folder = join(trashFolder(instanceId), String(lastRemoval))
  const trash = join(folder, name)
  try {
    makeFolder(folder)
    await moveFile(path, trash)
    // Otherwise a power cut could bring it back.
    await flushFolder(dirname(path))
  } catch (error) {
    throw fileError(error, instanceId, name)
  }
  log.info(`${name} was moved to the trash`)
  return { removed: name, trash }
}
