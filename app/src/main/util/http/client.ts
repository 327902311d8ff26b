/**
 * The connections of the back end. One library makes them all. Loading it takes 25 ms, so that happens with the first
 * request.
 */
import * as tls from 'node:tls'
import type { Dispatcher } from 'undici'
import '../connect-timeout.js'
import { isDropped, isSilence, isUnknownIssuer } from './failures.js'

export interface Message {
  method?: string
  headers: Record<string, string>
  body?: string | Uint8Array
}

export interface SendOptions {
  signal?: AbortSignal | undefined
  /** Longest time without data, in ms. */
  idle?: number
  /**
   * All requests with the same number share one connection to their server. It brings one small file after the other,
   * without waiting for the next request.
   */
  line?: number | undefined
}

export type Reply = Dispatcher.ResponseData & {
  isPage: boolean
  /** A web page to which a redirect led, on another server: a Wi-Fi's sign-in or a notice of the network's owner. */
  isForeignPage: boolean
}

type Library = typeof import('undici')

/** Older runtimes can't ask the system. `npm start` hands them its list. */
interface NewerTls {
  readonly rootCertificates: readonly string[]
  getCACertificates?(kind: 'default' | 'system'): string[]
  setDefaultCACertificates?(certificates: readonly string[]): void
}

/** Requests that do no harm when the server gets them twice. */
const REPEATABLE: readonly string[] = ['GET', 'HEAD']
/** Less than the 5 s after which common servers close an idle connection, even if one offers to keep it longer. */
const KEEP_MS = 4000
const MAX_REDIRECTS = 20
export const REQUESTS_PER_LINE = 16
/** A small file never has to wait until it is read. */
const READ_AHEAD_BYTES = 1024 * 1024

let library: Promise<Library> | undefined
/** By line. Requests without one get connections to themselves. */
const agents = new Map<number | undefined, Dispatcher>()
let requestsAtOnce = REQUESTS_PER_LINE
let trustsSystem = false
let arrivedAt = Number.NEGATIVE_INFINITY

/** Resolves with the first reply that isn't a redirect, as soon as its head is there. */
export async function send(url: string, message: Message, options: SendOptions = {}): Promise<Reply> {
  const trustedSystem = trustsSystem
  try {
    return await ask(url, message, options)
  } catch (error) {
    if (isDropped(error) && REPEATABLE.includes(message.method ?? 'GET')) return ask(url, message, options)
    // Antivirus programs, schools and companies sign every connection again. Asking the system whom it trusts takes a
    // while, so only a player who needs it waits for it.
    if (trustedSystem || !isUnknownIssuer(error)) throw error
    if (!trustsSystem) trustSystem()
    return ask(url, message, options)
  }
}

/** Names are in lower case; the values of a repeated header are joined. */
export function headersOf({ headers }: Reply): Record<string, string | undefined> {
  return Object.fromEntries(Object.entries(headers).map(([name, value]) => [name, value?.toString()]))
}

/** Whether anything has arrived from anywhere since then, on the clock of `performance.now()`. */
export function hasArrivedSince(time: number): boolean {
  return arrivedAt >= time
}

export function noteArrival(): void {
  arrivedAt = performance.now()
}

/**
 * Closes all connections. After a sleep, and when the computer has left a network, they are dead without a sign. What
 * still waits for an answer asks again; the rest fails as on a connection that breaks.
 */
export function dropConnections(): void {
  requestsAtOnce = REQUESTS_PER_LINE
  for (const [line, agent] of agents) {
    agents.delete(line)
    void agent.destroy()
  }
}

/** The work's own outcome, or the signal's reason if that comes first. */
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
  library ??= import('undici')
  const agent = agentFor(await library, options.line)
  const { origin, pathname, search } = new URL(url)
  const { signal = null, idle = null, line } = options
  const asked = agent.request({
    ...message,
    method: message.method ?? 'GET',
    origin,
    path: pathname + search,
    signal,
    headersTimeout: idle,
    bodyTimeout: idle,
    // Otherwise a connection takes the next request only after this answer has begun.
    blocking: line === undefined,
    ...(line !== undefined && { highWaterMark: READ_AHEAD_BYTES }),
  })
  // The library itself lets a request go only once it has a connection, which can take its time.
  const reply = await orCancelled(asked, signal)
  noteArrival()
  const isPage = /^text\/html\b/i.test(String(reply.headers['content-type']))
  return Object.assign(reply, { isPage, isForeignPage: isPage && originOf(reply) !== origin })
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
      // Once it can be the network. But some antivirus programs and proxies answer only the first of several requests.
      if (wasSilent) requestsAtOnce = 1
      wasSilent = true
      client.pipelining = requestsAtOnce
    })
  }
  const agent = new EnvHttpProxyAgent({
    keepAliveTimeout: KEEP_MS,
    keepAliveMaxTimeout: KEEP_MS,
    ...proxy(),
    ...(line !== undefined && { factory: connectLine }),
  }).compose(interceptors.redirect({ maxRedirections: MAX_REDIRECTS }))
  agents.set(line, agent)
  return agent
}

/** Many write it as `proxy.example:3128`, which the library doesn't understand. */
function proxy(): { httpsProxy?: string } {
  const address = process.env.https_proxy || process.env.HTTPS_PROXY
  return address && !address.includes('://') ? { httpsProxy: `http://${address}` } : {}
}

function originOf({ context }: Dispatcher.ResponseData): unknown {
  const last = 'history' in context && Array.isArray(context.history) ? context.history.at(-1) : undefined
  return last instanceof URL ? last.origin : undefined
}

/** From now on, whoever the system trusts is trusted here. */
function trustSystem(): void {
  trustsSystem = true
  const { getCACertificates, setDefaultCACertificates }: NewerTls = tls
  if (getCACertificates && setDefaultCACertificates)
    setDefaultCACertificates([...new Set([...getCACertificates('default'), ...getCACertificates('system')])])
}
