/** Answers the DNS lookups that the launcher makes before it contacts a game server. */
import { createSocket } from 'node:dgram'
import { once } from 'node:events'

export interface SrvRecord {
  priority?: number
  weight?: number
  port: number
  target: string
}

export interface DnsServer {
  /** Pass it to `dns.setServers`. */
  readonly address: string
  /** All names that were requested. */
  readonly asked: string[]
  close(): void
}

const NAME_ERROR = 3
const SRV = 33

/** `names` has the records of each name. A name with null never gets a reply, and all others don't exist. */
export async function startDnsServer(names: Record<string, readonly SrvRecord[] | null>): Promise<DnsServer> {
  const asked: string[] = []
  const socket = createSocket('udp4')
  socket.on('message', (question, { port, address }) => {
    const { name, end } = readName(question, 12)
    const records = names[name]
    asked.push(name)
    if (records === null) return
    const head = Buffer.from(question.subarray(0, end + 4))
    const isKnown = records !== undefined && question.readUInt16BE(end) === SRV
    head.writeUInt16BE(0x8180 + (isKnown ? 0 : NAME_ERROR), 2)
    head.writeUInt16BE(isKnown ? records.length : 0, 6)
    head.fill(0, 8, 12)
    const answers = isKnown ? records.map(srvAnswer) : []
    socket.send(Buffer.concat([head, ...answers]), port, address)
  })
  socket.bind(0, '127.0.0.1')
  await once(socket, 'listening')
  return { address: `127.0.0.1:${socket.address().port}`, asked, close: () => socket.close() }
}

function srvAnswer({ priority = 0, weight = 0, port, target }: SrvRecord): Buffer {
  const data = Buffer.concat([numbers(priority, weight, port), writeName(target)])
  // Refers to the name in the question, which begins after twelve bytes.
  return Buffer.concat([numbers(0xc00c, SRV, 1, 0, 60, data.length), data])
}

function numbers(...values: number[]): Buffer {
  const bytes = Buffer.alloc(values.length * 2)
  for (const [index, value] of values.entries()) bytes.writeUInt16BE(value, index * 2)
  return bytes
}

function writeName(name: string): Buffer {
  const labels = name.split('.').map(label => Buffer.concat([Buffer.of(label.length), Buffer.from(label)]))
  return Buffer.concat([...labels, Buffer.of(0)])
}

function readName(bytes: Buffer, start: number): { name: string; end: number } {
  const labels: string[] = []
  let at = start
  for (let length = bytes[at] ?? 0; length > 0; length = bytes[at] ?? 0) {
    labels.push(bytes.subarray(at + 1, at + 1 + length).toString())
    at += length + 1
  }
  return { name: labels.join('.').toLowerCase(), end: at + 1 }
}
