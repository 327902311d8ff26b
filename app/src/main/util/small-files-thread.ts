/** A thread of `SmallFileFetcher`. Nobody waits for it, so it reads and writes files without detours. */
import { createHash } from 'node:crypto'
import {
  closeSync,
  mkdirSync,
  openSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writevSync,
} from 'node:fs'
import { connect as connectPlain, type Socket } from 'node:net'
import { dirname } from 'node:path'
import { connect as connectSecure } from 'node:tls'
import { parentPort, threadId } from 'node:worker_threads'
import { APP } from '../../shared/constants.js'
import type { Batch, BatchResult, SmallFile } from './small-files.js'

/** A file in the pieces it came in. */
type Body = Buffer[]

interface Answer {
  /** Undefined when something else than the file came, or nothing. */
  resolve: (body: Body | undefined) => void
  head: Buffer
  headIsRead: boolean
  body: Body
  missingBytes: number
}

const IDLE_MS = 15_000
const MAX_HEAD_BYTES = 16 * 1024
const HEAD_END = '\r\n\r\n'
const connections = new Map<number, Connection>()
const folders = new Set<string>()

parentPort?.on('message', async (message: Batch | 'close') => {
  // Messages come between two files, so none is left half written.
  if (message === 'close') process.exit()
  const { connection, files } = message
  const result = await fetchAll(connection, files)
  parentPort?.postMessage({ connection, ...result })
})

/** Gives up at the first file that doesn't come as expected: the next ones would hardly fare better. */
async function fetchAll(connection: number, files: readonly SmallFile[]): Promise<BatchResult> {
  const cached: number[] = []
  const left: number[] = []
  for (const [index, file] of files.entries()) (isInPlace(file) ? cached : left).push(index)
  const wanted = left.flatMap(index => files[index] ?? [])
  let done = 0
  let coming = wanted[0] && get(connection, wanted[0])
  for (const file of wanted) {
    const body = await coming
    if (!body || digestOf(body) !== file.sha1) break
    // The server prepares the next file while this one is written.
    const next = wanted[done + 1]
    coming = next && get(connection, next)
    if (!save(file, body)) break
    done += 1
  }
  if (done < wanted.length) connections.get(connection)?.close()
  return { cached, left: left.slice(done) }
}

function isInPlace({ dest, size, sha1 }: SmallFile): boolean {
  try {
    if (statSync(dest, { throwIfNoEntry: false })?.size !== size) return false
    return digestOf([readFileSync(dest)]) === sha1
  } catch {
    return false
  }
}

function digestOf(body: Body): string {
  const digest = createHash('sha1')
  for (const piece of body) digest.update(piece)
  return digest.digest('hex')
}

/** False when the disk refuses; the ordinary download then finds out why. */
function save({ dest, size }: SmallFile, body: Body): boolean {
  const folder = dirname(dest)
  const partial = `${dest}.${threadId}.part`
  try {
    if (!folders.has(folder)) mkdirSync(folder, { recursive: true })
    folders.add(folder)
    if (!write(partial, body, size)) throw new Error('The disk took only a part of the file.')
    renameSync(partial, dest)
    return true
  } catch {
    rmSync(partial, { force: true })
    return false
  }
}

function write(path: string, body: Body, size: number): boolean {
  const file = openSync(path, 'w')
  try {
    return writevSync(file, body) === size
  } finally {
    closeSync(file)
  }
}

async function get(connection: number, { url, size }: SmallFile): Promise<Body | undefined> {
  const { origin, host, pathname, search } = new URL(url)
  const request = `GET ${pathname}${search} HTTP/1.1\r\nhost: ${host}\r\nuser-agent: ${APP.userAgent}${HEAD_END}`
  const known = connections.get(connection)
  if (known?.origin === origin && known.isOpen) {
    const body = await known.send(request, size)
    // Servers close connections that were quiet for a while, maybe just as they are used again.
    if (body || known.hasAnswered) return body
  }
  known?.close()
  const fresh = new Connection(origin)
  connections.set(connection, fresh)
  return fresh.send(request, size)
}

/** One request at a time. Understands only a complete file of the expected size, and closes at all else. */
class Connection {
  readonly origin: string
  /** Whether any part of an answer to the latest request has come. */
  hasAnswered = false
  readonly #socket: Socket
  #answer: Answer | undefined

  constructor(origin: string) {
    this.origin = origin
    const { protocol, hostname, port } = new URL(origin)
    const host = hostname.replace(/^\[|\]$/g, '')
    this.#socket =
      protocol === 'https:'
        ? connectSecure({ host, port: Number(port || 443), servername: host })
        : connectPlain({ host, port: Number(port || 80) })
    this.#socket.setNoDelay(true)
    this.#socket.setTimeout(IDLE_MS, () => this.close())
    this.#socket.on('data', (chunk: Buffer) => this.#take(chunk))
    this.#socket.on('error', () => this.close())
    this.#socket.on('close', () => this.close())
  }

  get isOpen(): boolean {
    return this.#socket.writable
  }

  send(request: string, size: number): Promise<Body | undefined> {
    this.hasAnswered = false
    return new Promise(resolve => {
      this.#answer = { resolve, head: Buffer.alloc(0), headIsRead: false, body: [], missingBytes: size }
      this.#socket.write(request, 'latin1')
    })
  }

  close(): void {
    this.#socket.destroy()
    this.#answer?.resolve(undefined)
    this.#answer = undefined
  }

  #take(chunk: Buffer): void {
    this.hasAnswered = true
    const answer = this.#answer
    if (!answer || !read(answer, chunk)) {
      this.close()
    } else if (answer.headIsRead && answer.missingBytes === 0) {
      this.#answer = undefined
      answer.resolve(answer.body)
    }
  }
}

/** Adds what has come to the answer. False when it can't become the file any more. */
function read(answer: Answer, chunk: Buffer): boolean {
  let piece = chunk
  if (!answer.headIsRead) {
    answer.head = answer.head.length === 0 ? chunk : Buffer.concat([answer.head, chunk])
    const end = answer.head.indexOf(HEAD_END)
    if (end === -1) return answer.head.length < MAX_HEAD_BYTES
    if (!announcesFile(answer.head.toString('latin1', 0, end + 2), answer.missingBytes)) return false
    answer.headIsRead = true
    piece = answer.head.subarray(end + HEAD_END.length)
  }
  answer.body.push(piece)
  answer.missingBytes -= piece.length
  return answer.missingBytes >= 0
}

function announcesFile(head: string, size: number): boolean {
  const length = /\r\ncontent-length: *(\d+) *\r\n/i.exec(head)?.[1]
  if (!head.startsWith('HTTP/1.1 200') || Number(length) !== size) return false
  return !/\r\n(?:transfer|content)-encoding:/i.test(head)
}
