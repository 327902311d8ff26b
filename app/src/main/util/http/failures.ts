/** How a request can fail, and what the player reads about it. */
import type { IncomingHttpHeaders } from 'node:http'
import { FAILURES } from '../../../shared/failures.js'
import { CodedError, codeOf } from '../errors.js'

/** The system's names for a connection that failed. */
const UNREACHABLE = new Set<unknown>([
  'ENOTFOUND',
  'EAI_AGAIN',
  'ECONNREFUSED',
  'ECONNRESET',
  'EHOSTUNREACH',
  'ENETUNREACH',
  'ETIMEDOUT',
])

/**
 * Why a server's certificate is refused: mostly a clock without its battery, an antivirus program or a
 * Wi-Fi's own page.
 */
const WRONG_DATE = 'Your computer’s date or time may be wrong. Correct it, then try again.'
const STRANGER =
  'Something is blocking the secure connection. If your Wi-Fi has a sign-in page, sign in there first. If not, allow the launcher in your antivirus program.'
const INSECURE = new Map<unknown, string>([
  ['CERT_NOT_YET_VALID', WRONG_DATE],
  ['CERT_HAS_EXPIRED', WRONG_DATE],
  ['DEPTH_ZERO_SELF_SIGNED_CERT', STRANGER],
  ['SELF_SIGNED_CERT_IN_CHAIN', STRANGER],
  ['UNABLE_TO_GET_ISSUER_CERT', STRANGER],
  ['UNABLE_TO_GET_ISSUER_CERT_LOCALLY', STRANGER],
  ['UNABLE_TO_VERIFY_LEAF_SIGNATURE', STRANGER],
  ['ERR_TLS_CERT_ALTNAME_INVALID', STRANGER],
])

export const TRY_LATER = 'Try again in a few minutes.'
export const NO_ANSWER = 'The server doesn’t answer. Check your internet connection and try again.'
export const UNREADABLE = `The server sent an answer the launcher can’t read. ${TRY_LATER}`
const MESSAGES: Readonly<Partial<Record<number, string>>> = {
  401: 'The server doesn’t accept your sign-in. Sign in again.',
  403: 'The server blocked the request. If you use a VPN, switch it off and try again.',
  404: `The server doesn’t have what was asked for. ${TRY_LATER}`,
  410: 'The server doesn’t have what was asked for any more.',
  429: 'Too many requests. Wait a minute, then try again.',
}

/** Its message is for the player; the details are for the log and for whoever decides by them. */
export class HttpError extends Error {
  override readonly name = 'HttpError'
  /** Absent when no reply status is involved. */
  readonly status: number | undefined
  readonly url: string | undefined
  /** The start of the reply's body. */
  readonly body: string | undefined
  /** What happened, in technical words. */
  readonly problem: string | undefined
  /** Of the reply, with names in lower case. */
  readonly headers: IncomingHttpHeaders

  constructor(
    message: string,
    details: {
      status?: number
      url?: string
      body?: string
      problem?: string
      headers?: IncomingHttpHeaders
    } = {},
  ) {
    super(message)
    this.headers = details.headers ?? {}
    this.status = details.status
    this.url = details.url
    this.body = details.body
    this.problem = details.problem
  }
}

/** What the caller's own signal produces; never tried again. */
export class CancelledError extends CodedError {
  override readonly name = 'CancelledError'

  constructor(message = 'The operation was cancelled.') {
    super(FAILURES.cancelled, message)
  }
}

export function isRetryable(error: unknown): boolean {
  if (error instanceof CancelledError || INSECURE.has(codeOf(error))) return false
  if (!(error instanceof HttpError)) return true
  const { status = 0 } = error
  return status === 408 || status === 429 || (status >= 500 && status <= 599)
}

export function refusal(
  status: number,
  url: string,
  body?: string,
  headers?: IncomingHttpHeaders,
): HttpError {
  const message =
    MESSAGES[status] ??
    (status >= 500 || status === 408
      ? `The server has trouble at the moment. ${TRY_LATER}`
      : `The server refused the request. ${TRY_LATER}`)
  return new HttpError(message, {
    status,
    url,
    problem: `the answer is ${status}`,
    ...(body !== undefined && { body }),
    ...(headers && { headers }),
  })
}

/** The player gets to read it, and has no use for `getaddrinfo ENOTFOUND`. */
export function inPlainWords(error: unknown): unknown {
  const code = codeOf(error)
  const words = UNREACHABLE.has(code)
    ? 'The server can’t be reached. Check your internet connection.'
    : // What arrived can't be unpacked.
      (INSECURE.get(code) ?? (String(code).startsWith('Z_') ? UNREADABLE : undefined))
  return words ? new Error(words, { cause: error }) : error
}

export function isSuccess(status: number): boolean {
  return status >= 200 && status <= 299
}

export function tooLong(): HttpError {
  return new HttpError(UNREADABLE, { problem: 'the answer is too long' })
}
