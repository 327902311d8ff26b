/**
 * Reads JSON from outside the launcher: files, services, mods. Every function returns undefined for a value
 * of the wrong type.
 */
import { openReleased } from './held.js'
import { isPlainObject } from './objects.js'

/**
 * Parses a file or reply; undefined if it isn't JSON. Ignores the byte-order mark that many files begin with.
 */
export function parseJson(text: string | Buffer): unknown {
  try {
    return JSON.parse(text.toString().replace(/^\uFEFF/, ''))
  } catch {
    return undefined
  }
}

/** Undefined if there is no such file, too. A file that a virus scanner reads just now is waited for. */
export async function readJson(path: string): Promise<unknown> {
  try {
    const file = await openReleased(path)
    return parseJson(await file.readFile().finally(() => file.close()))
  } catch {
    return undefined
  }
}

/** The members of a record; undefined for everything else. */
export function fieldsOf(value: unknown): Record<string, unknown> | undefined {
  return isPlainObject(value) ? value : undefined
}

/** The member at the end of a path of names; inherited ones don't count. */
export function memberOf(value: unknown, ...names: readonly string[]): unknown {
  let member = value
  for (const name of names) {
    member = isPlainObject(member) && Object.hasOwn(member, name) ? member[name] : undefined
  }
  return member
}

/** An empty text counts as missing. */
export function textOf(value: unknown): string | undefined {
  return typeof value === 'string' && value !== '' ? value : undefined
}

export function numberOf(value: unknown): number | undefined {
  return typeof value === 'number' && Number.isFinite(value) ? value : undefined
}

/** Leaves out the items that `read` can't make sense of. */
export function listOf<T>(value: unknown, read: (item: unknown) => T | undefined): T[] | undefined {
  if (!Array.isArray(value)) return undefined
  return value.map(read).filter(item => item !== undefined)
}

export function mapOf<T>(
  value: unknown,
  read: (item: unknown) => T | undefined,
): Record<string, T> | undefined {
  const fields = fieldsOf(value)
  if (!fields) return undefined
  const entries: [string, T][] = []
  for (const [key, item] of Object.entries(fields)) {
    const result = read(item)
    if (result !== undefined) entries.push([key, result])
  }
  return Object.fromEntries(entries)
}

/**
 * Deletes members that are undefined, so that the record compares equal to one that was stored and read
 * again.
 */
export function withoutGaps<T extends object>(record: T): T {
  for (const [key, value] of Object.entries(record)) {
    if (value === undefined) Reflect.deleteProperty(record, key)
  }
  return record
}
