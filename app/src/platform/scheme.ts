import { setScheme } from './addresses.js'
import { setSchemeHandler } from './scheme-server.js'
import type { SchemeRequest, SchemeResponse } from './types.js'

/** Names the application's own scheme. Only before the first window. */
export function registerScheme(name: string): void {
  setScheme(name)
}

/** Every request on the scheme, from documents to `fetch`, is answered by this one handler. */
export function handleScheme(handler: (request: SchemeRequest) => Promise<SchemeResponse>): void {
  setSchemeHandler(handler)
}
