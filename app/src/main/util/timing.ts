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
