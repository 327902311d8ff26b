/**
 * Asks game servers for their status, as the game's own server list does. Nothing is remembered between
 * calls.
 */
import { promises as dns } from 'node:dns'
import { isIP } from 'node:net'
import { setTimeout as sleep } from 'node:timers/promises'
import { domainToASCII } from 'node:url'
import { LIMITS } from '../../../../shared/constants.js'
import type {
  PingErrorCode,
  PingResult,
  ServerPlayers,
  ServerStatus,
} from '../../../../shared/records/servers.js'
import { addressProblem, DEFAULT_PORT, sanitiseHost } from '../../../../shared/server-address.js'
import { codeOf } from '../../../util/errors.js'
import { GameServerSocket, MAX_STATUS_CHARACTERS, TOO_LONG, tooLong } from './game-server-socket.js'
import { motdOf, normaliseStatus } from './status-text.js'

export {
  addressProblem,
  DEFAULT_PORT,
  parseAddress,
  sanitiseHost,
} from '../../../../shared/server-address.js'
export { parseChat, toPlainText } from './status-text.js'

export interface PingTarget {
  host: string
  /** The game's default port counts as missing: then the port from the host's SRV record is used. */
  port?: number | string
  /** Set to false to ignore the host's SRV record. */
  srv?: boolean
}

export interface PingOptions {
  /** Limit for each connection. */
  timeoutMs?: number
  /** Protocol version of the game, because some servers answer each version differently. */
  protocol?: number
}

interface Answer {
  status: ServerStatus
  latencyMs: number
}

const PROTOCOL = 769
const HIGHEST_PORT = 65_535
const SRV_LIMIT_MS = 2500
/** Some servers never answer the last packet. Then the time until their first answer counts. */
const PONG_LIMIT_MS = 1500
/** Id of the packet that ends a connection. Servers before 1.7 answer with it. */
const KICK = 0xff
const STATUS_REQUEST = Buffer.of(1, 0)
const NOBODY: ServerPlayers = { online: 0, max: 0, sample: [] }
/** Endings of names that only exist in a home or office network. */
const PRIVATE_NAME = /\.(local|lan|home|internal|localdomain|home\.arpa)\.?$/

const ERROR_CODES = new Map<unknown, PingErrorCode>([
  ['ETIMEDOUT', 'TimedOut'],
  ['ENOTFOUND', 'NameNotResolved'],
  ['EAI_AGAIN', 'NameNotResolved'],
  ['ECONNREFUSED', 'ConnectionRefused'],
])

/** Never rejects: for a server that can't be reached, the result says why. */
export async function ping(target: PingTarget, options: PingOptions = {}): Promise<PingResult> {
  const { timeoutMs = LIMITS.pingTimeoutMs, protocol = PROTOCOL } = options
  const host = sanitiseHost(target.host)
  if (host === '') return offline('InvalidAddress', addressProblem(host) ?? '')

  const given = Number(target.port)
  const isOwnPort = given >= 1 && given <= HIGHEST_PORT && given !== DEFAULT_PORT
  // Like the game, which asks for the real address only if the player has typed no port.
  const record = target.srv === false || isOwnPort ? undefined : await lookupSrv(host)
  const place = {
    host,
    port: isOwnPort ? given : (record?.port ?? DEFAULT_PORT),
    address: record?.host ?? host,
    resolvedViaSrv: record !== undefined,
  }
  const name = asciiName(place.address)
  const online = ({ status, latencyMs }: Answer, extra: { legacy?: true } = {}): PingResult => ({
    online: true,
    ...place,
    ...extra,
    latencyMs: Math.round(latencyMs),
    checkedAt: Date.now(),
    ...status,
  })

  const wire = new GameServerSocket(name, place.port, timeoutMs)
  try {
    return online(await requestStatus(wire, handshake(asciiName(host), place.port, protocol)))
  } catch (error) {
    if (codeOf(error) === TOO_LONG) {
      const reason = `${host} answered, but said more about itself than the game accepts.`
      return { ...offline('Unreachable', reason), ...place }
    }
    // If there was no connection at all, the older kind of ping would only fail in the same way.
    if (wire.wasConnected) {
      const answer = await legacyPing(name, place.port, timeoutMs).catch(() => undefined)
      if (answer) return online(answer, { legacy: true })
    }
    const code = ERROR_CODES.get(codeOf(error)) ?? 'Unreachable'
    const isOther = code === 'Unreachable' && wire.answeredAt > 0
    const reason = isOther ? `${host} answered, but not like a game server.` : describePingError(code, host)
    return { ...offline(code, reason), ...place }
  } finally {
    wire.close()
  }
}

/** Writes 32 bits in groups of seven, the lowest first. Negative numbers take five bytes. */
export function writeVarInt(value: number): Buffer {
  const bytes: number[] = []
  let rest = value >>> 0
  while (rest > 127) {
    bytes.push((rest & 127) | 128)
    rest >>>= 7
  }
  return Buffer.of(...bytes, rest)
}

/** Null if the bytes end before the number does. */
export function readVarInt(bytes: Uint8Array, offset = 0): { value: number; size: number } | null {
  let value = 0
  for (let size = 0; size < 5; size += 1) {
    const byte = bytes[offset + size]
    if (byte === undefined) return null
    value |= (byte & 127) << (7 * size)
    if (byte < 128) return { value, size: size + 1 }
  }
  throw new Error('The server sent a number that is too long.')
}

