/** The protocol level of the X11 client: connection, requests, replies, atoms and properties. */

import { readFile } from 'node:fs/promises'
import { createConnection, type Socket } from 'node:net'
import { homedir, hostname } from 'node:os'
import { join } from 'node:path'
import type { Unsubscribe } from './types.js'

/**
 * Covers connecting and the handshake together. When it runs out, the handshake yields undefined
 * and `open` destroys the socket.
 */
const CONNECT_TIMEOUT_MS = 3000

export const eventType = {
  create: 16,
  destroy: 17,
  unmap: 18,
  map: 19,
  configure: 22,
  property: 28,
} as const

/** Codes of the core protocol's requests. */
export const opcode = {
  createWindow: 1,
  changeWindowAttributes: 2,
  reparentWindow: 7,
  mapWindow: 8,
  configureWindow: 12,
  getGeometry: 14,
  internAtom: 16,
  getAtomName: 17,
  changeProperty: 18,
  getProperty: 20,
  sendEvent: 25,
  translateCoordinates: 40,
  queryExtension: 98,
} as const

/**
 * `open` asks for the number of each of these names once. `AtomName` is derived from the list, so
 * a name must be added here before other code can use it.
 */
const atomNames = [
  '_MOTIF_WM_HINTS',
  '_NET_ACTIVE_WINDOW',
  '_NET_CURRENT_DESKTOP',
  '_NET_WM_NAME',
  '_NET_WM_STATE',
  '_NET_WM_STATE_ABOVE',
  '_NET_WM_STATE_MAXIMIZED_HORZ',
  '_NET_WM_STATE_MAXIMIZED_VERT',
  '_NET_WM_STATE_MODAL',
  '_NET_WORKAREA',
  'ATOM',
  'RESOURCE_MANAGER',
  'UTF8_STRING',
  'WINDOW',
  'WM_CLASS',
  'WM_NORMAL_HINTS',
  'WM_SIZE_HINTS',
  'WM_STATE',
  'WM_TRANSIENT_FOR',
] as const
export type AtomName = (typeof atomNames)[number]

const replyType = { error: 0, reply: 1, genericEvent: 35 } as const

type EventListener = (type: number, event: Buffer) => void

/**
 * Requests go out in order and are numbered by counting. Whatever arrives is cut into messages by
 * `#receive`, which hands events to the listeners and gives a reply or error to the request with
 * the same number.
 */
export class X11Connection {
  readonly root: number
  /** The first id that this client may give to its own windows. */
  readonly firstId: number
  readonly #socket: Socket
  readonly #atoms = new Map<string, number>()
  readonly #waiting = new Map<number, (reply: Buffer | undefined) => void>()
  readonly #listeners = new Set<EventListener>()
  /**
   * Bytes that don't make a whole message yet. It starts with whatever followed the server's setup
   * answer.
   */
  #received: Buffer
  /**
   * Number of the last request. The server counts requests too, with or without a reply, so each
   * write must raise this by exactly one or replies reach the wrong caller.
   */
  #sequence = 0
  #holds = 0
  #closed = false

