/** Keeps the system's list of programs to start in step with the player's wish. */
import { system } from '../../platform/index.js'
import { APP } from '../../shared/constants.js'
import { messageOf } from '../util/errors.js'
import { Listeners } from '../util/listeners.js'
import { logger } from '../util/logger.js'
import * as settings from './settings.js'

const SETTING = 'general.launchOnStartup'

const log = logger.scope('autostart')
const listeners = new Listeners<string>('autostart')

/** Hears the reason when the system refused. */
export const onRefused = listeners.add

/** The program may have moved since, so a wish is written down anew. Without one nothing is touched. */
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
    log.warn(`The system could not be told whether to start the launcher: ${messageOf(error)}`)
    if (launchOnStartup) listeners.emit(messageOf(error))
  }
}
