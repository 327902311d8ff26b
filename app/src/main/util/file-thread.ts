/** A thread of `FileThreads`. Nobody waits for it, so it reads files without detours. */
import { createHash } from 'node:crypto'
import { closeSync, fstatSync, openSync, readSync } from 'node:fs'
import { parentPort } from 'node:worker_threads'
import { codeOf, messageOf } from './errors.js'
import type { Fetched, FileState, Job, SmallFile } from './file-threads.js'
import { downloadFile } from './http.js'

const IDLE_MS = 15_000
const buffer = Buffer.allocUnsafeSlow(1024 * 1024)
const closing = new AbortController()

parentPort?.on('message', async (message: { id: number; job: Job } | 'close') => {
  if (message === 'close') {
    // The thread ends by itself once the downloads under way have cleaned up.
    closing.abort()
    parentPort?.close()
    return
  }
  const { id, job } = message
  const result = 'fetch' in job ? await fetchAll(job.fetch) : job.examine.map(examine)
  parentPort?.postMessage({ id, result })
})

/** Gives up at the first file that can't be had: the next ones would hardly fare better. */
async function fetchAll(files: readonly SmallFile[]): Promise<Fetched> {
  const fetched = { done: 0, cached: 0 }
  for (const { url, dest, sha1 } of files) {
    try {
      const options = { expectedHash: sha1, retries: 0, timeout: IDLE_MS, signal: closing.signal }
      if ((await downloadFile(url, dest, options)).cached) fetched.cached += 1
      fetched.done += 1
    } catch {
      break
    }
  }
  return fetched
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
