/** The mods of each instance: what they are, which are on, and how new ones get in. */
import * as index from './mod-index.js'

export { ICON_DIR } from './icons.js'
export { type InstallSource, install, sanitizeInstallName } from './install.js'
export { describe, hasSame, list, on, onCounted, overview } from './library.js'
export { capacity, inspect, remove, resolveModFile, setEnabled, setEnabledBulk } from './switching.js'
export { unwatchAll, watch } from './watching.js'

/** After the instances. */
export function init(): void {
  index.load()
}
