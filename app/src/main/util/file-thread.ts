/**
 * A thread that reads and writes files. The game has thousands of them. Each takes little time, but together
 * they would block the main thread.
 */
import { Worker } from 'node:worker_threads'
import { asError } from './errors.js'

/** What is on the disk now. */
export interface FileState {
  size: number
  hash: string
}

export interface FileJob {
  path: string
  /** Data to write before the file is looked at. */
  wanted?: { data: ArrayBuffer; sha1: string | undefined }
}

/** Errors lose everything but their text on the way between threads, so the code is sent separately. */
export type FileOutcome = { state: FileState } | { message: string; details: object }

interface Answer {
  resolve(state: FileState): void
  reject(error: Error): void
}

/** The thread starts with the first file. */
export class FileThread {
  #worker: Worker | undefined
  /** Calls in the order of their requests, in which the thread answers them. */
  readonly #waiting: Answer[] = []
  /** They go to the thread together, because each message to it takes as long as a small file. */
  #jobs: FileJob[] = []

  read(path: string): Promise<FileState> {
    return this.#run({ path })
  }

  /**
   * Writes a file. `data` can't be used afterwards: it moves to the thread. If `sha1` is given, the file only
   * replaces the old one if its digest, read back from the disk, matches. The result describes what was
   * written either way.
   */
  write(path: string, data: ArrayBuffer, sha1?: string): Promise<FileState> {
    return this.#run({ path, wanted: { data, sha1 } })
  }

  async close(): Promise<void> {
    await this.#worker?.terminate()
  }

  #run(job: FileJob): Promise<FileState> {
    this.#worker ??= this.#start()
    if (this.#jobs.length === 0) setImmediate(() => this.#send())
    this.#jobs.push(job)
    return new Promise((resolve, reject) => this.#waiting.push({ resolve, reject }))
  }

  #send(): void {
    const jobs = this.#jobs
    this.#jobs = []
    this.#worker?.postMessage(
      jobs,
      jobs.flatMap(({ wanted }) => wanted?.data ?? []),
    )
  }

  #start(): Worker {
    const worker = new Worker(new URL('./file-thread-worker.js', import.meta.url))
    worker.on('message', (outcomes: FileOutcome[]) => {
      for (const outcome of outcomes) {
        const answer = this.#waiting.shift()
        if ('state' in outcome) answer?.resolve(outcome.state)
        else answer?.reject(Object.assign(new Error(outcome.message), outcome.details))
      }
    })
    const end = (reason: unknown) => {
      // After an error it also exits. By then, another one may be at work.
      if (this.#worker !== worker) return
      this.#worker = undefined
      this.#jobs = []
      for (const { reject } of this.#waiting.splice(0)) reject(asError(reason))
    }
    worker.on('error', end)
    worker.on('exit', () => end('The thread for files has ended.'))
    return worker
  }
}
