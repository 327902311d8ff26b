/** Lists the log files of an instance and reads their last lines. */
import { createReadStream } from 'node:fs'
import { open, readdir, stat } from 'node:fs/promises'
import { basename, dirname, join, resolve, sep } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { constants, createGunzip } from 'node:zlib'
import type { LogFileInfo, LogFileKind } from '../../../shared/records/logs.js'
import { maskTokens } from '../../util/mask-tokens.js'
import { gamePath } from '../instances.js'
import { paths } from '../paths.js'
import { ownFiles } from './owners.js'

type LogFolders = Record<LogFileKind, string>

/** Java's own crash report, which it writes to the folder in which the game runs. */
const JAVA_REPORT = /^hs_err_pid\d+\.log$/
const MAX_LISTED = 80
/** Assumed average length of a line, for reading only the end of a file. */
const BYTES_PER_LINE = 512

function logFolders(instanceId: string): LogFolders {
  const game = gamePath(instanceId)
  return { game: join(game, 'logs'), crash: join(game, 'crash-reports'), launcher: paths.logs }
}

/** The file that the game writes while it runs. */
export function currentLog(instanceId: string): string {
  return join(logFolders(instanceId).game, 'latest.log')
}

/** The folder with the output of each run, even of runs that ended before the game opened its own log. */
export function runsFolder(instanceId: string): string {
  return join(logFolders(instanceId).game, 'launcher')
}

/** The absolute path of a log file; null if it isn't in one of the instance's log folders. */
export function resolveLogPath(instanceId: string, file: string | undefined): string | null {
  if (!file) return null
  const path = resolve(file)
  return kindOf(instanceId, path) === undefined ? null : path
}

/** Whether the launcher writes this about itself. It can't tell why a game has crashed. */
export function isOfLauncher(path: string): boolean {
  return path.startsWith(resolve(paths.logs) + sep)
}

/** The log files, newest first, without those of instances that play in the same folder. */
export async function listFiles(instanceId: string): Promise<LogFileInfo[]> {
  const { game, crash, launcher } = logFolders(instanceId)
  const runs = runsFolder(instanceId)
  const files = await Promise.all([
    scan(game, 'game', name => /\.log(?:\.gz)?$/.test(name)),
    scan(crash, 'crash'),
    scan(gamePath(instanceId), 'crash', name => JAVA_REPORT.test(name)),
    scan(runs, 'launcher', name => name.endsWith('.log')),
  ])
  return [...ownFiles(runs, instanceId, files.flat()), ...(await scan(launcher, 'launcher'))]
    .sort((a, b) => b.modified - a.modified)
    .slice(0, MAX_LISTED)
}

/** Null if it isn't a regular file. */
export async function describe(instanceId: string, path: string): Promise<LogFileInfo | null> {
  return fileInfo(path, kindOf(instanceId, path) ?? 'game')
}

/**
 * The last lines of a file, with sign-in tokens masked, because the game also writes them to its own log.
 * Only the end of a large file is read, so very long lines can make the result shorter.
 */
export async function readTail(path: string, count = 500): Promise<string[]> {
  const wanted = Math.max(1, Math.floor(count) || 1)
  const limit = wanted * BYTES_PER_LINE
  const { bytes, whole } = path.endsWith('.gz') ? await endOfPacked(path, limit) : await endOf(path, limit)
  // If a file is emptied while the game is writing to it, it then begins with many zero bytes.
  const lines = bytes
    .toString('utf8')
    .replaceAll('\0', '')
    .split(/\r\n|\n|\r/)
  if (lines.at(-1) === '') lines.pop()
  if (!whole && lines.length > 1) lines.shift()
  return lines.slice(-wanted).map(maskTokens)
}

/**
 * The most useful lines: the first ones of a crash report, which begins with the reason, and the last ones of
 * a log.
 */
export async function readMostUseful(path: string, count: number): Promise<string[]> {
  const isReport = basename(dirname(path)) === 'crash-reports' || JAVA_REPORT.test(basename(path))
  if (!isReport) return readTail(path, count)
  const start = createReadStream(path, { encoding: 'utf8', end: count * BYTES_PER_LINE })
  const text = (await start.toArray()).join('')
  return text
    .replace(/\r?\n$/, '')
    .split(/\r?\n/)
    .slice(0, count)
    .map(maskTokens)
}

function kindOf(instanceId: string, path: string): LogFileKind | undefined {
  if (JAVA_REPORT.test(basename(path)) && dirname(path) === resolve(gamePath(instanceId))) return 'crash'
  const folders = logFolders(instanceId)
  const kinds = ['game', 'crash', 'launcher'] as const
  return kinds.find(kind => path.startsWith(resolve(folders[kind]) + sep))
}

async function scan(
  folder: string,
  kind: LogFileKind,
  accepts: (name: string) => boolean = () => true,
): Promise<LogFileInfo[]> {
  const names = await readdir(folder).catch(() => [])
  const files = await Promise.all(names.filter(accepts).map(name => fileInfo(join(folder, name), kind)))
  return files.filter(file => file !== null)
}

async function fileInfo(path: string, kind: LogFileKind): Promise<LogFileInfo | null> {
  const status = await stat(path).catch(() => undefined)
  if (!status?.isFile()) return null
  const name = basename(path)
  const crash = kind === 'crash' || /crash/i.test(name)
  return { name, path, kind, size: status.size, modified: status.mtimeMs, crash }
}

interface FileEnd {
  bytes: Buffer
  /** Whether this is the complete file. */
  whole: boolean
}

async function endOf(path: string, limit: number): Promise<FileEnd> {
  const file = await open(path)
  try {
    const { size } = await file.stat()
    const start = Math.max(0, size - limit)
    const { buffer, bytesRead } = await file.read(Buffer.alloc(size - start), 0, size - start, start)
    return { bytes: buffer.subarray(0, bytesRead), whole: start === 0 }
  } finally {
    await file.close()
  }
}

/** Unpacks the whole file, but keeps little more than its end in memory. */
async function endOfPacked(path: string, limit: number): Promise<FileEnd> {
  let chunks: Buffer[] = []
  let held = 0
  let whole = true
  const cut = () => {
    const bytes = Buffer.concat(chunks)
    whole &&= bytes.length <= limit
    return bytes.subarray(-limit)
  }
  // If the end of the file is missing, its beginning can still be read. In smaller pieces, a gigabyte takes half a
  // minute, and a game that repeats one error packs well.
  const gunzip = createGunzip({ finishFlush: constants.Z_SYNC_FLUSH, chunkSize: 256 * 1024 })
  await pipeline(createReadStream(path), gunzip, async source => {
    for await (const chunk of source) {
      chunks.push(chunk)
      held += chunk.length
      if (held <= 2 * limit) continue
      chunks = [cut()]
      held = limit
    }
  }).catch(cause => {
    if (held === 0) throw new Error('This log file is damaged, so it can’t be read.', { cause })
  })
  return { bytes: cut(), whole }
}
