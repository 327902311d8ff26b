/** Reads and judges jars in separate threads, which can be stopped at any time. */

import { Worker } from 'node:worker_threads'
import { codeOf } from '../../util/errors.js'
import { Semaphore } from '../../util/pool.js'
import type { DigestProgress, JarDigest } from './jar/digest.js'
import type { ScanAnalysis } from './verdict/analyze.js'

/** The part of the thread's result that the report needs. Classes and texts stay in the thread. */
export interface Examined {
  digest: Pick<
    JarDigest,
    'name' | 'size' | 'sha256' | 'sha1' | 'counts' | 'manifest' | 'signed' | 'nested' | 'disguised' | 'hashes'
  > & { incomplete: string | null }
  analysis: ScanAnalysis
}

export type ExamineProgress = DigestProgress | 'judging'
/** An `error` is written for the player, a `failure` is not. */
export type ExamineMessage =
  { progress: ExamineProgress } | { examined: Examined } | { error: string } | { failure: string }

/** Each thread may need up to a gigabyte of memory. */
const THREADS = 2
const MEMORY_MB = 1024
const YOUNG_MEMORY_MB = 192
/** Ordinary mods take a second or two, even on slow computers. */
const TIME_LIMIT_MS = 60_000
/**
 * Threads are kept this long for the next file, because starting one takes longer than reading most mods, and
 * players often scan whole folders.
 */
const KEPT_MS = 20_000

const places = new Semaphore(THREADS)
const threads = new Set<Worker>()
/** Threads without work, and the timers that end them. */
const idle = new Map<Worker, NodeJS.Timeout>()
let hasEnded = false

export function examine(
  path: string,
  onProgress: (progress: ExamineProgress) => void,
  timeLimitMs = TIME_LIMIT_MS,
): Promise<Examined> {
  return places.run(async () => {
    if (hasEnded) throw new Error(ENDED)
    return examineIn(thread(), path, onProgress, timeLimitMs)
  })
}

function thread(): Worker {
  // The one that worked last is the fastest.
  const last = [...idle].at(-1)
  if (last) {
    const [worker, timer] = last
    clearTimeout(timer)
    idle.delete(worker)
    return worker
  }
  const worker = new Worker(new URL('./examine-thread.js', import.meta.url), {
    // Most of the data is needed only for a moment. More memory for young objects saves much of the garbage
    // collection.
    resourceLimits: { maxOldGenerationSizeMb: MEMORY_MB, maxYoungGenerationSizeMb: YOUNG_MEMORY_MB },
  })
  threads.add(worker)
  // If a thread fails while it has no work, it is simply gone.
  worker.on('error', () => undefined)
  worker.on('exit', () => forget(worker))
  return worker
}

/** After an answer, the thread is kept for the next file. Otherwise, it is ended. */
async function examineIn(
  worker: Worker,
  path: string,
  onProgress: (progress: ExamineProgress) => void,
  timeLimitMs: number,
): Promise<Examined> {
  let release = () => {}
  const answer = new Promise<Exclude<ExamineMessage, { progress: ExamineProgress }>>((resolve, reject) => {
    const timer = setTimeout(() => {
      reject(new Error('Reading this file took too long. It may have been built to stop scanners.'))
    }, timeLimitMs)
    const onMessage = (message: ExamineMessage) => {
      if ('progress' in message) onProgress(message.progress)
      else resolve(message)
    }
    const onError = (error: unknown) =>
      reject(
        codeOf(error) === 'ERR_WORKER_OUT_OF_MEMORY'
          ? new Error(TOO_BIG)
          : new Error(UNREAD, { cause: error }),
      )
    const onExit = () => reject(new Error(ENDED))
    worker.on('message', onMessage).on('error', onError).on('exit', onExit)
    release = () => {
      clearTimeout(timer)
      worker.off('message', onMessage).off('error', onError).off('exit', onExit)
    }
    worker.postMessage(path)
  })
  try {
    const message = await answer
    // It may have been ended meanwhile.
    if (threads.has(worker)) idle.set(worker, setTimeout(end, KEPT_MS, worker))
    if ('examined' in message) return message.examined
    throw 'error' in message ? new Error(message.error) : new Error(UNREAD, { cause: message.failure })
  } finally {
    release()
    if (!idle.has(worker)) await end(worker)
  }
}

function forget(worker: Worker): void {
  clearTimeout(idle.get(worker))
  idle.delete(worker)
  threads.delete(worker)
}

async function end(worker: Worker): Promise<void> {
  forget(worker)
  await worker.terminate()
}

const TOO_BIG =
  'This file needs more memory than the scanner may use. It may have been built to stop scanners.'
const UNREAD = 'The scanner couldn’t read the whole file. Scan it again.'
const ENDED = 'The scan was stopped before it was done. Scan the file again.'

/** Ends all threads. No file can be examined afterwards. */
export async function endAll(): Promise<void> {
  hasEnded = true
  await Promise.all([...threads].map(end))
}
