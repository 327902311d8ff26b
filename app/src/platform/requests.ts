import type { RequestEvent, RequestHandler } from './types.js'

export const handlers = new Map<string, RequestHandler>()

/** Rejects when nothing answers the channel, and with whatever its handler threw. */
export async function answerRequest(event: RequestEvent, channel: string, args: unknown[]): Promise<unknown> {
  const handler = handlers.get(channel)
  if (!handler) throw new Error(`Nothing answers requests on "${channel}"`)
  return handler(event, ...args)
}
