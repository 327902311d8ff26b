/**
 * One launcher for each data folder. The lock is a file that names its holder, so that it can be taken, and
 * taken over from a holder that crashed, without waiting for anything. A second start tells the holder over
 * a local socket.
 */
import { spawnSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { chmodSync, lstatSync, mkdirSync, readFileSync, rmdirSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { dataFolder } from './folders.js'
import { events } from './life.js'
import { identityOf, isRunning } from './processes.js'

interface Holder {
  pid: number
  /** Tells the process from a later one with the same number; empty where nothing does. */
  identity: string
  socket: string
}

/** A lock file that can't be read yet may just be being written. */
const WRITING_MS = 1000
const LOOK_AGAIN_MS = 20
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
  const self: Holder = {
    pid: process.pid,
    identity: identityOf(process.pid),
    socket: socketAddress(folder),
  }
  mkdirSync(folder, { recursive: true })
  // Waited for by this process's own time: the dates of files come from a clock that may have jumped.
  const began = performance.now()
  while (!create(file, self)) {
    const waited = performance.now() - began
    const holder = readHolder(file)
    if (holder && isAlive(holder)) {
      const answers = tell(holder)
      // Where a number is all that is known, it may be another program's by now.
      if (answers || holder.identity) return false
      removeStale(file, waited, holder)
    } else if (holder || waited > WRITING_MS) {
      removeStale(file, waited)
    } else {
      pause(LOOK_AGAIN_MS)
    }
  }
  process.once('exit', () => {
    // Whoever has taken over keeps it.
    const holder = readHolder(file)
    if (holder && isSame(holder, self)) rmSync(file, { force: true })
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
    if (isTaken(error)) return false
    throw error
  }
}

function isTaken(error: unknown): boolean {
  return error instanceof Error && 'code' in error && error.code === 'EEXIST'
}

/** Undefined when the file names nobody, or not yet, or has gone. */
function readHolder(file: string): Holder | undefined {
  try {
    const holder: unknown = JSON.parse(readFileSync(file, 'utf8'))
    return isHolder(holder) ? holder : undefined
  } catch {
    return undefined
  }
}

function isHolder(value: unknown): value is Holder {
  const { pid, identity, socket } = Object(value)
  return Number.isInteger(pid) && typeof identity === 'string' && typeof socket === 'string'
}

/**
 * Two starts may find the same dead holder. Only one at a time may remove its file, and looks again before it
 * does: the file may be a living one's by then. `silent` is a holder that seems to live and doesn't answer.
 */
function removeStale(file: string, waitedMs: number, silent?: Holder): void {
  const guard = `${file}.takeover`
  try {
    mkdirSync(guard)
  } catch (error) {
    // In a folder that nobody may write to, waiting would never end.
    if (!isTaken(error)) throw error
    if (waitedMs > TAKEOVER_MS) removeFolder(guard)
    pause(LOOK_AGAIN_MS)
    return
  }
  if (!readHolder(file)) pause(LOOK_AGAIN_MS)
  const holder = readHolder(file)
  if (!holder || !isAlive(holder) || (silent && isSame(holder, silent))) {
    if (holder) removeSocket(holder.socket)
    rmSync(file, { force: true })
  }
  removeFolder(guard)
}

function isSame(a: Holder, b: Holder): boolean {
  return a.pid === b.pid && a.identity === b.identity && a.socket === b.socket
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

function isAlive({ pid, identity }: Holder): boolean {
  return isRunning(pid) && identityOf(pid) === identity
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

/**
 * Whether the holder has heard of it. The process may end right after it was refused, so the message is carried
 * by another one.
 */
function tell({ socket }: Holder): boolean {
  const program = fileURLToPath(new URL('tell-holder.js', import.meta.url))
  const limit = String(TELL_LIMIT_MS - 500)
  const { status } = spawnSync(process.execPath, [program, socket, limit], {
    stdio: 'ignore',
    timeout: TELL_LIMIT_MS,
  })
  return status === 0
}

function pause(ms: number): void {
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms)
}
