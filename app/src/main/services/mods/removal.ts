import { dirname, join } from 'node:path'
import type { ModRemoveResult } from '../../../shared/records/mods.js'
import { flushFolder, makeFolder, moveFile } from '../../util/files.js'
import { logger } from '../../util/logger.js'
import { forgetLastMod } from '../instance-recovery.js'
import * as instances from '../instances.js'
import { paths } from '../paths.js'
import { isManaged } from '../server-mod-names.js'
import { cutToBytes, enabledForm, fileNameOf, MAX_NAME_BYTES, ownNameOf } from './names.js'
import { fileError, managedError, resolveModFile } from './switching.js'

const log = logger.scope('mods')
let lastRemoval = 0

/** Moves the file to the trash folder, from which nothing is ever deleted. */
export async function remove(instanceId: string, file: string): Promise<ModRemoveResult> {
  const name = fileNameOf(file)
  const path = resolveModFile(instanceId, name)
  if (isManaged(path)) throw managedError(name)
  const folder = trashFolder()
  // Makes every name unique, even if two instances remove a mod at the same moment.
  lastRemoval = Math.max(Date.now(), lastRemoval + 1)
  const ending = `.${lastRemoval}.removed`
  const trash = join(folder, cutToBytes(name, MAX_NAME_BYTES - ending.length) + ending)
  try {
    makeFolder(folder)
    await moveFile(path, trash)
    // Otherwise a power cut could bring it back.
    await flushFolder(dirname(path))
  } catch (error) {
    throw fileError(error, instanceId, name)
  }
  const { sharesWith } = instances.requireInstance(instanceId)
  forgetLastMod(dirname(path), [instanceId, ...sharesWith], ownNameOf(name) ?? enabledForm(name))
  log.info(`${name} was moved to the trash`)
  return { removed: name, trash }
}

function trashFolder(): string {
  return join(paths.backups, 'mods', 'removed')
}
