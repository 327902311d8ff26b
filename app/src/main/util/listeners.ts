import { messageOf, stackOf } from './errors.js'
import { logger } from './logger.js'

/**
 * The listeners of one event. The event has already happened when they are called, so one that throws stops
 * neither the others nor the caller.
 */
export class Listeners<T> {
  /** The log scope for failures of listeners. */
  readonly #scope: string
  readonly #listeners = new Set<(news: T) => void>()

  constructor(scope: string) {
    this.#scope = scope
  }

  /** Returns a function that ends the subscription. */
  readonly add = (listener: (news: T) => void): (() => void) => {
    this.#listeners.add(listener)
    return () => {
      this.#listeners.delete(listener)
    }
  }

  readonly emit = (news: T): void => {
    for (const listener of [...this.#listeners]) {
      try {
        listener(news)
      } catch (error) {
        logger.log('error', this.#scope, `A listener failed: ${messageOf(error)}`, { stack: stackOf(error) })
      }
    }
  }
}
