/**
 * The launcher without its window. It goes on with its downloads and watches over the game; starting it once more
 * brings the window back.
 */
import { application } from '../platform/index.js'
import type { GameStateEvent } from '../shared/records/launch.js'
import * as mainWindow from './page/window.js'
import * as settings from './services/settings.js'
import { logger } from './util/logger.js'

const log = logger.scope('window')
/** The window made room for a game and comes back after it. */
let isAway = false

/** Called when the last window has gone. */
export function goOnOrQuit(): void {
  // On this platform programs stay open without a window.
  if (mainWindow.isWithdrawn() || process.platform === 'darwin') return
  application.quit()
}

/** Makes room for a game, where the player wishes so, and returns after it. */
export function makeRoom({ state }: GameStateEvent): void {
  const { minecraft, advanced } = settings.all()
  if (state === 'running' && minecraft.closeLauncherOnLaunch && mainWindow.get()) {
    log.info('The window makes room for the game')
    isAway = true
    mainWindow.withdraw()
  }
  if (state !== 'stopped' && state !== 'failed') return
  const wasAway = isAway && !mainWindow.get()
  isAway = false
  if (!wasAway) return
  if (advanced.keepLauncherOpen) mainWindow.comeBack()
  else application.quit()
}
