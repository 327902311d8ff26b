import { Emitter } from './emitter.js'
import type { Unsubscribe } from './types.js'

const TICK_MS = 2000
/** Less is a busy moment of this process, not a sleep of the computer. */
const SLEEP_MS = 10_000

const events = new Emitter<{ resume: [] }>()
let timer: NodeJS.Timeout | undefined
let lastTick = 0

/** Tells that the computer has woken up, at most two seconds later: while it slept no timer ran. */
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
