/**
 * Every request of the back end, apart from the few that need the client itself; those pass their address
 * through `routed` first.
 *
 * Outgoing requests can be led to a local stand-in without changing the program: the environment variable
 * `PELTO_ROUTES` names a JSON file that maps origins to base addresses on the loopback address, as in
 * `{"https://piston-meta.mojang.com": "http://127.0.0.1:4100/piston-meta"}`. Only a working copy of the
 * program reads it, never a packaged one.
 */
import { createHash } from 'node:crypto'
import { createWriteStream, existsSync, readFileSync } from 'node:fs'
import { mkdir, rename, rm, stat } from 'node:fs/promises'
import * as http from 'node:http'
import * as https from 'node:https'
import { basename, dirname, resolve } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { createGunzip } from 'node:zlib'
import { APP } from '../../shared/constants.js'
import { hashFile } from './hash.js'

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

/** A reply with a status from 200 to 299. Its body can be read once. */
export interface HttpResponse {
  status: number
  headers: Headers
  text(): Promise<string>
  arrayBuffer(): Promise<ArrayBuffer>
  buffer(): Promise<Buffer>
  response: http.IncomingMessage
}

export interface FileDownloadProgress {
  received: number
  /** 0 when the reply declares no length. */
  total: number
  percent: number | undefined
  bytesPerSecond: number
  /** Only in the report of a file that was there already. */
  cached?: true
}

export interface DownloadOptions {
  onProgress?: (progress: FileDownloadProgress) => void
  signal?: AbortSignal
  /** Further attempts after the first. */
  retries?: number
  /** Lower-case hexadecimal. */
  expectedHash?: string
  /** Default `sha1`. */
  algorithm?: string
  /** Longest time without data, in milliseconds. */
  timeout?: number
  /** False: no digest is made or compared. */
  verify?: boolean
  headers?: Record<string, string>
}

export interface DownloadResult {
  path: string
  bytes: number
  hash: string | undefined
  cached: boolean
}

const ATTEMPT_MS = 30_000
const IDLE_MS = 60_000
const RETRIES = 3
const REPORT_EVERY_MS = 120
const STATUS_BODY_CHARACTERS = 2000
const JSON_BODY_CHARACTERS = 500
const MAX_REDIRECTS = 20
const PARTIAL_SUFFIX = '.part'
const LOOPBACK = /^http:\/\/(127\.0\.0\.1|localhost|\[::1\])(:\d+)?(\/|$)/

/** Kept connections spare a download of many small files one handshake each. */
const AGENTS = {
  http: new http.Agent({ keepAlive: true }),
  https: new https.Agent({ keepAlive: true }),
}

/** The last download of each destination that is still running. */
const downloads = new Map<string, Promise<unknown>>()

export class HttpError extends Error {
  override readonly name = 'HttpError'
  /** Absent when no reply status is involved. */
  readonly status: number | undefined
  readonly url: string | undefined
  /** The start of the reply's body. */
  readonly body: string | undefined

  constructor(message: string, details: { status?: number; url?: string; body?: string } = {}) {
    super(message)
    this.status = details.status
    this.url = details.url
    this.body = details.body
  }
}

/** What the caller's own signal produces; never tried again. */
export class CancelledError extends Error {
  override readonly name = 'CancelledError'
  readonly code = 'E_CANCELLED'

  constructor(message = 'The operation was cancelled.') {
    super(message)
  }
}

