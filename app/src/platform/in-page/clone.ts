/**
 * Carries values between the back end and the page as JSON text. It keeps everything that a structured clone
 * keeps: dates, byte buffers, errors, regular expressions, maps, sets, big integers, `undefined`, and objects
 * that are shared or contain themselves. It runs on both sides, so it uses nothing that only one of them has.
 *
 * Anything that JSON can't express is written as `{"$": [tag, …]}`. Objects are numbered in the order in
 * which they first appear, and repeated ones are written as that number.
 */

export interface Encoded {
  text: string
  /** The text is plain JSON: `JSON.parse` returns the value itself. */
  plain: boolean
}

/** Applied to every text in a value, including property names. */
export type Rewrite = (text: string) => string

const TAG = '$'

/** Throws a `TypeError` for functions and anything else that can't be sent. */
export function encode(value: unknown, rewrite: Rewrite = same): Encoded {
  const seen = new Map<object, number>()
  let plain = true
  return { text: JSON.stringify(write(value)), plain }

  function special(...parts: unknown[]): unknown {
    plain = false
    return { [TAG]: parts }
  }

  function write(item: unknown): unknown {
    switch (typeof item) {
      case 'string':
        return rewrite(item)
      case 'boolean':
        return item
      case 'number':
        return Number.isFinite(item) && !Object.is(item, -0)
          ? item
          : special('number', Object.is(item, -0) ? '-0' : String(item))
      case 'undefined':
        return special('undefined')
      case 'bigint':
        return special('bigint', String(item))
      case 'object':
        return item === null ? null : writeObject(item)
      default:
        throw new TypeError(`A ${typeof item} can’t be sent`)
    }
  }

  function writeObject(item: object): unknown {
    const number = seen.get(item)
    if (number !== undefined) return special('same', number)
    seen.set(item, seen.size)
    if (Array.isArray(item)) return writeArray(item)
    if (item instanceof Date) return special('date', item.getTime())
    if (item instanceof RegExp) return special('expression', item.source, item.flags)
    if (item instanceof Map) {
      return special(
        'map',
        Array.from(item, ([key, value]) => [write(key), write(value)]),
      )
    }
    if (item instanceof Set) return special('set', Array.from(item, write))
    if (item instanceof ArrayBuffer) return special('buffer', toBase64(new Uint8Array(item)))
    if (ArrayBuffer.isView(item)) {
      const bytes = new Uint8Array(item.buffer, item.byteOffset, item.byteLength)
      return special('view', kindOf(item), toBase64(bytes))
    }
    if (item instanceof Error) {
      const { name, message, stack, cause } = item
      return special(
        'error',
        write(name),
        write(message),
        write(stack),
        'cause' in item ? [write(cause)] : [],
      )
    }
    if (kindOf(item) !== 'Object') throw new TypeError(`An object of the kind ${kindOf(item)} can’t be sent`)
    return writeRecord(item)
  }

  // Both functions copy only if something inside changes, because most messages are plain and can be large.
  function writeArray(items: unknown[]): unknown {
    let copy: unknown[] | undefined
    for (let index = 0; index < items.length; index++) {
      const written = write(items[index])
      if (written !== items[index]) copy ??= items.slice()
      if (copy) copy[index] = written
    }
    return copy ?? items
  }

  function writeRecord(item: object): unknown {
    const entries = Object.entries(item)
    let changed = Object.getPrototypeOf(item) !== Object.prototype
    for (const entry of entries) {
      const [key, value] = entry
      entry[0] = rewrite(key)
      entry[1] = write(value)
      if (entry[0] !== key || entry[1] !== value) changed = true
    }
    if (entries.some(([key]) => key === TAG)) return special('record', entries)
    return changed ? Object.fromEntries(entries) : item
  }
}

export function decode(text: string, rewrite?: Rewrite): unknown {
  return restore(JSON.parse(text), rewrite)
}

