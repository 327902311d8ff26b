/** Makes sure that a handler's result can be sent to the page, and names the parts that can't. */

const MAX_DEPTH = 12
/**
 * Compared before each member and not after each entry, so the list can end slightly above this
 * number.
 */
const MAX_PROBLEMS = 12

/**
 * Tries the whole copy and throws it away, so a large value costs as much as really copying it.
 */
export function isCloneable(value: unknown): boolean {
  try {
    structuredClone(value)
    return true
  } catch {
    return false
  }
}

/** Lists the members that can't be sent to a page, each with its path: `settings:getAll.k (Function)`. */
export function listUncloneable(value: unknown, root: string): string[] {
  const problems: string[] = []
  // Ends cycles. The members of an object that is reachable by two paths are listed only under the
  // first.
  const visited = new Set<object>()

  const walk = (item: unknown, path: string, depth: number): void => {
    if (typeof item === 'function' || typeof item === 'symbol') {
      problems.push(`${path} (${typeof item})`)
      return
    }
    if (typeof item !== 'object' || item === null) return
    if (depth > MAX_DEPTH || visited.has(item) || passesAsIs(item)) return
    visited.add(item)
    let keys: string[]
    try {
      keys = Object.keys(item)
    } catch (error) {
      problems.push(`${path} (its members can’t be listed: ${String(error)})`)
      return
    }
    for (const key of keys) {
      if (problems.length > MAX_PROBLEMS) return
      let member: unknown
      try {
        // A getter may throw. That costs only this one member, and the walk goes on with the next.
        member = Reflect.get(item, key)
      } catch (error) {
        problems.push(`${path}.${key} (can’t be read: ${String(error)})`)
        continue
      }
      // A container fails because of what it holds, so the list leads down to the cause: `root.a
      // (Object)` comes before `root.a.b (Function)`.
      if (!isCloneable(member)) problems.push(`${path}.${key} (${kindOf(member)})`)
      walk(member, Array.isArray(item) ? `${path}[${key}]` : `${path}.${key}`, depth + 1)
    }
  }

  walk(value, root, 0)
  return problems
}

/** Copies plain records and lists. Leaves out functions, cycles and whatever is nested too deeply. */
export function toPlain(value: unknown): unknown {
  // Objects are never taken out again, so each is copied only where it is met first.
  const met = new Set<object>()

  const plain = (item: unknown, depth: number): unknown => {
    if (typeof item === 'function' || typeof item === 'symbol') return undefined
    if (typeof item !== 'object' || item === null) return item
    if (depth > MAX_DEPTH || met.has(item)) return undefined
    if (passesAsIs(item)) return item
    met.add(item)
    // Null keeps the positions in a list: `[1, function, 3]` becomes `[1, null, 3]`. In a record
    // such a member is dropped.
    if (Array.isArray(item)) return item.map(element => plain(element, depth + 1) ?? null)
    const entries = Object.entries(item).map(([key, member]) => [key, plain(member, depth + 1)] as const)
    return Object.fromEntries(entries.filter(([, member]) => member !== undefined))
  }

  return plain(value, 0)
}

/**
 * Structured cloning handles these kinds by itself. Copied by their keys, a Date would end as an
 * empty record.
 */
function passesAsIs(value: object): boolean {
  return (
    value instanceof Date ||
    value instanceof RegExp ||
    value instanceof Error ||
    value instanceof ArrayBuffer ||
    ArrayBuffer.isView(value)
  )
}

/**
 * Cuts the name out of the tag: `[object Map]` gives `Map`.
 */
function kindOf(value: unknown): string {
  return Object.prototype.toString.call(value).slice(8, -1)
}
