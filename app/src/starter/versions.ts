/**
 * The installed versions of a packaged launcher, and which of them starts. They lie side by side:
 *
 *     PeltoLauncher      what players start
 *     starter/           chooses a version and starts it; stays as it was installed
 *     versions.json      the choice
 *     versions/1.4.0/    a whole program
 *
 * A starter is never updated, and every later version has to work with it. So all versions keep to this:
 *
 * - the places above, `app/dist/program/index.js` in a version, and its own Node.js in `runtime` (`RUNTIME`), if any;
 * - the members of `versions.json` and their meaning. New ones may be added: older versions keep them;
 * - version numbers that `isNewer` can compare;
 * - `PELTO_ON_TRIAL`, which is set for a version on trial, and `PELTO_FAILED_VERSION`, which names the version in whose
 *   place this one starts;
 * - the words that a version on trial sends to its parent process: `window` once its page works, `done` if there is
 *   nothing to show. Without either, it has failed, unless it exits with code 0.
 */
import { existsSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'

export interface Versions {
  /** The version that has shown its page before. */
  current: string
  /** A downloaded version, which is tried at the next start. */
  next: string | null
  /** How often `next`, or else `current`, has been started in a row without showing a page. */
  tries: number
  /** The last of these starts, which may still succeed: its process, and when it began (milliseconds since the epoch). */
  trying: { pid: number; at: number } | null
  /** The last version that was given up because it showed no page. */
  failed: string | null
}

/** Generous: virus scanners read every file of a new program, and a slow computer must get its updates, too. */
export const PAGE_LIMIT_MS = 180_000

/** How long another program may keep the file with the choice. */
const HELD_MS = 3000
const LOOK_AGAIN_MS = 20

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
    trying: isTry(kept.trying) ? kept.trying : null,
    failed: typeof kept.failed === 'string' ? kept.failed : null,
  }
}

/** Whether the last try may still succeed. Until then, further starts aren't tries: the player has only clicked again. */
export function isTrying({ trying }: Versions): boolean {
  if (!trying) return false
  const age = Date.now() - trying.at
  return age >= 0 && age < PAGE_LIMIT_MS && isRunning(trying.pid)
}

/** The version to start if `current` has stopped working: the newest other one that hasn't failed. */
export function spareVersion(home: string): string | undefined {
  const { current, next, failed } = readVersions(home)
  return installed(home).findLast(version => ![current, next, failed].includes(version))
}

/** Even after a crash, either the old choice or the new one is there. */
export function writeVersions(home: string, change: Partial<Versions>): void {
  const file = join(home, 'versions.json')
  // The player may have clicked twice.
  const temporary = `${file}.${process.pid}.tmp`
  const before = readVersions(home)
  // Waiting for the disk takes time, and is only unnecessary for the tries of a version that has worked
  // before.
  const flush =
    before.next !== null || Object.keys(change).some(name => name !== 'tries' && name !== 'trying')
  try {
    writeFileSync(temporary, JSON.stringify({ ...readFile(home), ...before, ...change }), { flush })
    onceReleased(() => renameSync(temporary, file))
  } finally {
    // It is still there if the disk is full.
    rmSync(temporary, { force: true })
  }
}

/** Prefers any version to the one that has failed. Empty if none is installed. */
function newest(home: string, failed: unknown): string {
  const versions = installed(home)
  return versions.findLast(version => version !== failed) ?? versions.at(-1) ?? ''
}

/** Sorted from oldest to newest. */
function installed(home: string): string[] {
  try {
    const names = readdirSync(join(home, 'versions')).filter(name => isInstalled(home, name))
    return names.sort((one, other) => Number(isNewer(one, other)) - Number(isNewer(other, one)))
  } catch {
    return []
  }
}

/** Compares two versions by their numbers. A pre-release comes before its release. */
export function isNewer(version: string, than: string): boolean {
  const [numbers, suffix] = split(version)
  const [others, otherSuffix] = split(than)
  for (let place = 0; place < Math.max(numbers.length, others.length); place++) {
    const difference = (numbers[place] ?? 0) - (others[place] ?? 0)
    if (difference !== 0) return difference > 0
  }
  if (suffix === otherSuffix || suffix === undefined || otherSuffix === undefined) {
    return suffix === undefined && otherSuffix !== undefined
  }
  return suffix.localeCompare(otherSuffix, 'en', { numeric: true }) > 0
}

function split(version: string): [numbers: number[], suffix: string | undefined] {
  const [numbers = '', suffix] = version.replace(/^v/, '').split(/-(.*)/s)
  return [numbers.split('.').map(Number), suffix]
}

function isTry(value: unknown): value is { pid: number; at: number } {
  const { pid, at } = Object(value)
  return Number.isInteger(pid) && typeof at === 'number'
}

function isRunning(pid: number): boolean {
  try {
    return process.kill(pid, 0)
  } catch (error) {
    // It runs, but belongs to another user.
    return error instanceof Error && 'code' in error && error.code === 'EPERM'
  }
}

function readFile(home: string): Partial<Record<keyof Versions, unknown>> {
  try {
    return Object(JSON.parse(onceReleased(() => readFileSync(join(home, 'versions.json'), 'utf8'))))
  } catch {
    return {}
  }
}

/** On Windows, this waits for a virus scanner or another start that has the file open. */
function onceReleased<T>(action: () => T): T {
  const clock = new Int32Array(new SharedArrayBuffer(4))
  for (const end = performance.now() + HELD_MS; ; Atomics.wait(clock, 0, 0, LOOK_AGAIN_MS)) {
    try {
      return action()
    } catch (error) {
      const isMissing = error instanceof Error && 'code' in error && error.code === 'ENOENT'
      if (process.platform !== 'win32' || isMissing || performance.now() > end) throw error
    }
  }
}
