/** The mods of each instance: what they are, which are on, and how new ones get in. */
import * as settings from '../settings.js'
import * as index from './mod-index.js'
import { unwatchAll } from './watching.js'

export { ICON_DIR } from './icons.js'
export { type InstallSource, install, sanitizeInstallName } from './install.js'
export { describe, hasSame, list, on, onCounted, overview } from './library.js'
export { capacity, inspect, remove, resolveModFile, setEnabled, setEnabledBulk } from './switching.js'
export { unwatch, unwatchAll, watch } from './watching.js'

/** After the instances. */
export function init(): void {
  index.load()
  settings.get().on('change', () => {
    if (!settings.performanceProfile().watchFilesystem) unwatchAll()
  })
}
