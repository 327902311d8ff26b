import type { RequestEvent, RequestHandler } from './types.js'

export const handlers = new Map<string, RequestHandler>()

/** Rejects if the channel has no handler, or with the handler's error. */
export async function answerRequest(event: RequestEvent, channel: string, args: unknown[]): Promise<unknown> {
  const handler = handlers.get(channel)
  if (!handler) throw new Error(`Nothing answers requests on "${channel}"`)
  return handler(event, ...args)
}
