/** Adds the launcher to the programs that start with the computer, or removes it, as the player has set. */
import { system } from '../../platform/index.js'
import { APP } from '../../shared/constants.js'
import { messageOf } from '../util/errors.js'
import { Listeners } from '../util/listeners.js'
import { logger } from '../util/logger.js'
import * as settings from './settings.js'

const SETTING = 'general.launchOnStartup'

const log = logger.scope('autostart')
const listeners = new Listeners<string>('autostart')

/** Subscribes to failures to add the launcher; listeners get the reason. */
export const onRefused = listeners.add

/**
 * Adds the launcher again at each start, because the program may have moved. Does nothing if the setting is
 * off.
 */
export function init(): void {
  if (settings.all().general.launchOnStartup) void apply()
  settings.get().on('change', ({ changed }) => {
    if (changed.includes(SETTING)) void apply()
  })
}

async function apply(): Promise<void> {
  const { launchOnStartup } = settings.all().general
  try {
    await system.setAutostart(APP.name, launchOnStartup)
  } catch (error) {
    log.warn(`Automatic start could not be changed: ${messageOf(error)}`)
    if (launchOnStartup) listeners.emit(messageOf(error))
  }
}
