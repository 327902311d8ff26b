/**
 * A small server on the loopback address that takes the place of outside services. Each route decides whether
 * it answers well, slowly, wrongly or not at all, and every request is recorded.
 *
 * A route for an outside address (`https://piston-meta.mojang.com/mc/…`) behaves like the real service: this
 * process and every launcher that it starts find the name here, over TLS, with compressed replies of unknown
 * length and connections that close now and then. A route for a path is answered without any of that below
 * `origin`.
 */
import { once } from 'node:events'
import {
  createServer,
  type IncomingHttpHeaders,
  type IncomingMessage,
  type OutgoingHttpHeaders,
  type ServerResponse,
} from 'node:http'
import { createServer as createSecureServer } from 'node:https'
import type { Server, Socket } from 'node:net'
import { setTimeout as wait } from 'node:timers/promises'
import { TLSSocket } from 'node:tls'
import { gzipSync } from 'node:zlib'
import { Authority } from './authority.js'
import { Line } from './line.js'
import { changeNames } from './names.js'

export interface Answer {
  /** By default 200. */
  status?: number
  headers?: OutgoingHttpHeaders
  /** Text and bytes are sent unchanged, everything else as JSON. */
  body?: unknown
  /** Delay before the reply's headers. */
  delayMs?: number
  /**
   * Compresses the body for clients that accept that. By default, this is done for documents at outside
   * addresses.
   */
  gzip?: boolean
  /** A wrong length, or none at all. */
  declaredLength?: number | 'none'
  /** Sends the body in pieces of this size, with a pause after each. */
  pace?: { bytes: number; everyMs: number }
  /**
   * Sends only this many bytes of the body, then closes the connection or keeps it open without sending.
   * Without `after`, even the headers aren't sent.
   */
  breaks?: { after?: number; how: 'close' | 'stall' }
}

export interface WorldRequest {
  method: string
  /** Without the query. */
  path: string
  query: URLSearchParams
  headers: IncomingHttpHeaders
  body: Buffer
}

/** One reply for every request, a list of replies of which the last one is repeated, or a function. */
export type Route = Answer | readonly Answer[] | ((request: WorldRequest) => Answer | Promise<Answer>)

export interface World {
  /** `http://127.0.0.1:<port>` */
  readonly origin: string
  /** Every request so far, in order. */
  readonly requests: WorldRequest[]
  /** Number of requests for a path or outside address. */
  count(address: string): number
  /** The address at which the server answers for a path or outside address. */
  url(address: string): string
  /** Sets or replaces the reply. A path that ends in `*` matches all paths with that beginning. */
  route(address: string, answer: Route): void
  /** Gives this reply to every request for an address, until it is called without one. */
  interrupt(address: string, answer?: Answer): void
  /** Signs the certificates for all outside names. It is trusted, unless `startWorld` was told otherwise. */
  readonly authority: Authority
  /** Adds a line in front of the outside names, which can delay, break and hang. */
  addLine(): Promise<Line>
  /** Sets whether the outside names can be found. */
  setOnline(isOnline: boolean): void
  close(): Promise<void>
}

/** `{`, `[` and `<` */
const DOCUMENT_BEGINNINGS: unknown[] = [0x7b, 0x5b, 0x3c]
/** How many requests a connection may carry before it is closed, as web servers do. */
const REQUESTS_PER_CONNECTION = 100

/** With `staysConnected`, the servers never close an unused connection. */
export async function startWorld({ isTrusted = true, staysConnected = false } = {}): Promise<World> {
  const routes = new Map<string, Responder>()
  const interruptions = new Map<string, Answer>()
  const requests: WorldRequest[] = []
  /** Outside names with their ports. */
  const hosts = new Set<string>()
  const authority = new Authority()
  let line: Line | undefined
  let isOnline = true

  const answer = async (incoming: IncomingMessage, response: ServerResponse) => {
    // Some tests let clients give up.
    response.on('error', () => undefined)
    try {
      const request = await readRequest(incoming)
      requests.push(request)
      const respond = findRoute(routes, request.path)
      const interruption = interruptions.get(request.path)
      const usual = () => respond?.(request) ?? { status: 404, body: 'Not here' }
      await send(response, request, interruption ?? (await usual()))
    } catch (error) {
      if (response.headersSent || response.destroyed) response.destroy()
      else response.writeHead(500).end(String(error))
    }
  }
  const plain = createServer(answer)
  const served = new WeakMap<object, number>()
  const context = authority.contextFor('127.0.0.1').context
  const secure = createSecureServer(
    { SNICallback: (host, done) => done(null, authority.contextFor(host)), secureContext: context },
    (incoming, response) => {
      const count = (served.get(incoming.socket) ?? 0) + 1
      served.set(incoming.socket, count)
      if (count >= REQUESTS_PER_CONNECTION) response.shouldKeepAlive = false
      void answer(incoming, response)
    },
  )
  /** The servers don't know a connection before its first request, and never close it. */
  const open = new Set<Socket>()
  for (const server of [plain, secure]) {
    if (staysConnected) server.keepAliveTimeout = 0
    server.on('connection', (socket: Socket) => {
      open.add(socket)
      socket.once('close', () => open.delete(socket))
    })
  }
  const origin = `http://127.0.0.1:${await listen(plain)}`
  const securePort = await listen(secure)

  const publish = () =>
    changeNames(({ ports }) => {
      for (const host of hosts) {
        if (isOnline) ports[host] = line?.port ?? securePort
        else delete ports[host]
      }
    })
  if (isTrusted) changeNames(({ trusted }) => trusted.push(authority.certificate))

  return {
    origin,
    requests,
    authority,
    count: wanted => requests.filter(({ path }) => path === localPath(wanted)).length,
    url: wanted => origin + localPath(wanted),
    route(wanted, answer) {
      routes.set(localPath(wanted), responder(answer))
      if (wanted.startsWith('/')) return
      const { hostname, port } = new URL(wanted)
      const host = `${hostname}:${port || 443}`
      if (hosts.has(host)) return
      hosts.add(host)
      publish()
    },
    interrupt(address, answer) {
      if (answer) interruptions.set(localPath(address), answer)
      else interruptions.delete(localPath(address))
    },
    async addLine() {
      line = await Line.to(securePort)
      publish()
      return line
    },
    setOnline(value) {
      isOnline = value
      if (!isOnline) secure.closeAllConnections()
      publish()
    },
    async close() {
      line?.close()
      const closed = [plain, secure].map(server => new Promise(resolve => server.close(resolve)))
      for (const socket of open) socket.destroy()
      await Promise.all(closed)
    },
  }
}

