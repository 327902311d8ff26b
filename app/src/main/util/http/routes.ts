/**
 * Outgoing requests can be led to a local stand-in without changing the program: the environment variable
 * `PELTO_ROUTES` names a JSON file that maps origins to base addresses on the loopback address, as in
 * `{"https://piston-meta.mojang.com": "http://127.0.0.1:4100/piston-meta"}`. Only a working copy of the
 * program reads it, never a packaged one.
 */
import { existsSync, readFileSync } from 'node:fs'

const LOOPBACK = /^http:\/\/(127\.0\.0\.1|localhost|\[::1\])(:\d+)?(\/|$)/

let routes: Map<string, string> | undefined
let routesFile: string | undefined

/** The address to use for a request: the same one, or its stand-in of `PELTO_ROUTES`. */
export function routed(url: string): string {
  const routes = readRoutes()
  if (!routes) return url
  const { origin, pathname, search } = new URL(url)
  const base = routes.get(origin)
  return base === undefined ? url : `${base}${pathname}${search}`
}

function readRoutes(): Map<string, string> | undefined {
  const file = process.env.PELTO_ROUTES || undefined
  if (file === routesFile) return routes
  // Only a working copy has the sources beside the compiled program.
  const honoured = file !== undefined && existsSync(new URL('../../../../src', import.meta.url))
  routes = honoured ? parseRoutes(readFileSync(file, 'utf8')) : undefined
  routesFile = file
  return routes
}

function parseRoutes(text: string): Map<string, string> {
  const table: unknown = JSON.parse(text)
  const found = new Map<string, string>()
  for (const [origin, base] of Object.entries(table ?? {})) {
    if (typeof base !== 'string' || !LOOPBACK.test(base))
      throw new Error(`PELTO_ROUTES leads ${origin} elsewhere than to the loopback address`)
    found.set(origin, base.replace(/\/$/, ''))
  }
  return found
}
