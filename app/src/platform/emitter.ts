import type { Unsubscribe } from './types.js'

/** Listeners by event name; the names and arguments come from an interface such as `WindowEvents`. */
export class Emitter<Events extends { [K in keyof Events]: unknown[] }> {
  readonly #listeners: { [K in keyof Events]?: Set<(...args: Events[K]) => unknown> } = {}

  on<K extends keyof Events>(event: K, listener: (...args: Events[K]) => unknown): Unsubscribe {
    // Each registration counts for itself, also when the function is the same.
    const registration = (...args: Events[K]) => listener(...args)
    const listeners = this.#listeners[event] ?? new Set()
    this.#listeners[event] = listeners
    listeners.add(registration)
    return () => listeners.delete(registration)
  }

  /** Calls every listener, whatever the others do, and hands back what they returned. */
  emit<K extends keyof Events>(event: K, ...args: Events[K]): unknown[] {
    return [...(this.#listeners[event] ?? [])].map(listener => {
      try {
        return listener(...args)
      } catch (error) {
        // Reported as any other uncaught error, without stopping whoever told the news.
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