/** The reply, or with `expectJson` the parsed body. */
export function request(url: string, options: RequestOptions & { expectJson: true }): Promise<unknown>
export function request(url: string, options?: RequestOptions & { expectJson?: false }): Promise<HttpResponse>
export async function request(url: string, options: RequestOptions = {}): Promise<unknown> {
  const { timeout = ATTEMPT_MS, retries = RETRIES, signal } = options
  return retrying(retries, signal, async () => {
    const guard = new Guard(
      signal,
      timeout,
      () => new HttpError(`No answer within ${timeout} ms: ${url}`, { url }),
    )
    let handedOver = false
    try {
      const response = await send(url, encode(options), guard.signal)
      const status = response.statusCode ?? 0
      if (!isSuccess(status)) {
        const body = await readAll(response).then(String, () => '')
        guard.throwIfEnded()
        const method = options.method ?? 'GET'
        throw new HttpError(`The server answered ${status} to ${method} ${url}`, {
          status,
          url,
          body: body.slice(0, STATUS_BODY_CHARACTERS),
        })
      }
      if (options.expectJson) return parseJson(String(await readAll(response)), status, url)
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

/**
 * Fetches a file into place. The destination is replaced only by a complete file with the expected digest;
 * a file that has that digest already isn't fetched again. Downloads of one destination wait for each other.
 */
export async function downloadFile(
  url: string,
  dest: string,
  options: DownloadOptions = {},
): Promise<DownloadResult> {
  const key = resolve(dest)
  const previous = downloads.get(key)
  const current = (async () => {
    if (previous) await settled(previous, options.signal)
    return download(url, dest, options)
  })()
  // Who comes next waits for everyone before, even when this call is cancelled while it waits.
  const tail = Promise.allSettled([previous, current])
  downloads.set(key, tail)
  try {
    return await current
  } finally {
    if (downloads.get(key) === tail) downloads.delete(key)
  }
}

/** Milliseconds to wait after the attempt of this number, counted from 0. */
export function backoffDelay(attempt: number): number {
  return Math.min(500 * 2 ** attempt, 8000) * (0.7 + 0.6 * Math.random())
}

export function sleep(ms: number, signal?: AbortSignal): Promise<void> {
  return new Promise((resolve, reject) => {
    if (signal?.aborted) {
      reject(new CancelledError())
      return
    }
    const cancel = () => {
      clearTimeout(timer)
      reject(new CancelledError())
    }
    const timer = setTimeout(() => {
      signal?.removeEventListener('abort', cancel)
      resolve()
    }, ms)
    signal?.addEventListener('abort', cancel, { once: true })
  })
}

export function isRetryable(error: unknown): boolean {
  if (error instanceof CancelledError) return false
  if (!(error instanceof HttpError)) return true
  const { status = 0 } = error
  return status === 408 || status === 429 || (status >= 500 && status <= 599)
}

/** The address to use for a request: the same one, or its stand-in of `PELTO_ROUTES`. */
export function routed(url: string): string {
  const routes = readRoutes()
  if (!routes) return url
  const { origin, pathname, search } = new URL(url)
  const base = routes.get(origin)
  return base === undefined ? url : `${base}${pathname}${search}`
}

interface Message {
  method: string
  headers: Record<string, string>
  body?: string | Uint8Array
}

/** Ends an attempt from outside, by the caller's signal or when its time is up, and remembers why. */
class Guard {
  readonly #controller = new AbortController()
  readonly #timer: NodeJS.Timeout
  readonly #callerSignal: AbortSignal | undefined
  readonly #cancel = () => this.#end(new CancelledError())
  #reason: Error | undefined

  constructor(callerSignal: AbortSignal | undefined, ms: number, timeoutError: () => Error) {
    this.#callerSignal = callerSignal
    this.#timer = setTimeout(() => this.#end(timeoutError()), ms)
    callerSignal?.addEventListener('abort', this.#cancel, { once: true })
    if (callerSignal?.aborted) this.#cancel()
  }

  get signal(): AbortSignal {
    return this.#controller.signal
  }

  get reason(): Error | undefined {
    return this.#reason
  }

  throwIfEnded(): void {
    if (this.#reason) throw this.#reason
  }

  /** Starts the full time again. */
  restart(): void {
    this.#timer.refresh()
  }

  release(): void {
    clearTimeout(this.#timer)
    this.#callerSignal?.removeEventListener('abort', this.#cancel)
  }

  #end(reason: Error): void {
    this.#reason ??= reason
    this.#controller.abort(reason)
  }
}

async function retrying<T>(
  retries: number,
  signal: AbortSignal | undefined,
  attempt: () => Promise<T>,
): Promise<T> {
  for (let number = 0; ; number += 1) {
    try {
      return await attempt()
    } catch (error) {
      if (signal?.aborted) throw new CancelledError()
      if (number >= retries || !isRetryable(error)) throw error
      await sleep(backoffDelay(number), signal)
    }
  }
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
async function send(url: string, message: Message, signal: AbortSignal): Promise<http.IncomingMessage> {
  let address = url
  let current = message
  for (let redirects = 0; ; redirects += 1) {
    const response = await exchange(routed(address), current, signal)
    const { location } = response.headers
    const status = response.statusCode ?? 0
    if (location === undefined || ![301, 302, 303, 307, 308].includes(status)) return response
    response.resume()
    if (redirects === MAX_REDIRECTS) throw new HttpError(`Too many redirects: ${url}`, { status, url })
    const next = new URL(location, address)
    current = afterRedirect(current, status, next.origin === new URL(address).origin)
    address = next.href
  }
}

function afterRedirect(message: Message, status: number, sameOrigin: boolean): Message {
  const headers = { ...message.headers }
  if (!sameOrigin) delete headers.authorization
  const becomesGet = status === 303 ? message.method !== 'HEAD' : status < 303 && message.method === 'POST'
  if (!becomesGet) return { ...message, headers }
  delete headers['content-type']
  return { method: 'GET', headers }
}

function exchange(url: string, message: Message, signal: AbortSignal): Promise<http.IncomingMessage> {
  const { method, headers, body } = message
  return new Promise((resolve, reject) => {
    const secure = url.startsWith('https:')
    const options = { method, headers, signal, agent: secure ? AGENTS.https : AGENTS.http }
    const request = (secure ? https : http).request(url, options)
    let answered = false
    request.on('response', response => {
      answered = true
      resolve(response)
    })
    request.on('error', error => {
      // A server may close a kept connection just as it is used again; that says nothing about the request.
      const stale = request.reusedSocket && !answered && !signal.aborted
      if (stale && 'code' in error && (error.code === 'ECONNRESET' || error.code === 'EPIPE'))
        resolve(exchange(url, message, signal))
      else reject(error)
    })
    request.end(body)
  })
}

function isSuccess(status: number): boolean {
  return status >= 200 && status <= 299
}

async function readAll(response: http.IncomingMessage): Promise<Buffer> {
  const chunks: Buffer[] = []
  const collect = async (source: AsyncIterable<Buffer>) => {
    for await (const chunk of source) chunks.push(chunk)
  }
  if (response.headers['content-encoding'] === 'gzip') await pipeline(response, createGunzip(), collect)
  else await collect(response)
  return Buffer.concat(chunks)
}

function parseJson(text: string, status: number, url: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    const body = text.slice(0, JSON_BODY_CHARACTERS)
    throw new HttpError(`The answer is not valid JSON: ${url}`, { status, url, body })
  }
}

/** The guard goes on watching until the body has been read. */
function wrap(response: http.IncomingMessage, guard: Guard): HttpResponse {
  response.once('close', () => guard.release())
  const buffer = async () => {
    try {
      return await readAll(response)
    } catch (error) {
      if (guard.reason instanceof HttpError) throw new DOMException(guard.reason.message, 'TimeoutError')
      throw guard.reason ?? error
    }
  }
  const headers = new Headers()
  for (const [name, values] of Object.entries(response.headersDistinct))
    for (const value of values ?? []) headers.append(name, value)
  return {
    status: response.statusCode ?? 0,
    headers,
    text: async () => String(await buffer()),
    arrayBuffer: async () => new Uint8Array(await buffer()).buffer,
    buffer,
    response,
  }
}

/** Waits for earlier work, whatever came of it, but not longer than the caller wants. */
function settled(work: Promise<unknown>, signal?: AbortSignal): Promise<void> {
  return new Promise((resolve, reject) => {
    const cancel = () => reject(new CancelledError())
    if (signal?.aborted) cancel()
    signal?.addEventListener('abort', cancel, { once: true })
    const done = () => {
      signal?.removeEventListener('abort', cancel)
      resolve()
    }
    work.then(done, done)
  })
}

async function download(url: string, dest: string, options: DownloadOptions): Promise<DownloadResult> {
  const { algorithm = 'sha1', verify = true, expectedHash, retries = RETRIES, signal, onProgress } = options
  await mkdir(dirname(dest), { recursive: true })
  if (verify && expectedHash !== undefined && existsSync(dest)) {
    const hash = await hashFile(dest, algorithm)
    if (hash === expectedHash) {
      const { size } = await stat(dest)
      onProgress?.({ received: size, total: size, percent: 100, bytesPerSecond: 0, cached: true })
      return { path: dest, bytes: size, hash, cached: true }
    }
  }
  return retrying(retries, signal, async () => {
    const partial = dest + PARTIAL_SUFFIX
    try {
      const { bytes, hash } = await receive(url, partial, options)
      if (verify && expectedHash !== undefined && hash !== expectedHash)
        throw new HttpError(`The downloaded file is not the expected one: ${basename(dest)}`, { url })
      await rename(partial, dest)
      return { path: dest, bytes, hash, cached: false }
    } catch (error) {
      await rm(partial, { force: true }).catch(() => undefined)
      throw error
    }
  })
}

/** One attempt: streams the body into the partial file and makes its digest on the way. */
async function receive(
  url: string,
  partial: string,
  options: DownloadOptions,
): Promise<{ bytes: number; hash: string | undefined }> {
  const { algorithm = 'sha1', verify = true, timeout = IDLE_MS, onProgress } = options
  const guard = new Guard(
    options.signal,
    timeout,
    () => new HttpError(`The download stalled: ${url}`, { url }),
  )
  try {
    // Packed bodies would make the received length differ from the declared one.
    const headers = { 'user-agent': APP.userAgent, 'accept-encoding': 'identity', ...options.headers }
    const response = await send(url, { method: 'GET', headers }, guard.signal)
    const status = response.statusCode ?? 0
    if (!isSuccess(status)) {
      response.destroy()
      throw new HttpError(`The server answered ${status} to the download of ${url}`, { status, url })
    }
    if (status === 204 || status === 205) {
      response.resume()
      throw new HttpError(`The server sent no file: ${url}`, { url })
    }
    const total = Number(response.headers['content-length'] ?? 0)
    const digest = verify ? createHash(algorithm) : undefined
    const start = Date.now()
    let received = 0
    let lastReport = 0
    response.on('data', (chunk: Buffer) => {
      received += chunk.length
      guard.restart()
      digest?.update(chunk)
      const now = Date.now()
      if (!onProgress || (now - lastReport <= REPORT_EVERY_MS && received !== total)) return
      lastReport = now
      onProgress(progressOf(received, total, now - start))
    })
    try {
      await pipeline(response, createWriteStream(partial))
    } catch (error) {
      // A connection that was closed in good order, only too early, counts as a short answer.
      if (!response.socket.readableEnded || received >= total) throw error
    }
    guard.throwIfEnded()
    if (total > 0 && received !== total)
      throw new HttpError(`The download ended early: ${url} (${received}/${total} bytes)`, { url })
    return { bytes: received, hash: digest?.digest('hex') }
  } catch (error) {
    throw guard.reason ?? error
  } finally {
    guard.release()
  }
}

function progressOf(received: number, total: number, elapsedMs: number): FileDownloadProgress {
  return {
    received,
    total,
    percent: total > 0 ? Math.min(100, Math.round((received / total) * 1000) / 10) : undefined,
    bytesPerSecond: Math.round(received / Math.max(elapsedMs / 1000, 0.001)),
  }
}

let routes: Map<string, string> | undefined
let routesFile: string | undefined

function readRoutes(): Map<string, string> | undefined {
  const file = process.env.PELTO_ROUTES
  if (file === routesFile) return routes
  routesFile = file
  routes = undefined
  // Only a working copy has the sources beside the compiled program.
  if (!file || !existsSync(new URL('../../../src', import.meta.url))) return undefined
  const table: unknown = JSON.parse(readFileSync(file, 'utf8'))
  routes = new Map()
  for (const [origin, base] of Object.entries(table ?? {})) {
    if (typeof base !== 'string' || !LOOPBACK.test(base))
      throw new Error(`PELTO_ROUTES leads ${origin} elsewhere than to the loopback address`)
    routes.set(origin, base.replace(/\/$/, ''))
  }
  return routes
}
