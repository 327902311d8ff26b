/**
 * A thread that reads and writes files. The game consists of thousands: the work on each is short, but all of it together
 * would keep the main thread from everything else.
 */
import { Worker } from 'node:worker_threads'
import { asError } from './errors.js'

/** What is on the disk. */
export interface FileState {
  size: number
  hash: string
}

export interface FileJob {
  path: string
  /** What to write there first. */
  wanted?: { data: ArrayBuffer; sha1: string | undefined }
}

/** On its way between threads an error loses everything but its text. */
export type FileOutcome = { state: FileState } | { message: string; details: object }

interface Answer {
  resolve(state: FileState): void
  reject(error: Error): void
}

/** Starts with its first file. */
export class FileThread {
  #worker: Worker | undefined
  /** The thread answers in the order in which it is asked. */
  readonly #waiting: Answer[] = []

  read(path: string): Promise<FileState> {
    return this.#run({ path })
  }

  /**
   * Takes the data over. The file takes its place only if its digest, read back from the disk, is the given one or none
   * is given. The answer is about what was written either way.
   */
  write(path: string, data: ArrayBuffer, sha1?: string): Promise<FileState> {
    return this.#run({ path, wanted: { data, sha1 } })
  }

  async close(): Promise<void> {
    await this.#worker?.terminate()
  }

  #run(job: FileJob): Promise<FileState> {
    this.#worker ??= this.#start()
    this.#worker.postMessage(job, job.wanted ? [job.wanted.data] : [])
    return new Promise((resolve, reject) => this.#waiting.push({ resolve, reject }))
  }

  #start(): Worker {
    const worker = new Worker(new URL('./file-thread-worker.js', import.meta.url))
    worker.on('message', (outcome: FileOutcome) => {
      const answer = this.#waiting.shift()
      if ('state' in outcome) answer?.resolve(outcome.state)
      else answer?.reject(Object.assign(new Error(outcome.message), outcome.details))
    })
    const end = (reason: unknown) => {
      this.#worker = undefined
      for (const { reject } of this.#waiting.splice(0)) reject(asError(reason))
    }
    worker.on('error', end)
    worker.on('exit', () => end('The thread for files has ended.'))
    return worker
  }
}
