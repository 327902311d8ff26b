/**
 * Downloads thousands of small files in threads of their own: the work for each of them is short, but all
 * together would keep the main thread from everything else.
 */
import { Worker } from 'node:worker_threads'

export interface SmallFile {
  url: string
  dest: string
  sha1: string
}

export interface Batch {
  id: number
  files: SmallFile[]
}

export interface BatchResult {
  /** Number of files that are in place, from the first on. The first failure ends a batch. */
  done: number
  /** Positions of those that were there already. */
  cached: number[]
}

/** More would cost their start more time than they save. */
const THREADS = 2

export class SmallFileFetcher {
  readonly #threads: Worker[]
  readonly #running = new Map<number, (result: BatchResult) => void>()
  readonly #ended: Promise<unknown>
  #started = 0
  #closed = false

  constructor() {
    this.#threads = Array.from({ length: THREADS }, () => {
      const thread = new Worker(new URL('./small-files-thread.js', import.meta.url))
      thread.on('message', ({ id, ...result }: BatchResult & { id: number }) => this.#finish(id, result))
      return thread
    })
    this.#ended = Promise.all(this.#threads.map(thread => this.#watch(thread)))
  }

  /** One file after the other; run several batches at once. Files that fail are left to the caller. */
  fetch(files: readonly SmallFile[]): Promise<BatchResult> {
    const id = this.#started
    this.#started += 1
    return new Promise(resolve => {
      this.#running.set(id, resolve)
      const thread = this.#threads[id % THREADS]
      if (this.#closed || !thread) this.#finish(id)
      else thread.postMessage({ id, files: files.map(({ url, dest, sha1 }) => ({ url, dest, sha1 })) })
    })
  }

  /** Ends what is under way. Once this resolves, nothing is written any more. */
  async close(): Promise<void> {
    this.#closed = true
    for (const thread of this.#threads) thread.postMessage('close')
    await this.#ended
  }

  /** A thread that ends takes its batches with it. */
  #watch(thread: Worker): Promise<void> {
    return new Promise(resolve => {
      thread.once('error', () => undefined)
      thread.once('exit', () => {
        this.#closed = true
        for (const id of this.#running.keys()) this.#finish(id)
        resolve()
      })
    })
  }

  #finish(id: number, result: BatchResult = { done: 0, cached: [] }): void {
    this.#running.get(id)?.(result)
    this.#running.delete(id)
  }
}
