/**
 * Starts the installed launcher. A new version is on trial first: if its page doesn't work, the previous version
 * starts instead. The same happens when a version stops working later. This program is never updated, and uses only
 * Node's own modules.
 */
import { type ChildProcess, spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { statSync } from 'node:fs'
import module from 'node:module'
import { dirname, join } from 'node:path'
import { pathToFileURL } from 'node:url'
import {
  entryOf,
  isInstalled,
  isTrying,
  PAGE_LIMIT_MS,
  readVersions,
  runtimeOf,
  spareVersion,
  type Versions,
  versionFolder,
  writeVersions,
} from './versions.js'

/** Two, because the computer may lose power during the first, or the player may close the window too soon. */
const TRIES = 2
/** More, because this version has worked before and may not be to blame. */
const TRIES_OF_CURRENT = 3

const home = dirname(import.meta.dirname)
/** With sudo, this leaves nothing in the player's folder, who couldn't replace it. The launcher says so, and ends. */
const isForeign = process.getuid?.() === 0 && statSync(home).uid !== 0
// Meant for the launcher that has started this one.
delete process.env.PELTO_ON_TRIAL
delete process.env.PELTO_FAILED_VERSION
if (!(await tryNext())) await startCurrent()

/** Returns true if nothing else has to be started. */
async function tryNext(): Promise<boolean> {
  const { next } = readVersions(home)
  if (!next) return false
  if (hasTries(TRIES)) {
    // Without the note, a version that doesn't work would be tried out for ever.
    if (!noteTry()) return false
    const program = run(next, { PELTO_ON_TRIAL: '1' }, ['ipc'])
    if (await succeeds(program)) return true
    program.kill('SIGKILL')
  }
  // Another start may have done so meanwhile, and the player may even have downloaded the next one.
  if (readVersions(home).next === next) giveUp(next, { next: null })
  return false
}

function hasTries(limit: number): boolean {
  const versions = readVersions(home)
  return versions.tries < limit || isTrying(versions)
}

/** Returns false if that isn't possible. */
function noteTry(): boolean {
  const versions = readVersions(home)
  if (isTrying(versions)) return true
  return note({ tries: versions.tries + 1, trying: { pid: process.pid, at: Date.now() } })
}

/**
 * The new version sends "window" once its page works, or "done" if there is nothing to show: it has brought the open
 * launcher to the front, or does what its command line asks. If it exits with code 0 and without a message, the player
 * has closed it, and the try counts.
 */
function succeeds(program: ChildProcess): Promise<boolean> {
  return new Promise(resolve => {
    program.once('message', word => {
      if (word === 'done') program.once('exit', code => process.exit(code ?? 1))
      else program.unref()
      if (program.connected) program.disconnect()
      resolve(true)
    })
    program.once('error', () => resolve(false))
    program.once('exit', code => resolve(code === 0))
    setTimeout(resolve, PAGE_LIMIT_MS, false).unref()
  })
}

async function startCurrent(): Promise<void> {
  const { current } = readVersions(home)
  const spare = spareVersion(home)
  if (hasTries(TRIES_OF_CURRENT) || !spare) {
    noteTry()
    if (await starts(current)) return
  }
  if (spare) giveUp(current, { current: spare })
  if (spare && (await starts(spare))) return
  tell('This launcher is incomplete. Unpack it again. You’ll keep your worlds and settings.')
  process.exit(1)
}

/** False when a part of the version is missing. */
async function starts(version: string): Promise<boolean> {
  if (!isInstalled(home, version)) return false
  keepCompiledCode(join(versionFolder(home, version), '.cache'))
  const entry = entryOf(home, version)
  try {
    if (runtimeOf(home, version) === process.execPath) {
      process.argv[1] = entry
      await import(pathToFileURL(entry).href)
    } else {
      const program = run(version)
      await once(program, 'spawn')
      // From now on, this try lasts as long as that process.
      const { trying } = readVersions(home)
      if (program.pid && trying?.pid === process.pid) note({ trying: { ...trying, pid: program.pid } })
      program.unref()
    }
    return true
  } catch (error) {
    console.error(error)
    return false
  }
}

/** Compiled code makes later starts faster. It is stored next to the version and deleted with it. */
function keepCompiledCode(folder: string): void {
  if (isForeign) return
  // Only newer versions of Node.js have this function.
  const keep: unknown = Reflect.get(module, 'enableCompileCache')
  if (typeof keep === 'function') Reflect.apply(keep, module, [folder])
}

function run(version: string, env: NodeJS.ProcessEnv = {}, channel: 'ipc'[] = []): ChildProcess {
  return spawn(runtimeOf(home, version), [entryOf(home, version), ...process.argv.slice(2)], {
    detached: true,
    stdio: ['inherit', 'inherit', 'inherit', ...channel],
    env: { ...process.env, ...env },
  })
}

function giveUp(version: string, change: Partial<Versions>): void {
  note({ ...change, tries: 0, trying: null, failed: version })
  // The version that starts instead tells the player.
  process.env.PELTO_FAILED_VERSION = version
}

/** Returns false if the folder isn't writable, or the disk is full. */
function note(change: Partial<Versions>): boolean {
  if (isForeign) return false
  try {
    writeVersions(home, change)
    return true
  } catch {
    return false
  }
}

/**
 * Shows a message with the first of these programs that is installed, because few players would see a
 * terminal.
 */
function tell(text: string): void {
  console.error(text)
  const windows = join(
    process.env.SystemRoot ?? 'C:\\Windows',
    'System32/WindowsPowerShell/v1.0/powershell.exe',
  )
  const script = `Add-Type -AssemblyName System.Windows.Forms
    [void][System.Windows.Forms.MessageBox]::Show($env:PELTO_TEXT, 'PeltoLauncher')`
  const programs: [string, ...string[]][] = [
    [windows, '-NoProfile', '-Command', script],
    ['zenity', '--error', '--title=PeltoLauncher', `--text=${text}`],
    ['kdialog', '--title', 'PeltoLauncher', '--error', text],
    ['xmessage', text],
  ]
  for (const [program, ...args] of programs) {
    const { error } = spawnSync(program, args, { env: { ...process.env, PELTO_TEXT: text }, stdio: 'ignore' })
    if (!error) return
  }
}
