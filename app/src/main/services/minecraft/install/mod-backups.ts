/** Keeps the jars that the launcher itself takes out of mods folders. */
import { readdir, rm } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { messageOf } from '../../../util/errors.js'
import { makeFolder, moveFile } from '../../../util/files.js'
import { hashFile } from '../../../util/hash.js'
import { logger } from '../../../util/logger.js'
import { paths } from '../../paths.js'

/** The name of the folder with the backups. */
export type BackupKind = 'fabric-api' | 'server-mods'

const log = logger.scope('mods')

/** Moves a jar to the backups. Of identical jars, only one is kept. Returns false if it couldn't be moved. */
export async function backUp(file: string, kind: BackupKind): Promise<boolean> {
  const name = basename(file)
  const folder = folderOf(kind)
  try {
    makeFolder(folder)
    if (await backupOf(name, await hashFile(file), kind)) await rm(file)
    else await moveFile(file, join(folder, `${name}.${Date.now()}.bak`))
    log.info(`Moved ${name} out of the mods folder`)
    return true
  } catch (error) {
    log.warn(`${name} could not be moved out of the mods folder`, { reason: messageOf(error) })
    return false
  }
}

/** The path of a backup of this jar with this digest. */
export async function backupOf(
  name: string,
  digest: string,
  kind: BackupKind,
  algorithm = 'sha1',
): Promise<string | undefined> {
  const folder = folderOf(kind)
  for (const backup of await readdir(folder).catch(() => [])) {
    const path = join(folder, backup)
    if (backup.startsWith(`${name}.`) && (await hashFile(path, algorithm).catch(() => '')) === digest)
      return path
  }
  return undefined
}

function folderOf(kind: BackupKind): string {
  return join(paths.backups, 'mods', kind)
}