function handshake(host: string, port: number, protocol: number): Buffer {
  const name = Buffer.from(host)
  const body = Buffer.concat([
    writeVarInt(0),
    writeVarInt(protocol),
    writeVarInt(name.length),
    name,
    Buffer.of(port >> 8, port & 255),
    writeVarInt(1),
  ])
  return Buffer.concat([writeVarInt(body.length), body, STATUS_REQUEST])
}

async function requestStatus(wire: GameServerSocket, greeting: Buffer): Promise<Answer> {
  await wire.connected()
  const asked = performance.now()
  wire.send(greeting)
  const body = await takePacket(wire, 0)
  const length = readVarInt(body)
  if (!length) throw new Error('The server sent no text.')
  const text = body.subarray(length.size, length.size + Math.max(0, length.value)).toString()
  if (text.length > MAX_STATUS_CHARACTERS) throw tooLong()
  const status = normaliseStatus(JSON.parse(text))
  return { status, latencyMs: (await pingPong(wire)) ?? wire.answeredAt - asked }
}

/** How long the server takes to return a number, in ms; undefined if it doesn't. */
async function pingPong(wire: GameServerSocket): Promise<number | undefined> {
  const sent = performance.now()
  const number = Buffer.alloc(8)
  number.writeDoubleBE(sent)
  wire.send(Buffer.concat([writeVarInt(9), writeVarInt(1), number]))
  const pong = takePacket(wire, 1).then(
    () => performance.now() - sent,
    () => undefined,
  )
  return Promise.race([pong, sleep(PONG_LIMIT_MS, undefined, { ref: false })])
}

/** The content of the next packet, which must have this id. */
async function takePacket(wire: GameServerSocket, id: number): Promise<Buffer> {
  const packet = await wire.take(await takeVarInt(wire))
  const found = readVarInt(packet)
  if (found?.value !== id) throw new Error(`The server sent packet ${found?.value}, not ${id}.`)
  return packet.subarray(found.size)
}

async function takeVarInt(wire: GameServerSocket): Promise<number> {
  let bytes = Buffer.alloc(0)
  for (;;) {
    bytes = Buffer.concat([bytes, await wire.take(1)])
    const number = readVarInt(bytes)
    if (number) return number.value
  }
}

/** A status request for servers before 1.7. */
async function legacyPing(host: string, port: number, timeoutMs: number): Promise<Answer> {
  const wire = new GameServerSocket(host, port, timeoutMs)
  try {
    await wire.connected()
    const asked = performance.now()
    wire.send(Buffer.of(254, 1))
    const head = await wire.take(3)
    if (head[0] !== KICK) throw new Error('This isn’t the answer of a game server.')
    const text = (await wire.take(head.readUInt16BE(1) * 2)).swap16().toString('utf16le')
    const [name, message, online, max] = readLegacy(text)
    return {
      latencyMs: wire.answeredAt - asked,
      status: {
        version: { name, protocol: null },
        players: { online: Number(online) || 0, max: Number(max) || 0, sample: [] },
        motd: motdOf(message),
        favicon: null,
        enforcesSecureChat: false,
        previewsChat: false,
      },
    }
  } finally {
    wire.close()
  }
}

/**
 * Version, message, players and their limit. Servers before 1.4 send no version and separate the rest with §.
 */
function readLegacy(text: string): [string | null, string, unknown, unknown] {
  const [marker, , name, message = name, online, max] = text.replace(/^\0+/, '').split('\0')
  if (name !== undefined) return [name, message ?? '', online, max]
  const [, ...old] = /^(.*)§(\d+)§(\d+)$/s.exec(marker ?? '') ?? []
  if (old.length === 0) throw new Error('This isn’t the answer of a game server.')
  return [null, old[0] ?? '', old[1], old[2]]
}

/** The host and port in the SRV record; undefined if there is none, or if the name server takes too long. */
export async function lookupSrv(host: string): Promise<{ host: string; port: number } | undefined> {
  if (isIP(host) || host.includes(':')) return undefined
  const question = dns.resolveSrv(`_minecraft._tcp.${asciiName(host)}`).catch(() => [])
  const records = (await Promise.race([question, sleep(SRV_LIMIT_MS, undefined, { ref: false })])) ?? []
  const [first] = records.sort((a, b) => a.priority - b.priority || b.weight - a.weight)
  const name = first?.name.replace(/\.$/, '')
  // A name server can answer anything. An empty name would lead to this computer.
  return first && name && !addressProblem(name) ? { host: name, port: first.port } : undefined
}

/** DNS needs names in other alphabets in a special form. */
function asciiName(host: string): string {
  return isIP(host) ? host : domainToASCII(host) || host
}

function offline(errorCode: PingErrorCode, error: string): PingResult {
  return { online: false, error, errorCode, checkedAt: Date.now(), players: { ...NOBODY } }
}

function describePingError(code: PingErrorCode, host: string): string {
  if (code === 'TimedOut') return `${host} did not answer in time. It may be down.`
  if (code === 'ConnectionRefused') return `${host} refused the connection. It may be off.`
  if (code !== 'NameNotResolved') return `No game server can be reached at ${host}.`
  return PRIVATE_NAME.test(host)
    ? `${host} was not found. Names that end like this only work inside one home or office.`
    : `${host} was not found. Check the spelling and your connection.`
}
