// What both commands need before the program's own code can run: the locked packages and a current build.
// Only Node's own modules are used here, since nothing else may be installed yet.
import { spawnSync } from 'node:child_process'
import {
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'

export const root = dirname(dirname(fileURLToPath(import.meta.url)))

/** Sources whose change asks for a new build; the tests count only when the tests run. */
const SOURCES = ['app/src', 'package.json', 'tsconfig.base.json']
const PAGE_FILES = /\.(html|css|json|svg)$/

export function ensurePackages() {
  const wanted = readFileSync(join(root, 'package-lock.json'), 'utf8')
  const stamp = join(root, 'node_modules', '.pelto-lock')
  if (existsSync(stamp) && readFileSync(stamp, 'utf8') === wanted) return
  console.log('Installing packages …')
  run('npm', ['ci', '--no-audit', '--no-fund', '--loglevel=error'])
  writeFileSync(stamp, wanted)
}

export function build({ tests = false } = {}) {
  const program = join(root, 'app/dist/.built')
  const everything = join(root, 'test/dist/.built')
  if (tests ? isCurrent(everything, [...SOURCES, 'test']) : isCurrent(program, SOURCES)) return
  console.log('Building …')
  const stamps = tests ? [program, everything] : [program]
  for (const stamp of stamps) mkdirSync(dirname(stamp), { recursive: true })
  const began = new Date()
  const projects = tests
    ? ['tsconfig.json']
    : ['app/src/tsconfig.back-end.json', 'app/src/preload', 'app/src/renderer']
  run(process.execPath, [join(root, 'node_modules/typescript/bin/tsc'), '-b', ...projects])
  removeLeftovers('app/src', 'app/dist')
  if (tests) removeLeftovers('test', 'test/dist')
  copyPageFiles()
  for (const stamp of stamps) {
    writeFileSync(stamp, '')
    // What was changed while the build ran may have missed it.
    utimesSync(stamp, began, began)
  }
}

/** What a deleted source was compiled to could still be imported, and would be shipped. */
function removeLeftovers(sources, compiled) {
  for (const name of readdirSync(join(root, compiled), { recursive: true })) {
    const source = name.replace(/\.(d\.ts|js|js\.map)$/, '.ts')
    if (source !== name && !existsSync(join(root, sources, source))) rmSync(join(root, compiled, name))
  }
}

/** The page's document and style sheets stand beside its compiled scripts. */
function copyPageFiles() {
  const from = join(root, 'app/src/renderer')
  const to = join(root, 'app/dist/renderer')
  for (const name of ['index.html', 'styles']) {
    rmSync(join(to, name), { recursive: true, force: true })
    if (!existsSync(join(from, name))) continue
    cpSync(join(from, name), join(to, name), {
      recursive: true,
      filter: path => statSync(path).isDirectory() || PAGE_FILES.test(path),
    })
  }
  // One file each: the window stays empty until the last style sheet has arrived.
  const styles = join(to, 'styles')
  for (const name of readdirSync(styles).filter(name => name.endsWith('.css'))) {
    const sheet = readFileSync(join(styles, name), 'utf8')
    const whole = sheet.replace(/^@import "(.+)";$/gm, (_, part) => readFileSync(join(styles, part), 'utf8'))
    writeFileSync(join(styles, name), whole)
  }
}

/** Programs of the system, where it lets us: elsewhere whoever asked says what is missing. */
export function installPrograms(purpose, ...names) {
  if (process.getuid?.() !== 0 || !existsSync('/usr/bin/apt-get')) return
  console.log(`Installing ${purpose} …`)
  const options = {
    stdio: ['ignore', 'ignore', 'inherit'],
    env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
  }
  spawnSync('apt-get', ['update', '-qq'], options)
  // One by one: not every system has them all.
  for (const name of names) {
    spawnSync('apt-get', ['install', '-y', '-qq', '--no-install-recommends', name], options)
  }
}

export function run(command, args, options = {}) {
  const shell = process.platform === 'win32' && command === 'npm'
  const { status, error } = spawnSync(command, args, { cwd: root, stdio: 'inherit', shell, ...options })
  if (error) throw error
  if (status !== 0) process.exit(status ?? 1)
}

function isCurrent(stamp, sources) {
  if (!existsSync(stamp)) return false
  const built = statSync(stamp).mtimeMs
  return sources.every(source => newest(join(root, source)) <= built)
}

/** Latest change below a path; folders count too, so that a deleted file is noticed. */
function newest(path) {
  const status = statSync(path)
  if (!status.isDirectory()) return status.mtimeMs
  let latest = status.mtimeMs
  for (const name of readdirSync(path)) {
    if (name === 'dist' || name === 'node_modules') continue
    latest = Math.max(latest, newest(join(path, name)))
  }
  return latest
}
