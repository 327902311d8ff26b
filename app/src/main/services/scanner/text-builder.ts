/** Malware often hides texts by spelling them out in numbers, so that they appear nowhere as a whole. */
const MIN_SPELLED = 4
/** Two elements of the same array are at most this many bytes of code apart. */
const MAX_GAP = 10
const MAX_LENGTH = 4000

/** Joins the constants of a method to a text, in the order in which the code uses them. */
export class TextBuilder {
  #text = ''
  #pieces = 0
  #spelled = ''
  #lastElement = 0

  add(piece: string): void {
    this.#endArray()
    if (this.#text.length + piece.length > MAX_LENGTH) return
    this.#text += piece
    this.#pieces += 1
  }

  /** `at` is the position in the code. */
  addElement(value: number, at: number): void {
    if (at - this.#lastElement > MAX_GAP) this.#endArray()
    this.#lastElement = at
    if (value >= 32 && value <= 126) this.#spelled += String.fromCharCode(value)
  }

  /** Ends the method and returns its text; undefined if that is already one of the constants. */
  take(): string | undefined {
    this.#endArray()
    const text = this.#pieces > 1 ? this.#text : undefined
    this.#text = ''
    this.#pieces = 0
    this.#lastElement = 0
    return text
  }

  #endArray(): void {
    const spelled = this.#spelled
    this.#spelled = ''
    if (spelled.length < MIN_SPELLED) return
    this.add(spelled)
    this.#pieces += 1
  }
}
