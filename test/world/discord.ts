/**
 * Takes the place of Discord on a player's computer, and is as strict: it expects a greeting first, limits
 * texts, and refuses repeated nonces, with the same replies as the real one.
 */
import { createServer, type Socket } from 'node:net'
import { setTimeout as sleep } from 'node:timers/promises'

export interface StandInDiscord {
  /** Every activity that was shown, in order; null if it was cleared. */
  activities: Record<string, unknown>[]
  refusals: string[]
  /** Ends all connections, as if Discord were closed. */
  drop(): void
  close(): Promise<void>
}

export async function playDiscord(path: string, clientId: string): Promise<StandInDiscord> {
  const activities: Record<string, unknown>[] = []
  const refusals: string[] = []
  const sockets = new Set<Socket>()
  const server = createServer(socket => {
    sockets.add(socket)
    socket.once('close', () => sockets.delete(socket))
    socket.on('error', () => {})
    const nonces = new Set<unknown>()
    let greeted = false
    let sent = Promise.resolve()
    let rest = Buffer.alloc(0)
    const send = (opcode: number, payload: object) => {
      const body = Buffer.from(JSON.stringify(payload))
      const head = Buffer.alloc(8)
      head.writeUInt32LE(opcode, 0)
      head.writeUInt32LE(body.length, 4)
      // Sent in pieces that end inside the length and inside the text, because that can happen on any socket.
      const whole = Buffer.concat([head, body])
      sent = sent.then(async () => {
        for (const piece of [whole.subarray(0, 6), whole.subarray(6, 12), whole.subarray(12)]) {
          if (socket.writable) socket.write(piece)
          await sleep(5)
        }
      })
    }
    const refuse = (opcode: number, payload: object, reason: string) => {
      refusals.push(reason)
      send(opcode, payload)
    }
    const answer = (opcode: number, payload: Record<string, unknown>) => {
      if (!greeted) {
        if (opcode !== 0 || payload.v !== 1 || payload.client_id !== clientId) {
          refuse(2, { code: 4000, message: 'Invalid Client ID' }, 'handshake')
          return
        }
        greeted = true
        send(1, {
          cmd: 'DISPATCH',
          data: { v: 1, user: { id: '1', username: 'anna' } },
          evt: 'READY',
          nonce: null,
        })
        return
      }
      if (opcode === 3) {
        send(4, payload)
        return
      }
      const { cmd, args, nonce } = payload
      const problem = nonces.has(nonce) || typeof nonce !== 'string' ? 'nonce' : problemOf(cmd, Object(args))
      nonces.add(nonce)
      if (problem) refuse(1, { cmd, data: { code: 4000, message: problem }, evt: 'ERROR', nonce }, problem)
      else {
        activities.push(Object(args).activity)
        send(1, { cmd, data: Object(args).activity, evt: null, nonce })
      }
    }
    socket.on('data', piece => {
      rest = Buffer.concat([rest, piece])
      while (rest.length >= 8 && rest.length >= 8 + rest.readUInt32LE(4)) {
        const length = rest.readUInt32LE(4)
        const opcode = rest.readUInt32LE(0)
        const payload = JSON.parse(rest.toString('utf8', 8, 8 + length))
        rest = rest.subarray(8 + length)
        answer(opcode, payload)
      }
    })
  })
  await new Promise<void>(resolve => server.listen(path, resolve))
  return {
    activities,
    refusals,
    drop: () => {
      for (const socket of sockets) socket.destroy()
    },
    close: () =>
      new Promise(resolve => {
        for (const socket of sockets) socket.destroy()
        server.close(() => resolve())
      }),
  }
}

function problemOf(command: unknown, { pid, activity }: Record<string, unknown>): string | undefined {
  if (command !== 'SET_ACTIVITY') return 'command'
  if (typeof pid !== 'number') return 'pid'
  if (activity === null) return undefined
  const { details, state, timestamps } = Object(activity)
  for (const [name, text] of Object.entries({ details, state })) {
    if (text === undefined) continue
    if (typeof text !== 'string' || text.length < 2 || Buffer.byteLength(text) > 128) return name
  }
  const { start } = Object(timestamps)
  // A time in milliseconds would be thousands of years in the future.
  return start !== undefined && !(Number.isInteger(start) && start < 1e11) ? 'timestamps' : undefined
}
