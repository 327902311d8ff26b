/**
 * A kept connection for files whose size is known, one after the other.
 *
 * The game consists of thousands of small files, and a complete HTTP client costs more than the transfer of one.
 * This one knows nothing but the plain answer that file servers give. It fails with every other, and the caller
 * then fetches the file the usual way.
 */
import { connect, isIP, type OnReadOpts, type Socket } from 'node:net'
import { type ConnectionOptions, connect as connectSecurely } from 'node:tls'
import { APP } from '../../shared/constants.js'

const READ_BYTES = 64 * 1024
const MAX_HEAD_BYTES = 16 * 1024
const IDLE_MS = 15_000

export class FileLine {
  readonly #server: URL
  readonly #headers: string
  readonly #piece = Buffer.allocUnsafeSlow(READ_BYTES)
  #socket: Socket | undefined
  #answer = Buffer.alloc(0)
  #received = 0
  /** Position of the file in the answer; 0 while the head isn't complete. */
  #start = 0
  #size = 0
  /** The server wants a new connection for the next request. */
  #closes = false
  #resolve: (file: Buffer) => void = () => undefined
  #reject: (error: Error) => void = () => undefined

  /** `server` is an address without a path. */
  constructor(server: string) {
    this.#server = new URL(server)
    this.#headers = ` HTTP/1.1\r\nhost: ${this.#server.host}\r\nuser-agent: ${APP.userAgent}\r\n\r\n`
  }

  /** One call at a time; the bytes are only valid until the next one. */
  get(path: string, size: number): Promise<Buffer> {
    const room = MAX_HEAD_BYTES + size
    if (this.#answer.length < room) this.#answer = Buffer.allocUnsafeSlow(room)
    this.#received = 0
    this.#start = 0
    this.#size = size
    return new Promise((resolve, reject) => {
      this.#resolve = resolve
      this.#reject = reject
      this.#socket ??= this.#connect()
      this.#socket.write(`GET ${path}${this.#headers}`, 'latin1')
    })
  }

  #connect(): Socket {
    const { protocol, hostname, port } = this.#server
    const host = hostname.replace(/^\[|\]$/g, '')
    const onread: OnReadOpts = { buffer: this.#piece, callback: length => this.#read(length) }
    const secure: ConnectionOptions & { onread: OnReadOpts } = { host, port: Number(port || 443), onread }
    if (!isIP(host)) secure.servername = host
    const socket =
      protocol === 'https:' ? connectSecurely(secure) : connect({ host, port: Number(port || 80), onread })
    socket.setNoDelay(true)
    socket.setTimeout(IDLE_MS, () => socket.destroy())
    socket.on('error', () => undefined)
    socket.on('close', () => {
      if (socket === this.#socket) this.#fail('The connection was closed')
    })
    return socket
  }

  /** The answer says whether reading goes on. */
  #read(length: number): boolean {
    if (this.#received + length > this.#answer.length) return this.#fail('The answer is too long')
    this.#piece.copy(this.#answer, this.#received, 0, length)
    this.#received += length
    if (this.#start === 0) {
      const end = this.#answer.subarray(0, this.#received).indexOf('\r\n\r\n')
      if (end < 0) return true
      const head = this.#answer.toString('latin1', 0, end + 2)
      const [, size] = /\r\ncontent-length: *(\d+)\r\n/i.exec(head) ?? []
      if (!head.startsWith('HTTP/1.1 200') || Number(size) !== this.#size)
        return this.#fail('The answer is not the expected one')
      this.#start = end + 4
      this.#closes = /\r\nconnection: *close\r\n/i.test(head)
    }
    const missing = this.#start + this.#size - this.#received
    if (missing < 0) return this.#fail('The answer is too long')
    if (missing > 0) return true
    if (this.#closes) this.#disconnect()
    this.#resolve(this.#answer.subarray(this.#start, this.#received))
    return true
  }

  #fail(reason: string): false {
    this.#disconnect()
    this.#reject(new Error(reason))
    return false
  }

  #disconnect(): void {
    this.#socket?.destroy()
    this.#socket = undefined
  }
}
