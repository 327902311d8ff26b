/** Works out where a redirect leads, and what may be sent there. */
import { HttpError, UNREADABLE } from './failures.js'

const MAX_REDIRECTS = 20

export interface Message {
  method: string
  headers: Record<string, string>
  body?: string | Uint8Array
}

export function redirectOf(url: string, status: number, location: string | undefined, redirects: number) {
  if (location === undefined || ![301, 302, 303, 307, 308].includes(status)) return undefined
  if (redirects >= MAX_REDIRECTS)
    throw new HttpError(UNREADABLE, { status, url, problem: 'too many redirects' })
  const next = URL.canParse(location, url) ? new URL(location, url) : undefined
  if (!next || !/^https?:$/.test(next.protocol))
    throw new HttpError(UNREADABLE, { status, url, problem: 'the redirect leads nowhere' })
  return next.href
}

export function sameOrigin(one: string, other: string): boolean {
  return new URL(one).origin === new URL(other).origin
}

export function afterRedirect(
  { method, headers, body }: Message,
  status: number,
  staysHome: boolean,
): Message {
  const { authorization: _secret, cookie: _session, ...others } = headers
  const kept = staysHome ? headers : others
  const becomesGet = status === 303 ? method !== 'HEAD' : status < 303 && method === 'POST'
  if (!becomesGet) return { method, headers: kept, body }
  const { 'content-type': _, ...withoutBody } = kept
  return { method: 'GET', headers: withoutBody }
}
