/** How long a request may take, and how often it is tried. */
import { messageOf } from '../errors.js'
import { logger } from '../logger.js'
import { CancelledError, HttpError, inPlainWords, isRetryable } from './failures.js'

export const RETRIES = 3
const RECORD_EVERY_MS = 600_000

const log = logger.scope('http')
/** When each kind of failure was last written down, by server. */
const recorded = new Map<string, number>()

/** Milliseconds to wait after the attempt of this number, counted from 0. */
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

/** Ends an attempt from outside, by the caller's signal or when its time is up, and remembers why. */
export class Guard {
  reason: Error | undefined
  readonly #timer: NodeJS.Timeout
  readonly #signal: AbortSignal | undefined
  readonly #cancel = () => this.#end(new CancelledError())
  #stop: ((reason: Error) => void) | undefined

  constructor(signal: AbortSignal | undefined, ms: number, timeoutError: () => Error) {
    this.#signal = signal
    this.#timer = setTimeout(() => this.#end(timeoutError()), ms)
    signal?.addEventListener('abort', this.#cancel, { once: true })
    if (signal?.aborted) this.#cancel()
  }

  /** Says how to stop what runs now; it replaces what ran before. */
  readonly watch = (stop: (reason: Error) => void): void => {
    this.#stop = stop
    if (this.reason) stop(this.reason)
  }

  /** Starts the full time again. */
  restart(): void {
    this.#timer.refresh()
  }

  release(): void {
    clearTimeout(this.#timer)
    this.#signal?.removeEventListener('abort', this.#cancel)
  }

  #end(reason: Error): void {
    if (this.reason) return
    this.reason = reason
    this.#stop?.(reason)
  }
}

export async function retrying<T>(
  url: string,
  retries: number,
  signal: AbortSignal | undefined,
  attempt: (number: number) => Promise<T>,
): Promise<T> {
  for (let number = 0; ; number += 1) {
    try {
      return await attempt(number)
    } catch (error) {
      if (signal?.aborted) throw new CancelledError()
      if (number >= retries || !isRetryable(error)) {
        record(url, error)
        throw inPlainWords(error)
      }
      await sleep(backoffDelay(number), signal)
    }
  }
}

/** For the log. A server that is asked again and again in vain fills it only once in a while. */
function record(url: string, error: unknown): void {
  const reason = (error instanceof HttpError && error.problem) || messageOf(error)
  const key = `${new URL(url).host} ${reason}`
  if (Date.now() - (recorded.get(key) ?? 0) < RECORD_EVERY_MS) return
  recorded.set(key, Date.now())
  // Without the query, which may hold a secret.
  log.info(`${url.split('?', 1)[0]}: ${reason}`)
}
