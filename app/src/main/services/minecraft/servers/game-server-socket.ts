import { createConnection, type Socket } from 'node:net'
import '../../../util/connect-timeout.js'

/** The game itself accepts no longer status. */
export const MAX_STATUS_CHARACTERS = 32_767
/** The code of the error from `tooLong`. */
export const TOO_LONG = 'EMSGSIZE'
/** Limit for everything received on one connection, whatever the server announces. */
const MAX_RESPONSE_BYTES = 3 * MAX_STATUS_CHARACTERS + 1024

/**
 * A connection to a game server, read in pieces of known size. Any failure, including a timeout, rejects the
 * pending read.
 */
export class GameServerSocket {
  readonly #socket: Socket
  readonly #timer: NodeJS.Timeout
  /** When the first bytes arrived, as `performance.now` counts. */
  answeredAt = Number.NaN
  #chunks: Buffer[] = []
  #waiting = 0
  #total = 0
  #connected = false
  #failure: Error | undefined
  #wake = () => {}

  constructor(host: string, port: number, timeoutMs: number) {
    this.#timer = setTimeout(
      () => this.#fail(codedError('ETIMEDOUT', `No answer within ${timeoutMs} ms`)),
      timeoutMs,
    )
    this.#socket = createConnection({ host, port, noDelay: true })
    this.#socket
      .on('connect', () => {
        this.#connected = true
        this.#wake()
      })
      .on('data', chunk => {
        if (this.#total === 0) this.answeredAt = performance.now()
        this.#chunks.push(chunk)
        this.#waiting += chunk.length
        this.#total += chunk.length
        if (this.#total > MAX_RESPONSE_BYTES) this.#fail(tooLong())
        else this.#wake()
      })
      .on('error', error => this.#fail(error))
      .on('close', () => this.#fail(new Error('The server closed the connection.')))
  }

  /** Whether the connection was ever established. */
  get wasConnected(): boolean {
    return this.#connected
  }

  async connected(): Promise<void> {
    await this.#until(() => this.#connected)
  }

  send(bytes: Uint8Array): void {
    this.#socket.write(bytes)
  }

  /** Reads the given number of bytes. */
  async take(length: number): Promise<Buffer> {
    if (length < 0) throw new Error(`The server announces ${length} bytes.`)
    if (length > MAX_RESPONSE_BYTES) throw tooLong()
    await this.#until(() => this.#waiting >= length)
    const all = this.#chunks.length === 1 ? this.#chunks[0] : undefined
    const bytes = all ?? Buffer.concat(this.#chunks)
    this.#chunks = [bytes.subarray(length)]
    this.#waiting -= length
    return bytes.subarray(0, length)
  }

  close(): void {
    clearTimeout(this.#timer)
    this.#socket.destroy()
  }

  async #until(isReady: () => boolean): Promise<void> {
    while (!isReady()) {
      if (this.#failure) throw this.#failure
      await new Promise<void>(resolve => {
        this.#wake = resolve
      })
    }
  }

  #fail(error: Error): void {
    this.#failure ??= error
    this.close()
    this.#wake()
  }
}

/** The error for a server that says more about itself than the game accepts. */
export function tooLong(): Error {
  return codedError(TOO_LONG, 'The server said too much about itself.')
}

function codedError(code: string, message: string): Error {
  return Object.assign(new Error(message), { code })
}
