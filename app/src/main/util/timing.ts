/** One call of `fn`, `ms` after the last of a burst of calls. Never keeps the process alive. */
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

/** Settles with the work, or without it when that takes longer. Never rejects, and keeps no process alive. */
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
