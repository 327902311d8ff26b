const SLOW_FRAME = 40 // ms
const LONGEST_COUNTED = 250 // ms: one long hang is no weakness
const LIMIT = 1500 // ms

/** To be fed with the time between frames: tells when the machine can't keep up for a while. */
export function strainGauge(onStrain: () => void): (elapsed: number) => void {
  let strain = 0
  return elapsed => {
    if (elapsed > SLOW_FRAME) strain += Math.min(elapsed, LONGEST_COUNTED)
    else strain = Math.max(0, strain - elapsed)
    if (strain < LIMIT) return
    strain = 0
    onStrain()
  }
}
