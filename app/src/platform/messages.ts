import { handlers } from './requests.js'
import type { RequestHandler } from './types.js'

/** Registers the handler for the page's requests on a channel. Its result is the reply. */
export function handle(channel: string, handler: RequestHandler): void {
  if (handlers.has(channel)) throw new Error(`The channel "${channel}" has a handler already`)
  handlers.set(channel, handler)
}

export function removeHandler(channel: string): void {
  handlers.delete(channel)
}
