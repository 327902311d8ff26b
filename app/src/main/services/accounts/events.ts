import type { AccountEvent } from '../../../shared/records/accounts.js'
import { messageOf } from '../../util/errors.js'
import { logger } from '../../util/logger.js'

type Listener = (event: AccountEvent) => void

const log = logger.scope('accounts')
const listeners = new Set<Listener>()

export function on(listener: Listener): () => void {
  listeners.add(listener)
  return () => {
    listeners.delete(listener)
  }
}

/** The change is made already: a listener that fails must not make it look undone. */
export function emit(event: AccountEvent): void {
  for (const listener of [...listeners]) {
    try {
      listener(event)
    } catch (error) {
      log.warn(`A listener failed on ${event.type}: ${messageOf(error)}`)
    }
  }
}
