import { existsSync, readlinkSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'

const NAME = 'PeltoLauncher'

let data: string | undefined

/** The folder for the launcher's files. It is created when something is first written there. */
export function dataFolder(): string {
  data ??= join(usualPlace(), NAME)
  return data
}

/** Call it before anything is written. */
export function setDataFolder(path: string): void {
  data = resolve(path)
}

/** The folder that holds `assets` and `dist`. */
export function applicationFolder(): string {
  return dirname(dirname(dirname(fileURLToPath(import.meta.url))))
}

/** A packaged program has no sources. */
export function isPackaged(): boolean {
  return !existsSync(join(applicationFolder(), 'src'))
}

/**
 * The folder that the player has unpacked, with one folder for each version; undefined for a working copy, and after
 * the folder was deleted.
 */
export function installationFolder(): string | undefined {
  const folder = existsSync(applicationFolder()) ? resolve(applicationFolder(), '../../..') : movedFolder()
  return folder && existsSync(join(folder, 'starter')) ? folder : undefined
}

/** Where the player has moved the launcher while it runs. Only Linux allows that, and knows the place. */
function movedFolder(): string | undefined {
  if (process.platform !== 'linux') return undefined
  const program = readlinkSync('/proc/self/exe')
  // This Node.js belongs to the whole installation, or to one version.
  return ['../..', '../../../..']
    .map(way => resolve(program, way))
    .find(folder => existsSync(join(folder, 'starter')))
}

function usualPlace(): string {
  const { env, platform } = process
  if (platform === 'win32') return env.APPDATA || join(homedir(), 'AppData', 'Roaming')
  if (platform === 'darwin') return join(homedir(), 'Library', 'Application Support')
  return env.XDG_DATA_HOME || join(homedir(), '.local', 'share')
}
