/** Maps each request to its handler, and checks the sender and the arguments before calling it. */
import type { RequestEvent } from '../../platform/index.js'
import type { IpcReply, RequestArgs, RequestChannel, RequestReply } from '../../shared/channels.js'
import { INVOKE } from '../../shared/channels.js'
import { isTrustedSender } from '../page/push.js'
import { watchChanges } from '../services/store-file.js'
import { codeOf, messageOf, stackOf } from '../util/errors.js'
import { diskTrouble } from '../util/files.js'
import { logger } from '../util/logger.js'
import { isCloneable, listUncloneable, toPlain } from './cloneable.js'
import { ValidationError, validate } from './validate.js'

/** What a handler gets besides the arguments. */
export interface HandlerContext {
  event: RequestEvent
}

export type Handler<C extends RequestChannel> = (
  args: RequestArgs<C>,
  context: HandlerContext,
) => RequestReply<C> | Promise<RequestReply<C>>

/** A mapped type: through anything else, literal replies such as `true` would lose their type. */
type Handlers = { [C in RequestChannel]: Handler<C> }

/** Declared as a method, so that handlers with the arguments of their own channel fit in one table. */
interface StoredHandler {
  answer(args: object, context: HandlerContext): unknown
}

export interface IpcCoverage {
  declared: string[]
  implemented: string[]
  missing: string[]
  stats: { calls: number; errors: number; byChannel: Record<string, number> }
}

const SLOW_MS = 500
/**
 * Quick clicks whose effect the page shows without waiting for the reply. What they change is saved a moment
 * later, several changes together. Every other request is answered only once its changes are on the disk.
 */
const CLICKS: ReadonlySet<string> = new Set<RequestChannel>([
  'settings:patch',
  'window:setZoom',
  'shell:setPage',
  'instances:select',
])
const SELF_CHECK = process.env.PELTO_SMOKE === '1'

const log = logger.scope('ipc')
const handlers = new Map<string, StoredHandler>()
const callsByChannel = new Map<string, number>()
let calls = 0
let errors = 0
let logsAll = false

/** Registers the handler of a request. The player sees the message of any error that it throws. */
export function define<C extends RequestChannel>(channel: C, handler: Handlers[C]): void {
  if (!Object.hasOwn(INVOKE, channel)) throw new Error(`"${channel}" is not in the table of requests.`)
  if (typeof handler !== 'function') throw new Error(`The handler of "${channel}" is no function.`)
  handlers.set(channel, { answer: handler })
}

export function logEveryRequest(wanted: boolean): void {
  logsAll = wanted
}

export function coverage(): IpcCoverage {
  const declared = Object.keys(INVOKE)
  return {
    declared,
    implemented: [...handlers.keys()],
    missing: declared.filter(channel => !handlers.has(channel)),
    stats: { calls, errors, byChannel: Object.fromEntries(callsByChannel) },
  }
}

/** Answers one request. Never throws: failures are returned in the reply, too. */
export async function dispatch(channel: string, event: RequestEvent, sent: unknown[]): Promise<IpcReply> {
  const started = performance.now()
  calls += 1
  callsByChannel.set(channel, (callsByChannel.get(channel) ?? 0) + 1)
  if (!isTrustedSender(event)) {
    log.warn(`${channel}: request from an untrusted sender refused`)
    return failure('E_UNTRUSTED_SENDER', 'Only the launcher itself may ask for this.')
  }
  const handler = handlers.get(channel)
  if (!handler) return failure('E_NO_HANDLER', `"${channel}" is not available in this version.`)

  try {
    const args = validate(channel, sent)
    try {
      if (SELF_CHECK) log.info(`${channel} …`)
      const saved = CLICKS.has(channel) ? undefined : watchChanges()
      const result = await handler.answer(args, { event })
      await saved?.()
      const elapsed = Math.round(performance.now() - started)
      if (SELF_CHECK || logsAll) log.info(`${channel} took ${elapsed} ms`)
      else if (elapsed > SLOW_MS) log.warn(`${channel} took ${elapsed} ms`)
      return success(channel, result ?? null)
    } catch (error) {
      errors += 1
      throw error
    }
  } catch (error) {
    return toErrorReply(channel, error)
  }
}

function success(channel: string, result: unknown): IpcReply {
  if (isCloneable(result)) return { ok: true, data: result }
  const problems = listUncloneable(result, channel)
  const first = problems[0] ?? channel
  log.warn(
    `The reply to ${channel} holds values that can't be sent to the page: ${problems.join(', ') || first}`,
  )
  const copy = toPlain(result)
  if (isCloneable(copy)) return { ok: true, data: copy }
  log.error(`${channel} has no answer to give: ${listUncloneable(copy, `${channel} (copy)`).join(', ')}`)
  return failure('E_UNSERIALIZABLE', `The answer can’t be handed to the page because of ${first}.`)
}

function toErrorReply(channel: string, error: unknown): IpcReply {
  if (error instanceof ValidationError) return failure(error.code, error.message)
  const words = error === undefined || error === null ? 'Something went wrong.' : messageOf(error)
  const trace = stackOf(error)?.split('\n').slice(1, 4)
  log.warn([`${channel} failed: ${words}`, ...(trace ?? [])].join('\n'))
  return failure(replyCode(error), diskTrouble(error) ?? words)
}

function replyCode(error: unknown): string | number {
  // The platform's own error has a number as its code, which means nothing to the page.
  if (error instanceof Error && error.name === 'AbortError') return 'E_CANCELLED'
  const code = codeOf(error)
  return typeof code === 'string' || typeof code === 'number' ? code : 'E_INTERNAL'
}

function failure(code: string | number, message: string): IpcReply {
  return { ok: false, code, message }
}
