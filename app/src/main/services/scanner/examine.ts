/** Has a jar read and judged in a thread that can be ended at any moment. */

import { Worker } from 'node:worker_threads'
import { codeOf } from '../../util/errors.js'
import { Semaphore } from '../../util/pool.js'
import type { DigestProgress } from './digest.js'
import type { JarDigest, ScanAnalysis } from './types.js'

/** What the report needs of the thread's work; the classes and texts stay there. */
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

/** Each can take up to a gigabyte of memory. */
const THREADS = 2
const MEMORY_MB = 1024
const YOUNG_MEMORY_MB = 192
/** Ordinary mods take a second or two, also on slow computers. */
const TIME_LIMIT_MS = 60_000

const places = new Semaphore(THREADS)
const running = new Set<Worker>()
let hasEnded = false

export function examine(
  path: string,
  onProgress: (progress: ExamineProgress) => void,
  timeLimitMs = TIME_LIMIT_MS,
): Promise<Examined> {
  return places.run(() => runThread(path, onProgress, timeLimitMs))
}

function runThread(
  path: string,
  onProgress: (progress: ExamineProgress) => void,
  timeLimitMs: number,
): Promise<Examined> {
  if (hasEnded) return Promise.reject(new Error(ENDED))
  const worker = new Worker(new URL('./examine-thread.js', import.meta.url), {
    workerData: path,
    // Most of what is read lives for a moment only, and a large nursery saves much of the tidying up.
    resourceLimits: { maxOldGenerationSizeMb: MEMORY_MB, maxYoungGenerationSizeMb: YOUNG_MEMORY_MB },
  })
  running.add(worker)
  return new Promise<Examined>((resolve, reject) => {
    const timer = setTimeout(() => {
      reject(new Error('Reading this file took too long. It may have been built to stop scanners.'))
    }, timeLimitMs)
    worker.on('message', (message: ExamineMessage) => {
      if ('progress' in message) onProgress(message.progress)
      else if ('examined' in message) resolve(message.examined)
      else if ('error' in message) reject(new Error(message.error))
      else reject(new Error(UNREAD, { cause: message.failure }))
    })
    worker.once('error', error =>
      reject(
        codeOf(error) === 'ERR_WORKER_OUT_OF_MEMORY'
          ? new Error(TOO_BIG)
          : new Error(UNREAD, { cause: error }),
      ),
    )
    worker.once('exit', () => reject(new Error(ENDED)))
    worker.once('exit', () => clearTimeout(timer))
  }).finally(async () => {
    running.delete(worker)
    await worker.terminate()
  })
}

const TOO_BIG =
  'This file needs more memory than the scanner may use. It may have been built to stop scanners.'
const UNREAD = 'The scanner could not read this file to its end. Scan it again.'
const ENDED = 'The scan was ended before it was done. Scan the file again.'

/** Nothing is examined after this. */
export async function endAll(): Promise<void> {
  hasEnded = true
  await Promise.all([...running].map(worker => worker.terminate()))
}
