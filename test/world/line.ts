/**
 * The connection between a program and its world, with the problems of real networks: it can delay, break and
 * hang.
 */
import { once } from 'node:events'
import { type AddressInfo, connect, createServer, type Server, type Socket } from 'node:net'

/** Limit for the data that waits for its delay. */
const MOST_WAITING_BYTES = 4_000_000

export class Line {
  /** Delay in each direction. */
  delayMs = 0
  /** While this is set, all data is lost. Connections that were open then never recover. */
  isSilent = false
  /** Each new connection takes the next number, and breaks after so many bytes of the replies. */
  readonly breaks: number[] = []
  /** Number of connections that have broken. */
  broken = 0
  readonly #server: Server
  readonly #sockets = new Set<Socket>()

  private constructor(to: number) {
    this.#server = createServer({ noDelay: true, allowHalfOpen: true }, near => this.#join(near, to))
  }

  static async to(port: number): Promise<Line> {
    const line = new Line(port)
    await once(line.#server.listen(0, '127.0.0.1'), 'listening')
    return line
  }

  get port(): number {
    const address = this.#server.address() as AddressInfo
    return address.port
  }

  close(): void {
    this.#server.close()
    for (const socket of this.#sockets) socket.destroy()
  }

  #join(near: Socket, port: number): void {
    const far = connect({ host: '127.0.0.1', port, noDelay: true, allowHalfOpen: true })
    const hangUp = () => {
      if (!near.destroyed) near.resetAndDestroy()
      far.destroy()
    }
    let left = this.breaks.shift() ?? Number.POSITIVE_INFINITY
    const isWhole = (bytes: number) => {
      left -= bytes
      if (left >= 0) return true
      this.broken += 1
      hangUp()
      return false
    }
    for (const socket of [near, far]) {
      this.#sockets.add(socket)
      socket.on('error', hangUp).on('close', () => this.#sockets.delete(socket))
    }
    this.#carry(near, far, () => true)
    this.#carry(far, near, isWhole)
  }

  #carry(from: Socket, to: Socket, isWhole: (bytes: number) => boolean): void {
    let waiting = 0
    let isDead = false
    from.on('data', piece => {
      waiting += piece.length
      if (waiting > MOST_WAITING_BYTES) from.pause()
      setTimeout(() => {
        waiting -= piece.length
        if (waiting <= MOST_WAITING_BYTES) from.resume()
        isDead ||= this.isSilent
        if (!isDead && !to.destroyed && isWhole(piece.length)) to.write(piece)
      }, this.delayMs)
    })
    from.on('end', () => setTimeout(() => isDead || this.isSilent || to.end(), this.delayMs))
  }
}
