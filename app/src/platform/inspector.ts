/*
 * Sends protocol commands to one page and passes on its events, over a session of its own.
 * `attach` opens the session and stores its id, which `send` requires and `on` compares with that
 * of each event; `detach` clears it. Texts in parameters are converted for the browser, and those
 * in results and events are converted back.
 */
import { fromBrowser, inEveryText, toBrowser } from './addresses.js'
import type { Engine } from './engine.js'
import type { Inspector, Unsubscribe } from './types.js'

/** Uses a separate session, so that a diagnostic run doesn't affect anything else on the page. */
export class ProtocolInspector implements Inspector {
  readonly #engine: Promise<Engine>
  readonly #targetId: () => string
  #sessionId: string | undefined

  /** `targetId` is called once the browser is running. */
  constructor(engine: Promise<Engine>, targetId: () => string) {
    this.#engine = engine
    this.#targetId = targetId
  }

  async attach(): Promise<void> {
    if (this.#sessionId) return
    const engine = await this.#engine
    const target = { targetId: this.#targetId(), flatten: true }
    const { sessionId } = await engine.send('Target.attachToTarget', target)
    this.#sessionId = sessionId
  }

  async send(method: string, params: Record<string, unknown> = {}): Promise<unknown> {
    const { client } = await this.#engine
    if (!this.#sessionId) throw new Error('Not attached to the page')
    const result = await client.sendRaw(method, inEveryText(params, toBrowser), this.#sessionId)
    return inEveryText(result, fromBrowser)
  }

  on(method: string, listener: (params: unknown) => void): Unsubscribe {
    let stop: Unsubscribe | undefined
    let stopped = false
    this.#engine.then(
      ({ client }) => {
        // Unsubscribed before the engine was running, so nothing gets registered.
        if (stopped) return
        stop = client.onRaw(method, (params, sessionId) => {
          // The id is read at each event, so `on` may be called before `attach`, and events after
          // `detach` are dropped.
          if (sessionId && sessionId === this.#sessionId) listener(inEveryText(params, fromBrowser))
        })
      },
      () => {},
    )
    return () => {
      stopped = true
      stop?.()
    }
  }

  async detach(): Promise<void> {
    const sessionId = this.#sessionId
    if (!sessionId) return
    // Cleared before the waiting, so that a second call returns at once and `send` refuses.
    this.#sessionId = undefined
    const engine = await this.#engine
    await engine.send('Target.detachFromTarget', { sessionId })
  }
}
