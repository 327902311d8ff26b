/**
 * Fetches thousands of small files, which cost the ordinary client far more work than the network needs for
 * them. Threads of their own do it over plain connections that stay open, and leave the main thread alone.
 * They accept nothing but the expected bytes: whatever else happens, the file is left to `downloadFile`.
 */
import { Worker } from 'node:worker_threads'
import { routed } from './http.js'

export interface SmallFile {
  url: string
  dest: string
  sha1: string
  /** Bytes, more than 0. */
  size: number
}

export interface Batch {
  /** Each connection works on one batch at a time. */
  connection: number
  files: SmallFile[]
}

/** Positions in the batch; files in neither list were fetched. */
export interface BatchResult {
  /** Were there already. */
  cached: number[]
  /** Could not be had this way. */
  left: number[]
}

const MAX_THREADS = 2

export class SmallFileFetcher {
  readonly #threads: Worker[]
  readonly #idle: number[]
  readonly #running = new Map<number, (result: BatchResult | undefined) => void>()
  readonly #ended: Promise<unknown>
  #closed = false

  /** `connections` is the number of batches that can be under way at once. */
  constructor(connections: number) {
    this.#idle = Array.from({ length: connections }, (_, index) => index)
    this.#threads = Array.from({ length: Math.min(MAX_THREADS, connections) }, () => {
      const thread = new Worker(new URL('./small-files-thread.js', import.meta.url))
      thread.on('message', ({ connection, ...result }: BatchResult & { connection: number }) =>
        this.#running.get(connection)?.(result),
      )
      return thread
    })
    const ends = this.#threads.map(
      thread =>
        new Promise<void>(resolve => {
          thread.once('error', () => this.#abandon())
          thread.once('exit', () => {
            this.#abandon()
            resolve()
          })
        }),
    )
    this.#ended = Promise.all(ends)
  }

  async fetch(files: readonly SmallFile[]): Promise<BatchResult> {
    const connection = this.#idle.pop()
    const thread = this.#threads[(connection ?? 0) % this.#threads.length]
    const nothing = { cached: [], left: [...files.keys()] }
    if (this.#closed || connection === undefined || !thread) return nothing
    const batch: Batch = {
      connection,
      files: files.map(({ url, dest, sha1, size }) => ({ url: routed(url), dest, sha1, size })),
    }
    const result = await new Promise<BatchResult | undefined>(resolve => {
      this.#running.set(connection, resolve)
      thread.postMessage(batch)
    })
    this.#running.delete(connection)
    this.#idle.push(connection)
    return result ?? nothing
  }

  /** Ends what is under way. Once this resolves, nothing is written any more. */
  async close(): Promise<void> {
    this.#closed = true
    for (const thread of this.#threads) thread.postMessage('close')
    await this.#ended
  }

  #abandon(): void {
    this.#closed = true
    for (const resolve of this.#running.values()) resolve(undefined)
  }
}
