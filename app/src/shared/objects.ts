/** Helpers for plain data, as in JSON. */

/**
 * Merges `overlay` into `base`, record by record. Anything else replaces the old value, and undefined removes
 * a member. Neither argument is changed, but the result shares unchanged parts with `base`.
 */
export function deepMerge<T>(base: T, overlay: unknown): T
export function deepMerge(base: unknown, overlay: unknown): unknown {
  if (overlay === undefined) return base
  if (!isPlainObject(overlay)) return overlay
  const result = isPlainObject(base) ? { ...base } : {}
  for (const [name, value] of Object.entries(overlay)) {
    // Assigning to this name would change the object's prototype.
    if (name === '__proto__') continue
    const current = Object.hasOwn(result, name) ? result[name] : undefined
    if (value === undefined) delete result[name]
    else result[name] = isPlainObject(value) && isPlainObject(current) ? deepMerge(current, value) : value
  }
  return result
}

/** Dotted paths of all values that differ. Records are never listed themselves, only their members. */
export function diffPaths(before: unknown, after: unknown, prefix = ''): Set<string> {
  const paths = new Set<string>()
  const old = isPlainObject(before) ? before : {}
  const now = isPlainObject(after) ? after : {}
  for (const name of new Set([...Object.keys(old), ...Object.keys(now)])) {
    const was = old[name]
    const is = now[name]
    if (was === is) continue
    const path = prefix === '' ? name : `${prefix}.${name}`
    if (isPlainObject(was) && isPlainObject(is)) {
      for (const inner of diffPaths(was, is, path)) paths.add(inner)
    } else if (JSON.stringify(was) !== JSON.stringify(is)) paths.add(path)
  }
  return paths
}

export function isPlainObject(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}
