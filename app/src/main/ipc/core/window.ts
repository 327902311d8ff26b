/*
 * Turns the page's window requests into calls on the main window.
 */
import * as mainWindow from '../../page/window.js'
import { define } from '../registry.js'

define('window:minimize', () => {
  // The reply is fixed and doesn't depend on what this call returns.
  mainWindow.minimize()
  return { minimized: true }
})
define('window:toggleMaximize', () => mainWindow.toggleMaximize())
define('window:close', mainWindow.requestClose)
define('window:setAlwaysOnTop', ({ value }) => mainWindow.setAlwaysOnTop(value))
define('window:setZoom', ({ factor }) => mainWindow.setZoom(factor))
