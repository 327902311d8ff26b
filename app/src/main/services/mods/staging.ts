/** Where mods lie until they are whole and checked. */
import { mkdir, mkdtemp, readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { paths } from '../paths.js'

const PREFIX = 'mods-'

/** A folder of its own for each install, so that two of the same mod don't meet. Whoever takes it removes it. */
export async function stagingFolder(): Promise<string> {
  await mkdir(paths.temp, { recursive: true })
  return mkdtemp(join(paths.temp, PREFIX))
}

/** Removes what a launcher that was killed in the middle has left; called before anything new is installed. */
export async function clearStaging(): Promise<void> {
  for (const name of await readdir(paths.temp).catch(() => [])) {
    if (name.startsWith(PREFIX)) await rm(join(paths.temp, name), { recursive: true, force: true })
  }
}
