/** The server network's own mods, which the launcher installs in every instance that can run them. */
export { blameFor } from './blame.js'
export { appendUnlock, inboxPath, publishBadges, resetInbox, startLive, stopLive } from './inbox.js'
export { packagedVersions, payload } from './packaged.js'
export { disable, enable, init, isDisabled, on, status } from './switch.js'
export { payloadFor, sync } from './sync.js'
