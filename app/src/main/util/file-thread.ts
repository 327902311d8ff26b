/** A thread of `FileThreads`. Nobody waits for it, so it reads and writes files without detours. */
import { createHash } from 'node:crypto'
import {
  closeSync,
  existsSync,
  fstatSync,
  mkdirSync,
  openSync,
  readSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { dirname } from 'node:path'
import { parentPort } from 'node:worker_threads'
import { codeOf, messageOf } from './errors.js'
import { FileLine } from './file-line.js'
import type { Fetched, FileState, Job, SmallFile } from './file-threads.js'
import { hashBuffer } from './hash.js'

const buffer = Buffer.allocUnsafeSlow(1024 * 1024)
/** Connections without work, by server. */
const freeLines = new Map<string, FileLine[]>()

parentPort?.on('message', async (message: { id: number; job: Job } | 'close') => {
  // Files are written without a pause, so at this point none is half done.
  if (message === 'close') process.exit()
  const { id, job } = message
  const result = 'fetch' in job ? await fetchAll(job.fetch) : job.examine.map(examine)
  parentPort?.postMessage({ id, result })
})

/** Gives up at the first file that can't be had: the next ones would hardly fare better. */
async function fetchAll(files: readonly SmallFile[]): Promise<Fetched> {
  const fetched = { done: 0, cached: 0 }
  try {
    for (const file of files) {
      if (!existsSync(file.dest)) await fetchFile(file)
      else if (examine(file.dest).sha1 === file.sha1) fetched.cached += 1
      else break
      fetched.done += 1
    }
  } catch {
    // Whoever fetches the rest finds out why.
  }
  return fetched
}

async function fetchFile({ url, dest, size, sha1 }: SmallFile): Promise<void> {
  const pathStart = url.indexOf('/', 'https://'.length)
  const server = url.slice(0, pathStart)
  const free = freeLines.get(server) ?? []
  freeLines.set(server, free)
  const line = free.pop() ?? new FileLine(server)
  const body = await line.get(url.slice(pathStart), size)
  if (hashBuffer(body) !== sha1) throw new Error('The file is not the expected one')
  create(dest, body)
  free.push(line)
}

/**
 * Without a temporary name, which would cost as much as the rest: the file is checked already, and should the
 * writing itself be cut off, it is shorter than declared.
 */
function create(path: string, data: Buffer): void {
  try {
    writeFileSync(path, data, { flag: 'wx' })
  } catch (error) {
    if (codeOf(error) === 'ENOENT') {
      mkdirSync(dirname(path), { recursive: true })
      writeFileSync(path, data, { flag: 'wx' })
    } else {
      if (codeOf(error) !== 'EEXIST') rmSync(path, { force: true })
      throw error
    }
  }
}

function examine(path: string): FileState {
  let file: number | undefined
  try {
    file = openSync(path, 'r')
    const status = fstatSync(file)
    // Folders count as empty files.
    if (!status.isFile()) return { size: 0 }
    const digest = createHash('sha1')
    for (let length = readSync(file, buffer); length > 0; length = readSync(file, buffer)) {
      digest.update(buffer.subarray(0, length))
    }
    return { size: status.size, sha1: digest.digest('hex') }
  } catch (error) {
    return codeOf(error) === 'ENOENT' ? {} : { error: messageOf(error) }
  } finally {
    if (file !== undefined) closeSync(file)
  }
}
