/** Opens all connections of the back end with one library. */
import * as tls from 'node:tls'
import type { Dispatcher } from 'undici'
import '../connect-timeout.js'
import { messageOf } from '../errors.js'
import { noteAnswer } from './arrivals.js'
import { HttpError, isDropped, isSilence, isUnknownIssuer, UNREADABLE, WRONG_PROXY } from './failures.js'

export interface Message {
  method?: string
  headers: Record<string, string>
  body?: string | Uint8Array
}

export interface SendOptions {
  signal?: AbortSignal | undefined
  /** Maximum time without data, in ms. */
  idle?: number
  /**
   * Requests with the same number share a connection to their server. It is used for many small files, which
   * are requested without waiting for the one before.
   */
  line?: number | undefined
}

export type Reply = Dispatcher.ResponseData & {
  isPage: boolean
  /**
   * A redirect led to a web page on another server: a Wi-Fi's sign-in page, or a notice from the network's
   * owner.
   */
  isForeignPage: boolean
}

type Library = typeof import('undici')

/**
 * Only newer versions of Node.js can ask the system for its certificates. For older ones, `npm start` passes
 * on a list.
 */
interface NewerTls {
  readonly rootCertificates: readonly string[]
  getCACertificates?(kind: 'default' | 'system'): string[]
  setDefaultCACertificates?(certificates: readonly string[]): void
}

/** Requests that can safely be sent twice. */
const REPEATABLE: readonly string[] = ['GET', 'HEAD']
/**
 * Less than the 5 s after which common servers close an idle connection, even if they promise to keep it
 * longer.
 */
const KEEP_MS = 4000
const MAX_REDIRECTS = 20
export const REQUESTS_PER_LINE = 16
/** Enough for a small file, so that none waits until it is read. */
const READ_AHEAD_BYTES = 1024 * 1024

let library: Promise<Library> | undefined
/** By the number in `line`. Requests without one share an agent, but each has a connection to itself. */
const agents = new Map<number | undefined, Dispatcher>()
let requestsAtOnce = REQUESTS_PER_LINE
let trustsSystem = false

/**
 * Loads the library before the first request does. Nothing else can run meanwhile, for 25 ms or longer, so
 * call this at a quiet moment.
 */
export async function prepare(): Promise<void> {
  await load()
}

function load(): Promise<Library> {
  library ??= import('undici')
  return library
}

/** Resolves with the first reply that isn't a redirect, once its headers have arrived. */
export async function send(url: string, message: Message, options: SendOptions = {}): Promise<Reply> {
  const trustedSystem = trustsSystem
  try {
    return await ask(url, message, options)
  } catch (error) {
    if (isDropped(error) && REPEATABLE.includes(message.method ?? 'GET')) return ask(url, message, options)
    // Antivirus programs, schools and companies replace certificates with their own. Asking the system which
    // ones it trusts takes a while, so that is done only if it is needed.
    if (trustedSystem || !isUnknownIssuer(error)) throw error
    if (!trustsSystem) trustSystem()
    return ask(url, message, options)
  }
}

/** Headers by their names in lower case. The values of repeated headers are joined. */
export function headersOf({ headers }: Reply): Record<string, string | undefined> {
  return Object.fromEntries(Object.entries(headers).map(([name, value]) => [name, value?.toString()]))
}

/**
 * Closes all connections. After sleep, or when the computer has left a network, they are dead without
 * reporting it. Requests without an answer are sent again; all others fail as if the connection had broken.
 */
export function dropConnections(): void {
  requestsAtOnce = REQUESTS_PER_LINE
  for (const [line, agent] of agents) {
    agents.delete(line)
    void agent.destroy()
  }
}

/** Settles with the work, or rejects with the signal's reason if that comes first. */
export function orCancelled<T>(work: Promise<T>, signal: AbortSignal | null = null): Promise<T> {
  if (!signal) return work
  return new Promise((resolve, reject) => {
    const cancel = () => reject(signal.reason)
    if (signal.aborted) cancel()
    signal.addEventListener('abort', cancel, { once: true })
    work.then(resolve, reject).finally(() => signal.removeEventListener('abort', cancel))
  })
}

