/** Limits how long a request may take and how often it is tried. */
import { messageOf } from '../errors.js'
import { logger } from '../logger.js'
import { hasArrivedSince, wasAnsweredSince } from './arrivals.js'
import { CancelledError, HttpError, inPlainWords, isDropped, isRetryable, isUnreachable } from './failures.js'

export const RETRIES = 3
/**
 * How long an install that nobody can cancel waits if the network goes down, and how often it tries again
 * meanwhile.
 */
const PATIENCE_MS = 60_000
const LOOK_MS = 2000
/** Counts as the longest duration of an attempt. One that seems to take longer was interrupted by sleep. */
const ATTEMPT_MS = 15_000
const RECORD_EVERY_MS = 600_000

const log = logger.scope('http')
/** When each kind of failure was last logged, by server. */
const recorded = new Map<string, number>()

/** How long to wait after an attempt, in ms. The first attempt has number 0. */
export function backoffDelay(attempt: number): number {
  return Math.min(500 * 2 ** attempt, 8000) * (0.7 + 0.6 * Math.random())
}

export function sleep(ms: number, signal?: AbortSignal): Promise<void> {
  return new Promise((resolve, reject) => {
    if (signal?.aborted) {
      reject(new CancelledError())
      return
    }
    const cancel = () => {
      clearTimeout(timer)
      reject(new CancelledError())
    }
    const timer = setTimeout(() => {
      signal?.removeEventListener('abort', cancel)
      resolve()
    }, ms)
    signal?.addEventListener('abort', cancel, { once: true })
  })
}

export interface Limit {
  signal: AbortSignal
  release(): void
}

/** A signal that aborts when the caller's does, or when the time is up. */
export function limited(caller: AbortSignal | undefined, ms: number, late: () => Error): Limit {
  const end = new AbortController()
  const cancel = () => end.abort(new CancelledError())
  const timer = setTimeout(() => end.abort(late()), ms)
  caller?.addEventListener('abort', cancel, { once: true })
  if (caller?.aborted) cancel()
  return {
    signal: end.signal,
    release() {
      clearTimeout(timer)
      caller?.removeEventListener('abort', cancel)
    },
  }
}

export interface Attempts {
  /** Number of further attempts. */
  retries: number
  signal?: AbortSignal | undefined
  /**
   * If the network goes down during downloads, waits until it returns or the signal aborts; without a signal only
   * for a minute. Doesn't wait if there was no network from the start.
   */
  isPatient?: boolean | undefined
}

export async function retrying<T>(
  url: string,
  { retries, signal, isPatient = false }: Attempts,
  attempt: (number: number) => Promise<T>,
): Promise<T> {
  const begun = performance.now()
  let waited = 0
  for (let number = 0; ; ) {
    const started = performance.now()
    try {
      return await attempt(number)
    } catch (error) {
      if (signal?.aborted) throw new CancelledError()
      if (isPatient && isDropped(error)) continue
      // No server answers any more, so the cause isn't this one.
      const wentDown = !wasAnsweredSince(started) && hasArrivedSince(begun - PATIENCE_MS)
      const canWait = signal !== undefined || waited < PATIENCE_MS
      if (isPatient && canWait && wentDown && isUnreachable(error)) {
        waited += LOOK_MS + Math.min(performance.now() - started, ATTEMPT_MS)
        await sleep(LOOK_MS, signal)
        // Otherwise, a night with several interruptions would use up the attempts.
        number = 0
        continue
      }
      if (number >= retries || !isRetryable(error)) {
        record(url, error)
        throw inPlainWords(error)
      }
      await sleep(backoffDelay(number), signal)
      number += 1
    }
  }
}

/** Logs a failure. If the same server fails again and again, only one failure is logged now and then. */
function record(url: string, error: unknown): void {
  const reason = (error instanceof HttpError && error.problem) || messageOf(error)
  const key = `${URL.canParse(url) && new URL(url).host} ${reason}`
  if (Date.now() - (recorded.get(key) ?? 0) < RECORD_EVERY_MS) return
  recorded.set(key, Date.now())
  // Without the query, which may contain a secret.
  log.info(`${url.split('?', 1)[0]}: ${reason}`)
}
