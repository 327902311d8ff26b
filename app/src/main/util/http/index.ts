/**
 * Sends the back end's HTTP requests. The few places that need a client of their own pass the URL through
 * `routed` first.
 */
import * as http from 'node:http'
import * as https from 'node:https'
import { promisify } from 'node:util'
import { gunzip } from 'node:zlib'
import { APP } from '../../../shared/constants.js'
import { codeOf } from '../errors.js'
import { Guard, RETRIES, retrying } from './attempts.js'
import { HttpError, inPlainWords, isSuccess, NO_ANSWER, refusal, tooLong, UNREADABLE } from './failures.js'
import { afterRedirect, type Message, redirectOf, sameOrigin } from './redirects.js'
import { routed } from './routes.js'

export { backoffDelay, sleep } from './attempts.js'
export { downloadFile, type FileDownloadProgress } from './download.js'
export { CancelledError, HttpError, isRetryable } from './failures.js'
export { routed } from './routes.js'

export interface RequestOptions {
  method?: string
  /** Names in lower case; they replace the launcher's own. */
  headers?: Record<string, string>
  /** Records and lists are sent as JSON, text and bytes as they are. */
  body?: unknown
  /** Milliseconds for each attempt, the reading of the body included. */
  timeout?: number
  /** Further attempts after the first. */
  retries?: number
  signal?: AbortSignal
  expectJson?: boolean
  /** Bearer token. */
  auth?: string
}

/** A reply with a status from 200 to 299. Its body may still be on the way. */
export interface HttpResponse {
  status: number
  /** Finds a header whatever the case of its name. */
  headers: { get(name: string): string | null }
  text(): Promise<string>
  arrayBuffer(): Promise<ArrayBuffer>
  buffer(): Promise<Buffer>
  /** For status text and raw headers; its body is spoken for. */
  response: http.IncomingMessage
}

const ATTEMPT_MS = 30_000
const STATUS_BODY_CHARACTERS = 2000
const JSON_BODY_CHARACTERS = 500
/** Of one answer, packed or not. */
const MAX_BODY_BYTES = 64 * 1024 * 1024

/** Requests that do no harm when the server gets them twice. */
const REPEATABLE: readonly string[] = ['GET', 'HEAD', 'PUT', 'DELETE', 'OPTIONS']

/** Kept connections spare a download of many small files one handshake each. */
const AGENTS = {
  http: new http.Agent({ keepAlive: true }),
  https: new https.Agent({ keepAlive: true }),
}

const unpack = promisify(gunzip)

/** The reply, or with `expectJson` the parsed body. */
export function request(url: string, options: RequestOptions & { expectJson: true }): Promise<unknown>
export function request(url: string, options?: RequestOptions & { expectJson?: false }): Promise<HttpResponse>
export function request(url: string, options: RequestOptions): Promise<unknown>
export async function request(url: string, options: RequestOptions = {}): Promise<unknown> {
  const { timeout = ATTEMPT_MS, retries = RETRIES, signal } = options
  return retrying(url, retries, signal, async () => {
    const guard = new Guard(
      signal,
      timeout,
      () => new HttpError(NO_ANSWER, { url, problem: `no answer within ${timeout} ms` }),
    )
    let handedOver = false
    try {
      const response = await send(url, encode(options), guard)
      const status = response.statusCode ?? 0
      if (!isSuccess(status)) {
        const body = await readAll(response).then(String, () => '')
        throw refusal(status, url, body.slice(0, STATUS_BODY_CHARACTERS), response.headers)
      }
      if (options.expectJson) return parseJson(textOf(await readAll(response)), status, url)
      handedOver = true
      return wrap(response, guard)
    } catch (error) {
      throw guard.reason ?? error
    } finally {
      if (!handedOver) guard.release()
    }
  })
}

export function requestJson(url: string, options: RequestOptions = {}): Promise<unknown> {
  return request(url, { ...options, expectJson: true })
}

export function postJson(url: string, body: unknown, options: RequestOptions = {}): Promise<unknown> {
  return requestJson(url, { ...options, method: 'POST', body })
}

