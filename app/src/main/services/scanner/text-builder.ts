/** Texts are often hidden by spelling them out in numbers, so that they stand nowhere as a whole. */
const MIN_SPELLED = 4
/** Bytes of code between two elements of the same array. */
const MAX_GAP = 10
const MAX_LENGTH = 4000

/** Puts together what the constants of one method say, in the order in which the code uses them. */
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

  /** `at` is the place in the code. */
  addElement(value: number, at: number): void {
    if (at - this.#lastElement > MAX_GAP) this.#endArray()
    this.#lastElement = at
    if (value >= 32 && value <= 126) this.#spelled += String.fromCharCode(value)
  }

  /** Ends the method. Undefined where the constants themselves say as much. */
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
