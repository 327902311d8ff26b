/** Works on plain data, as JSON holds it. */

/** `overlay` laid over `base`, object by object; anything else replaces what was there. Changes neither. */
export function deepMerge<T>(base: T, overlay: unknown): T
export function deepMerge(base: unknown, overlay: unknown): unknown {
  if (overlay === undefined) return base
  if (!isPlainObject(overlay)) return overlay
  const result = isPlainObject(base) ? { ...base } : {}
  for (const [name, value] of Object.entries(overlay)) {
    // Assigning this name would change the object's prototype instead of adding a member.
    if (name === '__proto__') continue
    const current = Object.hasOwn(result, name) ? result[name] : undefined
    if (value === undefined) delete result[name]
    else result[name] = isPlainObject(value) && isPlainObject(current) ? deepMerge(current, value) : value
  }
  return result
}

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

/**
 * The members of `value` that are of the same kind as in `model`, at any depth, so that a text where a
 * record belongs never gets into a document. Members the model lacks, or holds as null, may be anything.
 * Null stands for "no value": a simple member gets the model's own.
 */
export function ofSameKind(model: object, value: Record<string, unknown>): Record<string, unknown> {
  const models = new Map<string, unknown>(Object.entries(model))
  const result: Record<string, unknown> = {}
  for (const [name, member] of Object.entries(value)) {
    const expected = models.get(name) ?? undefined
    if (expected === undefined) result[name] = member
    else if (isPlainObject(expected)) {
      if (isPlainObject(member)) result[name] = ofSameKind(expected, member)
    } else if (Array.isArray(expected)) {
      if (Array.isArray(member)) result[name] = member
    } else if (member === null) result[name] = expected
    else if (typeof member === typeof expected) result[name] = member
  }
  return result
}
