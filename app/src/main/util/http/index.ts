/** Sends the back end's HTTP requests. */
import { promisify } from 'node:util'
import { gunzip } from 'node:zlib'
import { APP } from '../../../shared/constants.js'
import { codeOf } from '../errors.js'
import { type Limit, limited, RETRIES, retrying } from './attempts.js'
import { headersOf, type Message, prepare, type Reply, send } from './client.js'
import {
  HttpError,
  inPlainWords,
  intercepted,
  isSuccess,
  noAnswer,
  refusal,
  tooLong,
  UNREADABLE,
} from './failures.js'

export { hasArrivedSince } from './arrivals.js'
export { backoffDelay, limited, sleep } from './attempts.js'
export { dropConnections, REQUESTS_PER_LINE, send } from './client.js'
export { downloadFile, type FileDownloadProgress } from './download.js'
export { CancelledError, HttpError, inPlainWords, isRetryable } from './failures.js'

export interface RequestOptions {
  method?: string
  /** Names in lower case. They replace the launcher's own headers. */
  headers?: Record<string, string>
  /** Records and lists are sent as JSON. Text and bytes are sent unchanged. */
  body?: unknown
  /** Limit for each attempt in ms, including the body. */
  timeout?: number
  /** Number of further attempts. */
  retries?: number
  signal?: AbortSignal
  /** Part of an install, which waits if the network goes down for a moment. */
  isPatient?: boolean
  expectJson?: boolean
  /** Counts a connection that breaks during the reply as a failed attempt. For lists that an install needs. */
  needsBody?: boolean
  /** Bearer token. */
  auth?: string
}

/** A reply with a status from 200 to 299. Its body may still be arriving. */
export interface HttpResponse {
  status: number
  /** Finds a header by its name, ignoring case. */
  headers: { get(name: string): string | null }
  text(): Promise<string>
  arrayBuffer(): Promise<ArrayBuffer>
  buffer(): Promise<Buffer>
  /** For the status text and repeated headers. The body belongs to this response. */
  response: Reply
}

const ATTEMPT_MS = 30_000
const STATUS_BODY_CHARACTERS = 2000
const JSON_BODY_CHARACTERS = 500
/** Limit for a reply's body, before and after unpacking. */
const MAX_BODY_BYTES = 64 * 1024 * 1024

const unpack = promisify(gunzip)

/** Resolves with the reply or, if `expectJson` is set, with the parsed body. */
export function request(url: string, options: RequestOptions & { expectJson: true }): Promise<unknown>
export function request(url: string, options?: RequestOptions & { expectJson?: false }): Promise<HttpResponse>
export function request(url: string, options: RequestOptions): Promise<unknown>
export async function request(url: string, options: RequestOptions = {}): Promise<unknown> {
  const { timeout = ATTEMPT_MS, retries = RETRIES, signal, isPatient } = options
  return retrying(url, { retries, signal, isPatient }, async () => {
    // On a busy computer the first request loads its library for seconds, which aren't the server's.
    await prepare()
    const limit = limited(signal, timeout, () => noAnswer({ url, problem: `no answer within ${timeout} ms` }))
    let handedOver = false
    try {
      const reply = await send(url, encode(options), { signal: limit.signal })
      const status = reply.statusCode
      if (!isSuccess(status)) {
        const body = await readAll(reply).then(String, () => '')
        if (reply.isForeignPage) throw intercepted(url)
        throw refusal(status, url, body.slice(0, STATUS_BODY_CHARACTERS), headersOf(reply))
      }
      if (options.expectJson) return parseJson(decoded(await readAll(reply)), reply, url)
      handedOver = true
      const response = wrap(reply, limit)
      if (options.needsBody) await response.buffer()
      return response
    } finally {
      if (!handedOver) limit.release()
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

async function readAll({ headers, body }: Reply): Promise<Buffer> {
  const chunks: Buffer[] = []
  let length = 0
  for await (const chunk of body) {
    length += chunk.length
    if (length > MAX_BODY_BYTES) throw tooLong()
    chunks.push(chunk)
  }
  const whole = Buffer.concat(chunks)
  if (length === 0 || !/^\s*(x-)?gzip\s*$/i.test(String(headers['content-encoding']))) return whole
  return unpack(whole, { maxOutputLength: MAX_BODY_BYTES }).catch(error => {
    throw codeOf(error) === 'ERR_BUFFER_TOO_LARGE' ? tooLong() : error
  })
}

/** Removes the byte-order mark with which some servers begin a text. */
function decoded(body: Buffer): string {
  return String(body).replace(/^\uFEFF/, '')
}

function parseJson(text: string, { statusCode: status, isForeignPage }: Reply, url: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    if (isForeignPage) throw intercepted(url)
    const body = text.slice(0, JSON_BODY_CHARACTERS)
    throw new HttpError(UNREADABLE, { status, url, body, problem: 'the answer is not valid JSON' })
  }
}

/** Reads the body immediately, so that an unused one doesn't occupy its connection. */
function wrap(reply: Reply, limit: Limit): HttpResponse {
  const body = readAll(reply)
    .catch(error => {
      if (error instanceof HttpError && limit.signal.aborted)
        throw new DOMException(error.message, 'TimeoutError')
      throw inPlainWords(error)
    })
    .finally(() => limit.release())
  body.catch(() => undefined)
  return {
    status: reply.statusCode,
    headers: { get: name => headersOf(reply)[name.toLowerCase()] ?? null },
    text: async () => decoded(await body),
    arrayBuffer: async () => new Uint8Array(await body).buffer,
    buffer: () => body,
    response: reply,
  }
}
