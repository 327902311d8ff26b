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
  /** The version that has shown its page before. */
  current: string
  /** A downloaded version, which is tried at the next start. */
  next: string | null
  /** How often `next`, or else `current`, has been started in a row without showing a page. */
  tries: number
  /** The last version that was given up because it showed no page. */
  failed: string | null
}

/**
 * The program in each version's `runtime`. It has this name even if the player has renamed the one they
 * start.
 */
export const RUNTIME = process.platform === 'win32' ? 'PeltoLauncher.exe' : 'node'

export function versionFolder(home: string, version: string): string {
  return join(home, 'versions', version)
}

/** The main script of a version. */
export function entryOf(home: string, version: string): string {
  return join(versionFolder(home, version), 'app', 'dist', 'program', 'index.js')
}

export function isInstalled(home: string, version: unknown): version is string {
  return typeof version === 'string' && basename(version) === version && existsSync(entryOf(home, version))
}

/** A version may have its own Node.js. All others share the starter's. */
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

/** The version to start if `current` has stopped working: the newest other one that hasn't failed. */
export function spareVersion(home: string): string | undefined {
  const { current, next, failed } = readVersions(home)
  return installed(home).findLast(version => ![current, next, failed].includes(version))
}

/**
 * Even after a crash, either the old choice or the new one is there. `replace` can be set to a function that
 * tries for longer.
 */
export function writeVersions(
  home: string,
  change: Partial<Versions>,
  replace: (from: string, to: string) => void = renameSync,
): void {
  const file = join(home, 'versions.json')
  const temporary = `${file}.tmp`
  const before = readVersions(home)
  // Waiting for the disk takes time, and is only unnecessary for the tries of a version that has worked
  // before.
  const flush = before.next !== null || Object.keys(change).some(name => name !== 'tries')
  writeFileSync(temporary, JSON.stringify({ ...before, ...change }), { flush })
  replace(temporary, file)
}

/** Prefers any version to the one that has failed. Empty if none is installed. */
function newest(home: string, failed: unknown): string {
  const versions = installed(home)
  return versions.findLast(version => version !== failed) ?? versions.at(-1) ?? ''
}

/** Sorted from oldest to newest. */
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
