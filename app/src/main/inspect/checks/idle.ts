import type { Evaluate, Pause } from '../types.js'

const POLL_MS = 120

/** What says of itself that it is still at work. */
const COUNT_BUSY = `document.querySelectorAll('[data-busy="true"], [data-loading="true"]').length`

/** Resolves with the last count: 0 unless the page is still at work after the time given. */
export async function waitForIdle(evaluate: Evaluate, pause: Pause, limitMs = 1500): Promise<unknown> {
  const deadline = Date.now() + limitMs
  for (;;) {
    const count = (await evaluate(COUNT_BUSY)) ?? 0
    if (!count || Date.now() > deadline) return count
    await pause(POLL_MS)
  }
}
