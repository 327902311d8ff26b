import { openSecond as openAbove } from './second-window.js'

export { forgetSession } from './second-window.js'

import type { DesktopWindow, SecondWindow, SecondWindowOptions, WindowOptions } from './types.js'
import { BrowserWindow } from './window.js'

const windows = new Map<DesktopWindow, BrowserWindow>()

/**
 * Opens a window that stays hidden until `show`. Returns immediately: the window can be used right away, and
 * the real one follows.
 */
export function open(options: WindowOptions): DesktopWindow {
  const window = new BrowserWindow(options)
  windows.set(window, window)
  window.on('closed', () => windows.delete(window))
  return window
}

export function all(): DesktopWindow[] {
  return [...windows.keys()].filter(window => !window.isDestroyed())
}

export function openSecond(options: SecondWindowOptions): SecondWindow {
  return openAbove(options, options.parent ? windows.get(options.parent)?.systemId() : undefined)
}

/** X11 id of the window to which dialogs belong, if there is one. */
export function frontId(): number | undefined {
  return [...windows.values()].find(window => !window.isDestroyed())?.systemId()
}
