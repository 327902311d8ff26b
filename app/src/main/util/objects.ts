/** Helpers for plain data, as in JSON. */
import { isPlainObject } from '../../shared/objects.js'

export { deepMerge, diffPaths, isPlainObject } from '../../shared/objects.js'

/**
 * Keeps the members of `value` whose type is the same as in `model`, at any depth, so that a text never
 * replaces a record. Members that `model` lacks, or holds as null, may have any type. Null means "no value":
 * it is replaced by the model's own.
 */
export function keepMatchingTypes(model: object, value: Record<string, unknown>): Record<string, unknown> {
  const models = new Map<string, unknown>(Object.entries(model))
  const result: Record<string, unknown> = {}
  for (const [name, member] of Object.entries(value)) {
    const expected = models.get(name) ?? undefined
    if (expected === undefined) result[name] = member
    else if (isPlainObject(expected)) {
      if (isPlainObject(member)) result[name] = keepMatchingTypes(expected, member)
    } else if (Array.isArray(expected)) {
      if (Array.isArray(member)) result[name] = member
    } else if (member === null) result[name] = expected
    else if (typeof member === typeof expected) result[name] = member
  }
  return result
}

/**
 * Real documents are far less deep. Each level is written with a larger indent, so a small file with
 * thousands of levels would grow to many megabytes.
 */
const MAX_LEVELS = 50

/**
 * False for JSON that would break later code: nested too deeply, or with records that can't be converted to
 * text.
 */
export function isHarmless(value: unknown, levels = MAX_LEVELS): boolean {
  if (typeof value !== 'object' || value === null) return true
  if (levels === 0 || typeof value.toString !== 'function' || typeof value.valueOf !== 'function')
    return false
  return Object.values(value).every(member => isHarmless(member, levels - 1))
}

/**
 * Adds to `next` what `stored` has and `read` lacks. `stored` is the content of a file and `read` what the
 * launcher understood of it, so whatever a later version has stored stays in the file, at any depth. Entries of
 * lists are told apart by their ids.
 */
export function withUnread(next: unknown, stored: unknown, read: unknown): unknown {
  if (stored === read) return next
  if (Array.isArray(next) && Array.isArray(stored) && Array.isArray(read))
    return listWithUnread(next, stored, read)
  if (!isPlainObject(next) || !isPlainObject(stored) || !isPlainObject(read)) return next
  const result = new Map(Object.entries(next))
  for (const [name, value] of Object.entries(stored)) {
    const isKnown = Object.hasOwn(read, name)
    if (!result.has(name) && !isKnown) result.set(name, value)
    else if (result.has(name) && isKnown) result.set(name, withUnread(result.get(name), value, read[name]))
  }
  return Object.fromEntries(result)
}

function listWithUnread(
  next: readonly unknown[],
  stored: readonly unknown[],
  read: readonly unknown[],
): unknown[] {
  const known = new Map(read.map(entry => [idOf(entry), entry]))
  const originals = new Map(stored.map(entry => [idOf(entry), entry]))
  const ids = new Set(next.map(idOf))
  // Without ids, an entry that couldn't be read looks like one that was removed.
  if (known.has(undefined) || ids.has(undefined) || !stored.some(isPlainObject)) return [...next]
  const entries = next.map(entry => {
    const id = idOf(entry)
    return known.has(id) ? withUnread(entry, originals.get(id), known.get(id)) : entry
  })
  const unread = stored.filter(entry => !known.has(idOf(entry)) && !ids.has(idOf(entry)))
  return [...entries, ...unread]
}

function idOf(entry: unknown): unknown {
  return isPlainObject(entry) ? entry.id : undefined
}

/** Whether a list or record that wasn't empty is missing in `rest`, the part of `value` that was kept. */
export function losesData(value: Record<string, unknown>, rest: Record<string, unknown>): boolean {
  return Object.entries(value).some(([name, member]) => {
    const left = rest[name]
    if (isPlainObject(member) && isPlainObject(left)) return losesData(member, left)
    return typeof member === 'object' && member !== left && Object.keys(member ?? {}).length > 0
  })
}
