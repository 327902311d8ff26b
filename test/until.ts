import { setTimeout as sleep } from 'node:timers/promises'

/** More than ten times as long as usual, so that only something that hangs takes longer. */
const LIMIT_MS = 60_000

type Nothing = false | null | undefined

/** Waits until the function returns a true value, and returns it. */
export async function until<T>(
  look: () => T | Nothing | Promise<T | Nothing>,
  limitMs = LIMIT_MS,
): Promise<T> {
  for (const end = performance.now() + limitMs; ; await sleep(10)) {
    const found = await look()
    if (found) return found
    if (performance.now() > end) throw new Error(`Never came true: ${look}`)
  }
}
