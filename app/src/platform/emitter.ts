import type { Unsubscribe } from './types.js'

/** Listeners by event name. The names and arguments come from an interface such as `WindowEvents`. */
export class Emitter<Events extends { [K in keyof Events]: unknown[] }> {
  readonly #listeners: { [K in keyof Events]?: Set<(...args: Events[K]) => unknown> } = {}

  on<K extends keyof Events>(event: K, listener: (...args: Events[K]) => unknown): Unsubscribe {
    // A wrapper, so that the same function can be registered several times.
    const registration = (...args: Events[K]) => listener(...args)
    const listeners = this.#listeners[event] ?? new Set()
    this.#listeners[event] = listeners
    listeners.add(registration)
    return () => listeners.delete(registration)
  }

  /** Calls every listener, even if some throw, and returns their results. */
  emit<K extends keyof Events>(event: K, ...args: Events[K]): unknown[] {
    return [...(this.#listeners[event] ?? [])].map(listener => {
      try {
        return listener(...args)
      } catch (error) {
        // Thrown later, so that it counts as an uncaught error without stopping the code that emitted the
        // event.
        setImmediate(() => {
          throw error
        })
        return undefined
      }
    })
  }

  has(event: keyof Events): boolean {
    return (this.#listeners[event]?.size ?? 0) > 0
  }
}
