declare global {
  /** Only in a launcher whose clocks are held. */
  var clock: {
    /** Moves the clocks on by so many ms. What was planned for later keeps its distance. */
    pass(ms: number): void
    /** Lets everything begin that was planned once for the next so many ms. */
    hurry(ms: number): void
    /** From now on, durations and limits are real again. Call it before the launcher ends: it waits for its browser. */
    release(): void
  }
}

/** Shorter timers work as always. */
const LONG_MS = 1500

/**
 * From now on, the clocks of this process only move when a test says so. Then every time and duration that the
 * launcher tells and stores is the same on each computer, and no limit is ever reached on a slow one.
 */
export function holdClocks(start: number): void {
  const RealDate = Date
  const { setTimeout: plan, setInterval: repeat, clearTimeout: cancel } = globalThis
  const waiting = new Map<unknown, { at: number; run: () => void }>()
  let passed = 0
  let isHeld = true
  const now = () => start + passed
  class HeldDate extends RealDate {
    constructor(...parts: [] | [number | string]) {
      if (parts.length === 0) super(now())
      else super(...parts)
    }
    static override now = now
  }
  type Begin = (run: (...args: unknown[]) => void, ms?: number, ...args: unknown[]) => NodeJS.Timeout
  const held =
    (begin: Begin, repeats: boolean): Begin =>
    (run, ms = 0, ...args) => {
      if (ms < LONG_MS || !isHeld) return begin(run, ms, ...args)
      // It keeps the process alive, as the real one would.
      const timer = begin(() => {}, ms)
      if (!repeats) waiting.set(timer, { at: passed + ms, run: () => run(...args) })
      return timer
    }
  const end = (timer: NodeJS.Timeout) => {
    waiting.delete(timer)
    cancel(timer)
  }
  const pass = (ms: number) => {
    passed += ms
    for (const task of waiting.values()) task.at += ms
  }
  const hurry = (ms: number) => {
    for (const [timer, { at, run }] of waiting) {
      if (at > passed + ms) continue
      waiting.delete(timer)
      run()
    }
  }
  const release = () => {
    isHeld = false
  }
  const tick = performance.now.bind(performance)
  performance.now = () => (isHeld ? passed : tick())
  Math.random = () => 0.5
  Object.assign(globalThis, {
    Date: HeldDate,
    setTimeout: Object.assign(held(plan, false), plan),
    setInterval: held(repeat, true),
    clearTimeout: end,
    clearInterval: end,
    clock: { pass, hurry, release },
  })
}