function encode({ method = 'GET', headers: own, body, auth }: RequestOptions): Message {
  const headers: Record<string, string> = {
    'user-agent': APP.userAgent,
    'accept-encoding': 'gzip',
    ...own,
  }
  if (auth && !('authorization' in headers)) headers.authorization = `Bearer ${auth}`
  if (body === undefined || body === null) return { method, headers }
  if (typeof body === 'string' || body instanceof Uint8Array) return { method, headers, body }
  if (!('content-type' in headers)) headers['content-type'] = 'application/json'
  return { method, headers, body: JSON.stringify(body) }
}

/** Resolves with the first reply that isn't a redirect, as soon as its headers are there. */
async function send(url: string, message: Message, guard: Guard): Promise<http.IncomingMessage> {
  let address = url
  let current = message
  for (let redirects = 0; ; redirects += 1) {
    const response = await exchange(routed(address), current, guard)
    const status = response.statusCode ?? 0
    const next = redirectOf(address, status, response.headers.location, redirects)
    if (next === undefined) return response
    // Its body may have no end.
    response.destroy()
    current = afterRedirect(current, status, sameOrigin(next, address))
    address = next
  }
}

function exchange(url: string, message: Message, guard: Guard): Promise<http.IncomingMessage> {
  const { method, headers, body } = message
  return new Promise((resolve, reject) => {
    const secure = url.startsWith('https:')
    // On a connection of its own a request can't meet one that the server is just closing.
    const agent = REPEATABLE.includes(method) && (secure ? AGENTS.https : AGENTS.http)
    const options = { method, headers, agent }
    const request = (secure ? https : http).request(url, options)
    let answered = false
    request.on('response', response => {
      answered = true
      resolve(response)
    })
    request.on('error', error => {
      // A server may close a kept connection just as it is used again; that says nothing about the request.
      const stale = request.reusedSocket && !answered && !guard.reason
      if (stale && 'code' in error && (error.code === 'ECONNRESET' || error.code === 'EPIPE'))
        resolve(exchange(url, message, guard))
      else reject(error)
    })
    guard.watch(reason => request.destroy(reason))
    request.end(body)
  })
}

async function readAll(response: http.IncomingMessage): Promise<Buffer> {
  const chunks: Buffer[] = []
  let length = 0
  for await (const chunk of response) {
    length += chunk.length
    if (length > MAX_BODY_BYTES) throw tooLong()
    chunks.push(chunk)
  }
  const body = Buffer.concat(chunks)
  if (length === 0 || !/^\s*(x-)?gzip\s*$/i.test(response.headers['content-encoding'] ?? '')) return body
  return unpack(body, { maxOutputLength: MAX_BODY_BYTES }).catch(error => {
    throw codeOf(error) === 'ERR_BUFFER_TOO_LARGE' ? tooLong() : error
  })
}

/** Without the mark that some servers put before a text. */
function textOf(body: Buffer): string {
  return String(body).replace(/^\uFEFF/, '')
}

function parseJson(text: string, status: number, url: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    const body = text.slice(0, JSON_BODY_CHARACTERS)
    throw new HttpError(UNREADABLE, { status, url, body, problem: 'the answer is not valid JSON' })
  }
}

/** Reads on at once, so that a body nobody asks for doesn't occupy its connection. */
function wrap(response: http.IncomingMessage, guard: Guard): HttpResponse {
  const body = readAll(response)
    .catch(error => {
      if (guard.reason instanceof HttpError) throw new DOMException(guard.reason.message, 'TimeoutError')
      throw guard.reason ?? inPlainWords(error)
    })
    .finally(() => guard.release())
  body.catch(() => undefined)
  return {
    status: response.statusCode ?? 0,
    // The global `Headers` would load a whole HTTP client first, which takes 25 ms.
    headers: { get: name => response.headersDistinct[name.toLowerCase()]?.join(', ') ?? null },
    text: async () => textOf(await body),
    arrayBuffer: async () => new Uint8Array(await body).buffer,
    buffer: () => body,
    response,
  }
}
