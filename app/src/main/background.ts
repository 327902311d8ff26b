/**
 * Keeps the launcher running without a window: downloads continue, and the game is still watched. Starting
 * the launcher again brings the window back.
 */
import { application } from '../platform/index.js'
import type { GameStateEvent } from '../shared/records/launch.js'
import * as mainWindow from './page/window.js'
import * as settings from './services/settings.js'
import { logger } from './util/logger.js'

const log = logger.scope('window')
/** A game of this launcher, not one that an earlier launcher has left running. */
let isOurs = false
/** The window made room for a game and comes back after it. */
let isAway = false

/** Called when the last window has gone. */
export function stayOrQuit(): void {
  // On this platform programs stay open without a window.
  if (mainWindow.isWithdrawn() || process.platform === 'darwin') return
  application.quit()
}

/**
 * Closes the window while a game runs, if the player has chosen that. Afterwards it reopens the window or
 * quits, as set.
 */
export function hideDuringGame({ state }: GameStateEvent): void {
  const { minecraft, advanced } = settings.all()
  if (state === 'starting') isOurs = true
  if (state === 'running' && isOurs && minecraft.closeLauncherOnLaunch && mainWindow.get()) {
    log.info('The window makes room for the game')
    isAway = true
    mainWindow.closeToBackground()
  }
  if (state !== 'stopped' && state !== 'failed') return
  const wasAway = isAway && !mainWindow.get()
  isOurs = false
  isAway = false
  if (!wasAway) return
  if (advanced.keepLauncherOpen) mainWindow.showOrReopen()
  else application.quit()
}
