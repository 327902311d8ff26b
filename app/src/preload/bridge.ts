/**
 * The only door between the sandboxed page and the back end. The window's script runs `createBridge` before
 * any script of the page and offers the result as the global `pelto`. It knows no channel: the back end
 * decides what a request means.
 */
import type { BridgeShell } from '../platform/types.js'

export interface PageBridge {
  invoke(channel: string, ...args: unknown[]): Promise<unknown>
  on(channel: string, listener: (payload: unknown) => void): () => void
  once(channel: string, listener: (payload: unknown) => void): () => void
  offAll(channel?: string): void
  getPathForFile(file: unknown): string | null
  readonly env: BridgeEnvironment
  /** Increases whenever the members above change their meaning. */
  readonly version: number
}

export interface BridgeEnvironment {
  readonly platform: string
  readonly arch: string
  readonly shellVersion: string
  readonly engineVersion: string
  readonly runtimeVersion: string
  readonly ready: true
}

type Listener = (payload: unknown) => void

/**
 * The limit is included: a name of 64 characters passes, one of 65 is refused before the shell is
 * called.
 */
const CHANNEL_LENGTH = 64
/** The names of all events of the back end begin with one of these. */
const PREFIXES = ['event:', 'window:', 'app:']

/**
 * The one kind of error that this bridge throws on purpose. `code` is what calling code can tell
 * failures apart by, and it is never missing: a reply without a usable code ends up as
 * `E_UNKNOWN`.
 */
export class BridgeError extends Error {
  override readonly name = 'BridgeError'
  readonly code: string | number
  /**
   * Unknown rather than a string, because the error is also thrown for a channel that isn't a
   * string, and then carries that value unchanged.
   */
  readonly channel: unknown

  constructor(message: string, code: string | number | undefined, channel: unknown) {
    super(message)
    this.code = code ?? 'E_UNKNOWN'
    this.channel = channel
  }
}

export function createBridge(shell: BridgeShell): PageBridge {
  /** The current subscriptions, by channel. */
  const subscriptions = new Map<string, Set<Listener>>()

  // Checks both arguments before anything is registered, so a refused call leaves no trace. The
  // returned function ends this one subscription.
  const subscribe = (channel: string, listener: Listener, once: boolean) => {
    if (typeof channel !== 'string' || !PREFIXES.some(prefix => channel.startsWith(prefix))) {
      throw new BridgeError(`The page can’t listen to "${String(channel)}".`, 'E_REFUSED', channel)
    }
    if (typeof listener !== 'function') {
      throw new BridgeError('A listener must be a function.', 'E_LISTENER', channel)
    }
    // Each call makes its own wrapper. The same function subscribed twice therefore runs twice per
    // event, and each returned function ends only its own subscription.
    const wrapper: Listener = payload => {
      // Ends the subscription before the listener runs, so that a listener that throws, or that
      // sets off the same event again, still runs once only.
      if (once) unsubscribe()
      try {
        listener(payload)
      } catch (error) {
        console.error(`A listener of ${channel} failed:`, error)
      }
    }
    const unsubscribe = () => {
      const wrappers = subscriptions.get(channel)
      // The delete is also the test: a second call, or one after `offAll`, finds no wrapper and
      // leaves the shell alone.
      if (!wrappers?.delete(wrapper)) return
      shell.off(channel, wrapper)
      if (wrappers.size === 0) subscriptions.delete(channel)
    }
    shell.on(channel, wrapper)
    const wrappers = subscriptions.get(channel) ?? new Set()
    subscriptions.set(channel, wrappers.add(wrapper))
    return unsubscribe
  }

  return Object.freeze({
    async invoke(channel, ...args) {
      if (typeof channel !== 'string' || channel === '' || channel.length > CHANNEL_LENGTH) {
        throw new BridgeError('A request needs a name of 1 to 64 characters.', 'E_CHANNEL', channel)
      }
      let reply: unknown
      try {
        reply = await shell.invoke(channel, args)
      } catch (error) {
        // Gives false for a thrown value that isn't an Error and an empty text for an Error
        // without a message. Both lead to the general sentence below.
        const message = error instanceof Error && error.message
        throw new BridgeError(message || 'The launcher did not answer.', 'E_TRANSPORT', channel)
      }
      return unwrap(reply, channel)
    },

    on: (channel, listener) => subscribe(channel, listener, false),
    once: (channel, listener) => subscribe(channel, listener, true),

    offAll(channel) {
      // No name, or an empty one, means all channels. Functions returned by earlier subscriptions
      // stay harmless, because their wrappers are no longer found.
      for (const name of channel ? [channel] : [...subscriptions.keys()]) {
        for (const wrapper of subscriptions.get(name) ?? []) shell.off(name, wrapper)
        subscriptions.delete(name)
      }
    },

    getPathForFile(file) {
      try {
        return shell.getPathForFile(file) ?? null
      } catch {
        return null
      }
    },

    env: Object.freeze({
      platform: shell.platform,
      arch: shell.arch,
      shellVersion: shell.versions.shell,
      engineVersion: shell.versions.engine,
      runtimeVersion: shell.versions.runtime,
      ready: true,
    }),
    version: 1,
  } satisfies PageBridge)
}

/** Returns the data of a reply, or throws the error that it contains. */
function unwrap(reply: unknown, channel: string): unknown {
  if (typeof reply !== 'object' || reply === null) {
    throw new BridgeError('The launcher gave an answer that makes no sense.', 'E_REPLY', channel)
  }
  // Only exactly true counts as success. `{ ok: true }` without data gives null, while data such
  // as 0, false or an empty text comes through unchanged.
  if ('ok' in reply && reply.ok === true) return ('data' in reply ? reply.data : null) ?? null
  const message = 'message' in reply && typeof reply.message === 'string' ? reply.message : ''
  const code = 'code' in reply ? reply.code : undefined
  throw new BridgeError(
    message || 'Something went wrong.',
    typeof code === 'string' || typeof code === 'number' ? code : undefined,
    channel,
  )
}
