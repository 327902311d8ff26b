import { Emitter } from './emitter.js'
import type { Unsubscribe } from './types.js'

const TICK_MS = 2000
/** Shorter gaps only mean that this process was busy. */
const SLEEP_MS = 10_000

const events = new Emitter<{ resume: [] }>()
let timer: NodeJS.Timeout | undefined
let lastTick = 0

/**
 * Calls the listener up to two seconds after the computer has woken up. Sleep is noticed because no timer
 * runs meanwhile.
 */
export function onResume(listener: () => void): Unsubscribe {
  const stop = events.on('resume', listener)
  if (!timer) {
    lastTick = Date.now()
    timer = setInterval(tick, TICK_MS).unref()
  }
  return () => {
    stop()
    if (events.has('resume')) return
    clearInterval(timer)
    timer = undefined
  }
}

function tick(): void {
  const now = Date.now()
  const slept = now - lastTick > TICK_MS + SLEEP_MS
  lastTick = now
  if (slept) events.emit('resume')
}
