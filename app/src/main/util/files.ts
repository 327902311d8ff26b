import {
  closeSync,
  existsSync,
  fsyncSync,
  lstatSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  realpathSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { constants, copyFile, open, rename, rm, stat, statfs, writeFile } from 'node:fs/promises'
import { basename, dirname, join, resolve } from 'node:path'
import { codeOf } from './errors.js'
import { randomId } from './hash.js'
import { isHeld, LOOK_AGAIN_MS, NEW_HELD_MS, whenReleased } from './held.js'

/** Permissions of a file that only its owner may read. */
export const OWNER_ONLY = 0o600
/** Added to the name of a file that is still being downloaded. */
export const PARTIAL_SUFFIX = '.part'

/**
 * On a full disk, the game goes on without saving anything, and most versions don't tell the player. A world grows by
 * this much in a few minutes of exploring, so nothing large that the launcher writes takes it.
 */
export const LEAST_ROOM = 100 * 1024 * 1024

export interface WriteOptions {
  /**
   * Waits until the disk has the file: after a power cut, it is there and complete. For files that nothing
   * else would repair.
   */
  flush?: boolean
}

/** How long to wait for another program to close a file that isn't new. */
const HELD_MS = 2000
/** The same for calls that block while the player uses the launcher. */
const HELD_SYNC_MS = 400

/** What to tell the player if one of these is missing. */
const playersFolders = new Map<string, string>()

/**
 * From now on, nothing creates this folder, only others in it. If it is missing, it may be on a drive that isn't
 * connected, and whoever looks for the player's files there would find a new, empty one.
 */
export function neverCreate(folder: string, reason: string): void {
  playersFolders.set(resolve(folder), reason)
}

/**
 * Creates a folder and its parents, one at a time. Asked to create them all in one call, Node.js never
 * returns if an existing parent accepts no folders, such as a mount point whose drive is missing. Throws if the
 * folder is a link to one that isn't there, or if only the player may create it.
 */
export function makeFolder(folder: string): void {
  if (isFolder(folder)) return
  const reason = playersFolders.get(resolve(folder))
  if (reason !== undefined) throw new UnreachableFile(reason)
  const parent = dirname(folder)
  if (parent !== folder) makeFolder(parent)
  try {
    mkdirSync(folder)
  } catch (error) {
    // Another thread may have just created it.
    if (isFolder(folder)) return
    if (isLink(folder)) throw lostTarget(folder, resolve(dirname(folder), readlinkSync(folder)))
    throw error
  }
}

function isLink(path: string): boolean {
  return lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink() === true
}

function lostTarget(path: string, target: string): UnreachableFile {
  return new UnreachableFile(
    `“${basename(path)}” in ${dirname(path)} leads to ${target}, which isn’t there. Connect its drive, then try again.`,
  )
}

function isFolder(path: string): boolean {
  return statSync(path, { throwIfNoEntry: false })?.isDirectory() === true
}

/** Writes a file so that it appears whole or not at all. Like all writes here, this creates its folder. */
export function writeWhole(
  path: string,
  data: string | Uint8Array,
  { flush = false }: WriteOptions = {},
): Promise<void> {
  return viaTemporary(
    path,
    temporary => writeFile(temporary, data, { flush }),
    temporary => renameOnceReleased(temporary, path, NEW_HELD_MS, flush),
  )
}

/** Copies a file. The copy appears whole or not at all. */
export function copyWhole(from: string, to: string, options?: WriteOptions): Promise<void> {
  return viaTemporary(
    to,
    temporary => copyFile(from, temporary, constants.COPYFILE_FICLONE),
    temporary => replace(temporary, to, options),
  )
}

/**
 * Like `writeWhole`, but synchronous and flushed to disk, for small files that matter: after a power cut
 * either the old or the new file is there. A link stays a link, because some players share files between
 * their games that way. `check` runs right before the file is replaced, and may still throw.
 */
export function writeWholeSync(
  path: string,
  data: string | Uint8Array,
  mode = 0o666,
  { check = () => {}, patienceMs }: { check?: () => void; patienceMs?: number } = {},
): void {
  makeFolder(dirname(path))
  const target = targetOf(path)
  const temporary = join(dirname(target), `.${basename(target)}.${process.pid}.tmp`)
  try {
    // An existing file of that name would keep its own permissions.
    rmSync(temporary, { force: true })
    writeFileSync(temporary, data, { flush: true, mode })
    check()
    onceReleased(() => renameSync(temporary, target), patienceMs)
    flushFolderSync(dirname(target))
  } catch (error) {
    rmSync(temporary, { force: true })
    throw error
  }
}

/**
 * Like `writeWholeSync`, but blocks nothing while the disk is busy or a virus scanner reads the new file. If
 * `isWanted` returns false in the end, the file isn't replaced.
 */
export async function writeWholeFlushed(
  path: string,
  data: string | Uint8Array,
  mode: number | undefined,
  isWanted: () => boolean,
): Promise<void> {
  const target = targetOf(path)
  await viaTemporary(
    target,
    temporary => writeFile(temporary, data, { flush: true, ...(mode !== undefined && { mode }) }),
    async temporary => {
      await renameOnceReleased(temporary, () => (isWanted() ? target : undefined), NEW_HELD_MS, true)
      await rm(temporary, { force: true })
    },
  )
}

/**
 * The file that a path leads to, which may not exist yet. Throws if the path is a link into a folder that
 * isn't there, such as one on a drive that isn't connected.
 */
export function targetOf(path: string): string {
  if (existsSync(path)) return realpathSync(path)
  if (!isLink(path)) return path
  const target = resolve(dirname(path), readlinkSync(path))
  if (isFolder(dirname(target))) return targetOf(target)
  throw lostTarget(path, target)
}

/**
 * Reads a file that the player can't do without. If another program has it open, this waits for a while. Any
 * failure but a missing file is an error for the player: the file itself may be fine.
 */
export function readNeeded(path: string): Buffer {
  try {
    return onceReleased(() => readFileSync(path), NEW_HELD_MS)
  } catch (cause) {
    const code = codeOf(cause)
    // Throws if only the drive is missing.
    if (code === 'ENOENT') targetOf(path)
    if (code === 'ENOENT' || code === 'EISDIR') throw cause
    const file = `“${basename(path)}” in ${dirname(path)}`
    const isForeign = process.platform !== 'win32' && (code === 'EACCES' || code === 'EPERM')
    const problem = isForeign
      ? `You aren’t allowed to read ${file}. It may belong to another user of this computer. Make it yours, then try again.`
      : `The launcher can’t read ${file}, because another program uses it or the disk has a fault. Close programs such as backups, then try again.`
    throw new UnreachableFile(problem, { cause })
  }
}

/** A file or folder can't be used now, but may be whole. Nothing may take its place. The message is for the player. */
export class UnreachableFile extends Error {}

/**
 * Deletes temporary files of the functions above whose process was killed; they may hold secrets.
 * Files of a process that still runs stay, since it may be writing them.
 */
export function clearLeftovers(folder: string): void {
  for (const name of readdirSync(folder)) {
    const pid = Number(/^\..+\.(\d+)\.tmp$/.exec(name)?.[1])
    if (pid > 0 && (pid === process.pid || !isRunning(pid))) rmSync(join(folder, name), { force: true })
  }
}

export function isRunning(pid: number): boolean {
  try {
    return process.kill(pid, 0)
  } catch (error) {
    // The process runs, but belongs to another user.
    return codeOf(error) === 'EPERM'
  }
}

/**
 * Gives a new file its place, over an existing one. Windows refuses that while either is open, so this keeps
 * trying for a while. If `to` is a function, it is called before each try.
 */
export async function replace(
  from: string,
  to: string | (() => string),
  { flush = false }: WriteOptions = {},
): Promise<void> {
  if (flush) await flushFile(from)
  await renameOnceReleased(from, to, NEW_HELD_MS, flush)
}

/** If `to` returns undefined, the file stays where it is. */
function renameOnceReleased(
  from: string,
  to: string | (() => string | undefined),
  patienceMs: number,
  flush = false,
): Promise<void> {
  return whenReleased(async () => {
    const target = typeof to === 'function' ? to() : to
    if (target === undefined) return
    // Nothing may take a name that was just chosen before the file has it.
    if (typeof to === 'function') renameSync(from, target)
    else await rename(from, target)
    if (flush) await flushFolder(dirname(target))
  }, patienceMs)
}

async function flushFile(path: string): Promise<void> {
  // Only Windows asks for the right to write, which a copy of a write-protected file lacks.
  const file = await open(path, process.platform === 'win32' ? 'r+' : 'r')
  await file.sync().finally(() => file.close())
}

/**
 * Until its folder is on the disk, too, a renamed file can be gone after a power cut, or the old one be back.
 * Windows doesn't need this, and some disks can't do it.
 */
export async function flushFolder(folder: string): Promise<void> {
  if (process.platform === 'win32') return
  const opened = await open(folder).catch(() => undefined)
  await opened
    ?.sync()
    .catch(() => {})
    .finally(() => opened.close())
}

function flushFolderSync(folder: string): void {
  if (process.platform === 'win32') return
  try {
    const opened = openSync(folder, 'r')
    try {
      fsyncSync(opened)
    } finally {
      closeSync(opened)
    }
  } catch {
    // The file itself is in its place.
  }
}

/** Like `replace`, but synchronous. */
export function replaceSync(from: string, to: string): void {
  onceReleased(() => renameSync(from, to))
}

/**
 * Runs a file operation synchronously. On Windows, it tries again for a while if another program has the file
 * open, by default only for a moment.
 */
export function onceReleased<T>(action: () => T, patienceMs = HELD_SYNC_MS): T {
  const clock = new Int32Array(new SharedArrayBuffer(4))
  for (const end = performance.now() + patienceMs; ; Atomics.wait(clock, 0, 0, LOOK_AGAIN_MS)) {
    try {
      return action()
    } catch (error) {
      if (!isHeld(error) || performance.now() > end) throw error
    }
  }
}

/** Whether a new file couldn't take its place because another program has one of the two open. */
export function isHeldBack(error: unknown): boolean {
  return isHeld(error) && error instanceof Error && 'syscall' in error && error.syscall === 'rename'
}

/** Moves a file, even to another disk. The target appears whole or not at all. */
export async function moveFile(from: string, to: string): Promise<void> {
  try {
    await renameOnceReleased(from, to, HELD_MS)
  } catch (error) {
    if (codeOf(error) !== 'EXDEV') throw error
    await copyWhole(from, to)
    if ((await sizeOf(to)) !== (await sizeOf(from)))
      throw new Error('The copy is not complete.', { cause: error })
    await rm(from)
  }
}

/** The names in a folder; none if it can't be read. */
export function listFolder(folder: string): string[] {
  try {
    return readdirSync(folder)
  } catch {
    return []
  }
}

/** The size of a regular file; undefined if there is none or it can't be read. */
export async function sizeOf(path: string): Promise<number | undefined> {
  try {
    const status = await stat(path)
    return status.isFile() ? status.size : undefined
  } catch {
    return undefined
  }
}

/** How many bytes the disk with this folder has left; undefined if it doesn't say, like some network drives. */
export async function roomIn(folder: string): Promise<number | undefined> {
  const disk = await statfs(folder).catch(() => undefined)
  return disk?.blocks ? disk.bavail * disk.bsize : undefined
}

/**
 * The error if so many new bytes would take the last room on the disk. Call it before anything large is written: a game
 * may be running, and its worlds need the rest.
 */
export async function lackOfRoom(folder: string, bytes: number): Promise<Error | undefined> {
  const room = (await roomIn(folder)) ?? Number.POSITIVE_INFINITY
  return room - bytes < LEAST_ROOM
    ? Object.assign(new Error('The disk is nearly full.'), { code: 'ENOSPC' })
    : undefined
}

/** The error for the player if a file has disappeared right after it was written. */
export function deletedByOthers(path: string, options?: ErrorOptions): Error {
  return new Error(
    `Another program deleted ${basename(path)}, probably your antivirus. Allow the launcher there, then try again.`,
    options,
  )
}

/**
 * Whether this process has all rights, but the folder belongs to somebody else, who couldn't open what it writes there.
 */
export function isForeign(folder: string): boolean {
  if (process.getuid?.() !== 0) return false
  const owner = statSync(folder, { throwIfNoEntry: false })?.uid
  return owner === undefined ? isForeign(dirname(folder)) : owner !== 0
}

/** Tells the player why files can't be read or written; undefined for every other kind of failure. */
export function diskTrouble(error: unknown): string | undefined {
  if (error instanceof UnreachableFile) return error.message
  const code = codeOf(error)
  if (code === 'ENOSPC' || code === 'EDQUOT') return 'The disk is full. Free some space and try again.'
  // A firewall refuses connections with the same codes, but those errors name no file.
  if (!(error instanceof Error) || !('path' in error)) return undefined
  if (isHeldBack(error) && 'dest' in error) {
    const target = String(error.dest)
    return `The launcher can’t replace “${basename(target)}” in ${dirname(target)}. Another program is using it, or it’s write-protected. Close programs such as backups, then try again.`
  }
  // Only the folder is named: the file itself often has a temporary name.
  const folder = dirname(String(error.path))
  switch (code) {
    case 'ENOENT':
      // Everything else that is missing has a meaning that only the caller knows.
      if (!('syscall' in error) || error.syscall !== 'mkdir') return undefined
      return `The launcher can’t create a folder in ${folder}. Check that its disk is connected and that no link leads to a wrong place, then try again.`
    case 'EACCES':
    case 'EPERM':
    case 'EROFS':
      return `The launcher can’t write to ${folder}. Check that the folder belongs to you and isn’t read-only.`
    case 'EBUSY':
      return `Another program is using a file in ${folder}. Close it, then try again.`
    case 'EISDIR':
    case 'EEXIST': {
      const name = basename(String('dest' in error ? error.dest : error.path))
      const [is, needed] = code === 'EISDIR' ? ['folder', 'file'] : ['file', 'folder']
      return `“${name}” in ${folder} is a ${is}, but the launcher needs a ${needed} there. Rename it, then try again.`
    }
    case 'EIO':
    case 'ENODEV':
    case 'ENOTCONN':
    case 'ENXIO':
    case 'ESTALE':
    // Windows reports this if a cloud service can't deliver a file.
    case 'UNKNOWN':
      return `The disk with ${folder} isn’t working properly. Check that it’s connected, then try again.`
    case 'ENAMETOOLONG':
      return `A file name in ${folder} is too long for this disk. Use a folder with a shorter path.`
    default:
      return undefined
  }
}

async function viaTemporary(
  path: string,
  fill: (temporary: string) => Promise<void>,
  finish: (temporary: string) => Promise<void>,
): Promise<void> {
  makeFolder(dirname(path))
  const temporary = join(dirname(path), `.${basename(path)}.${randomId(8)}.${process.pid}.tmp`)
  try {
    await fill(temporary)
    await finish(temporary)
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => {})
    throw error
  }
}
