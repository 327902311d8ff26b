/** Runs the function once calls have paused for `wait` ms, with the last call's arguments. */
export function debounce<A extends unknown[]>(run: (...args: A) => void, wait = 180): (...args: A) => void {
  let timer: ReturnType<typeof setTimeout> | undefined
  return (...args) => {
    clearTimeout(timer)
    timer = setTimeout(() => run(...args), wait)
  }
}

/** Runs the function at most once per animation frame, with the last call's arguments. */
export function rafThrottle<A extends unknown[]>(run: (...args: A) => void): (...args: A) => void {
  let latest: A | null = null
  return (...args) => {
    const waiting = latest !== null
    latest = args
    if (waiting) return
    requestAnimationFrame(() => {
      const last = latest ?? args
      latest = null
      run(...last)
    })
  }
}

export function groupBy<T, K>(items: Iterable<T>, keyOf: (item: T) => K): Map<K, T[]> {
  const groups = new Map<K, T[]>()
  for (const item of items) {
    const key = keyOf(item)
    const group = groups.get(key)
    if (group) group.push(item)
    else groups.set(key, [item])
  }
  return groups
}

/** The error's message for the player, or the fallback if it has none. */
export function messageOf(error: unknown, fallback = ''): string {
  const message = error instanceof Error ? error.message : typeof error === 'string' ? error : ''
  return message || fallback
}

export function uniqueId(prefix = 'id'): string {
  return `${prefix}-${Math.random().toString(36).slice(2, 9)}`
}

/** The value at a dotted path, or the fallback if there is none. A stored null is a value. */
export function getPath(object: unknown, path: string, fallback?: unknown): unknown {
  const found = walk(object, path)
  return found === undefined ? fallback : found
}

/** Returns a copy of the object with the value set at the path. Everything beside the path is shared. */
export function setPath<T>(object: T, path: string, value: unknown): T
export function setPath(object: unknown, path: string, value: unknown): unknown {
  return withValue(object, path.split('.'), value)
}

/** Follows a dotted path. Returns undefined if it doesn't exist. */
export function walk(object: unknown, path: string): unknown {
  let current = object
  for (const key of path.split('.')) {
    if (typeof current !== 'object' || current === null || !Object.hasOwn(current, key)) return undefined
    current = Reflect.get(current, key)
  }
  return current
}

function withValue(level: unknown, [key = '', ...rest]: readonly string[], value: unknown): unknown {
  const copy = Array.isArray(level) ? [...level] : { ...(typeof level === 'object' ? level : null) }
  const child = rest.length === 0 ? value : withValue(Reflect.get(copy, key), rest, value)
  Object.defineProperty(copy, key, { value: child, writable: true, enumerable: true, configurable: true })
  return copy
}
