/**
 * Starts the installed launcher. A new version is tried out first: if it doesn't show its window, the one before
 * starts in its place. Runs before anything else is there and is never updated: only Node's own modules.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import module from 'node:module'
import { dirname, join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { pathToFileURL } from 'node:url'
import {
  entryOf,
  isInstalled,
  readVersions,
  runtimeOf,
  type Versions,
  versionFolder,
  writeVersions,
} from './versions.js'

/** A computer may lose its power during the first one. */
const TRIES = 2
/** Generous: virus scanners read every file of a new program. */
const WINDOW_LIMIT_MS = 90_000
const LOOK_MS = 200

const home = dirname(import.meta.dirname)
const versions = readVersions(home)
if (!versions.next || !(await worksOut(versions.next, versions))) await start(readVersions(home).current)

async function start(version: string): Promise<void> {
  if (!isInstalled(home, version)) {
    console.error('This launcher is not complete. Unpack it again; your worlds and settings stay.')
    process.exit(1)
  }
  keepCompiledCode(join(versionFolder(home, version), '.cache'))
  if (runtimeOf(home, version) !== process.execPath) {
    run(version).unref()
    return
  }
  const entry = entryOf(home, version)
  process.argv[1] = entry
  await import(pathToFileURL(entry).href)
}

/** Later starts are faster by it. It lies beside the version and goes with it. */
function keepCompiledCode(folder: string): void {
  // Only newer runtimes have it.
  const keep: unknown = Reflect.get(module, 'enableCompileCache')
  if (typeof keep === 'function') Reflect.apply(keep, module, [folder])
}

/** True when nothing more is to be started. */
async function worksOut(version: string, before: Versions): Promise<boolean> {
  if (before.tries < TRIES) {
    note({ tries: before.tries + 1 })
    const program = run(version, { PELTO_ON_TRIAL: '1' })
    const end = await firstWord(program, version)
    program.unref()
    if (end === 'window') return true
    if (end === 'nothing to do') {
      note({ tries: before.tries })
      return true
    }
    program.kill('SIGKILL')
  }
  note({ next: null, tries: 0, failed: version })
  // The one that starts in its place tells the player.
  process.env.PELTO_FAILED_VERSION = version
  return false
}

/** The new version itself notes that it has shown its window, by becoming the current one. */
async function firstWord(
  program: ChildProcess,
  version: string,
): Promise<'window' | 'nothing to do' | 'failure'> {
  const end = performance.now() + WINDOW_LIMIT_MS
  let isOver = false
  program.once('error', () => {
    isOver = true
  })
  program.once('exit', () => {
    isOver = true
  })
  while (performance.now() < end) {
    const wasOver = isOver
    if (readVersions(home).current === version) return 'window'
    // It may only have brought the open launcher to the front, or done what its command line asks.
    if (wasOver) return program.exitCode === 0 ? 'nothing to do' : 'failure'
    await sleep(LOOK_MS)
  }
  return 'failure'
}

function run(version: string, env: NodeJS.ProcessEnv = {}): ChildProcess {
  return spawn(runtimeOf(home, version), [entryOf(home, version), ...process.argv.slice(2)], {
    detached: true,
    stdio: 'inherit',
    env: { ...process.env, ...env },
  })
}

/** In a folder that can't be written nothing is ever updated, so there is nothing to note either. */
function note(change: Partial<Versions>): void {
  try {
    writeVersions(home, change)
  } catch {}
}
