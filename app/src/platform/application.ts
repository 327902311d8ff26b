import { addSwitch } from './engine.js'
import { type ApplicationEvents, events } from './life.js'
import type { Unsubscribe } from './types.js'

export { addSwitch as appendSwitch } from './engine.js'
export { applicationFolder, dataFolder, installationFolder, isPackaged, setDataFolder } from './folders.js'
export { exit, exitAfterBrowsers, quit, relaunch, whenReady } from './life.js'
export { requestLock } from './lock.js'
export { addToMenu } from './menu-entry.js'
export { versions } from './versions.js'

/** The program's own arguments. */
function ownArguments(): string[] {
  return process.argv.slice(2)
}

export { ownArguments as arguments }

/** Only before the first window. */
export function disableHardwareAcceleration(): void {
  addSwitch('disable-gpu')
}

/** What an `aboutToQuit` listener returns is awaited before the windows close. */
export function on(event: keyof ApplicationEvents, listener: () => unknown): Unsubscribe {
  return events.on(event, listener)
}
