/** The messages of Discord's socket: opcode and length, four bytes each, followed by JSON. */

export const OPCODE = { handshake: 0, frame: 1, close: 2, ping: 3, pong: 4 } as const

export interface Frame {
  opcode: number
  payload: unknown
}

const HEAD = 8
const FRAME_LIMIT = 64 * 1024

export function encodeFrame(opcode: number, payload: unknown): Buffer {
  const body = Buffer.from(JSON.stringify(payload))
  if (body.length > FRAME_LIMIT) throw new Error('This is too long for a message to Discord.')
  const head = Buffer.alloc(HEAD)
  head.writeUInt32LE(opcode, 0)
  head.writeUInt32LE(body.length, 4)
  return Buffer.concat([head, body])
}

/** Joins pieces of any size into messages. Throws if they aren't valid. */
export class FrameReader {
  #rest = Buffer.alloc(0)

  read(piece: Buffer): Frame[] {
    this.#rest = Buffer.concat([this.#rest, piece])
    const frames: Frame[] = []
    while (this.#rest.length >= HEAD) {
      const length = this.#rest.readUInt32LE(4)
      if (length > FRAME_LIMIT) throw new Error(`A frame of ${length} bytes is announced.`)
      if (this.#rest.length < HEAD + length) break
      const payload: unknown = JSON.parse(this.#rest.toString('utf8', HEAD, HEAD + length))
      frames.push({ opcode: this.#rest.readUInt32LE(0), payload })
      this.#rest = this.#rest.subarray(HEAD + length)
    }
    return frames
  }
}
