/**
 * Threads that download or read thousands of small files. The work for each file is short, but all of it
 * together would keep the main thread from everything else.
 */
import { Worker } from 'node:worker_threads'
import { routed } from './http.js'

export interface SmallFile {
  url: string
  dest: string
  size: number
  sha1: string
}

export interface Fetched {
  /** Positions of the files that could not be had. */
  left: number[]
  /** How many of the others were there already. */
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
  readonly #threads = Array.from({ length: THREADS }, () => new FileThread())

  /** Downloads the files over one connection, each tried once. Run several calls at a time. */
  async fetch(files: readonly SmallFile[]): Promise<Fetched> {
    const result = await this.#run({
      fetch: files.map(({ url, dest, size, sha1 }) => ({ url: routed(url), dest, size, sha1 })),
    })
    return result && 'left' in result ? result : { left: [...files.keys()], cached: 0 }
  }

  /** Size and digest of every file, in the same order. */
  async examine(paths: readonly string[]): Promise<FileState[]> {
    const result = await this.#run({ examine: [...paths] })
    if (!Array.isArray(result)) throw new Error('The files could not be examined. Try again.')
    return result
  }

  /** Ends what is under way. Once this resolves, nothing is written any more. */
  async close(): Promise<void> {
    await Promise.all(this.#threads.map(thread => thread.close()))
  }

  #run(job: Job): Promise<JobResult | undefined> {
    const freest = this.#threads.reduce((one, other) => (other.jobs < one.jobs ? other : one))
    return freest.run(job)
  }
}

class FileThread {
  readonly #worker = new Worker(new URL('./file-thread.js', import.meta.url))
  readonly #running = new Map<number, (result: JobResult | undefined) => void>()
  readonly #ended: Promise<void>
  #started = 0
  #closed = false

  constructor() {
    this.#worker.on('message', ({ id, result }: { id: number; result: JobResult }) =>
      this.#finish(id, result),
    )
    this.#worker.once('error', () => undefined)
    this.#ended = new Promise(resolve => {
      this.#worker.once('exit', () => {
        this.#closed = true
        for (const id of this.#running.keys()) this.#finish(id, undefined)
        resolve()
      })
    })
  }

  get jobs(): number {
    return this.#running.size
  }

  /** Undefined when the thread ends before the job does. */
  run(job: Job): Promise<JobResult | undefined> {
    const id = this.#started
    this.#started += 1
    return new Promise(resolve => {
      this.#running.set(id, resolve)
      if (this.#closed) this.#finish(id, undefined)
      else this.#worker.postMessage({ id, job })
    })
  }

  close(): Promise<void> {
    this.#closed = true
    this.#worker.postMessage('close')
    // One without a job does nothing more, and its end takes a while.
    return this.jobs === 0 ? Promise.resolve() : this.#ended
  }

  #finish(id: number, result: JobResult | undefined): void {
    this.#running.get(id)?.(result)
    this.#running.delete(id)
  }
}
