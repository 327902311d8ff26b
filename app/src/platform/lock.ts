/**
 * One launcher for each data folder. The lock is a file that names its holder, so that it can be taken, and
 * taken over from a holder that crashed, without waiting for anything. A second start tells the holder over
 * a local socket.
 */
import { spawnSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import {
  chmodSync,
  lstatSync,
  mkdirSync,
  readFileSync,
  rmdirSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { dataFolder } from './folders.js'
import { events } from './life.js'
import { isStillRunning } from './processes.js'

interface Holder {
  pid: number
  /** Tells the process from a later one with the same number. */
  started: string
  socket: string
}

/** A lock file that can't be read yet may just be being written. */
const WRITING_MS = 2000
/** Taking over takes a moment; whoever needs longer has crashed at it. */
const TAKEOVER_MS = 5000
const TELL_LIMIT_MS = 3000
const SOCKET_PREFIX = 'pelto-'

let held: boolean | undefined

/** True when this process is the only one, and stays so until it ends. */
export function requestLock(): boolean {
  held ??= acquire()
  return held
}

function acquire(): boolean {
  const folder = dataFolder()
  const file = join(folder, 'instance.lock')
  const self: Holder = { pid: process.pid, started: startOf(process.pid), socket: socketAddress(folder) }
  mkdirSync(folder, { recursive: true })
  while (!create(file, self)) {
    const holder = readHolder(file)
    if (holder === 'unclear') {
      pause(20)
    } else if (holder && isAlive(holder, file)) {
      tell(holder)
      return false
    } else {
      removeStale(file)
    }
  }
  process.once('exit', () => {
    rmSync(file, { force: true })
    removeSocket(self.socket)
  })
  listen(self.socket)
  return true
}

function create(file: string, holder: Holder): boolean {
  try {
    writeFileSync(file, JSON.stringify(holder), { flag: 'wx', mode: 0o600 })
    return true
  } catch (error) {
    if (error instanceof Error && 'code' in error && error.code === 'EEXIST') return false
    throw error
  }
}

/** Undefined when the file names nobody or has gone. */
function readHolder(file: string): Holder | 'unclear' | undefined {
  try {
    const holder: unknown = JSON.parse(readFileSync(file, 'utf8'))
    if (isHolder(holder)) return holder
  } catch {
    // Looked at below.
  }
  return ageOf(file) < WRITING_MS ? 'unclear' : undefined
}

function isHolder(value: unknown): value is Holder {
  return (
    typeof value === 'object' && value !== null && 'pid' in value && 'started' in value && 'socket' in value
  )
}

/**
 * Two starts may find the same dead holder. Only one at a time may remove its file, and looks again before it
 * does: the file may be a living one's by then.
 */
function removeStale(file: string): void {
  const guard = `${file}.takeover`
  try {
    mkdirSync(guard)
  } catch {
    if (ageOf(guard) > TAKEOVER_MS) removeFolder(guard)
    pause(20)
    return
  }
  const holder = readHolder(file)
  if (holder !== 'unclear' && !(holder && isAlive(holder, file))) {
    if (holder) removeSocket(holder.socket)
    rmSync(file, { force: true })
  }
  removeFolder(guard)
}

/** Only what a launcher made: the name comes from a file. */
function removeSocket(address: string): void {
  const isFile = process.platform !== 'win32' && basename(address).startsWith(SOCKET_PREFIX)
  if (isFile && lstatSync(address, { throwIfNoEntry: false })?.isSocket()) rmSync(address)
}

function removeFolder(path: string): void {
  try {
    rmdirSync(path)
  } catch {
    // Somebody else was faster.
  }
}

function ageOf(path: string): number {
  try {
    return Date.now() - statSync(path).mtimeMs
  } catch {
    return 0
  }
}

function isAlive({ pid, started }: Holder, file: string): boolean {
  return isStillRunning(pid, file) && startOf(pid) === started
}

/** When a process was started, on systems that tell without being asked through another program. */
function startOf(pid: number): string {
  if (process.platform !== 'linux') return ''
  try {
    const status = readFileSync(`/proc/${pid}/stat`, 'utf8')
    // The name in brackets may hold anything; the time is the twentieth field after it.
    return status.slice(status.lastIndexOf(')') + 2).split(' ')[19] ?? ''
  } catch {
    return ''
  }
}

/** Short whatever the data folder is called: sockets allow about a hundred characters. */
function socketAddress(folder: string): string {
  const name = `${SOCKET_PREFIX}${createHash('sha256').update(folder).digest('hex').slice(0, 16)}`
  if (process.platform === 'win32') return `\\\\.\\pipe\\${name}`
  return join(process.env.XDG_RUNTIME_DIR || tmpdir(), `${name}-${process.pid}`)
}

function listen(address: string): void {
  const server = createServer(socket => {
    socket.on('error', () => {})
    socket.end()
    events.emit('secondInstance')
    // On this system a second start is how a program is brought back.
    if (process.platform === 'darwin') events.emit('activate')
  })
  server.on('error', () => {})
  removeSocket(address)
  server.listen(address, () => {
    if (process.platform !== 'win32') chmodSync(address, 0o600)
  })
  server.unref()
}

/** The process may end right after it was refused, so the message is carried by another one. */
function tell({ socket }: Holder): void {
  const script = `
    const end = Date.now() + ${TELL_LIMIT_MS - 500}
    const tell = () => require('node:net').connect(process.argv[1])
      .on('connect', () => process.exit())
      .on('error', () => Date.now() < end && setTimeout(tell, 50))
    tell()`
  spawnSync(process.execPath, ['-e', script, socket], { stdio: 'ignore', timeout: TELL_LIMIT_MS })
}

function pause(ms: number): void {
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms)
}
