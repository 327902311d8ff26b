/**
 * Waits until a burst of calls is over, then calls `fn` once, `ms` after the last. The timer doesn't keep the
 * process alive.
 */
export function debounceTrailing<Args extends unknown[]>(
  fn: (...args: Args) => void,
  ms: number,
): (...args: Args) => void {
  let timer: NodeJS.Timeout | undefined
  return (...args) => {
    clearTimeout(timer)
    timer = setTimeout(fn, ms, ...args).unref()
  }
}

/**
 * Resolves when the work is done, or after `ms` if it takes longer. Never rejects. The timer doesn't keep the
 * process alive.
 */
export function atMost(ms: number, work: Promise<unknown> | undefined): Promise<void> {
  return new Promise(resolve => {
    const timer = setTimeout(resolve, ms).unref()
    const end = () => {
      clearTimeout(timer)
      resolve()
    }
    Promise.resolve(work).then(end, end)
  })
}
