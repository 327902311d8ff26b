/**
 * Threads that download or read thousands of small files. The work for each file is short, but all of it
 * together would keep the main thread from everything else.
 */
import { Worker } from 'node:worker_threads'

export interface SmallFile {
  url: string
  dest: string
  sha1: string
}

export interface Fetched {
  /** Number of files that are in place, from the first on: the first failure ends a batch. */
  done: number
  /** How many of them were there already. */
  cached: number
}

export interface FileState {
  /** Absent when there is no file. */
  size?: number
  sha1?: string
  /** Why the file could not be read. */
  error?: string
}

export type Job = { fetch: SmallFile[] } | { examine: string[] }
export type JobResult = Fetched | FileState[]

/** Two keep a disk or a connection busy; more would cost their start more time than they save. */
const THREADS = 2

export class FileThreads {
  readonly #threads: Worker[]
  readonly #running = new Map<number, (result: JobResult | undefined) => void>()
  readonly #ended: Promise<unknown>
  #started = 0
  #closed = false

  constructor() {
    this.#threads = Array.from({ length: THREADS }, () => {
      const thread = new Worker(new URL('./file-thread.js', import.meta.url))
      thread.on('message', ({ id, result }: { id: number; result: JobResult }) => this.#finish(id, result))
      return thread
    })
    this.#ended = Promise.all(this.#threads.map(thread => this.#watch(thread)))
  }

  /** Downloads one file after the other, each tried once. Run several calls at a time. */
  async fetch(files: readonly SmallFile[]): Promise<Fetched> {
    const result = await this.#run({ fetch: files.map(({ url, dest, sha1 }) => ({ url, dest, sha1 })) })
    return result && 'done' in result ? result : { done: 0, cached: 0 }
  }

  /** Size and digest of every file, in the same order. */
  async examine(paths: readonly string[]): Promise<FileState[]> {
    const result = await this.#run({ examine: [...paths] })
    if (!Array.isArray(result)) throw new Error('The files could not be examined. Try again.')
    return result
  }

  /** Ends what is under way. Once this resolves, nothing is written any more. */
  async close(): Promise<void> {
    this.#closed = true
    for (const thread of this.#threads) thread.postMessage('close')
    await this.#ended
  }

  #run(job: Job): Promise<JobResult | undefined> {
    const id = this.#started
    this.#started += 1
    return new Promise(resolve => {
      this.#running.set(id, resolve)
      const thread = this.#threads[id % THREADS]
      if (this.#closed || !thread) this.#finish(id, undefined)
      else thread.postMessage({ id, job })
    })
  }

  /** A thread that ends takes its jobs with it. */
  #watch(thread: Worker): Promise<void> {
    return new Promise(resolve => {
      thread.once('error', () => undefined)
      thread.once('exit', () => {
        this.#closed = true
        for (const id of this.#running.keys()) this.#finish(id, undefined)
        resolve()
      })
    })
  }

  #finish(id: number, result: JobResult | undefined): void {
    this.#running.get(id)?.(result)
    this.#running.delete(id)
  }
}
