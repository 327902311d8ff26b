/** Malware often hides texts by spelling them out in numbers, so that they appear nowhere as a whole. */
const MIN_SPELLED = 4
/** Texts in many pieces of at most this length are cut on purpose. */
const MAX_SHORT = 4
const MIN_SHORT = 6
/** Two elements of the same array are at most this many bytes of code apart. */
const MAX_GAP = 10
const MAX_LENGTH = 4000

/** Joins the constants of a method to a text, in the order in which the code uses them. */
export class TextBuilder {
  #text = ''
  #pieces = 0
  #spelled = ''
  #lastElement = 0
  #elements = 0
  #short = 0
  /** Whether there was an array of numbers or a row of short pieces that could be a hidden text. */
  spells = false

  add(piece: string): void {
    this.#endArray()
    this.#short = piece.length <= MAX_SHORT ? this.#short + 1 : 0
    this.spells ||= this.#short >= MIN_SHORT
    if (this.#text.length + piece.length > MAX_LENGTH) return
    this.#text += piece
    this.#pieces += 1
  }

  /** `at` is the position in the code. */
  addElement(value: number, at: number): void {
    if (at - this.#lastElement > MAX_GAP) this.#endArray()
    this.#lastElement = at
    this.#elements += 1
    this.spells ||= this.#elements >= MIN_SPELLED
    if (value >= 32 && value <= 126) this.#spelled += String.fromCharCode(value)
  }

  /** Ends the method and returns its text; undefined if that is already one of the constants. */
  take(): string | undefined {
    this.#endArray()
    const text = this.#pieces > 1 ? this.#text : undefined
    this.#text = ''
    this.#pieces = 0
    this.#short = 0
    this.#lastElement = 0
    return text
  }

  #endArray(): void {
    const spelled = this.#spelled
    this.#spelled = ''
    this.#elements = 0
    if (spelled.length < MIN_SPELLED) return
    this.add(spelled)
    this.#pieces += 1
  }
}
