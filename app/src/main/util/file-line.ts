/**
 * A kept connection for files whose size is known.
 *
 * The game consists of thousands of small files. A complete HTTP client costs more than the transfer of one, and
 * waiting for each answer before the next request costs a round trip. So this one asks for many files at once, and
 * knows nothing but the plain answers that file servers give. What can't be had that way is fetched as usual.
 */
import { connect, isIP, type OnReadOpts, type Socket } from 'node:net'
import { type ConnectionOptions, connect as connectSecurely } from 'node:tls'
import { APP } from '../../shared/constants.js'
import './connect-timeout.js'

export interface LineFile {
  /** On the server, with its query. */
  path: string
  size: number
}

/** The bytes are only valid during the call. */
export type OnFile<F> = (file: F, bytes: Buffer) => void

const READ_BYTES = 64 * 1024
const MAX_HEAD_BYTES = 16 * 1024
const IDLE_MS = 15_000

/** Servers, or what stands before them, that have lost requests sent together. */
const oneByOne = new Set<string>()

export class FileLine<F extends LineFile = LineFile> {
  readonly #server: URL
  readonly #headers: string
  readonly #piece = Buffer.allocUnsafeSlow(READ_BYTES)
  #socket: Socket | undefined
  /** In the order in which the server owes them. */
  #awaited: readonly F[] = []
  #taken = 0
  #onFile: OnFile<F> = () => undefined
  #settle: (error?: Error) => void = () => undefined
  /** What has come of the answers not yet taken. */
  #data = Buffer.alloc(0)
  #filled = 0
  /** The server wants a new connection for the next request. */
  #closes = false

  /** `server` is an address without a path. */
  constructor(server: string) {
    this.#server = new URL(server)
    this.#headers = ` HTTP/1.1\r\nhost: ${this.#server.host}\r\nuser-agent: ${APP.userAgent}\r\n\r\n`
  }

  /** One call at a time. It fails with the first file that can't be had, or that `onFile` throws at. */
  async fetch(files: readonly F[], onFile: OnFile<F>): Promise<void> {
    const { host } = this.#server
    this.#onFile = onFile
    for (let rest = files; rest.length > 0; rest = rest.slice(this.#taken)) {
      const together = oneByOne.has(host) ? rest.slice(0, 1) : rest
      await this.#request(together)
      if (this.#taken === 0) throw new Error('The connection was closed')
      if (this.#taken < together.length && !this.#closes) oneByOne.add(host)
    }
  }

  /** Resolves when all files are there or the connection has ended. */
  #request(files: readonly F[]): Promise<void> {
    this.#awaited = files
    this.#taken = 0
    this.#filled = 0
    this.#closes = false
    const room = MAX_HEAD_BYTES + Math.max(...files.map(({ size }) => size)) + READ_BYTES
    if (this.#data.length < room) this.#data = Buffer.allocUnsafeSlow(room)
    return new Promise((resolve, reject) => {
      this.#settle = error => (error ? reject(error) : resolve())
      this.#socket ??= this.#connect()
      this.#socket.write(files.map(({ path }) => `GET ${path}${this.#headers}`).join(''), 'latin1')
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
      if (socket === this.#socket) this.#disconnect()
    })
    return socket
  }

  /** The answer says whether reading goes on. */
  #read(length: number): boolean {
    this.#piece.copy(this.#data, this.#filled, 0, length)
    this.#filled += length
    try {
      let start = 0
      for (let end = this.#takeFile(start); end > start; end = this.#takeFile(start)) start = end
      this.#data.copyWithin(0, start, this.#filled)
      this.#filled -= start
    } catch (error) {
      this.#disconnect(error instanceof Error ? error : new Error(String(error)))
      return false
    }
    if (this.#closes && this.#filled === 0) this.#disconnect()
    else if (this.#taken === this.#awaited.length) this.#settle()
    return true
  }

  /** Takes the answer that begins at `start` when all of it is there; returns where the next one begins. */
  #takeFile(start: number): number {
    if (start === this.#filled) return start
    const file = this.#awaited[this.#taken]
    if (!file || this.#closes) throw new Error('The answer is too long')
    const answer = this.#data.subarray(start, this.#filled)
    const bodyStart = answer.indexOf('\r\n\r\n') + 4
    if (bodyStart < 4) {
      if (answer.length > MAX_HEAD_BYTES) throw new Error('The answer is too long')
      return start
    }
    const head = answer.toString('latin1', 0, bodyStart - 2)
    const [, size] = /\r\ncontent-length: *(\d+)\r\n/i.exec(head) ?? []
    if (!head.startsWith('HTTP/1.1 200') || Number(size) !== file.size)
      throw new Error('The answer is not the expected one')
    const end = bodyStart + file.size
    if (answer.length < end) return start
    this.#onFile(file, answer.subarray(bodyStart, end))
    this.#taken += 1
    this.#closes = /\r\nconnection: *close\r\n/i.test(head)
    return start + end
  }

  #disconnect(error?: Error): void {
    this.#socket?.destroy()
    this.#socket = undefined
    this.#settle(error)
  }
}
