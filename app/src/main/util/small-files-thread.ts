/** A thread of `SmallFileFetcher`. */
import { parentPort } from 'node:worker_threads'
import { downloadFile } from './http.js'
import type { Batch, BatchResult, SmallFile } from './small-files.js'

const IDLE_MS = 15_000
const closing = new AbortController()

parentPort?.on('message', async (message: Batch | 'close') => {
  if (message === 'close') {
    // The thread ends by itself once the downloads under way have cleaned up.
    closing.abort()
    parentPort?.close()
    return
  }
  const result = await fetchAll(message.files)
  parentPort?.postMessage({ id: message.id, ...result })
})

/** Gives up at the first file that can't be had: the next ones would hardly fare better. */
async function fetchAll(files: readonly SmallFile[]): Promise<BatchResult> {
  const cached: number[] = []
  for (const [index, { url, dest, sha1 }] of files.entries()) {
    try {
      const options = { expectedHash: sha1, retries: 0, timeout: IDLE_MS, signal: closing.signal }
      const result = await downloadFile(url, dest, options)
      if (result.cached) cached.push(index)
    } catch {
      return { done: index, cached }
    }
  }
  return { done: files.length, cached }
}