  private constructor(socket: Socket, setup: Setup) {
    this.#socket = socket
    this.root = setup.root
    this.firstId = setup.firstId
    this.#received = setup.rest
    socket.on('data', data => this.#receive(data))
    socket.on('close', () => this.#end())
    // An idle connection must not keep the process running; `hold` reverses this for as long as
    // something is awaited.
    socket.unref()
  }

  /** Undefined if there is no display, or if it refuses this program. */
  static async open(onClose: () => void): Promise<X11Connection | undefined> {
    const display = parseDisplay(process.env.DISPLAY ?? '')
    if (!display) return undefined
    const cookie = await readCookie(display.number)
    // Nothing may be awaited between this and `shakeHands`, which attaches the listeners for
    // `connect` and `error`.
    const socket = createConnection(
      display.host
        ? { host: display.host, port: 6000 + display.number }
        : { path: `/tmp/.X11-unix/X${display.number}` },
    )
    const setup = await shakeHands(socket, cookie, display.screen)
    if (!setup) {
      socket.destroy()
      return undefined
    }
    const connection = new X11Connection(socket, setup)
    // Attached only after a successful handshake, so a failed attempt gives undefined without
    // calling `onClose`.
    socket.once('close', onClose)
    // Waiting here lets `atom` answer synchronously later. A name whose request failed stays
    // unknown and gives 0.
    await Promise.all(atomNames.map(name => connection.#intern(name)))
    return connection
  }

  atom(name: AtomName): number {
    return this.#atoms.get(name) ?? 0
  }

  /** Sends a request that has no reply. Errors are ignored, for example if the window no longer exists. */
  send(code: number, data: number, ...parts: Buffer[]): void {
    if (this.#closed) return
    const body = Buffer.concat(parts)
    // The length field counts units of four bytes, so the body is filled up with zeros. Asking for
    // the atom `WINDOW` has a body of 4 + 6 = 10 bytes, padded to 12. With the header that makes
    // 16 bytes, and the field says 4.
    const length = 4 + Math.ceil(body.length / 4) * 4
    const request = Buffer.alloc(length)
    request.writeUInt8(code, 0)
    request.writeUInt8(data, 1)
    request.writeUInt16LE(length / 4, 2)
    body.copy(request, 4)
    // Replies carry only 16 bits of the number, so the count wraps from 65535 to 0 as well.
    this.#sequence = (this.#sequence + 1) & 0xffff
    this.#socket.write(request)
  }

  /** Undefined if the server refused, or if the connection ended. */
  ask(code: number, data: number, ...parts: Buffer[]): Promise<Buffer | undefined> {
    // Without this check, `send` would do nothing and the promise would wait for an answer that
    // can't come.
    if (this.#closed) return Promise.resolve(undefined)
    this.send(code, data, ...parts)
    const release = this.hold()
    return new Promise(resolve => {
      // `send` has just raised the number and no reply can be handled before this code returns, so
      // it still belongs to this request.
      this.#waiting.set(this.#sequence, reply => {
        release()
        resolve(reply)
      })
    })
  }

  /** Keeps the process alive until the returned function is called. The connection alone doesn't. */
  hold(): () => void {
    if (this.#holds++ === 0) this.#socket.ref()
    // Each release counts once, even if it is called again. Otherwise a second call would take
    // away somebody else's hold.
    let held = true
    return () => {
      if (!held) return
      held = false
      if (--this.#holds === 0) this.#socket.unref()
    }
  }

  onEvent(listener: EventListener): Unsubscribe {
    this.#listeners.add(listener)
    return () => this.#listeners.delete(listener)
  }

  /** Subscribes to a window's events by their mask. This replaces any earlier mask. */
  select(window: number, mask: number): void {
    // This flag says which attribute follows. A `mask` of 0 ends the subscription.
    const eventMask = 0x800
    this.send(opcode.changeWindowAttributes, 0, words(window, eventMask, mask))
  }

  setNumbers(window: number, property: AtomName, type: AtomName, values: number[]): void {
    const replace = 0
    this.send(
      opcode.changeProperty,
      replace,
      words(window, this.atom(property), this.atom(type), 32, values.length, ...values),
    )
  }

  setText(window: number, property: AtomName, text: string): void {
    const replace = 0
    const bytes = Buffer.from(text)
    this.send(
      opcode.changeProperty,
      replace,
      words(window, this.atom(property), this.atom('UTF8_STRING'), 8, bytes.length),
      bytes,
    )
  }

  async numbers(window: number, property: AtomName): Promise<number[]> {
    const reply = await this.#property(window, property)
    // Byte 1 holds the bits per value. It is 0 for a property that doesn't exist, so a missing
    // property, another format and a failed request all give an empty list.
    if (reply?.readUInt8(1) !== 32) return []
    return Array.from({ length: reply.readUInt32LE(16) }, (_, i) => reply.readUInt32LE(32 + i * 4))
  }

  /** Reads a property with several texts, each followed by a NUL character. */
  async texts(window: number, property: AtomName): Promise<string[]> {
    const reply = await this.#property(window, property)
    if (reply?.readUInt8(1) !== 8) return []
    // Latin-1 keeps one character for each byte, so a caller that expects UTF-8 must decode the
    // text again. Empty texts are dropped, which moves later ones forward.
    return reply
      .toString('latin1', 32, 32 + reply.readUInt32LE(16))
      .split('\0')
      .filter(text => text !== '')
  }

  /** Sends a request about a window to the window manager. */
  tellManager(window: number, message: AtomName, values: number[]): void {
    const clientMessage = 33
    // An event has exactly 32 bytes: 4 here, 8 for window and message, and 20 for the five values.
    // Missing values become 0, and further ones are left out.
    const event = Buffer.concat([
      Buffer.of(clientMessage, 32, 0, 0),
      words(window, this.atom(message), ...Array.from({ length: 5 }, (_, i) => values[i] ?? 0)),
    ])
    const substructureNotifyAndRedirect = 0x180000
    this.send(opcode.sendEvent, 0, words(this.root, substructureNotifyAndRedirect), event)
  }

  close(): void {
    this.#socket.destroy()
    // The socket reports its end only later, so waiting requests are answered now. The second call
    // on `close` finds nothing left to answer.
    this.#end()
  }

  #property(window: number, property: AtomName): Promise<Buffer | undefined> {
    const anyType = 0
    // Equals 262,144 bytes; a longer property is cut off there.
    const longestInWords = 0x10000
    return this.ask(opcode.getProperty, 0, words(window, this.atom(property), anyType, 0, longestInWords))
  }

  async #intern(name: AtomName): Promise<void> {
    const text = Buffer.from(name)
    const reply = await this.ask(opcode.internAtom, 0, halves(text.length, 0), text)
    if (reply) this.#atoms.set(name, reply.readUInt32LE(8))
  }

  #receive(data: Buffer): void {
    // A chunk can end in the middle of a message or contain several, so the remainder is kept for
    // the next call.
    this.#received = Buffer.concat([this.#received, data])
    while (this.#received.length >= 32) {
      // The highest bit marks events that another client sent. Without the mask, such a
      // `configure` event would arrive as 150 instead of 22.
      const type = this.#received.readUInt8(0) & 0x7f
      const hasMore = type === replyType.reply || type === replyType.genericEvent
      // Messages have 32 bytes, but these two kinds can be longer and give the excess in units of
      // four bytes. A reply with 2 in that field takes 32 + 8 = 40 bytes.
      const length = 32 + (hasMore ? this.#received.readUInt32LE(4) * 4 : 0)
      if (this.#received.length < length) return
      const message = this.#received.subarray(0, length)
      this.#received = this.#received.subarray(length)
      if (type !== replyType.reply && type !== replyType.error) {
        // Goes through a copy, because listeners may unsubscribe while they are being called.
        for (const listener of [...this.#listeners]) listener(type, message)
        continue
      }
      const sequence = message.readUInt16LE(2)
      const answer = this.#waiting.get(sequence)
      this.#waiting.delete(sequence)
      // An error answers its request with undefined. Errors of requests made with `send` find
      // nobody waiting and are dropped.
      answer?.(type === replyType.reply ? message : undefined)
    }
  }

  #end(): void {
    this.#closed = true
    const waiting = [...this.#waiting.values()]
    this.#waiting.clear()
    for (const answer of waiting) answer(undefined)
  }
}

/** Packs 32-bit numbers for a request. */
export function words(...values: number[]): Buffer {
  const bytes = Buffer.alloc(values.length * 4)
  values.forEach((value, i) => {
    // Makes negative numbers unsigned, because the write would throw for them: -1 becomes
    // 4294967295.
    bytes.writeUInt32LE(value >>> 0, i * 4)
  })
  return bytes
}

/** Packs 16-bit numbers for a request, including negative ones. */
export function halves(...values: number[]): Buffer {
  const bytes = Buffer.alloc(values.length * 2)
  values.forEach((value, i) => {
    bytes.writeUInt16LE(value & 0xffff, i * 2)
  })
  return bytes
}

interface DisplayName {
  host: string
  number: number
  screen: number
}

function parseDisplay(text: string): DisplayName | undefined {
  // Examples: `:0` is the local display 0, and `localhost:10.0` is display 10 on port 6010. The
  // screen is 0 if it is left out.
  const match = /^(?:[a-z]+\/)?([^/]*):(\d+)(?:\.(\d+))?$/.exec(text)
  if (!match) return undefined
  const [, host = '', number = '0', screen = '0'] = match
  return { host: host === 'unix' ? '' : host, number: Number(number), screen: Number(screen) }
}

const cookieName = 'MIT-MAGIC-COOKIE-1'

/**
 * Reads the cookie that allows this user's programs to connect. Its file has one record for each display: an
 * address family, followed by address, display number, method and data, each with its length first.
 */
async function readCookie(display: number): Promise<Buffer | undefined> {
  const path = process.env.XAUTHORITY || join(homedir(), '.Xauthority')
  // An unreadable file counts as empty. The connection is then tried without a cookie.
  const file = await readFile(path).catch(() => Buffer.alloc(0))
  const matching: { isOurs: boolean; data: Buffer }[] = []
  const [localFamily, anyFamily] = [256, 0xffff]
  let at = 0
  while (at + 2 <= file.length) {
    // Numbers in this file are big-endian, unlike those in the messages, for which `shakeHands`
    // chooses little-endian.
    const family = file.readUInt16BE(at)
    at += 2
    const fields: Buffer[] = []
    for (let i = 0; i < 4 && at + 2 <= file.length; i++) {
      const end = at + 2 + file.readUInt16BE(at)
      fields.push(file.subarray(at + 2, end))
      at = end
    }
    const [address, number, method, data] = fields
    // Also skips a record that is cut off at the end of the file, since some of its fields are
    // missing.
    if (!address || !number || !data || method?.toString() !== cookieName) continue
    // A record without a display number is valid for every display.
    if (number.length > 0 && number.toString() !== String(display)) continue
    // Connections to other computers leave their cookies in the same file.
    const isOurs = family === anyFamily || (family === localFamily && address.toString() === hostname())
    matching.push({ isOurs, data })
  }
  return (matching.find(entry => entry.isOurs) ?? matching[0])?.data
}

interface Setup {
  root: number
  firstId: number
  rest: Buffer
}

function shakeHands(socket: Socket, cookie: Buffer | undefined, screen: number): Promise<Setup | undefined> {
  return new Promise(resolve => {
    let received = Buffer.alloc(0)
    const finish = (setup?: Setup) => {
      clearTimeout(timer)
      socket.off('data', onData)
      resolve(setup)
    }
    const onData = (chunk: Buffer) => {
      received = Buffer.concat([received, chunk])
      if (received.length < 8) return
      // The answer starts with 8 bytes, and the last two give the length of the rest in units of
      // four bytes.
      const length = 8 + received.readUInt16LE(6) * 4
      if (received.length < length) return
      const accepted = received.readUInt8(0) === 1
      finish(
        accepted ? readSetup(received.subarray(0, length), received.subarray(length), screen) : undefined,
      )
    }
    const timer = setTimeout(finish, CONNECT_TIMEOUT_MS)
    socket.on('data', onData)
    // Stays attached after the handshake, because Node throws a socket error that has no listener.
    socket.on('error', () => finish())
    socket.once('close', () => finish())
    socket.once('connect', () => {
      const method = Buffer.from(cookie ? cookieName : '')
      const data = cookie ?? Buffer.alloc(0)
      const littleEndian = 0x6c
      const version = [11, 0]
      socket.write(
        Buffer.concat([
          Buffer.of(littleEndian, 0),
          halves(...version, method.length, data.length, 0),
          padded(method),
          padded(data),
        ]),
      )
    })
  })
}

function padded(bytes: Buffer): Buffer {
  // Gives the bytes missing to a multiple of four: -18 & 3 is 2, and -20 & 3 is 0.
  return Buffer.concat([bytes, Buffer.alloc(-bytes.length & 3)])
}

/** Before the number that we need come the vendor's name, the pixel formats and the earlier screens. */
function readSetup(setup: Buffer, rest: Buffer, screen: number): Setup {
  const vendorLength = setup.readUInt16LE(24)
  const screens = setup.readUInt8(28)
  const formats = setup.readUInt8(29)
  let at = 40 + Math.ceil(vendorLength / 4) * 4 + formats * 8
  // A screen number that is too high ends at the last screen.
  for (let i = 0; i < Math.min(screen, screens - 1); i++) {
    let depths = setup.readUInt8(at + 39)
    at += 40
    // Each depth has 8 bytes and 24 for each of its visuals, so one with two visuals takes 56. The
    // screens differ in length and must be walked one by one.
    for (; depths > 0; depths--) at += 8 + setup.readUInt16LE(at + 2) * 24
  }
  return { root: setup.readUInt32LE(at), firstId: setup.readUInt32LE(12), rest }
}
