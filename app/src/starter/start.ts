/**
 * Starts the installed launcher. A new version is tried out first: if it doesn't show its window, the one before
 * starts in its place. Runs before anything else is there and is never updated: only Node's own modules.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import module from 'node:module'
import { dirname, join } from 'node:path'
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
    const program = run(version, { PELTO_ON_TRIAL: '1' }, ['ipc'])
    const end = await firstWord(program)
    if (end === 'nothing to do') note({ tries: before.tries })
    if (end !== 'failure') {
      program.unref()
      if (program.connected) program.disconnect()
      return true
    }
    program.kill('SIGKILL')
  }
  note({ next: null, tries: 0, failed: version })
  // The one that starts in its place tells the player.
  process.env.PELTO_FAILED_VERSION = version
  return false
}

/** The new version sends a word once it has shown its window. */
function firstWord(program: ChildProcess): Promise<'window' | 'nothing to do' | 'failure'> {
  return new Promise(resolve => {
    program.once('message', () => resolve('window'))
    program.once('error', () => resolve('failure'))
    // It may only have brought the open launcher to the front, or done what its command line asks.
    program.once('exit', code => resolve(code === 0 ? 'nothing to do' : 'failure'))
    setTimeout(resolve, WINDOW_LIMIT_MS, 'failure').unref()
  })
}

function run(version: string, env: NodeJS.ProcessEnv = {}, channel: 'ipc'[] = []): ChildProcess {
  return spawn(runtimeOf(home, version), [entryOf(home, version), ...process.argv.slice(2)], {
    detached: true,
    stdio: ['inherit', 'inherit', 'inherit', ...channel],
    // Antivirus programs and schools sign web pages anew: whom the system trusts, the launcher trusts.
    env: { NODE_USE_SYSTEM_CA: '1', ...process.env, ...env },
  })
}

/** In a folder that can't be written every start tries anew. */
function note(change: Partial<Versions>): void {
  try {
    writeVersions(home, change)
  } catch {}
}
