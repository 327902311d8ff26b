/** Serves the page and its pictures from fixed folders, one for each host of the launcher's own scheme. */
import { realpathSync, statSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { extname } from 'node:path'
import { scheme } from '../../platform/index.js'
import type { SchemeRequest, SchemeResponse } from '../../platform/types.js'
import { APP } from '../../shared/constants.js'
import { paths } from '../services/paths.js'
import { codeOf, messageOf } from '../util/errors.js'
import { logger } from '../util/logger.js'

export interface SchemeRoots {
  /** The page's own files, served by the host `launcher`. */
  renderer: string
  assets: string
  cache: string
  branding: string
}

export interface ProtocolHostMap {
  launcher: string
  assets: string
  cache: string
  branding: string
}

const DEFAULT_DOCUMENT = 'index.html'
const DEFAULT_TYPE = 'application/octet-stream'
const METHODS = 'GET, HEAD'
const OTHER_HOSTS = 'app://assets app://cache app://branding'

/**
 * The page's document repeats the first seven in a meta tag; both copies apply, so a source missing from
 * either is refused.
 */
export const CSP = [
  "default-src 'none'",
  "script-src 'self'",
  "style-src 'self' 'unsafe-inline'",
  `img-src 'self' data: ${OTHER_HOSTS} https:`,
  `font-src 'self' ${OTHER_HOSTS}`,
  `media-src 'self' ${OTHER_HOSTS}`,
  `connect-src 'self' ${OTHER_HOSTS}`,
  "object-src 'none'",
  "base-uri 'none'",
  "form-action 'none'",
  "frame-ancestors 'none'",
].join('; ')

const MEDIA_TYPES = new Map([
  ['.html', 'text/html; charset=utf-8'],
  ['.htm', 'text/html; charset=utf-8'],
  ['.js', 'text/javascript; charset=utf-8'],
  ['.mjs', 'text/javascript; charset=utf-8'],
  ['.css', 'text/css; charset=utf-8'],
  ['.json', 'application/json; charset=utf-8'],
  ['.map', 'application/json; charset=utf-8'],
  ['.svg', 'image/svg+xml'],
  ['.png', 'image/png'],
  ['.jpg', 'image/jpeg'],
  ['.jpeg', 'image/jpeg'],
  ['.webp', 'image/webp'],
  ['.gif', 'image/gif'],
  ['.avif', 'image/avif'],
  ['.ico', 'image/vnd.microsoft.icon'],
  ['.woff', 'font/woff'],
  ['.woff2', 'font/woff2'],
  ['.ttf', 'font/ttf'],
  ['.otf', 'font/otf'],
  ['.mp3', 'audio/mpeg'],
  ['.ogg', 'audio/ogg'],
  ['.wav', 'audio/wav'],
  ['.txt', 'text/plain; charset=utf-8'],
  ['.xml', 'application/xml; charset=utf-8'],
  ['.wasm', 'application/wasm'],
  ['.md', 'text/markdown; charset=utf-8'],
])

const log = logger.scope('scheme')
let hosts: Partial<ProtocolHostMap> = {}
let theme = (): string | undefined => undefined

/** Call it before the first window opens. */
export function registerScheme(): void {
  scheme.registerScheme(APP.protocol)
}

/** `themeId` returns the theme in which the document is to appear. */
export function install(
  { renderer, ...others }: SchemeRoots,
  themeId = (): string | undefined => undefined,
): ProtocolHostMap {
  theme = themeId
  const map = { launcher: renderer, ...others }
  hosts = map
  scheme.handleScheme(answer)
  return map
}

/** The folder behind each host; empty before `install`. */
export function mappedRoots(): Partial<ProtocolHostMap> {
  return { ...hosts }
}

/** The file inside `root` that a path from the page means; undefined if the path leads outside. */
export function resolveSafe(root: string | undefined, urlPath: string): string | undefined {
  if (!root) return undefined
  let path: string
  try {
    path = decodeURIComponent(urlPath)
  } catch {
    return undefined
  }
  if (path.includes('\0')) return undefined
  return paths.within(root, path.replace(/^\/+/, '') || DEFAULT_DOCUMENT) ?? undefined
}

export function mimeFor(file: string): string {
  return MEDIA_TYPES.get(extname(file).toLowerCase()) ?? DEFAULT_TYPE
}

export async function answer({ method, url }: SchemeRequest): Promise<SchemeResponse> {
  if (!URL.canParse(url)) return refusal(400, 'This address is not valid.')
  const { hostname, pathname } = new URL(url)
  if (method !== 'GET' && method !== 'HEAD') {
    return { ...refusal(405, 'Files can only be read.'), headers: { allow: METHODS } }
  }
  const root = new Map(Object.entries(hosts)).get(hostname)
  if (root === undefined) {
    log.warn(`There is no host ${hostname}`)
    return refusal(404, 'There is no such host.')
  }
  // These files are on this disk already, so the browser needs no second copy in its cache.
  const extra: Record<string, string> = hostname === 'launcher' ? {} : { 'cache-control': 'no-store' }
  const response = await serveFile(root, pathname, extra)
  return method === 'HEAD' ? { ...response, body: '' } : response
}

async function serveFile(
  root: string,
  urlPath: string,
  extra: Record<string, string>,
): Promise<SchemeResponse> {
  const file = resolveSafe(root, urlPath)
  if (file === undefined) return refusal(403, 'This path leads outside.')
  try {
    // The page waits for these files at its start, and other work would come first if this didn't block.
    const status = statSync(file)
    if (status.isDirectory()) {
      return await serveFile(root, `${urlPath.replace(/\/$/, '')}/${DEFAULT_DOCUMENT}`, extra)
    }
    // Links from unpacked archives may point anywhere.
    if (paths.within(realpathSync.native(root), realpathSync.native(file)) === null) {
      return refusal(403, 'This path leads outside.')
    }
    if (status.size > scheme.MAX_BODY_BYTES) {
      log.warn(`${urlPath} is too large for the page: ${status.size} bytes`)
      return refusal(413, 'This file is too large.')
    }
    const isDocument = extname(file).toLowerCase() === '.html'
    const body = isDocument ? withTheme(await readFile(file)) : await readFile(file)
    const headers: Record<string, string> = {
      'content-type': mimeFor(file),
      'content-length': String(body.length),
      'cache-control': 'no-cache',
      'x-content-type-options': 'nosniff',
      ...extra,
      'access-control-allow-origin': '*',
      'access-control-allow-methods': METHODS,
    }
    if (isDocument) {
      headers['content-security-policy'] = CSP
      headers['referrer-policy'] = 'no-referrer'
    }
    return { status: 200, headers, body }
  } catch (error) {
    const code = codeOf(error)
    if (code === 'ENOENT' || code === 'ENOTDIR') return refusal(404, 'There is no such file.')
    log.error(`${urlPath} could not be served: ${messageOf(error)}`)
    return refusal(500, 'This file could not be read.')
  }
}

/**
 * Writes the theme into the document. Without it, the page would appear in the default theme until its
 * scripts run: dark for a moment before a light one.
 */
function withTheme(document: Buffer): Buffer {
  const id = theme()
  return id ? Buffer.from(document.toString().replace(/(<html[^>]* data-theme=")[^"]*/, `$1${id}`)) : document
}

function refusal(status: number, text: string): SchemeResponse {
  return { status, headers: { 'content-type': 'text/plain; charset=utf-8' }, body: text }
}
