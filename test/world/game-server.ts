/**
 * Game servers on the loopback address that answer the server list of every game version since 1.6, byte by
 * byte if necessary, and others that behave as badly as some real ones.
 */
import { once } from 'node:events'
import { createServer, type Socket } from 'node:net'
import { setTimeout as sleep } from 'node:timers/promises'
import { gzipSync } from 'node:zlib'

export interface GameAnswer {
  /** What the server says about itself. Text is sent unchanged. */
  status?: unknown
  /** Splits the reply into pieces of this many bytes. */
  pieces?: number
  /** Delay before the status. */
  slowMs?: number
  /** Delay before the reply to the ping itself; false for no reply. */
  pongMs?: number | false
  /** Set for a server of 1.6 or older, which closes the connection on newer requests. */
  legacy?: { version: string; motd: string; online: number; max: number }
  behaves?: keyof typeof BAD_HABITS
}

export interface GameServer {
  readonly port: number
  /** The reply for the next players. */
  answer: GameAnswer
  /** Hosts and ports for which the status was requested. */
  readonly asked: { host: string; port: number; protocol: number }[]
  close(): Promise<void>
}

const BAD_HABITS = {
  /** Accepts the connection and sends nothing. */
  silent: () => {},
  /** Sends data without end. */
  endless: async (socket: Socket) => {
    while (!socket.destroyed) {
      socket.write(Buffer.alloc(64 * 1024, 0xff))
      await sleep(1)
    }
  },
  /** Announces a gigabyte. */
  gigabyte: (socket: Socket) => socket.write(Buffer.concat([varInt(2 ** 30), Buffer.alloc(1000)])),
  /** Sends compressed data, like a server that compresses too early. */
  rubbish: (socket: Socket) => socket.write(gzipSync('{"description":"?"}')),
  /** Is a web server. */
  web: (socket: Socket) => socket.end('HTTP/1.1 400 Bad Request\r\ncontent-length: 0\r\n\r\n'),
  /** Stops in the middle of its reply. */
  broken: (socket: Socket) => socket.end(packet(0, text('{"description":"half')).subarray(0, -6)),
}

const QUIET = {
  version: { name: '1.21.4', protocol: 769 },
  players: { max: 20, online: 0 },
  description: 'A quiet place',
}

export async function startGameServer(answer: GameAnswer = {}, host = '127.0.0.1'): Promise<GameServer> {
  const connections = new Set<Socket>()
  const listener = createServer({ noDelay: true }, socket => {
    connections.add(socket)
    socket.on('error', () => {}).on('close', () => connections.delete(socket))
    serve(socket, server).catch(() => socket.destroy())
  })
  listener.listen(0, host)
  await once(listener, 'listening')
  const address = listener.address()
  const server: GameServer = {
    port: typeof address === 'object' && address ? address.port : 0,
    answer,
    asked: [],
    async close() {
      for (const socket of connections) socket.destroy()
      if (listener.listening) await new Promise(resolve => listener.close(resolve))
    },
  }
  return server
}

async function serve(socket: Socket, server: GameServer): Promise<void> {
  const { answer } = server
  let received = Buffer.alloc(0)
  for await (const chunk of socket) {
    received = Buffer.concat([received, chunk])
    if (answer.behaves) {
      await BAD_HABITS[answer.behaves](socket)
      continue
    }
    if (answer.legacy) {
      if (received[0] === 0xfe) socket.end(legacyAnswer(answer.legacy))
      else socket.destroy()
      return
    }
    for (let next = firstPacket(received); next; next = firstPacket(received)) {
      received = received.subarray(next.size)
      await reply(socket, server, next.body)
    }
  }
}

async function reply(socket: Socket, { answer, asked }: GameServer, body: Buffer): Promise<void> {
  const { status = QUIET, pieces = Number.POSITIVE_INFINITY, slowMs = 0, pongMs = 0 } = answer
  // The handshake contains protocol, host, port and the next state. The request after it is empty.
  if (body[0] === 0 && body.length > 1) {
    const protocol = readVarInt(body, 1)
    const length = readVarInt(body, 1 + protocol.size)
    const start = 1 + protocol.size + length.size
    const end = start + length.value
    asked.push({
      host: body.subarray(start, end).toString(),
      port: body.readUInt16BE(end),
      protocol: protocol.value,
    })
  } else if (body[0] === 0) {
    await sleep(slowMs, undefined, { ref: false })
    const bytes = packet(0, text(typeof status === 'string' ? status : JSON.stringify(status)))
    for (let at = 0; at < bytes.length; at += pieces) {
      socket.write(bytes.subarray(at, at + pieces))
      if (pieces < bytes.length) await sleep(0)
    }
  } else if (pongMs !== false) {
    await sleep(pongMs)
    socket.end(packet(1, body.subarray(1)))
  }
}

function legacyAnswer({ version, motd, online, max }: NonNullable<GameAnswer['legacy']>): Buffer {
  const words = ['§1', 78, version, motd, online, max].join('\0')
  const head = Buffer.of(0xff, words.length >> 8, words.length & 255)
  return Buffer.concat([head, Buffer.from(words, 'utf16le').swap16()])
}

function firstPacket(bytes: Buffer): { body: Buffer; size: number } | undefined {
  if (bytes.length === 0) return undefined
  const length = readVarInt(bytes, 0)
  const size = length.size + length.value
  return bytes.length < size ? undefined : { body: bytes.subarray(length.size, size), size }
}

function packet(id: number, body: Buffer): Buffer {
  return Buffer.concat([varInt(body.length + 1), Buffer.of(id), body])
}

function text(value: string): Buffer {
  const bytes = Buffer.from(value)
  return Buffer.concat([varInt(bytes.length), bytes])
}

function varInt(value: number): Buffer {
  return value < 128 ? Buffer.of(value) : Buffer.concat([Buffer.of((value % 128) + 128), varInt(value >>> 7)])
}

function readVarInt(bytes: Buffer, at: number): { value: number; size: number } {
  const byte = bytes[at] ?? 0
  if (byte < 128) return { value: byte, size: 1 }
  const rest = readVarInt(bytes, at + 1)
  return { value: (byte & 127) + rest.value * 128, size: rest.size + 1 }
}
