/**
 * The starter of the first package that players have unpacked. It is never updated, so this file never changes, and
 * today's launcher has to work with it: see `app/src/starter/versions.ts`.
 */
import { spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import module from 'node:module'
import { basename, dirname, join, join as join2 } from 'node:path'
import { pathToFileURL } from 'node:url'

/**
 * Three minutes: the time a new version has to report, and the age at which a noted try stops
 * counting as running.
 */
var PAGE_LIMIT_MS = 18e4
var HELD_MS = 3e3
var LOOK_AGAIN_MS = 20
var RUNTIME = process.platform === 'win32' ? 'PeltoLauncher.exe' : 'node'
function versionFolder(home2, version) {
  return join(home2, 'versions', version)
}
function entryOf(home2, version) {
  return join(versionFolder(home2, version), 'app', 'dist', 'program', 'index.js')
}
/**
 * A name with a folder in it, such as `a/b`, differs from its `basename` and is refused. A folder
 * without the entry script doesn't count as a version either.
 */
function isInstalled(home2, version) {
  return typeof version === 'string' && basename(version) === version && existsSync(entryOf(home2, version))
}
function runtimeOf(home2, version) {
  const own = join(versionFolder(home2, version), 'runtime', RUNTIME)
  return existsSync(own) ? own : process.execPath
}
/**
 * Checks each field by itself, so a missing or damaged file still gives a usable answer: the
 * newest installed version as `current`, no `next` and 0 tries.
 */
function readVersions(home2) {
  const kept = readFile(home2)
  return {
    current: isInstalled(home2, kept.current) ? kept.current : newest(home2, kept.failed),
    next: isInstalled(home2, kept.next) ? kept.next : null,
    tries: typeof kept.tries === 'number' ? kept.tries : 0,
    trying: isTry(kept.trying) ? kept.trying : null,
    failed: typeof kept.failed === 'string' ? kept.failed : null,
  }
}
/**
 * The process id alone isn't enough, because the system may give it to another program later. A
 * negative age means that the clock was set back.
 */
function isTrying({ trying }) {
  if (!trying) return false
  const age = Date.now() - trying.at
  return age >= 0 && age < PAGE_LIMIT_MS && isRunning(trying.pid)
}
function spareVersion(home2) {
  const { current, next, failed } = readVersions(home2)
  return installed(home2).findLast(version => ![current, next, failed].includes(version))
}
function writeVersions(home2, change) {
  const file = join(home2, 'versions.json')
  const temporary = `${file}.${process.pid}.tmp`
  const before = readVersions(home2)
  // Forces the data to disk when the choice of version changes or a new version is waiting. A mere
  // count of tries isn't worth that delay at every start.
  const flush =
    before.next !== null || Object.keys(change).some(name => name !== 'tries' && name !== 'trying')
  try {
    // The raw file comes first, so fields that this starter doesn't know are kept; then the
    // checked values, then the change.
    writeFileSync(temporary, JSON.stringify({ ...readFile(home2), ...before, ...change }), { flush })
    // Renaming replaces the file in one step, so a reader never finds half of it.
    onceReleased(() => renameSync(temporary, file))
  } finally {
    rmSync(temporary, { force: true })
  }
}
function newest(home2, failed) {
  const versions = installed(home2)
  // If the failed version is the only one, it is still better than none. The empty text means that
  // nothing is installed.
  return versions.findLast(version => version !== failed) ?? versions.at(-1) ?? ''
}
function installed(home2) {
  try {
    const names = readdirSync(join(home2, 'versions')).filter(name => isInstalled(home2, name))
    return names.sort((one, other) => Number(isNewer(one, other)) - Number(isNewer(other, one)))
  } catch {
    return []
  }
}
function isNewer(version, than) {
  const [numbers, suffix] = split(version)
  const [others, otherSuffix] = split(than)
  for (let place = 0; place < Math.max(numbers.length, others.length); place++) {
    const difference = (numbers[place] ?? 0) - (others[place] ?? 0)
    if (difference !== 0) return difference > 0
  }
  // With equal numbers, a release is newer than its pre-release: 1.0.0 comes after 1.0.0-beta.
  // Equal versions give false in both directions.
  if (suffix === otherSuffix || suffix === void 0 || otherSuffix === void 0) {
    return suffix === void 0 && otherSuffix !== void 0
  }
  return suffix.localeCompare(otherSuffix, 'en', { numeric: true }) > 0
}
function split(version) {
  // The group keeps everything after the first hyphen: `v1.2.0-beta-3` gives [1, 2, 0] and
  // `beta-3`.
  const [numbers = '', suffix] = version.replace(/^v/, '').split(/-(.*)/s)
  return [numbers.split('.').map(Number), suffix]
}
function isTry(value) {
  const { pid, at } = Object(value)
  return Number.isInteger(pid) && typeof at === 'number'
}
function isRunning(pid) {
  try {
    // Signal 0 ends nothing and only asks whether the process exists. EPERM means that it does,
    // but belongs to another user.
    return process.kill(pid, 0)
  } catch (error) {
    return error instanceof Error && 'code' in error && error.code === 'EPERM'
  }
}
function readFile(home2) {
  try {
    return Object(JSON.parse(onceReleased(() => readFileSync(join(home2, 'versions.json'), 'utf8'))))
  } catch {
    return {}
  }
}
/**
 * Tries again for up to three seconds on Windows, where another program may hold the file for a
 * moment. A missing file fails at once. `Atomics.wait` sleeps 20 ms without giving up the thread,
 * as nobody ever changes `clock`.
 */
function onceReleased(action) {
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

var TRIES = 2
var TRIES_OF_CURRENT = 3
var home = dirname(import.meta.dirname)
delete process.env.PELTO_ON_TRIAL
delete process.env.PELTO_FAILED_VERSION
if (!(await tryNext())) await startCurrent()
async function tryNext() {
  const { next } = readVersions(home)
  if (!next) return false
  if (hasTries(TRIES)) {
    // A try that can't be noted wouldn't be counted, and a broken version would then be tried at
    // every start.
    if (!noteTry()) return false
    const program = run(next, { PELTO_ON_TRIAL: '1' }, ['ipc'])
    if (await succeeds(program)) return true
    program.kill('SIGKILL')
  }
  // Reads the file again, because the choice may have changed during the wait of up to three
  // minutes.
  if (readVersions(home).next === next) giveUp(next, { next: null })
  return false
}
function hasTries(limit) {
  const versions = readVersions(home)
  return versions.tries < limit || isTrying(versions)
}
function noteTry() {
  const versions = readVersions(home)
  // A second click during a try joins it and uses up no further one.
  if (isTrying(versions)) return true
  return note({ tries: versions.tries + 1, trying: { pid: process.pid, at: Date.now() } })
}
/**
 * The first event decides, as a promise settles once. After `done` the starter stays and passes on
 * the exit code; after any other word it lets go of the program and can end. An exit with code 0
 * also counts as success, silence until the limit doesn't.
 */
function succeeds(program) {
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
async function startCurrent() {
  const { current } = readVersions(home)
  const spare = spareVersion(home)
  if (hasTries(TRIES_OF_CURRENT) || !spare) {
    // Unlike in `tryNext`, a note that can't be written doesn't prevent the start.
    noteTry()
    if (await starts(current)) return
  }
  if (spare) giveUp(current, { current: spare })
  if (spare && (await starts(spare))) return
  tell('This launcher is incomplete. Unpack it again. You\u2019ll keep your worlds and settings.')
  process.exit(1)
}
async function starts(version) {
  if (!isInstalled(home, version)) return false
  keepCompiledCode(join2(versionFolder(home, version), '.cache'))
  const entry = entryOf(home, version)
  try {
    // With the same runtime no second process is needed. The entry is put in `argv` so that the
    // version finds itself there, not the starter.
    if (runtimeOf(home, version) === process.execPath) {
      process.argv[1] = entry
      await import(pathToFileURL(entry).href)
    } else {
      const program = run(version)
      await once(program, 'spawn')
      const { trying } = readVersions(home)
      // The starter is about to end, so the try has to carry the id of the process that goes on.
      // Otherwise the next click would take it for finished and count another.
      if (program.pid && trying?.pid === process.pid) note({ trying: { ...trying, pid: program.pid } })
      program.unref()
    }
    return true
  } catch (error) {
    console.error(error)
    return false
  }
}
function keepCompiledCode(folder) {
  const keep = Reflect.get(module, 'enableCompileCache')
  if (typeof keep === 'function') Reflect.apply(keep, module, [folder])
}
function run(version, env = {}, channel = []) {
  return spawn(runtimeOf(home, version), [entryOf(home, version), ...process.argv.slice(2)], {
    detached: true,
    stdio: ['inherit', 'inherit', 'inherit', ...channel],
    env: { ...process.env, ...env },
  })
}
function giveUp(version, change) {
  // The tries go back to 0, so the version that takes over gets its full number.
  note({ ...change, tries: 0, trying: null, failed: version })
  process.env.PELTO_FAILED_VERSION = version
}
function note(change) {
  try {
    writeVersions(home, change)
    return true
  } catch {
    return false
  }
}
function tell(text) {
  console.error(text)
  const windows = join2(
    process.env.SystemRoot ?? 'C:\\Windows',
    'System32/WindowsPowerShell/v1.0/powershell.exe',
  )
  const script = `Add-Type -AssemblyName System.Windows.Forms
    [void][System.Windows.Forms.MessageBox]::Show($env:PELTO_TEXT, 'PeltoLauncher')`
  const programs = [
    [windows, '-NoProfile', '-Command', script],
    ['zenity', '--error', '--title=PeltoLauncher', `--text=${text}`],
    ['kdialog', '--title', 'PeltoLauncher', '--error', text],
    ['xmessage', text],
  ]
  for (const [program, ...args] of programs) {
    // `error` is set if the program couldn't be started, and then the next one gets its turn.
    // PowerShell takes the text from the environment, which avoids quoting it in the script.
    const { error } = spawnSync(program, args, { env: { ...process.env, PELTO_TEXT: text }, stdio: 'ignore' })
    if (!error) return
  }
}
