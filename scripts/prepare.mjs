// Installs the locked packages and builds the program, which every command needs first. Uses only Node's own
// modules, because nothing else may be installed yet.
import { spawnSync } from 'node:child_process'
import {
  accessSync,
  constants,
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
import { createRequire } from 'node:module'
import { basename, dirname, join, relative } from 'node:path'
import { fileURLToPath } from 'node:url'

export const root = dirname(dirname(fileURLToPath(import.meta.url)))

/** A change in any of these requires a new build. Tests are added only when they run. */
const SOURCES = ['app/src', 'package.json', 'tsconfig.base.json']
/** Modules that tests reach into in a running launcher. Each is also a file of its own, with dashes for slashes. */
const USED_BY_TESTS = [
  'platform/index',
  'platform/page',
  'shared/defaults',
  'main/inspect/demo-mods',
  'main/page/toasts',
  'main/page/window',
  'main/services/mod-bisect',
  'main/util/http/client',
]
const PAGE_FILES = /\.(html|css|json|svg)$/

/** Where a connection goes through a proxy. Tests play the outside world themselves. */
const PROXY = /^(https?|all|no)_proxy$|^node_use_env_proxy$/i

export function ensurePackages() {
  refuseSudo()
  // Some packages have parts for one system only, and Windows and its Linux may share this folder.
  const system = `${process.platform}-${process.arch}\n`
  const wanted = system + readFileSync(join(root, 'package-lock.json'), 'utf8')
  const stamp = join(root, 'node_modules', '.pelto-lock')
  if (existsSync(stamp) && readFileSync(stamp, 'utf8') === wanted) return
  ensureWritable('node_modules')
  console.log('Installing packages …')
  // Windows may fail to delete the links that its Linux creates, and then to replace these packages.
  const links = process.env.WSL_DISTRO_NAME ? ['--no-bin-links'] : []
  run('npm', ['ci', '--include=dev', ...links, '--no-audit', '--no-fund', '--loglevel=error'])
  writeFileSync(stamp, wanted)
}

/** Call it once everything is installed. Otherwise, tests would reach the real services, or nothing at all. */
export function leaveProxy(env = process.env) {
  for (const name of Object.keys(env)) if (PROXY.test(name)) delete env[name]
}

/** What root creates here or in the cache of npm would stop every later command of the player. */
function refuseSudo() {
  if (process.getuid?.() !== 0 || !process.env.SUDO_UID || statSync(root).uid === 0) return
  console.error('Run this without sudo: the files would belong to root, and you couldn’t replace them.')
  process.exit(1)
}

/** After a single command with sudo, these belong to root, and every later one would fail in the middle. */
function ensureWritable(...folders) {
  for (const folder of folders.filter(folder => existsSync(join(root, folder)))) {
    // Without the types, Node.js would follow links: the one that Wine makes leads to the whole disk.
    const entries = readdirSync(join(root, folder), { recursive: true, withFileTypes: true })
    const own = entries.filter(entry => !entry.isSymbolicLink())
    for (const path of [join(root, folder), ...own.map(({ parentPath, name }) => join(parentPath, name))]) {
      try {
        accessSync(path, constants.W_OK)
      } catch (error) {
        if (error.code !== 'EACCES') continue
        console.error(
          `Files in ${folder} belong to another user, perhaps since a command with sudo. Take them back:`,
        )
        console.error(`  sudo chown -R "$USER" "${root}"`)
        process.exit(1)
      }
    }
  }
}

export async function build({ tests = false } = {}) {
  const program = join(root, 'app/dist/.built')
  const everything = join(root, 'test/dist/.built')
  if (tests ? isCurrent(everything, [...SOURCES, 'test']) : isCurrent(program, SOURCES)) return
  ensureWritable('app/dist', 'test/dist')
  console.log('Building …')
  const stamps = tests ? [program, everything] : [program]
  for (const stamp of stamps) mkdirSync(dirname(stamp), { recursive: true })
  const began = new Date()
  const projects = tests
    ? ['tsconfig.json']
    : ['app/src/tsconfig.back-end.json', 'app/src/preload', 'app/src/renderer']
  run(process.execPath, [join(root, 'node_modules/typescript/bin/tsc'), '-b', ...projects])
  setVersion(join(root, 'app/dist'), JSON.parse(readFileSync(join(root, 'package.json'), 'utf8')).version)
  removeLeftovers('app/src', 'app/dist')
  if (tests) removeLeftovers('test', 'test/dist')
  copyPageFiles()
  await joinScripts(join(root, 'app/dist'))
  for (const stamp of stamps) {
    writeFileSync(stamp, '')
    // Files that were changed during the build may not be in it.
    utimesSync(stamp, began, began)
  }
}

/** The sources leave it open, so that it has to be raised in one place only. */
export function setVersion(dist, version) {
  const constants = join(dist, 'shared/constants.js')
  const code = readFileSync(constants, 'utf8')
  const changed = code.replace(/(?<=VERSION = ')[^']*/, version)
  if (changed !== code) writeFileSync(constants, changed)
}

/**
 * Deletes what was compiled from sources that no longer exist. It could still be imported, and would be
 * shipped. The joined program takes care of itself.
 */
function removeLeftovers(sources, compiled) {
  for (const name of readdirSync(join(root, compiled), { recursive: true })) {
    if (name.startsWith('program')) continue
    const source = name.replace(/\.(d\.ts|js|js\.map)$/, '.ts')
    if (source !== name && !existsSync(join(root, sources, source))) rmSync(join(root, compiled, name))
  }
}

/** Copies the page's document and style sheets next to its compiled scripts. */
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
  // Joins the imported style sheets into one file, because the window stays empty until the last one has
  // loaded.
  const styles = join(to, 'styles')
  for (const name of readdirSync(styles).filter(name => name.endsWith('.css'))) {
    const sheet = readFileSync(join(styles, name), 'utf8')
    const whole = sheet.replace(/^@import "(.+)";$/gm, (_, part) => readFileSync(join(styles, part), 'utf8'))
    writeFileSync(join(styles, name), whole)
  }
}

