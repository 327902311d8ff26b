/** The mods of each instance: what they are, which are on, and how new ones get in. */
import { messageOf } from '../../util/errors.js'
import { logger } from '../../util/logger.js'
import * as instances from '../instances.js'
import * as settings from '../settings.js'
import { list } from './library.js'
import * as index from './mod-index.js'
import { unwatchAll, watch } from './watching.js'

export { ICON_DIR } from './icons.js'
export { type InstallSource, install, sanitizeInstallName } from './install.js'
export { describe, hasSame, list, on, onCounted, overview } from './library.js'
export { capacity, inspect, remove, resolveModFile, setEnabled, setEnabledBulk } from './switching.js'
export { unwatch, unwatchAll, watch } from './watching.js'

const log = logger.scope('mods')

/** After the instances. */
export function init(): void {
  index.load()
  settings.get().on('change', () => {
    if (!settings.performanceProfile().watchFilesystem) unwatchAll()
  })
  let current = instances.selected()?.id
  instances.on(() => {
    const id = instances.selected()?.id
    if (id === undefined || id === current) return
    current = id
    attend(id)
  })
}

/** The pages show the numbers of the selected instance, whichever page is open. */
async function attend(instanceId: string): Promise<void> {
  try {
    await list(instanceId)
    if (settings.performanceProfile().watchFilesystem) watch(instanceId)
  } catch (error) {
    log.warn(`The mods of ${instanceId} could not be listed: ${messageOf(error)}`)
  }
}
