import { addSwitch } from './engine.js'
import { type ApplicationEvents, events } from './life.js'
import type { Unsubscribe } from './types.js'

export { addSwitch as appendSwitch } from './engine.js'
export { applicationFolder, dataFolder, installationFolder, isPackaged, setDataFolder } from './folders.js'
export { exit, exitAfterBrowsers, isEndedBySystem, quit, relaunch, whenReady } from './life.js'
export { requestLock } from './lock.js'
export { addToMenu } from './menu-entry.js'
export { versions } from './versions.js'

/** The arguments that are meant for the launcher itself. */
function ownArguments(): string[] {
  return process.argv.slice(2)
}

export { ownArguments as arguments }

/** Call it before the first window opens. */
export function disableHardwareAcceleration(): void {
  addSwitch('disable-gpu')
}

/** If a listener of `aboutToQuit` returns a promise, the windows stay open until it settles. */
export function on(event: keyof ApplicationEvents, listener: () => unknown): Unsubscribe {
  return events.on(event, listener)
}