/** Turns the parsed text back into the original value. Changes `parsed` itself. */
export function restore(parsed: unknown, rewrite: Rewrite = same): unknown {
  const met: unknown[] = []
  return read(parsed)

  function remember<T>(item: T): T {
    met.push(item)
    return item
  }

  function read(item: unknown): unknown {
    if (typeof item === 'string') return rewrite(item)
    if (typeof item !== 'object' || item === null) return item
    if (Array.isArray(item)) {
      remember(item)
      for (let index = 0; index < item.length; index++) item[index] = read(item[index])
      return item
    }
    if (!isRecord(item)) return item
    if (Array.isArray(item[TAG])) return readSpecial(item[TAG])
    if (rewrite !== same) return readEntries(Object.entries(item))
    remember(item)
    for (const key in item) item[key] = read(item[key])
    return item
  }

  function readEntries(entries: [string, unknown][]): object {
    const record = remember({})
    for (const [key, value] of entries) {
      // An assignment would change the prototype if a property is named `__proto__`.
      Object.defineProperty(record, rewrite(key), {
        value: read(value),
        enumerable: true,
        configurable: true,
        writable: true,
      })
    }
    return record
  }

  function readSpecial([tag, first, second, third, fourth]: unknown[]): unknown {
    switch (tag) {
      case 'undefined':
        return undefined
      case 'number':
        return Number(first)
      case 'bigint':
        return BigInt(String(first))
      case 'same':
        return met[Number(first)]
      case 'date':
        return remember(new Date(first === null ? Number.NaN : Number(first)))
      case 'expression':
        return remember(new RegExp(String(first), String(second)))
      case 'buffer':
        return remember(fromBase64(String(first)).buffer)
      case 'view':
        return remember(makeView(String(first), fromBase64(String(second)).buffer))
      case 'record':
        return readEntries(listOf(first).map(pairOf))
      case 'map': {
        const map = remember(new Map<unknown, unknown>())
        for (const entry of listOf(first)) {
          const [key, value] = listOf(entry)
          map.set(read(key), read(value))
        }
        return map
      }
      case 'set': {
        const set = remember(new Set<unknown>())
        for (const member of listOf(first)) set.add(read(member))
        return set
      }
      case 'error': {
        const error = remember(new Error())
        const hidden = { configurable: true, writable: true, enumerable: false }
        Object.defineProperty(error, 'name', { ...hidden, value: read(first) })
        Object.defineProperty(error, 'message', { ...hidden, value: read(second) })
        Object.defineProperty(error, 'stack', { ...hidden, value: read(third) })
        for (const cause of listOf(fourth)) {
          Object.defineProperty(error, 'cause', { ...hidden, value: read(cause) })
        }
        return error
      }
      default:
        throw new TypeError('Not an encoded value')
    }
  }
}

const VIEWS = new Map<string, new (buffer: ArrayBuffer) => unknown>(
  [
    Int8Array,
    Uint8Array,
    Uint8ClampedArray,
    Int16Array,
    Uint16Array,
    Int32Array,
    Uint32Array,
    Float32Array,
    Float64Array,
    BigInt64Array,
    BigUint64Array,
    DataView,
  ].map(View => [View.name, View]),
)

function makeView(kind: string, buffer: ArrayBuffer): unknown {
  const View = VIEWS.get(kind)
  if (!View) throw new TypeError('Not an encoded value')
  return new View(buffer)
}

function same(text: string): string {
  return text
}

/** `Object` for plain objects and instances of ordinary classes. */
function kindOf(item: object): string {
  return Object.prototype.toString.call(item).slice('[object '.length, -1)
}

function isRecord(value: object): value is Record<string, unknown> {
  return !Array.isArray(value)
}

function listOf(value: unknown): unknown[] {
  return Array.isArray(value) ? value : []
}

function pairOf(value: unknown): [string, unknown] {
  const [key, item] = listOf(value)
  return [String(key), item]
}

function toBase64(bytes: Uint8Array): string {
  const piece = 0x8000
  let text = ''
  for (let start = 0; start < bytes.length; start += piece) {
    text += String.fromCharCode(...bytes.subarray(start, start + piece))
  }
  return btoa(text)
}

function fromBase64(text: string): Uint8Array<ArrayBuffer> {
  const binary = atob(text)
  const bytes = new Uint8Array(binary.length)
  for (let index = 0; index < binary.length; index++) bytes[index] = binary.charCodeAt(index)
  return bytes
}
