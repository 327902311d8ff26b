/** The log files of an instance: which there are, and their last lines. */
import { createReadStream } from 'node:fs'
import { open, readdir, stat } from 'node:fs/promises'
import { basename, dirname, join, resolve, sep } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { createGunzip } from 'node:zlib'
import type { LogFileInfo, LogFileKind } from '../../../shared/records/logs.js'
import { maskTokens } from '../../util/mask-tokens.js'
import { gamePath } from '../instances.js'
import { paths } from '../paths.js'

type LogFolders = Record<LogFileKind, string>

/** What Java itself writes when it crashes, into the folder that the game runs in. */
const JAVA_REPORT = /^hs_err_pid\d+\.log$/
const MAX_LISTED = 80
/** Room for one line, on average, when only the end of a file is read. */
const BYTES_PER_LINE = 512

function logFolders(instanceId: string): LogFolders {
  const game = gamePath(instanceId)
  return { game: join(game, 'logs'), crash: join(game, 'crash-reports'), launcher: paths.logs }
}

/** The file that the game writes while it runs. */
export function currentLog(instanceId: string): string {
  return join(logFolders(instanceId).game, 'latest.log')
}

/** Where the output of each run is kept, also of those that ended before the game opened its own log. */
export function runsFolder(instanceId: string): string {
  return join(logFolders(instanceId).game, 'launcher')
}

/** The absolute path, or null when it lies in none of the instance's log folders. */
export function resolveLogPath(instanceId: string, file: string | undefined): string | null {
  if (!file) return null
  const path = resolve(file)
  return kindOf(instanceId, path) === undefined ? null : path
}

/** The newest files first. */
export async function listFiles(instanceId: string): Promise<LogFileInfo[]> {
  const { game, crash, launcher } = logFolders(instanceId)
  const files = await Promise.all([
    scan(game, 'game', name => /\.log(?:\.gz)?$/.test(name)),
    scan(crash, 'crash'),
    scan(gamePath(instanceId), 'crash', name => JAVA_REPORT.test(name)),
    scan(launcher, 'launcher'),
    scan(runsFolder(instanceId), 'launcher'),
  ])
  return files
    .flat()
    .sort((a, b) => b.modified - a.modified)
    .slice(0, MAX_LISTED)
}

/** Null when it is no regular file. */
export async function describe(instanceId: string, path: string): Promise<LogFileInfo | null> {
  return fileInfo(path, kindOf(instanceId, path) ?? 'game')
}

/**
 * The last lines of a file. Of a large one only the end is read, so very long lines can make it fewer. Sign-in
 * tokens are masked: the game writes them into its own log too.
 */
export async function readTail(path: string, count = 500): Promise<string[]> {
  const wanted = Math.max(1, Math.floor(count) || 1)
  const limit = wanted * BYTES_PER_LINE
  const { bytes, whole } = path.endsWith('.gz') ? await endOfPacked(path, limit) : await endOf(path, limit)
  // Files that were emptied while the game went on writing begin with a long run of zero bytes.
  const lines = bytes
    .toString('utf8')
    .replaceAll('\0', '')
    .split(/\r\n|\n|\r/)
  if (lines.at(-1) === '') lines.pop()
  if (!whole && lines.length > 1) lines.shift()
  return lines.slice(-wanted).map(maskTokens)
}

/** The lines that tell the most: a crash report begins with its reason, a log ends with it. */
export async function readTelling(path: string, count: number): Promise<string[]> {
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
  /** Nothing was left out before it. */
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

/** Unpacks the whole file, but never holds much more than the end of it. */
async function endOfPacked(path: string, limit: number): Promise<FileEnd> {
  let chunks: Buffer[] = []
  let held = 0
  let whole = true
  const cut = () => {
    const bytes = Buffer.concat(chunks)
    whole &&= bytes.length <= limit
    return bytes.subarray(-limit)
  }
  await pipeline(createReadStream(path), createGunzip(), async source => {
    for await (const chunk of source) {
      chunks.push(chunk)
      held += chunk.length
      if (held <= 2 * limit) continue
      chunks = [cut()]
      held = limit
    }
  })
  return { bytes: cut(), whole }
}
