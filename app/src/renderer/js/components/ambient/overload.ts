const SLOW_FRAME = 40 // ms
const LONGEST_COUNTED = 250 // ms: anything longer is a hang, not a slow machine
const LIMIT = 1500 // ms

const SHORTEST_WAIT = 6000 // ms
const LONGEST_WAIT = 600_000 // ms

/** Call it with the time between frames. It calls `onStrain` when the machine can't keep up for a while. */
export function overloadDetector(onStrain: () => void): (elapsed: number) => void {
  let strain = 0
  return elapsed => {
    if (elapsed > SLOW_FRAME) strain += Math.min(elapsed, LONGEST_COUNTED)
    else strain = Math.max(0, strain - elapsed)
    if (strain < LIMIT) return
    strain = 0
    onStrain()
  }
}

/**
 * Calls `onRelief` once the machine keeps up again, for example after a game has started. If the trouble
 * keeps coming back, the machine is too weak, so each wait is longer than the last.
 */
export function reliefTimer(isCalm: () => Promise<boolean>, onRelief: () => void) {
  let wait = SHORTEST_WAIT
  let relievedAt = 0
  let timer: ReturnType<typeof setTimeout> | undefined

  async function look(): Promise<void> {
    const own = timer
    const calm = await isCalm()
    if (own !== timer) return
    if (calm) {
      relievedAt = Date.now()
      onRelief()
    } else timer = setTimeout(look, SHORTEST_WAIT)
  }
  function stop(): void {
    clearTimeout(timer)
    timer = undefined
  }

  return {
    /** Call this when the machine struggles. */
    begin(): void {
      stop()
      const wasCalmFor = relievedAt === 0 ? LONGEST_WAIT : Date.now() - relievedAt
      wait = wasCalmFor < LONGEST_WAIT ? Math.min(wait * 3, LONGEST_WAIT) : SHORTEST_WAIT
      timer = setTimeout(look, wait)
    },
    stop,
  }
}

/**
 * Measures half a second of frames. In the background there are none, so the answer waits until the window is
 * visible.
 */
export async function framesAreCalm(): Promise<boolean> {
  let last = await new Promise(requestAnimationFrame)
  let slow = 0
  for (let count = 0; count < 30; count += 1) {
    const now = await new Promise(requestAnimationFrame)
    if (now - last > SLOW_FRAME) slow += 1
    last = now
  }
  return slow < 4
}
