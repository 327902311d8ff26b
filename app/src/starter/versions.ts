/**
 * The installed versions of a packaged launcher, and which of them starts. They lie side by side:
 *
 *     PeltoLauncher      what players start
 *     starter/           chooses a version and starts it; stays as it was installed
 *     versions.json      the choice
 *     versions/1.4.0/    a whole program
 *
 * Every version ever released reads and writes this file, so its form never changes.
 */
import { existsSync, readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'

export interface Versions {
  /** Has shown its page before. */
  current: string
  /** Has been downloaded and is tried out at the next start. */
  next: string | null
  /** Starts in a row, of `next` or else of `current`, that haven't shown a page yet. */
  tries: number
  /** The last version that was given up because it showed no page. */
  failed: string | null
}

/** In each version's `runtime`, whatever the player has called the program they start. */
export const RUNTIME = process.platform === 'win32' ? 'PeltoLauncher.exe' : 'node'

export function versionFolder(home: string, version: string): string {
  return join(home, 'versions', version)
}

/** The program's entry in a version's folder. */
export function entryOf(home: string, version: string): string {
  return join(versionFolder(home, version), 'app', 'dist', 'main', 'index.js')
}

export function isInstalled(home: string, version: unknown): version is string {
  return typeof version === 'string' && basename(version) === version && existsSync(entryOf(home, version))
}

/** A version can bring a Node.js of its own; the others share the starter's. */
export function runtimeOf(home: string, version: string): string {
  const own = join(versionFolder(home, version), 'runtime', RUNTIME)
  return existsSync(own) ? own : process.execPath
}

export function readVersions(home: string): Versions {
  const kept = readFile(home)
  return {
    current: isInstalled(home, kept.current) ? kept.current : newest(home, kept.failed),
    next: isInstalled(home, kept.next) ? kept.next : null,
    tries: typeof kept.tries === 'number' ? kept.tries : 0,
    failed: typeof kept.failed === 'string' ? kept.failed : null,
  }
}

/** What starts when `current` has stopped working: the newest of the others that wasn't given up. */
export function spareVersion(home: string): string | undefined {
  const { current, next, failed } = readVersions(home)
  return installed(home).findLast(version => ![current, next, failed].includes(version))
}

/** Leaves the old choice or the new one. `replace` may be more patient than the system's own. */
export function writeVersions(
  home: string,
  change: Partial<Versions>,
  replace: (from: string, to: string) => void = renameSync,
): void {
  const file = join(home, 'versions.json')
  const temporary = `${file}.tmp`
  const before = readVersions(home)
  // The disk takes its time. Only losing the tries of a version that has worked before costs nothing.
  const flush = before.next !== null || Object.keys(change).some(name => name !== 'tries')
  writeFileSync(temporary, JSON.stringify({ ...before, ...change }), { flush })
  replace(temporary, file)
}

/** Rather another one than the version that has failed. Empty if none is installed. */
function newest(home: string, failed: unknown): string {
  const versions = installed(home)
  return versions.findLast(version => version !== failed) ?? versions.at(-1) ?? ''
}

/** The newest last. */
export function installed(home: string): string[] {
  try {
    const names = readdirSync(join(home, 'versions')).filter(name => isInstalled(home, name))
    return names.sort((one, other) => one.localeCompare(other, 'en', { numeric: true }))
  } catch {
    return []
  }
}

function readFile(home: string): Partial<Record<keyof Versions, unknown>> {
  try {
    return Object(JSON.parse(readFileSync(join(home, 'versions.json'), 'utf8')))
  } catch {
    return {}
  }
}
