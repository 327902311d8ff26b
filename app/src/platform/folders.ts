import { existsSync } from 'node:fs'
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
 * The folder that the player has unpacked, with one folder for each version; undefined for a working copy.
 */
export function installationFolder(): string | undefined {
  const folder = resolve(applicationFolder(), '..', '..', '..')
  return existsSync(join(folder, 'starter')) ? folder : undefined
}

function usualPlace(): string {
  const { env, platform } = process
  if (platform === 'win32') return env.APPDATA || join(homedir(), 'AppData', 'Roaming')
  if (platform === 'darwin') return join(homedir(), 'Library', 'Application Support')
  return env.XDG_DATA_HOME || join(homedir(), '.local', 'share')
}