async function ask(url: string, message: Message, options: SendOptions): Promise<Reply> {
  const agent = agentFor(await load(), options.line)
  const { origin, pathname, search } = new URL(url)
  const { signal = null, idle = null, line } = options
  const sentAt = performance.now()
  const asked = agent.request({
    ...message,
    method: message.method ?? 'GET',
    origin,
    path: pathname + search,
    signal,
    headersTimeout: idle,
    bodyTimeout: idle,
    // Without this, the next request would wait until this reply has begun.
    blocking: line === undefined,
    ...(line !== undefined && { highWaterMark: READ_AHEAD_BYTES }),
  })
  // Until there is a connection, the library ignores the signal.
  const reply = await orCancelled(asked, signal)
  noteAnswer(sentAt)
  const isPage = /^text\/html\b/i.test(String(reply.headers['content-type']))
  const places = placesOf(reply)
  // Anyone in the same network can write what comes over an open connection. A Wi-Fi's page is recognised later.
  if (!isPage && url.startsWith('https:') && places.some(({ protocol }) => protocol === 'http:')) {
    reply.body.on('error', () => {}).destroy()
    throw new HttpError(UNREADABLE, { url, problem: 'a redirect left the secure connection' })
  }
  return Object.assign(reply, { isPage, isForeignPage: isPage && places.at(-1)?.origin !== origin })
}

function agentFor(
  { Client, EnvHttpProxyAgent, interceptors }: Library,
  line: number | undefined,
): Dispatcher {
  const known = agents.get(line)
  if (known) return known
  const connectLine = (origin: string | URL, options: object) => {
    const client = new Client(origin, { ...options, pipelining: requestsAtOnce })
    let wasSilent = false
    return client.on('disconnect', (_origin, _targets, error) => {
      if (!isSilence(error)) return
      // A single silence may be due to the network. But some antivirus programs and proxies answer only the
      // first of several requests.
      if (wasSilent) requestsAtOnce = 1
      wasSilent = true
      client.pipelining = requestsAtOnce
    })
  }
  try {
    // HTTP/2 stays off: with it, Node.js takes twice as long for thousands of small files.
    const agent = new EnvHttpProxyAgent({
      keepAliveTimeout: KEEP_MS,
      keepAliveMaxTimeout: KEEP_MS,
      ...proxies(),
      ...(line !== undefined && { factory: connectLine }),
    }).compose(interceptors.redirect({ maxRedirections: MAX_REDIRECTS }))
    agents.set(line, agent)
    return agent
  } catch (error) {
    throw new HttpError(WRONG_PROXY, { problem: messageOf(error) })
  }
}

/** Many people write a proxy as `proxy.example:3128`, which the library doesn't accept. */
function proxies(): { httpProxy: string; httpsProxy: string } {
  const { env } = process
  const complete = (address = '') => (/^$|:\/\//.test(address) ? address : `http://${address}`)
  return {
    httpProxy: complete((env.http_proxy || env.HTTP_PROXY)?.trim()),
    httpsProxy: complete((env.https_proxy || env.HTTPS_PROXY)?.trim()),
  }
}

/** The addresses of the request and of all redirects. */
function placesOf({ context }: Dispatcher.ResponseData): URL[] {
  const list = 'history' in context && Array.isArray(context.history) ? context.history : []
  return list.filter(place => place instanceof URL)
}

/** Trusts all certificates that the system trusts, from now on. */
function trustSystem(): void {
  trustsSystem = true
  const { getCACertificates, setDefaultCACertificates }: NewerTls = tls
  if (getCACertificates && setDefaultCACertificates)
    setDefaultCACertificates([...new Set([...getCACertificates('default'), ...getCACertificates('system')])])
}
