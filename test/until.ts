import { setTimeout as sleep } from 'node:timers/promises'

/** Ten times what anything here usually takes, and more: only what hangs needs so long. */
const LIMIT_MS = 60_000

type Nothing = false | null | undefined

/** Waits until the function gives something true, and gives that. */
export async function until<T>(look: () => T | Nothing | Promise<T | Nothing>): Promise<T> {
  for (const end = performance.now() + LIMIT_MS; ; await sleep(10)) {
    const found = await look()
    if (found) return found
    if (performance.now() > end) throw new Error(`Never came true: ${look}`)
  }
}
