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
  /** Two numbers for each text: its hash and its place plus one, which is 0 where nothing is. */
  #slots = new Int32Array(2 * FIRST_SLOTS)
  /** Differs each time, so that nobody can fill a file with texts of the same hash, which would take for ever. */
  readonly #seed = Math.floor(Math.random() * 2 ** 31)

  decode(bytes: Buffer, start: number, end: number): string {
    let hash = this.#seed ^ (end - start)
    for (let at = start; at < end; at += 1) hash = Math.imul(hash ^ (bytes[at] ?? 0), 0x01000193)
    const slots = this.#slots
    let slot = firstSlot(hash, slots)
    for (let known = slots[slot + 1]; known; known = slots[slot + 1]) {
      if (slots[slot] === hash && isSame(this.#stored[known - 1] ?? '', bytes, start, end)) {
        return this.texts[known - 1] ?? ''
      }
      slot = nextSlot(slot, slots)
    }
    return this.#add(slot, hash, bytes, start, end)
  }

  #add(slot: number, hash: number, bytes: Buffer, start: number, end: number): string {
    const stored = bytes.toString('latin1', start, end)
    const text = UNUSUAL.test(stored) ? bytes.toString('utf8', start, end).replace(CONTROLS, '') : stored
    this.texts.push(text)
    this.#stored.push(stored)
    this.#slots[slot] = hash
    this.#slots[slot + 1] = this.texts.length
    if (this.texts.length * 4 > this.#slots.length) this.#grow()
    return text
  }

  #grow(): void {
    const slots = new Int32Array(this.#slots.length * 4)
    for (let old = 0; old < this.#slots.length; old += 2) {
      const hash = this.#slots[old] ?? 0
      const place = this.#slots[old + 1] ?? 0
      if (!place) continue
      let slot = firstSlot(hash, slots)
      while (slots[slot + 1]) slot = nextSlot(slot, slots)
      slots[slot] = hash
      slots[slot + 1] = place
    }
    this.#slots = slots
  }
}

function firstSlot(hash: number, slots: Int32Array): number {
  return ((hash ^ (hash >>> 15)) << 1) & (slots.length - 2)
}

function nextSlot(slot: number, slots: Int32Array): number {
  return (slot + 2) & (slots.length - 2)
}

function isSame(stored: string, bytes: Buffer, start: number, end: number): boolean {
  if (stored.length !== end - start) return false
  for (let at = 0; at < stored.length; at += 1) {
    if (stored.charCodeAt(at) !== bytes[start + at]) return false
  }
  return true
}
