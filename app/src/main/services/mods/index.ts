/** The mods of each instance: what they are, which are on, and how new ones get in. */
import * as index from './mod-index.js'
import { unwatchAll } from './watching.js'

export { ICON_DIR } from './icons.js'
export { type InstallSource, install } from './install.js'
export { describe, list, on } from './library.js'
export { capacity, inspect, remove, resolveModFile, setEnabled, setEnabledBulk } from './switching.js'
export { unwatchAll, watch } from './watching.js'

/** After the instances. */
export function init(): void {
  index.load()
}

export function flush(): void {
  index.flush()
}

export function shutdown(): void {
  unwatchAll()
}
