import {
  existsSync,
  mkdirSync,
  readdirSync,
  realpathSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { constants, copyFile, rename, rm, stat, writeFile } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { codeOf } from './errors.js'
import { randomId } from './hash.js'

/** Permissions of a file that only its owner may read. */
export const OWNER_ONLY = 0o600
/** Added to the name of a file that is still being downloaded. */
export const PARTIAL_SUFFIX = '.part'

/**
 * How long to wait for another program to close a file. Virus scanners read every new file, which takes seconds
 * if it is large. The last limit is for calls that block.
 */
const HELD_MS = 2000
const NEW_HELD_MS = 10_000
const HELD_SYNC_MS = 400
const LOOK_AGAIN_MS = 20

/**
 * Creates a folder and its parents, one at a time. Asked to create them all in one call, Node.js never
 * returns if an existing parent accepts no folders, such as a mount point whose drive is missing.
 */
export function makeFolder(folder: string): void {
  if (isFolder(folder)) return
  const parent = dirname(folder)
  if (parent !== folder) makeFolder(parent)
  try {
    mkdirSync(folder)
  } catch (error) {
    // Another thread may have just created it.
    if (!isFolder(folder)) throw error
  }
}

function isFolder(path: string): boolean {
  return statSync(path, { throwIfNoEntry: false })?.isDirectory() === true
}

/** Writes a file so that it appears whole or not at all. */
export function writeWhole(path: string, data: string | Uint8Array): Promise<void> {
  return viaTemporary(path, temporary => writeFile(temporary, data))
}

/** Copies a file. The copy appears whole or not at all. */
export function copyWhole(from: string, to: string): Promise<void> {
  return viaTemporary(to, temporary => copyFile(from, temporary, constants.COPYFILE_FICLONE))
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
  check: () => void = () => {},
): void {
  makeFolder(dirname(path))
  const target = existsSync(path) ? realpathSync(path) : path
  const temporary = join(dirname(target), `.${basename(target)}.${process.pid}.tmp`)
  try {
    // An existing file of that name would keep its own permissions.
    rmSync(temporary, { force: true })
    writeFileSync(temporary, data, { flush: true, mode })
    check()
    replaceSync(temporary, target)
  } catch (error) {
    rmSync(temporary, { force: true })
    throw error
  }
}

/**
 * Like `writeWholeSync`, but blocks nothing while the disk is busy. If `isWanted` returns false in the end, the
 * file isn't replaced.
 */
export async function writeWholeFlushed(
  path: string,
  data: string | Uint8Array,
  mode: number | undefined,
  isWanted: () => boolean,
): Promise<void> {
  makeFolder(dirname(path))
  const target = existsSync(path) ? realpathSync(path) : path
  await viaTemporary(
    target,
    temporary => writeFile(temporary, data, { flush: true, ...(mode !== undefined && { mode }) }),
    async temporary => (isWanted() ? replaceSync(temporary, target) : rm(temporary)),
  )
}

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
export function replace(from: string, to: string | (() => string)): Promise<void> {
  return renameOnceReleased(from, to, NEW_HELD_MS)
}

async function renameOnceReleased(
  from: string,
  to: string | (() => string),
  patienceMs: number,
): Promise<void> {
  for (const end = performance.now() + patienceMs; ; await sleep(LOOK_AGAIN_MS)) {
    try {
      // Nothing may take the chosen name before the file has it.
      return typeof to === 'function' ? renameSync(from, to()) : await rename(from, to)
    } catch (error) {
      if (!isHeld(error) || performance.now() > end) throw error
    }
  }
}

/** Like `replace`, but synchronous. */
export function replaceSync(from: string, to: string): void {
  onceReleased(() => renameSync(from, to))
}

/**
 * Runs a file operation synchronously. On Windows, it tries again for a moment while another program has the
 * file open.
 */
export function onceReleased<T>(action: () => T): T {
  const clock = new Int32Array(new SharedArrayBuffer(4))
  for (const end = performance.now() + HELD_SYNC_MS; ; Atomics.wait(clock, 0, 0, LOOK_AGAIN_MS)) {
    try {
      return action()
    } catch (error) {
      if (!isHeld(error) || performance.now() > end) throw error
    }
  }
}

function isHeld(error: unknown): boolean {
  return process.platform === 'win32' && ['EPERM', 'EACCES', 'EBUSY'].includes(String(codeOf(error)))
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

/** The size of a regular file; undefined if there is none or it can't be read. */
export async function sizeOf(path: string): Promise<number | undefined> {
  try {
    const status = await stat(path)
    return status.isFile() ? status.size : undefined
  } catch {
    return undefined
  }
}

/** The error for the player if a file has disappeared right after it was written. */
export function deletedByOthers(path: string, options?: ErrorOptions): Error {
  return new Error(
    `Another program deleted ${basename(path)}, probably your antivirus. Allow the launcher there, then try again.`,
    options,
  )
}

/** Tells the player why files can't be written; undefined for every other kind of failure. */
export function diskTrouble(error: unknown): string | undefined {
  const code = codeOf(error)
  if (code === 'ENOSPC' || code === 'EDQUOT') return 'The disk is full. Free some space and try again.'
  // A firewall refuses connections with the same codes, but those errors name no file.
  if (!(error instanceof Error) || !('path' in error)) return undefined
  // Only the folder is named: the file itself often has a temporary name.
  const folder = dirname(String(error.path))
  switch (code) {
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
  finish = (temporary: string) => replace(temporary, path),
): Promise<void> {
  const temporary = join(dirname(path), `.${basename(path)}.${randomId(8)}.${process.pid}.tmp`)
  try {
    await fill(temporary)
    await finish(temporary)
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => {})
    throw error
  }
}
