/**
 * Threads that download or read thousands of small files. The work for each file is short, but all of it
 * together would keep the main thread from everything else.
 */
import { Worker } from 'node:worker_threads'
import { routed } from './http/index.js'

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
/** What a thread says of a job: how far it is, or what came of it. */
export type JobNews = { id: number } & ({ received: number } | { result: JobResult })

type OnReceived = (bytes: number) => void

/** Two keep a disk or a connection busy; more would cost their start more time than they save. */
const THREADS = 2

export class FileThreads {
  readonly #threads = Array.from({ length: THREADS }, () => new FileThread())

  /**
   * Downloads the files over one connection, each tried once. Run several calls at a time. `onReceived` hears now and
   * then how many bytes have come so far.
   */
  async fetch(files: readonly SmallFile[], onReceived?: OnReceived): Promise<Fetched> {
    const job = { fetch: files.map(({ url, dest, size, sha1 }) => ({ url: routed(url), dest, size, sha1 })) }
    const result = await this.#run(job, onReceived)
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

  #run(job: Job, onReceived?: OnReceived): Promise<JobResult | undefined> {
    const freest = this.#threads.reduce((one, other) => (other.jobs < one.jobs ? other : one))
    return freest.run(job, onReceived)
  }
}

class FileThread {
  readonly #worker = new Worker(new URL('./file-thread.js', import.meta.url))
  readonly #running = new Map<
    number,
    { resolve(result: JobResult | undefined): void; onReceived: OnReceived | undefined }
  >()
  readonly #ended: Promise<void>
  #started = 0
  #closed = false

  constructor() {
    this.#worker.on('message', (news: JobNews) => {
      if ('result' in news) this.#finish(news.id, news.result)
      else this.#running.get(news.id)?.onReceived?.(news.received)
    })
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
  run(job: Job, onReceived?: OnReceived): Promise<JobResult | undefined> {
    const id = this.#started
    this.#started += 1
    return new Promise(resolve => {
      this.#running.set(id, { resolve, onReceived })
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
    this.#running.get(id)?.resolve(result)
    this.#running.delete(id)
  }
}
