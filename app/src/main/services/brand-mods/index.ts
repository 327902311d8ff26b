/** The server network's own mods: the launcher puts them into every instance that can have them. */
export { blameFor } from './blame.js'
export { appendUnlock, inboxPath, publishBadges, resetInbox, startLive, stopLive } from './inbox.js'
export { packagedVersions, payload } from './packaged.js'
export { disable, enable, init, isDisabled, on, status } from './switch.js'
export { payloadFor, sync } from './sync.js'
