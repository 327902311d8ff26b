/**
 * Allows only one launcher for each data folder. The lock is a file that names its owner, so that it can be
 * taken without waiting, and taken over from an owner that has crashed. A second start notifies the owner
 * through a local socket.
 */
import { spawnSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import {
  chmodSync,
  existsSync,
  lstatSync,
  mkdirSync,
  readFileSync,
  rmdirSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { createRequire } from 'node:module'
import { createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { dataFolder } from './folders.js'
import { ANSWERS } from './holder-answers.js'
import { events } from './life.js'
import { identityOf, isRunning } from './processes.js'

interface Holder {
  pid: number
  /** Tells this process from a later one with the same id; empty if the system offers nothing for that. */
  identity: string
  socket: string
}

/** How long an unreadable lock file may still be in the middle of being written. */
const WRITING_MS = 1000
const LOOK_AGAIN_MS = 20
/** A takeover is quick. A process that needs longer than this has crashed. */
const TAKEOVER_MS = 5000
/** How long the owner's socket may refuse connections, and how long the owner may take to answer on one. */
const TELL_LIMIT_MS = 2500
const ANSWER_LIMIT_MS = 15_000
/** How long the process that asks it may take altogether: on a busy computer, its own start is slow. */
const TELLER_LIMIT_MS = 30_000
const SOCKET_PREFIX = 'pelto-'

/**
 * `ours` until this process exits, or another launcher has it: one that was told to come to the front, or one that can't
 * be told.
 */
export type Lock = 'ours' | 'told' | 'silent'

let lock: Lock | undefined

export function requestLock(): Lock {
  lock ??= acquire()
  return lock
}

function acquire(): Lock {
  const folder = dataFolder()
  const file = join(folder, 'instance.lock')
  const self: Holder = {
    pid: process.pid,
    identity: identityOf(process.pid),
    socket: socketAddress(folder),
  }
  mkdirSync(folder, { recursive: true })
  // Measured by this process itself, because file dates come from a clock that may have been changed.
  const began = performance.now()
  while (!create(file, self)) {
    const waited = performance.now() - began
    const holder = readHolder(file)
    if (holder && isAlive(holder)) {
      const answer = tell(holder)
      if (answer === ANSWERS.told) return 'told'
      // It may just have ended. Without an identity, the process id may belong to another program by now.
      const isKnown = holder.identity !== '' || answer !== ANSWERS.gone
      if (isKnown && isAlive(holder)) return 'silent'
      removeStale(file, waited, holder)
    } else if (holder || waited > WRITING_MS) {
      removeStale(file, waited)
    } else {
      pause(LOOK_AGAIN_MS)
    }
  }
  process.once('exit', () => {
    // Another process may have taken over the lock meanwhile. Then it keeps it.
    const holder = readHolder(file)
    if (holder && isSame(holder, self)) rmSync(file, { force: true })
    removeSocket(self.socket)
  })
  listen(self.socket)
  return 'ours'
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

/** Undefined if the file doesn't exist, or doesn't name an owner yet. */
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
 * Removes the lock of an owner that has crashed. Several processes may find it at the same time, so only one
 * may remove it, and checks again before it does: a new owner may have taken the lock by then. `silent` is an
 * owner that seems to be running but doesn't answer.
 */
function removeStale(file: string, waitedMs: number, silent?: Holder): void {
  const guard = `${file}.takeover`
  try {
    mkdirSync(guard)
  } catch (error) {
    // If the folder isn't writable, waiting won't help.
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

/** Deletes only sockets that a launcher has created, because the name comes from a file. */
function removeSocket(address: string): void {
  const isFile = process.platform !== 'win32' && basename(address).startsWith(SOCKET_PREFIX)
  if (isFile && lstatSync(address, { throwIfNoEntry: false })?.isSocket()) rmSync(address)
}

function removeFolder(path: string): void {
  try {
    rmdirSync(path)
  } catch {
    // Another process has removed it already.
  }
}

function isAlive({ pid, identity }: Holder): boolean {
  return isRunning(pid) && identityOf(pid) === identity
}

/** Has a fixed length, because sockets allow only about a hundred characters. */
function socketAddress(folder: string): string {
  const name = `${SOCKET_PREFIX}${createHash('sha256').update(folder).digest('hex').slice(0, 16)}`
  if (process.platform === 'win32') return `\\\\.\\pipe\\${name}`
  const { XDG_RUNTIME_DIR: own } = process.env
  return join(own && existsSync(own) ? own : tmpdir(), `${name}-${process.pid}`)
}

function listen(address: string): void {
  const server = createServer(socket => {
    socket.on('error', () => {})
    socket.end()
    events.emit('secondInstance')
    // On macOS, starting a program again means showing its window.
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
 * Tells the owner, and returns one of `ANSWERS`. A helper process delivers the message, because this one may exit right
 * after the refusal.
 */
function tell({ socket }: Holder): number | null {
  letOthersComeToFront()
  const program = fileURLToPath(new URL('tell-holder.js', import.meta.url))
  const { status } = spawnSync(
    process.execPath,
    [program, socket, String(TELL_LIMIT_MS), String(ANSWER_LIMIT_MS)],
    {
      stdio: 'ignore',
      timeout: TELLER_LIMIT_MS,
    },
  )
  return status
}

/**
 * Windows brings a window to the front only for the program that the player has used last, which is this one. Otherwise
 * it makes the button in the taskbar blink.
 */
function letOthersComeToFront(): void {
  if (process.platform !== 'win32') return
  const anyProcess = -1
  try {
    const koffi: typeof import('koffi') = createRequire(import.meta.url)('koffi')
    koffi.load('user32.dll').func('int __stdcall AllowSetForegroundWindow(int)')(anyProcess)
  } catch (error) {
    console.warn('The open launcher may stay in the background:', error)
  }
}

function pause(ms: number): void {
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms)
}
