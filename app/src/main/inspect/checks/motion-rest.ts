/** Checks that the sparkles behind the pointer stop moving, because they would need power all evening. */
import { fieldsOf, isFailed } from '../kit.js'
import type { CheckResult, Evaluate, Pause } from '../types.js'

/**
 * Together with PAUSE_MS this bounds the wait: up to 12 readings with a pause of 150 ms after
 * each, so the sparkles get at least 1.8 seconds to settle before they count as restless.
 */
const READINGS = 12
const PAUSE_MS = 150

/**
 * Returns null when the setting is off, which the caller turns into "not measured" instead of a
 * problem. Otherwise the pointer goes from x 300 to 432 in 12 steps, one per animation frame, so
 * the page can draw between the moves. The state is read right after the last move, while the
 * trail should still be running.
 */
const START = `(async () => {
  const move = x => window.dispatchEvent(new PointerEvent('pointermove', { clientX: x, clientY: 300, bubbles: true, pointerType: 'mouse' }))
  const { settings } = await import('/page.js')
  if (settings('appearance.cursorTrail', true) === false) return null
  for (let step = 0; step < 12; step++) {
    move(300 + step * 12)
    await new Promise(done => requestAnimationFrame(done))
  }
  const trail = document.querySelector('.cursor-trail')
  if (!trail) return { found: false }
  return { found: true, running: trail.dataset.running, shown: String(trail.checkVisibility()), mode: document.documentElement.dataset.motion ?? '', active: trail.dataset.running === 'true' }
})()`

const REST = `(() => {
  const trail = document.querySelector('.cursor-trail')
  return { found: Boolean(trail), running: trail?.dataset.running }
})()`

export async function checkMotionRest(evaluate: Evaluate, pause: Pause): Promise<CheckResult> {
  const start = await evaluate(START)
  if (!start || isFailed(start)) return { measured: false, problems: [] }
  const { found, running, shown, mode, active } = Object(start)
  if (found === false) {
    return {
      measured: true,
      ...Object(start),
      problems: ['No sparkles follow the pointer, although they are on'],
    }
  }
  const problems: string[] = []
  // Both values are texts, since one comes from a data attribute and the other through String(),
  // so they are compared with 'true' and not with a boolean.
  if (running !== 'true' || shown !== 'true')
    problems.push(`The sparkles don't follow the pointer (${running}=${shown})`)
  if (mode === 'off') problems.push('Nothing moves: motion is off')
  if (!active) problems.push('A moving pointer leaves no sparkles')
  let rested: unknown
  // Stops at the first reading at rest, so a quick trail doesn't cost the full wait.
  for (let reading = 0; reading < READINGS; reading++) {
    rested = await evaluate(REST)
    if (isAtRest(rested)) break
    await pause(PAUSE_MS)
  }
  if (!isAtRest(rested)) {
    const { found, running } = fieldsOf(rested)
    problems.push(`The sparkles never come to rest (${found}=${running})`)
  }
  return { measured: true, ...Object(start), rested, problems }
}

/**
 * Strict on purpose of the comparison: a trail that is gone, or one without the running attribute,
 * does not count as resting.
 */
function isAtRest(reading: unknown): boolean {
  const { found, running } = fieldsOf(reading)
  return found === true && running === 'false'
}
