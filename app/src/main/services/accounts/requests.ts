/**
 * Sends the HTTP requests of every sign-in, keeps their cookies, sets `clock` by each reply, and reads the
 * codes of refusals.
 */
import { HttpError, limited, type RequestOptions, request } from '../../util/http/index.js'
import { fieldsOf, parseJson } from '../../util/json.js'
import * as clock from './clock.js'

export type Reply = Record<string, unknown>

/** Values that a service sends and expects back with the next request. */
export interface Session {
  cookie: string
}

export interface AskOptions extends Omit<RequestOptions, 'expectJson'> {
  session?: Session
}

const ATTEMPT_MS = 20_000
const JSON_TYPE = 'application/json'
const FORM_TYPE = 'application/x-www-form-urlencoded'
const BLOCKED =
  'Something between you and the server blocked the sign-in, such as a VPN or your network’s firewall. Switch off the VPN or use another network, then try again.'

/** The reply's JSON object; an empty one if the reply holds anything else. */
export async function ask(url: string, options: AskOptions = {}): Promise<Reply> {
  const { session, headers, ...others } = options
  const cookies: Record<string, string> = session?.cookie ? { cookie: session.cookie } : {}
  try {
    const reply = await request(url, {
      timeout: ATTEMPT_MS,
      ...others,
      headers: { accept: JSON_TYPE, ...cookies, ...headers },
    })
    clock.learn(reply.headers.get('date'))
    const given = [reply.response.headers['set-cookie'] ?? []].flat()
    if (session && given.length > 0) session.cookie = given.map(text => text.split(';')[0]).join('; ')
    const text = await reply.text()
    if (isForeign(text)) throw new Error(BLOCKED)
    return parseReply(text)
  } catch (error) {
    if (!(error instanceof HttpError)) throw error
    clock.learn(error.headers.date)
    throw isRefusal(error) && isForeign(error.body) ? new Error(BLOCKED, { cause: error }) : error
  }
}

/** Whether a firewall or proxy answered with its own words. The services themselves send JSON or nothing. */
function isForeign(text = ''): boolean {
  return /^\s*[^\s{]/.test(text)
}

export function post(url: string, body: object, options: AskOptions = {}): Promise<Reply> {
  return ask(url, { ...options, method: 'POST', body })
}

export function postForm(
  url: string,
  form: Record<string, string>,
  options: AskOptions = {},
): Promise<Reply> {
  const headers = { 'content-type': FORM_TYPE, ...options.headers }
  return ask(url, { ...options, method: 'POST', headers, body: String(new URLSearchParams(form)) })
}

/** Parses a reply; an empty object if it isn't a JSON object. */
export function parseReply(text = ''): Reply {
  return fieldsOf(parseJson(text)) ?? {}
}

export function textOrEmpty(value: unknown): string {
  return typeof value === 'string' ? value : ''
}

export function statusOf(error: unknown): number | undefined {
  return error instanceof HttpError ? error.status : undefined
}

/** Whether a service said no, and didn't just fail to answer. The error may be one for the player. */
export function isRefusal(error: unknown): boolean {
  const status = statusOf(error) ?? statusOf(error instanceof Error ? error.cause : undefined) ?? 0
  return status >= 400 && status < 500 && status !== 408 && status !== 429
}

/** Whether the game services refused a token. */
export function isTokenRefused(error: unknown): boolean {
  const status = statusOf(error)
  return status === 401 || status === 403
}

/** The code with which Microsoft refuses, such as `authorization_pending`. */
export function oauthErrorCode(error: unknown): string {
  return error instanceof HttpError ? textOrEmpty(parseReply(error.body).error) : ''
}

/** Runs some work with a time limit. When the time is up, the player gets an error that says so. */
export async function withLimit<T>(
  ms: number,
  signal: AbortSignal | undefined,
  work: (signal: AbortSignal) => Promise<T>,
): Promise<T> {
  const late = () => new Error('Signing in took too long. Check your internet connection and try again.')
  const limit = limited(signal, ms, late)
  try {
    return await work(limit.signal)
  } catch (error) {
    throw limit.signal.aborted ? limit.signal.reason : error
  } finally {
    limit.release()
  }
}