/**
 * Joins the page's modules into one file, and those of the back end into a few: a start would take longer with
 * hundreds, above all where a virus scanner reads each of them first.
 */
export async function joinScripts(dist) {
  const { build } = createRequire(import.meta.url)('esbuild')
  const options = { bundle: true, format: 'esm', target: 'es2023', logLevel: 'warning' }
  const page = join(dist, 'renderer')
  await build({
    ...options,
    entryPoints: {
      page: join(page, 'js/main.js'),
      'graphics-worker': join(page, 'js/components/ambient/graphics-worker.js'),
    },
    outdir: page,
  })
  const program = join(dist, 'program')
  const { outputFiles } = await build({
    ...options,
    entryPoints: [
      { in: join(dist, 'main/index.js'), out: 'index' },
      ...USED_BY_TESTS.map(name => ({ in: join(dist, `${name}.js`), out: name.replaceAll('/', '-') })),
    ],
    outdir: program,
    platform: 'node',
    packages: 'external',
    splitting: true,
    plugins: [keepPlaces(dist)],
    write: false,
  })
  // Unchanged files stay as they are, because a launcher that runs during development restarts after a change.
  mkdirSync(program, { recursive: true })
  for (const { path, contents } of outputFiles) {
    if (!existsSync(path) || !readFileSync(path).equals(contents)) writeFileSync(path, contents)
  }
  for (const name of readdirSync(program)) {
    if (!outputFiles.some(({ path }) => basename(path) === name)) rmSync(join(program, name))
  }
}

/** Modules that start a thread or read a file beside them still find it there. */
function keepPlaces(dist) {
  return {
    name: 'places',
    setup: ({ onLoad }) =>
      onLoad({ filter: /\.js$/ }, ({ path }) => {
        const place = JSON.stringify(`../${relative(dist, path).replaceAll('\\', '/')}`)
        const code = readFileSync(path, 'utf8')
        return { contents: code.replaceAll('import.meta.url', `new URL(${place}, import.meta.url).href`) }
      }),
  }
}

/** Installs system packages if possible. Otherwise, the caller reports what is missing. */
export function installPrograms(purpose, ...names) {
  if (process.getuid?.() !== 0 || !existsSync('/usr/bin/apt-get')) return
  console.log(`Installing ${purpose} …`)
  const options = {
    stdio: ['ignore', 'ignore', 'inherit'],
    env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
  }
  spawnSync('apt-get', ['update', '-qq'], options)
  // Installed separately, because not every system has all of them.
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

/** The time of the latest change below a path. Folders count, too, so that deleted files are noticed. */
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
