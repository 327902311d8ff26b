/** Values as text that is easy to read and to compare. */

const LINE_LENGTH = 110
/** For the members of longer lists, which are then like a table. */
const ROW_LENGTH = 500
const TABLE_LENGTH = 5
/** In characters. */
const WORTH_A_NAME = 60

/** Names for longer values that needn't be written again, by their JSON text. */
export class Known extends Map<string, string> {
  /** Adds the value, and its members down to this depth. */
  note(value: unknown, name: string, depth: number): void {
    if (typeof value !== 'object' || value === null) return
    const text = JSON.stringify(value)
    if (text.length > WORTH_A_NAME && !this.has(text)) this.set(text, name)
    if (depth === 0) return
    for (const [key, member] of membersOf(value) ?? Object.entries(value))
      this.note(member, `${name}.${key}`, depth - 1)
  }
}

/**
 * Writes a value in one line if it fits, else with a line for each member. Whatever was written once has a name from
 * then on, which begins with `path`.
 */
export function write(
  value: unknown,
  label: string,
  known = new Known(),
  path = label.trim(),
  { indent = '', length = LINE_LENGTH } = {},
): string[] {
  const line = `${indent}${label}${inLine(value, known)}`
  if (line.length <= length || typeof value !== 'object' || value === null) {
    known.note(value, path, 0)
    return [line]
  }
  const inner = `${indent}  `
  const rows = {
    indent: inner,
    length: Array.isArray(value) && value.length >= TABLE_LENGTH ? ROW_LENGTH : LINE_LENGTH,
  }
  const lines = [...(membersOf(value) ?? Object.entries(value))].flatMap(([key, member]) =>
    write(member, Array.isArray(value) ? '- ' : `${key}: `, known, `${path}.${key}`, rows),
  )
  known.note(value, path, 0)
  return [`${indent}${label}`.trimEnd(), ...lines]
}

function inLine(value: unknown, known: ReadonlyMap<string, string> = new Known()): string {
  if (typeof value !== 'object' || value === null) return written(value)
  const name = known.get(JSON.stringify(value))
  if (name) return `= ${name}`
  if (Array.isArray(value)) return `[${value.map(member => inLine(member, known)).join(', ')}]`
  const members = Object.entries(value).map(([key, member]) => `${key}: ${inLine(member, known)}`)
  return members.length > 0 ? `{ ${members.join(', ')} }` : '{}'
}

/** Names for values stay without quotes. */
function written(value: unknown): string {
  return typeof value === 'string' && !/^<[^<>]*>$/.test(value) ? JSON.stringify(value) : String(value)
}

/**
 * What is different. The changes of one record are in one line, if they are short. Members of lists go by their ids.
 */
export function changes(before: unknown, after: unknown, path = ''): string[] {
  const [old, now] = [membersOf(before), membersOf(after)]
  if (!old || !now) return isSame(before, after) ? [] : [`${path}: ${inLine(before)} → ${inLine(after)}`]
  const lines: string[] = []
  const short: string[] = []
  for (const key of new Set([...old.keys(), ...now.keys()])) {
    const [was, is] = [old.get(key), now.get(key)]
    if (isSame(was, is)) continue
    const place = path ? `${path}.${key}` : key
    if (membersOf(was) && membersOf(is)) lines.push(...changes(was, is, place))
    else if (!now.has(key)) lines.push(`${place}: gone`)
    else if (typeof is === 'object' && is !== null) lines.push(...write(is, `${place}: `))
    else short.push(old.has(key) ? `${key} ${inLine(was)} → ${inLine(is)}` : `${key} ${inLine(is)}`)
  }
  if (short.length > 0) lines.unshift(`${path}: ${short.join(', ')}`)
  const stayed = [...old.keys()].filter(key => now.has(key))
  const isSorted = stayed.join() === [...now.keys()].filter(key => old.has(key)).join()
  return isSorted || !Array.isArray(after)
    ? lines
    : [...lines, `${path}: in the order ${[...now.keys()].join(', ')}`]
}

function isSame(one: unknown, other: unknown): boolean {
  return one === other || JSON.stringify(one) === JSON.stringify(other)
}

/** The members of a record, or of a list in which each has its own id. */
function membersOf(value: unknown): Map<string, unknown> | undefined {
  if (typeof value !== 'object' || value === null) return undefined
  if (!Array.isArray(value)) return new Map(Object.entries(value))
  const ids = value.map(member => Object(member).id)
  const areUnique = ids.every(id => typeof id === 'string') && new Set(ids).size === ids.length
  return areUnique ? new Map(value.map((member, index) => [String(ids[index]), member])) : undefined
}
