/** Longer texts hardly ever repeat, so they aren't looked for. */
const MAX_COMPARED = 10_000
// biome-ignore lint/suspicious/noControlCharactersInRegex: these are what is taken out.
const CONTROLS = /[\u0000-\u0008\u000b\u000c\u000e-\u001f]/g
/** Differs in each process, so that nobody can prepare many texts with the same hash. */
const SEED = Math.floor(Math.random() * 2 ** 32) | 1

/**
 * Keeps the texts of all constants. Thousands of classes contain the same names, and keeping each name only once saves
 * most of the memory that a large mod takes. Known names are found by their bytes, because decoding them to
 * look them up in a `Map` takes three times as long.
 */
export class StringPool {
  /** In the order in which they were found, without their control characters. */
  readonly all: string[] = []
  /** Pairs of a hash and a place in the list, beginning with 1. Each is at its hash or after it. */
  #slots = new Int32Array(2048)
  #used = 0
  /** Texts with unusual characters, by their bytes read as Latin-1. */
  readonly #unusual = new Map<string, string>()

  /** The text between two positions. */
  decode(bytes: Buffer, start: number, end: number): string {
    const length = end - start
    if (length >= MAX_COMPARED) return this.#add(decoded(bytes, start, end))
    let hash = length
    for (let at = start; at < end; at += 1) hash = Math.imul(hash ^ (bytes[at] ?? 0), SEED) ^ (hash >>> 15)
    const slots = this.#slots
    let slot = firstSlot(hash, slots)
    for (let place = slots[slot + 1]; place; place = slots[slot + 1]) {
      const known = slots[slot] === hash ? this.all[place - 1] : undefined
      if (known !== undefined && isAt(known, bytes, start, end)) return known
      slot = nextSlot(slot, slots)
    }
    const stored = bytes.toString('latin1', start, end)
    if (!isPlain(bytes, start, end)) {
      const text = this.#unusual.get(stored) ?? this.#add(decoded(bytes, start, end))
      this.#unusual.set(stored, text)
      return text
    }
    slots[slot] = hash
    slots[slot + 1] = this.all.length + 1
    this.#used += 1
    if (4 * this.#used > slots.length) this.#grow()
    return this.#add(stored)
  }

  #add(text: string): string {
    this.all.push(text)
    return text
  }

  #grow(): void {
    const old = this.#slots
    const slots = new Int32Array(4 * old.length)
    for (let from = 0; from < old.length; from += 2) {
      const hash = old[from] ?? 0
      const place = old[from + 1] ?? 0
      if (place === 0) continue
      let slot = firstSlot(hash, slots)
      while (slots[slot + 1]) slot = nextSlot(slot, slots)
      slots[slot] = hash
      slots[slot + 1] = place
    }
    this.#slots = slots
  }
}

/** The lowest bits of a hash depend on few bits of the text. */
function firstSlot(hash: number, slots: Int32Array): number {
  return (2 * (hash ^ (hash >>> 16))) & (slots.length - 1)
}

function nextSlot(slot: number, slots: Int32Array): number {
  return (slot + 2) & (slots.length - 1)
}

/** Whether there are only ordinary characters, which are the same in every encoding. */
function isPlain(bytes: Buffer, start: number, end: number): boolean {
  for (let at = start; at < end; at += 1) {
    const byte = bytes[at] ?? 0
    if (byte < 32 || byte > 126) return false
  }
  return true
}

function isAt(text: string, bytes: Buffer, start: number, end: number): boolean {
  if (text.length !== end - start) return false
  for (let at = 0; at < text.length; at += 1) if (text.charCodeAt(at) !== bytes[start + at]) return false
  return true
}

/** Without control characters. */
function decoded(bytes: Buffer, start: number, end: number): string {
  return bytes.toString('utf8', start, end).replace(CONTROLS, '')
}
