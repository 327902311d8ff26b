import { StringDecoder } from 'node:string_decoder'

/** Longer lines are passed on in pieces, so that output without line breaks can't fill the memory. */
const MAX_LINE_LENGTH = 64 * 1024

/**
 * Turns the chunks of an output stream into text that never ends inside a line or a character. Use one
 * decoder for each stream.
 */
export class LineDecoder {
  readonly #characters = new StringDecoder('utf8')
  #rest = ''

  /** The lines that this chunk completes, including their line ends; often empty. */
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

  /** Call it when the stream has ended: returns a last line without a line end, or nothing. */
  end(): string {
    const text = this.#rest + this.#characters.end()
    this.#rest = ''
    return text
  }
}
