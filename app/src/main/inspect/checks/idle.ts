import type { Evaluate, Pause } from '../types.js'

const POLL_MS = 120

/** Counts elements that are marked as busy. */
const COUNT_BUSY = `document.querySelectorAll('[data-busy="true"], [data-loading="true"]').length`

/** Waits until nothing is busy. Resolves with the last count, which is 0 unless the time ran out. */
export async function waitForIdle(evaluate: Evaluate, pause: Pause, limitMs = 1500): Promise<unknown> {
  const deadline = Date.now() + limitMs
  for (;;) {
    const count = (await evaluate(COUNT_BUSY)) ?? 0
    if (!count || Date.now() > deadline) return count
    await pause(POLL_MS)
  }
}
