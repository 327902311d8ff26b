import { StringDecoder } from 'node:string_decoder'

/** Longer lines are handed over in pieces, so that output without line breaks can't fill the memory. */
const MAX_LINE_LENGTH = 64 * 1024

/**
 * Turns the chunks of one output stream into text that never ends inside a line, nor inside a character. Each
 * stream needs a decoder of its own.
 */
export class LineDecoder {
  readonly #characters = new StringDecoder('utf8')
  #rest = ''

  /** The lines that this chunk completes, with their line ends; often empty. */
  write(chunk: Buffer): string {
    const text = this.#rest + this.#characters.write(chunk)
    const end = text.lastIndexOf('\n') + 1
    if (text.length - end > MAX_LINE_LENGTH) {
      this.#rest = ''
      return text
    }
    this.#rest = text.slice(end)
    return text.slice(0, end)
  }

  /** What is left when the stream has ended: a last line without a line end, or nothing. */
  end(): string {
    const text = this.#rest + this.#characters.end()
    this.#rest = ''
    return text
  }
}
