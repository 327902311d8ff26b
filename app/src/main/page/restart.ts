/** Saves and restarts when there is no time for an orderly quit. */
import { application } from '../../platform/index.js'
import { saveAll as saveStores } from '../services/store-file.js'
import { messageOf } from '../util/errors.js'
import { logger } from '../util/logger.js'
import { saveBounds } from './window.js'

const log = logger.scope('main')

/** Writes everything that is still only in memory. */
export function saveAll(): void {
  // In this order: the window's position is saved in a store, too.
  for (const save of [saveBounds, saveStores]) {
    try {
      save()
    } catch (error) {
      log.error(`Not everything could be saved: ${messageOf(error)}`)
    }
  }
}

/** Restarts immediately. A running game continues, and the new launcher finds it again. */
export function restart(): never {
  saveAll()
  application.relaunch()
  application.exit(0)
}
