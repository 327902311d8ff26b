/**
 * A small server on the loopback address that plays the outside services: it answers well, slowly, wrongly or
 * not at all, as each route says, and remembers every request.
 *
 * Routes are given as paths of the server itself or as the outside address they stand for
 * (`https://piston-meta.mojang.com/mc/…`). `writeRoutes` leads a whole program's requests here.
 */
import { writeFile } from 'node:fs/promises'
import {
  createServer,
  type IncomingHttpHeaders,
  type IncomingMessage,
  type OutgoingHttpHeaders,
  type ServerResponse,
} from 'node:http'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { gzipSync } from 'node:zlib'

export interface Answer {
  /** Default 200. */
  status?: number
  headers?: OutgoingHttpHeaders
  /** Text and bytes go out as they are, everything else as JSON. */
  body?: unknown
  /** Time before the head of the answer. */
  delayMs?: number
  /** Packs the body for clients that accept it, as public file servers do. */
  gzip?: boolean
  /** A false length, or none at all. */
  declaredLength?: number | 'none'
  /** Sends the body in portions of this size with a pause after each. */
  pace?: { bytes: number; everyMs: number }
  /**
   * Sends only this many bytes of the body, then closes the connection or leaves it open in silence. Without
   * `after` not even the head of the answer is sent.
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

/** One answer for every request, a list taken in turn whose last answer stays, or a function. */
export type Route = Answer | readonly Answer[] | ((request: WorldRequest) => Answer | Promise<Answer>)

export interface World {
  /** `http://127.0.0.1:<port>` */
  readonly origin: string
  /** Every request so far, in order. */
  readonly requests: WorldRequest[]
  /** Number of requests for a path or outside address. */
  count(address: string): number
  /** Address under which the server answers for a path or outside address. */
  url(address: string): string
  /** Sets or replaces the answer; a path that ends in `*` stands for all paths that begin so. */
  route(address: string, answer: Route): void
  /** Writes a file for `PELTO_ROUTES` that leads these outside origins here, and returns its path. */
  writeRoutes(folder: string, origins: readonly string[]): Promise<string>
  close(): Promise<void>
}

export async function startWorld(): Promise<World> {
  const routes = new Map<string, Responder>()
  const requests: WorldRequest[] = []

  const server = createServer(async (incoming, response) => {
    // Clients that give up are part of the play.
    response.on('error', () => undefined)
    try {
      const request = await readRequest(incoming)
      requests.push(request)
      const respond = findRoute(routes, request.path)
      await send(response, request, respond ? await respond(request) : { status: 404, body: 'Not here' })
    } catch (error) {
      if (response.headersSent || response.destroyed) response.destroy()
      else response.writeHead(500).end(String(error))
    }
  })
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  const address = server.address()
  if (address === null || typeof address === 'string') throw new Error('The server has no port')
  const origin = `http://127.0.0.1:${address.port}`

  return {
    origin,
    requests,
    count: wanted => requests.filter(({ path }) => path === localPath(wanted)).length,
    url: wanted => origin + localPath(wanted),
    route: (wanted, answer) => routes.set(localPath(wanted), responder(answer)),
    async writeRoutes(folder, origins) {
      const file = join(folder, 'routes.json')
      const table = Object.fromEntries(origins.map(outside => [outside, origin + localPath(outside)]))
      await writeFile(file, JSON.stringify(table))
      return file
    },
    async close() {
      const closed = new Promise(resolve => server.close(resolve))
      server.closeAllConnections()
      await closed
    },
  }
}

type Responder = (request: WorldRequest) => Answer | Promise<Answer>

/** Outside addresses live under their host's name, since several services use the same paths. */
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

/** The exact path counts first, then the longest beginning. */
function findRoute(routes: ReadonlyMap<string, Responder>, path: string): Responder | undefined {
  const exact = routes.get(path)
  if (exact) return exact
  const [best] = [...routes.keys()]
    .filter(key => key.endsWith('*') && path.startsWith(key.slice(0, -1)))
    .sort((one, other) => other.length - one.length)
  return best === undefined ? undefined : routes.get(best)
}

async function readRequest(incoming: IncomingMessage): Promise<WorldRequest> {
  const { pathname, searchParams } = new URL(incoming.url ?? '/', 'http://world')
  const chunks: Buffer[] = []
  // A GET has no body; reading it anyway would slow down thousands of small files.
  if (incoming.method !== 'GET') for await (const chunk of incoming) chunks.push(chunk)
  return {
    method: incoming.method ?? 'GET',
    path: pathname,
    query: searchParams,
    headers: incoming.headers,
    body: Buffer.concat(chunks),
  }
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
  if (answer.gzip && /\bgzip\b/.test(String(request.headers['accept-encoding']))) {
    body = gzipSync(body)
    headers['content-encoding'] = 'gzip'
  }
  const length = declaredLength ?? body.length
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
