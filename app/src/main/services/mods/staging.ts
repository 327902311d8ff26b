/** Temporary folders for mods that aren't complete and checked yet. */
import { mkdtemp, readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { makeFolder } from '../../util/files.js'
import { paths } from '../paths.js'

const PREFIX = 'mods-'

/**
 * Creates a separate folder for each install, so that two of the same mod don't collide. The caller has to
 * delete it.
 */
export async function stagingFolder(): Promise<string> {
  makeFolder(paths.temp)
  return mkdtemp(join(paths.temp, PREFIX))
}

/** Deletes what a killed launcher has left. Call it before anything is installed. */
export async function clearStaging(): Promise<void> {
  for (const name of await readdir(paths.temp).catch(() => [])) {
    if (name.startsWith(PREFIX)) await rm(join(paths.temp, name), { recursive: true, force: true })
  }
}
