const UNUSUAL = /[^\t\n\r\x20-\x7f]/
// biome-ignore lint/suspicious/noControlCharactersInRegex: these are what is taken out.
const CONTROLS = /[\u0000-\u0008\u000b\u000c\u000e-\u001f]/g
const FIRST_SLOTS = 1024

/**
 * The texts of compiled classes. The same names stand in thousands of them: here each is decoded and kept
 * once, which saves most of the time and memory that reading a large mod takes.
 */
export class TextTable {
  /** Without control characters, in the order in which they were first met. */
  readonly texts: string[] = []
  /** The same as they stand in the file, one character for each byte. */
  readonly #stored: string[] = []
  readonly #hashes: number[] = []
  /** Finds a text by its hash; 0 is free, other numbers are its place plus one. */
  #slots = new Int32Array(FIRST_SLOTS)

  decode(bytes: Buffer, start: number, end: number): string {
    // Some bytes of a long text are enough to tell it from nearly all others; the comparison does the rest.
    const step = 1 + ((end - start) >> 4)
    let hash = end - start
    for (let at = end - 1; at >= start; at -= step) hash = Math.imul(hash ^ (bytes[at] ?? 0), 0x01000193)
    const mask = this.#slots.length - 1
    let slot = (hash ^ (hash >>> 15)) & mask
    for (let known = this.#slots[slot]; known; known = this.#slots[slot]) {
      if (this.#hashes[known - 1] === hash && isSame(this.#stored[known - 1] ?? '', bytes, start, end)) {
        return this.texts[known - 1] ?? ''
      }
      slot = (slot + 1) & mask
    }
    return this.#add(slot, hash, bytes, start, end)
  }

  #add(slot: number, hash: number, bytes: Buffer, start: number, end: number): string {
    const stored = bytes.toString('latin1', start, end)
    const text = UNUSUAL.test(stored) ? bytes.toString('utf8', start, end).replace(CONTROLS, '') : stored
    this.texts.push(text)
    this.#stored.push(stored)
    this.#hashes.push(hash)
    this.#slots[slot] = this.texts.length
    if (this.texts.length * 2 > this.#slots.length) this.#grow()
    return text
  }

  #grow(): void {
    const slots = new Int32Array(this.#slots.length * 4)
    const mask = slots.length - 1
    for (const [place, hash] of this.#hashes.entries()) {
      let slot = (hash ^ (hash >>> 15)) & mask
      while (slots[slot]) slot = (slot + 1) & mask
      slots[slot] = place + 1
    }
    this.#slots = slots
  }
}

function isSame(stored: string, bytes: Buffer, start: number, end: number): boolean {
  if (stored.length !== end - start) return false
  for (let at = 0; at < stored.length; at += 1) {
    if (stored.charCodeAt(at) !== bytes[start + at]) return false
  }
  return true
}