async function listen(server: Server): Promise<number> {
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const address = server.address()
  if (address === null || typeof address === 'string') throw new Error('The server has no port')
  return address.port
}

type Responder = (request: WorldRequest) => Answer | Promise<Answer>

/** Includes the host's name, because several services use the same paths. */
function localPath(address: string): string {
  if (address.startsWith('/')) return address
  const { host, pathname } = new URL(address)
  return pathname === '/' ? `/${host}` : `/${host}${pathname}`
}

function responder(route: Route): Responder {
  if (typeof route === 'function') return route
  if (!isList(route)) return () => route
  let next = 0
  return () => {
    const answer = route[Math.min(next, route.length - 1)]
    next += 1
    if (!answer) throw new Error('The route has an empty list of answers')
    return answer
  }
}

function isList(route: Answer | readonly Answer[]): route is readonly Answer[] {
  return Array.isArray(route)
}

/** An exact match comes first, then the longest beginning. */
function findRoute(routes: ReadonlyMap<string, Responder>, path: string): Responder | undefined {
  const exact = routes.get(path)
  if (exact) return exact
  const [best] = [...routes.keys()]
    .filter(key => key.endsWith('*') && path.startsWith(key.slice(0, -1)))
    .sort((one, other) => other.length - one.length)
  return best === undefined ? undefined : routes.get(best)
}

async function readRequest(incoming: IncomingMessage): Promise<WorldRequest> {
  const host = incoming.headers.host ?? ''
  const isOutside = isSecure(incoming) && !/^[\d.:]+$/.test(host)
  const { pathname, searchParams } = new URL(incoming.url ?? '/', 'http://world')
  const chunks: Buffer[] = []
  // GET requests have no body. Reading it anyway would slow down thousands of small files.
  if (incoming.method !== 'GET') for await (const chunk of incoming) chunks.push(chunk)
  return {
    method: incoming.method ?? 'GET',
    path: isOutside ? localPath(`https://${host}${pathname}`) : pathname,
    query: searchParams,
    headers: incoming.headers,
    body: Buffer.concat(chunks),
  }
}

function isSecure({ socket }: IncomingMessage | ServerResponse): boolean {
  return socket instanceof TLSSocket
}

async function send(response: ServerResponse, request: WorldRequest, answer: Answer): Promise<void> {
  const { status = 200, delayMs, declaredLength, pace, breaks } = answer
  if (delayMs) await wait(delayMs)
  if (breaks && breaks.after === undefined) {
    if (breaks.how === 'close') response.socket?.end()
    return
  }

  const headers: OutgoingHttpHeaders = { ...answer.headers }
  let body = bytesOf(answer.body)
  const isDocument = isSecure(response) && body.length > 0 && DOCUMENT_BEGINNINGS.includes(body[0])
  const isPacked = (answer.gzip ?? isDocument) && /\bgzip\b/.test(String(request.headers['accept-encoding']))
  if (isPacked) {
    body = gzipSync(body)
    headers['content-encoding'] = 'gzip'
  }
  const length = declaredLength ?? (isPacked && isSecure(response) ? 'none' : body.length)
  if (length !== 'none' && status !== 204 && status !== 304) headers['content-length'] = length
  response.writeHead(status, headers)

  const sent = breaks ? body.subarray(0, breaks.after ?? 0) : body
  if (!pace && !breaks && length === body.length) {
    response.end(sent)
    return
  }
  response.flushHeaders()
  const portion = pace?.bytes ?? Math.max(sent.length, 1)
  for (let at = 0; at < sent.length && !response.destroyed; at += portion) {
    await new Promise<unknown>(resolve => response.write(sent.subarray(at, at + portion), resolve))
    if (pace) await wait(pace.everyMs)
  }
  if (breaks?.how === 'stall') return
  if (breaks || (length !== 'none' && length !== body.length)) {
    response.socket?.end()
  } else {
    response.end()
  }
}

function bytesOf(body: unknown): Uint8Array {
  if (body === undefined) return new Uint8Array()
  if (body instanceof Uint8Array) return body
  return Buffer.from(typeof body === 'string' ? body : JSON.stringify(body))
}
