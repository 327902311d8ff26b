/** Worker thread of `FileThreads`. It has nothing else to do, so it reads and writes files synchronously. */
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
import { FileLine, type LineFile } from './file-line.js'
import type { Fetched, FileState, Job, SmallFile } from './file-threads.js'
import { hashBuffer } from './hash.js'

interface ThreadFile extends LineFile {
  /** In its batch. */
  position: number
  dest: string
  sha1: string
}

/** So that a slow connection doesn't look like a silent one. */
const NEWS_EVERY_MS = 200

const buffer = Buffer.allocUnsafeSlow(1024 * 1024)
/** Connections without work, by server. */
const freeLines = new Map<string, FileLine<ThreadFile>[]>()

parentPort?.on('message', async (message: { id: number; job: Job } | 'close') => {
  // Files are written without a pause, so at this point none is half done.
  if (message === 'close') process.exit()
  const { id, job } = message
  let lastNews = performance.now()
  const tell = (received: number) => {
    if (performance.now() - lastNews < NEWS_EVERY_MS) return
    lastNews = performance.now()
    parentPort?.postMessage({ id, received })
  }
  const result = 'fetch' in job ? await fetchAll(job.fetch, tell) : job.examine.map(examine)
  parentPort?.postMessage({ id, result })
})

async function fetchAll(files: readonly SmallFile[], tell: (received: number) => void): Promise<Fetched> {
  const missing = new Map<string, ThreadFile[]>()
  const left = new Set<number>()
  let cached = 0
  let received = 0
  for (const [position, { url, dest, size, sha1 }] of files.entries()) {
    if (!existsSync(dest)) {
      const pathStart = url.indexOf('/', 'https://'.length)
      const server = url.slice(0, pathStart)
      const file = { position, path: url.slice(pathStart), dest, size, sha1 }
      missing.set(server, [...(missing.get(server) ?? []), file])
    } else if (examine(dest).sha1 === sha1) {
      cached += 1
      continue
    }
    left.add(position)
  }
  for (const [server, wanted] of missing) {
    // The caller fetches the remaining files again, and learns the reason then.
    await fetchFrom(server, wanted, ({ position, size }) => {
      left.delete(position)
      received += size
      tell(received)
    }).catch(() => undefined)
  }
  return { left: [...left], cached }
}

async function fetchFrom(
  server: string,
  files: readonly ThreadFile[],
  onArrival: (file: ThreadFile) => void,
): Promise<void> {
  const free = freeLines.get(server) ?? []
  freeLines.set(server, free)
  const line = free.pop() ?? new FileLine<ThreadFile>(server)
  await line.fetch(files, (file, bytes) => {
    if (hashBuffer(bytes) !== file.sha1) throw new Error('The file is not the expected one')
    create(file.dest, bytes)
    onArrival(file)
  })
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
