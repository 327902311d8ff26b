import { existsSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { ModRemoveResult } from '../../../shared/records/mods.js'
import { flushFolder, listFolder, makeFolder, moveFile } from '../../util/files.js'
import { logger } from '../../util/logger.js'
import * as instances from '../instances.js'
import { paths } from '../paths.js'
import { isManaged } from '../server-mod-names.js'
import { disabledForm, enabledForm, fileNameOf, formsOf } from './names.js'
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

/** The file of a mod that is off or was removed. Undefined if it's on, or nobody knows where it is. */
export function unusedFile(instanceId: string, name: string): string | undefined {
  const inFolder = [enabledForm(name), disabledForm(name)].map(form =>
    join(instances.modsPath(instanceId), form),
  )
  const present = inFolder.find(path => existsSync(path))
  if (present !== undefined) return present === inFolder[0] ? undefined : present
  const removed = removedFiles(instanceId).filter(file => formsOf(name).includes(file.name))
  const [last] = removed.sort((one, other) => other.removedAt - one.removedAt)
  return last && join(trashFolder(instanceId), String(last.removedAt), last.name)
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
