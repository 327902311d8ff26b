/** A connection to Discord on this computer. */
import { connect, type Socket } from 'node:net'
import { join } from 'node:path'
import { messageOf } from '../../util/errors.js'
import { randomId } from '../../util/hash.js'
import { fieldsOf } from '../../util/json.js'
import { logger } from '../../util/logger.js'
import { encodeFrame, FrameReader, OPCODE } from './frames.js'

/**
 * Discord numbers its sockets, so `endpoints` tries the suffixes 0 to 9.
 */
const SOCKETS = 10
const READY_MS = 5000

const log = logger.scope('presence')

/** Sockets on which Discord may listen, the likeliest first. */
export function endpoints(): string[] {
  const { PELTO_DISCORD_IPC_PREFIX, XDG_RUNTIME_DIR, TMPDIR, TMP, TEMP } = process.env
  // Uses `||`, so a variable that is set but empty falls through to the next. With
  // `/run/user/1000` the first endpoint is `/run/user/1000/discord-ipc-0`, the last ends in 9.
  const folder = XDG_RUNTIME_DIR || TMPDIR || TMP || TEMP || '/tmp'
  const prefix =
    PELTO_DISCORD_IPC_PREFIX ||
    (process.platform === 'win32' ? String.raw`\\?\pipe\discord-ipc-` : join(folder, 'discord-ipc-'))
  return Array.from({ length: SOCKETS }, (_, number) => `${prefix}${number}`)
}

export class Connection {
  readonly #socket: Socket
  readonly #reader = new FrameReader()
  /** Called once, however the connection ends. */
  onClose: () => void = () => {}
  /**
   * Set by `open` for the handshake. A later READY calls it again without effect, because its
   * promise is already settled.
   */
  #ready: (() => void) | undefined
  #refused: string | undefined

  private constructor(socket: Socket) {
    this.#socket = socket
    // An open socket alone must not keep the process running.
    socket.unref()
    socket.on('data', piece => this.#receive(piece))
    // Without a listener, Node would throw a socket's error as an uncaught exception. The cleanup
    // is left to `close`, which follows.
    socket.on('error', error => log.debug(`The connection to Discord broke off: ${messageOf(error)}`))
    // Looks up `onClose` only when the socket closes, so a handler assigned later still counts.
    socket.once('close', () => this.onClose())
  }

  /** Undefined if Discord doesn't listen there, or refuses this application. */
  static async open(endpoint: string, clientId: string): Promise<Connection | undefined> {
    const socket = connect(endpoint)
    const connected = await new Promise<boolean>(resolve => {
      socket.once('connect', () => resolve(true))
      socket.once('error', () => resolve(false))
    })
    if (!connected) return undefined
    const connection = new Connection(socket)
    const greeted = await new Promise<boolean>(resolve => {
      // Three outcomes race here: READY, a closed socket, or five seconds without either. The
      // timer resolves with `false`, its extra argument.
      const timer = setTimeout(resolve, READY_MS, false).unref()
      const answer = (ready: boolean) => {
        clearTimeout(timer)
        resolve(ready)
      }
      connection.#ready = () => answer(true)
      connection.onClose = () => answer(false)
      // Sent last, when both handlers are in place to catch the answer.
      connection.#send(OPCODE.handshake, { v: 1, client_id: clientId })
    })
    // The handshake's handler has done its work. The caller sets its own on the connection it
    // gets.
    connection.onClose = () => {}
    if (greeted) return connection
    if (connection.#refused) log.info(`Discord refuses this launcher: ${connection.#refused}`)
    socket.destroy()
    return undefined
  }

  /** Null clears the activity. */
  setActivity(activity: object | null): void {
    const nonce = randomId()
    this.#send(OPCODE.frame, { cmd: 'SET_ACTIVITY', args: { pid: process.pid, activity }, nonce })
  }

  ping(): void {
    this.#send(OPCODE.ping, { nonce: randomId() })
  }

  /** Closes the connection after everything has been sent. */
  close(): Promise<void> {
    return new Promise(resolve => {
      if (this.#socket.destroyed) resolve()
      else this.#socket.end(resolve)
    })
  }

  #send(opcode: number, payload: object): void {
    // Once the socket is ending or destroyed, messages are dropped silently. A payload over the
    // frame limit still throws, and the caller has to catch that.
    if (this.#socket.writable) this.#socket.write(encodeFrame(opcode, payload))
  }

  #receive(piece: Buffer): void {
    try {
      for (const { opcode, payload } of this.#reader.read(piece)) {
        const fields = fieldsOf(payload)
        if (opcode === OPCODE.ping) this.#send(OPCODE.pong, fields ?? {})
        else if (opcode === OPCODE.close) {
          // Kept before the socket is destroyed, because `open` logs it after the close has ended
          // its wait.
          this.#refused = String(fields?.message)
          this.#socket.destroy()
        } else if (fields?.evt === 'READY') this.#ready?.()
        else if (fields?.evt === 'ERROR')
          log.warn(`Discord could not show this: ${fieldsOf(fields.data)?.message}`)
      }
    } catch (error) {
      log.warn(`A message from Discord could not be read: ${messageOf(error)}`)
      // After an invalid frame the reader can't tell where the next one begins, so the connection
      // is given up.
      this.#socket.destroy()
    }
  }
}
