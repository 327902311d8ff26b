import type { Protocol } from 'devtools-protocol'
import { fromBrowser, isOurs, toBrowser } from './addresses.js'
import type { SchemeRequest, SchemeResponse } from './types.js'

type Handler = (request: SchemeRequest) => Promise<SchemeResponse>
type Header = Protocol.Fetch.HeaderEntry

/** Texts of these types may contain addresses that have to be converted. */
const TEXT_TYPES = /^(text\/|application\/(javascript|json)|image\/svg)/i

/** The browser hangs for good if it gets a message above 100 MB. */
export const MAX_BODY_BYTES = 60 * 1024 * 1024

/**
 * Added to the page's own policy: no pop-ups and no devices. Dialogs are allowed, but answered without being
 * shown.
 */
const DOCUMENT_HEADERS: Header[] = [
  {
    name: 'content-security-policy',
    value: 'sandbox allow-scripts allow-same-origin allow-forms allow-downloads allow-modals',
  },
  {
    name: 'permissions-policy',
    value: 'camera=(), microphone=(), geolocation=(), usb=(), hid=(), serial=(), display-capture=(), midi=()',
  },
]

let handler: Handler | undefined

/** Sets the handler for all requests to the application's own addresses. */
export function handleScheme(value: Handler): void {
  handler = value
}

/** Answers a request of the browser for one of the application's addresses. */
export async function answer(
  paused: Protocol.Fetch.RequestPausedEvent,
): Promise<Protocol.Fetch.FulfillRequestRequest> {
  const { request, requestId, resourceType } = paused
  // The browser requests this by itself, and logs an error if it doesn't exist.
  if (/^[^?]*\/favicon\.ico$/.test(request.url) && resourceType === 'Other') {
    return { requestId, responseCode: 204 }
  }
  const response = await ask({ method: request.method, url: fromBrowser(request.url) })
  const headers: Header[] = Object.entries(response.headers).map(([name, value]) => ({
    name: name.toLowerCase(),
    value: toBrowser(value),
  }))
  const addDefault = (name: string, value: string) => {
    if (!headers.some(header => header.name === name)) headers.push({ name, value })
  }
  addDefault('cache-control', 'no-cache')
  const origin = header(request.headers, 'origin')
  // The page loads fonts and data from the application's other hosts.
  if (origin && isOurs(origin)) addDefault('access-control-allow-origin', origin)
  if (resourceType === 'Document') headers.push(...DOCUMENT_HEADERS)

  const type = headers.find(({ name }) => name === 'content-type')?.value ?? ''
  const whole = Buffer.from(response.body)
  const body = TEXT_TYPES.test(type) ? withBrowserAddresses(whole) : whole
  const part = response.status === 200 ? partOf(body, header(request.headers, 'range')) : undefined
  if (part)
    headers.push({ name: 'content-range', value: part.range }, { name: 'accept-ranges', value: 'bytes' })
  const sent = part?.bytes ?? body
  if (sent.length > MAX_BODY_BYTES) return { requestId, responseCode: 413 }
  return {
    requestId,
    responseCode: part ? 206 : response.status,
    responseHeaders: headers.filter(({ name }) => name !== 'content-length'),
    body: sent.toString('base64'),
  }
}

async function ask(request: SchemeRequest): Promise<SchemeResponse> {
  if (!handler) return { status: 404, headers: {}, body: '' }
  try {
    return await handler(request)
  } catch {
    return { status: 500, headers: {}, body: '' }
  }
}

/** Converts the addresses byte by byte, so that text in any encoding stays intact. */
function withBrowserAddresses(body: Buffer): Buffer {
  const text = body.toString('latin1')
  const mapped = toBrowser(text)
  return mapped === text ? body : Buffer.from(mapped, 'latin1')
}

/** Audio and video are requested in parts when the player skips ahead. */
function partOf(body: Buffer, range: string | undefined): { bytes: Buffer; range: string } | undefined {
  const [, first, last] = /^bytes=(\d+)-(\d*)$/.exec(range ?? '') ?? []
  const start = Number(first)
  const end = last ? Math.min(Number(last), body.length - 1) : body.length - 1
  if (first === undefined || start > end) return undefined
  return { bytes: body.subarray(start, end + 1), range: `bytes ${start}-${end}/${body.length}` }
}

function header(headers: Protocol.Network.Headers, name: string): string | undefined {
  const entry = Object.entries(headers).find(([key]) => key.toLowerCase() === name)
  return entry?.[1]
}
