/** Works on plain data, as JSON holds it. */

/** Dotted paths of the values that differ. A path that holds an object on both sides is never listed itself. */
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
