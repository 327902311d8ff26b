/** The values of the interpreter. Whole numbers and texts are those of JavaScript. */

/** Anything that isn't known before the mod runs. */
export const UNKNOWN: unique symbol = Symbol('unknown')
/** Java's `null`. */
export const NOTHING: unique symbol = Symbol('null')

export type Value =
  | number
  | bigint
  | string
  | typeof NOTHING
  | JavaArray
  | TextBuffer
  | PartialText
  | Cipher
  | Digest
  | Table
  | Created
  | StackEntry
  | typeof UNKNOWN

/** An array, or a list of objects. */
export class JavaArray {
  readonly items: Value[]

  constructor(items: Value[]) {
    this.items = items
  }
}

export class TextBuffer {
  text: string
  /** Whether all parts of it are known. */
  isWhole = true

  constructor(text = '') {
    this.text = text
  }

  add(value: Value, start = this.text.length): void {
    const text = textOf(value)
    if (typeof value !== 'string') this.isWhole = false
    if (this.text.length + text.length <= MAX_TEXT_LENGTH)
      this.text = this.text.slice(0, start) + text + this.text.slice(start)
  }

  take(): string | PartialText {
    return this.isWhole ? this.text : new PartialText(this.text)
  }
}

/** A text of which only some parts are known. The others are left out. */
export class PartialText {
  readonly text: string

  constructor(text: string) {
    this.text = text
  }
}

/** Calculates a checksum, which often becomes the key of a cipher. */
export class Digest {
  readonly way: string
  /** Undefined if some of it isn't known. */
  data: readonly number[] | undefined = []

  constructor(way: string) {
    this.way = way
  }

  add(data: readonly number[] | undefined): void {
    this.data = this.data && data ? [...this.data, ...data] : undefined
  }
}

/** A way to unlock data. */
export class Cipher {
  readonly way: string
  key: number[] | undefined
  start: number[] | undefined

  constructor(way: string) {
    this.way = way
  }
}

/** Texts that a method remembers, so that it needn't unlock them again. */
export class Table {
  readonly items = new Map<Value, Value>()
}

/** A method that is running, as Java lists them for errors. Some obfuscators use its name to lock texts. */
export class StackEntry {
  readonly className: string
  readonly method: string

  constructor(className: string, method: string) {
    this.className = className
    this.method = method
  }
}

/** An object between its creation and the call of its constructor, which sets the value. */
export class Created {
  value: Value = UNKNOWN
}

export const MAX_TEXT_LENGTH = 20_000

/** The known parts of a text. */
export function textOf(value: Value | undefined): string {
  if (typeof value === 'string') return value
  return value instanceof PartialText || value instanceof TextBuffer ? value.text : ''
}

export function joined(parts: readonly Value[], separator = ''): string | PartialText {
  let text = ''
  for (const [place, part] of parts.entries()) {
    // Nobody hides anything in a text this long, but joining everything could fill the memory.
    if (text.length > MAX_TEXT_LENGTH) return new PartialText(text)
    text += (place > 0 ? separator : '') + textOf(part)
  }
  return parts.every(part => typeof part === 'string') ? text : new PartialText(text)
}
