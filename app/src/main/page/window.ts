/**
 * The launcher's only window: reopens where it was, stays on a screen, keeps its page from navigating away, and leaves
 * the launcher running when it closes if the player wants that. Then downloads continue, the game is still watched, and
 * starting the launcher again brings the window back.
 */

import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import {
  application,
  type DesktopWindow,
  type Rectangle,
  screens,
  system,
  windows,
} from '../../platform/index.js'
import { APP } from '../../shared/constants.js'
import type { GameStateEvent } from '../../shared/records/launch.js'
import type { OpenExternalResult } from '../../shared/records/shell.js'
import { SETTING_RANGES } from '../../shared/setting-ranges.js'
import { type Theme, themeById } from '../../shared/themes.js'
import * as settings from '../services/settings.js'
import * as uiState from '../services/ui-state.js'
import { endTry, isOnTrial, noVersionIsToBlame } from '../services/updater/starter.js'
import { messageOf } from '../util/errors.js'
import { diskTrouble } from '../util/files.js'
import { logger } from '../util/logger.js'
import { withoutQuery } from '../util/mask-tokens.js'
import { debounceTrailing } from '../util/timing.js'
import { holdToasts, send } from './push.js'

const MIN_WIDTH = 940
const MIN_HEIGHT = 620
/** How long the page may take to say whether it can ask the player. */
const ASK_LIMIT_MS = 2000
const ZOOM = SETTING_RANGES['appearance.zoom']
const SAVE_BOUNDS_MS = 400
const LOOK_MS = 50
/** If a page or window crashes again within this time, reopening it won't help. */
const RETRY_MS = 10_000
const READING_MS = 10_000
/** Addresses of any other kind could start programs or open files on the player's computer. */
const EXTERNAL_SCHEMES = new Set(['https:', 'http:', 'mailto:'])

/** What the window needs from the rest of the launcher. */
export interface LauncherHooks {
  /** Whether a game is running that would end with the launcher. */
  gameRuns(): boolean
  /** Saves everything and ends the launcher, but not a running game. */
  leave(): void
  /** Like `leave`, but tells the player why. */
  fail(title: string, text: string): void
  /** Like `leave`, but starts the launcher again. */
  restart(): void
}

const log = logger.scope('window')
let hooks: LauncherHooks | undefined
let current: DesktopWindow | null = null
/** The window was closed, but the launcher keeps running. */
let isInBackground = false
/** The running game was started by this launcher, not by an earlier one. */
let isOurs = false
/** The window is closed while the game runs and reopens after it. */
let isAway = false
/** How long the window stays open for a message after the game has started. */
let readingMs = 0
let leaving: NodeJS.Timeout | undefined
/** When the page or the window last crashed. */
let lastEnd = Number.NEGATIVE_INFINITY

/** Call it before the first window opens. */
export function init(launcher: LauncherHooks): void {
  hooks = launcher
  // Importing settings may change the zoom.
  settings.get().on('change', restoreZoom)
}

/** Opens a window that is still hidden and empty. */
export function createWindow(): DesktopWindow {
  const { width, height, x, y, maximized } = uiState.windowBounds()
  const { developer } = settings.all()
  const developerTools = isDev() || developer.enabled
  const window = windows.open({
    title: APP.name,
    width,
    height,
    ...(x !== null && y !== null ? { x, y } : {}),
    minWidth: MIN_WIDTH,
    minHeight: MIN_HEIGHT,
    // Shown until the page has painted.
    backgroundColour: theme().swatch[0],
    page: {
      bridgeFile: join(application.applicationFolder(), 'dist', 'preload', 'bridge.js'),
      bridgeGlobal: 'pelto',
      origin: APP.origin,
      developerTools,
    },
  })
  current = window
  isInBackground = false
  ensureOnScreen()
  if (maximized) window.maximise()
  const shown = window.on('ready', () => {
    shown()
    // By now the browser has reported the real screens.
    ensureOnScreen()
    window.show()
    if (developerTools && developer.devToolsOnStart) window.page.openDeveloperTools().catch(() => {})
  })
  guard(window)
  follow(window)
  return window
}

export function theme(): Theme {
  return themeById(settings.all().appearance.theme)
}

/**
 * Loads the page at the player's zoom. Resolves to true once it is loaded, to false if that failed, and to undefined
 * if the window was closed meanwhile.
 */
export async function loadPage(): Promise<boolean | undefined> {
  restoreZoom()
  const window = current
  try {
    await window?.page.load(`${APP.origin}/index.html`)
    return true
  } catch (error) {
    if (window?.isDestroyed()) return undefined
    log.error(`The page could not be loaded: ${messageOf(error)}`)
    return false
  }
}

/** Whether the page has started, or only shows why it couldn't. Undefined if the window was closed before. */
export async function pageWorks(): Promise<boolean | undefined> {
  const outcome = `new Promise(resolve => {
    const look = () => {
      // Without its own script the page never says anything.
      const { done, failed } = globalThis.peltoBoot ?? { failed: document.readyState === 'complete' }
      if (done || failed) resolve(done === true)
      else setTimeout(look, ${LOOK_MS})
    }
    look()
  })`
  // A page that is loaded again takes the question with it.
  for (; current; await sleep(LOOK_MS)) {
    const answer = await current.page.evaluate(outcome).catch(() => undefined)
    if (typeof answer === 'boolean') return answer
  }
  return undefined
}

export function get(): DesktopWindow | null {
  return current
}

/** True when the program runs from a working copy of its sources. */
export function isDev(): boolean {
  return !application.isPackaged()
}

export function minimize(): void {
  current?.minimise()
}

/** Closes the window without asking. */
export function close(): void {
  current?.close()
}

/** Closes the window, but keeps the launcher running. */
function closeToBackground(): void {
  clearTimeout(leaving)
  isInBackground = true
  holdToasts()
  close()
}

/** Brings the window to the front, or opens a new one if there is none. */
export function showOrReopen(): void {
  // A window that was closed a moment ago may not be gone yet.
  if (!current || current.isDestroyed()) {
    createWindow()
    loadPage()
    return
  }
  current.show()
  current.focus()
}

/** For the player's click on Close. If a game is running, the page asks first. */
export function requestClose(): { closed: boolean } {
  if (staysWithoutWindow()) {
    closeToBackground()
    return { closed: true }
  }
  if (current && keepsOpen(current)) return { closed: false }
  close()
  return { closed: true }
}

/**
 * Closes the window while a game runs, if the player has chosen that. Afterwards it reopens the window or quits, as
 * set. A game that has failed always brings the window back, or nobody would say why.
 */
export function hideDuringGame(event: GameStateEvent): void {
  const { minecraft, advanced } = settings.all()
  const { state } = event
  if (state === 'starting') {
    isOurs = true
    readingMs = event.reminder ? READING_MS : 0
  }
  if (state === 'running' && isOurs && minecraft.closeLauncherOnLaunch && current) {
    log.info('The window closes while the game runs')
    isAway = true
    if (readingMs > 0) leaving = setTimeout(closeToBackground, readingMs).unref()
    else closeToBackground()
  }
  if (state !== 'stopped' && state !== 'failed') return
  clearTimeout(leaving)
  // A window that was closed a moment ago may not be gone yet.
  const wasAway = isAway && (!current || current.isDestroyed())
  isOurs = false
  isAway = false
  if (!wasAway) return
  const hasFailed = state === 'failed' || event.crashed || event.killed || event.failedEarly
  if (advanced.keepLauncherOpen || hasFailed) showOrReopen()
  else application.quit()
}

/** Call it when the last window has closed. */
export function stayOrQuit(): void {
  // On macOS, programs keep running without a window.
  if (isInBackground || process.platform === 'darwin') return
  // The player is always asked before a game is closed. This window has closed by itself, as at a logout, when the
  // game needs its time to save the world.
  if (hooks?.gameRuns()) hooks.leave()
  else application.quit()
}

export function toggleMaximize(): { maximized: boolean } {
  if (!current) return { maximized: false }
  if (current.isMaximised()) current.unmaximise()
  else current.maximise()
  return { maximized: current.isMaximised() }
}

export function setAlwaysOnTop(value: boolean): { alwaysOnTop: boolean } {
  current?.setAlwaysOnTop(value)
  return { alwaysOnTop: current?.isAlwaysOnTop() ?? false }
}

/** Applies and saves the zoom, within the limits that the pages are designed for. */
export function setZoom(factor: unknown): { zoom: number } {
  const zoom = clampZoom(factor)
  settings.patch({ appearance: { zoom } })
  return { zoom }
}

export function restoreZoom(): void {
  const zoom = clampZoom(settings.all().appearance.zoom)
  if (current && current.page.zoom() !== zoom) current.page.setZoom(zoom)
}

/**
 * Opens a web or mail address in the player's browser or mail program. Rejects if there is none, with the address, so
 * that the player can open it elsewhere.
 */
export async function openExternal(address: unknown): Promise<OpenExternalResult> {
  const text = String(address)
  if (!URL.canParse(text)) return { opened: false, reason: 'This isn’t a web address.' }
  const { protocol, href } = new URL(text)
  if (!EXTERNAL_SCHEMES.has(protocol)) {
    log.warn(`An address of the kind ${protocol} was not opened`)
    return { opened: false, reason: `The launcher doesn’t open addresses that begin with ${protocol}` }
  }
  try {
    await system.openAddress(href)
  } catch (cause) {
    log.warn(`The system could not open an address: ${messageOf(cause)}`)
    throw new Error(`No program on this computer opens it. The address is ${href}`, { cause })
  }
  return { opened: true, url: href }
}

/** For a link that the page itself would follow. */
async function openLink(address: string): Promise<void> {
  try {
    await openExternal(address)
  } catch (error) {
    const message = messageOf(error)
    send('event:toast', { kind: 'error', title: 'Couldn’t open the page', message, isAnswer: true })
  }
}

/** Saves where the next start reopens the window. */
export function saveBounds(): void {
  if (current) uiState.saveWindowBounds(current.normalBounds(), current.isMaximised())
}

/**
 * Moves the whole window back onto a screen, after its own was unplugged or got smaller. A part is not
 * enough: the buttons that matter are in opposite corners.
 */
export function ensureOnScreen(): void {
  if (!current || current.isDestroyed() || current.isMinimised()) return
  const bounds = current.normalBounds()
  // The window may also be on two screens at once, and a larger screen may make it larger.
  current.setBounds(visibleShare(bounds) < 1 ? movedOnScreen(bounds) : bounds)
}

function movedOnScreen(bounds: Rectangle): Rectangle {
  const { workArea } = screens.displayMatching(bounds)
  const [width, height] = [Math.min(bounds.width, workArea.width), Math.min(bounds.height, workArea.height)]
  const within = (start: number, from: number, room: number) => Math.max(from, Math.min(start, from + room))
  return {
    x: within(bounds.x, workArea.x, workArea.width - width),
    y: within(bounds.y, workArea.y, workArea.height - height),
    width,
    height,
  }
}

function visibleShare({ x, y, width, height }: Rectangle): number {
  const visible = screens.displays().reduce((sum, { workArea: area }) => {
    const across = Math.min(x + width, area.x + area.width) - Math.max(x, area.x)
    const down = Math.min(y + height, area.y + area.height) - Math.max(y, area.y)
    return sum + Math.max(0, across) * Math.max(0, down)
  }, 0)
  return visible / (width * height)
}

/** During a game that has closed the window, the player may have opened it again, and closes it to go on playing. */
function staysWithoutWindow(): boolean {
  return isAway || settings.all().general.closeToTray
}

/**
 * Returns true if a game is running. The window then stays open until the player has chosen what happens to
 * it.
 */
function keepsOpen(window: DesktopWindow): boolean {
  if (!hooks?.gameRuns()) return false
  void askToClose(window)
  return true
}

async function askToClose(window: DesktopWindow): Promise<void> {
  const limit = new AbortController()
  const canAsk = await Promise.race([
    window.page.evaluate('peltoBoot.done === true').catch(() => false),
    sleep(ASK_LIMIT_MS, false, limit).catch(() => false),
  ])
  limit.abort()
  if (canAsk !== true) {
    log.warn('The page could not ask about the running game: the launcher ends without it')
    hooks?.leave()
    return
  }
  window.focus()
  send('event:closing', {})
}

/** Refuses what the page must not do by itself. Web addresses open in the system's browser instead. */
function guard(window: DesktopWindow): void {
  const { page } = window
  page.on('navigationRefused', url => {
    log.info(`The page was kept from leaving for ${withoutQuery(url)}`)
    void openLink(url)
  })
  page.on('windowRefused', openLink)
  page.on('downloadRefused', name => log.info(`A download of the page was refused: ${name}`))
  page.on('permissionRefused', name => log.info(`The page was refused the permission ${name}`))
  page.on('gone', reason => {
    if (endsAgain(reason)) return
    log.error(`The page ended unexpectedly and is loaded again: ${reason}`)
    page.reload()
  })
  window.on('closing', ({ cancel }) => {
    if (staysWithoutWindow()) closeToBackground()
    else if (keepsOpen(window)) cancel()
  })
  window.on('failed', error => {
    const reason = diskTrouble(error) ?? messageOf(error)
    log.error(`The window could not be opened: ${reason}`)
    // A new version gets its second try at once. If that fails, too, the previous one starts in its place.
    if (isOnTrial()) {
      endTry({ counts: true })
      hooks?.restart()
    }
    noVersionIsToBlame()
    hooks?.fail(`${APP.name} couldn’t open its window`, reason)
  })
  window.on('refused', reason => {
    log.warn(`The launcher restarts with another browser: ${reason}`)
    endTry({ counts: false })
    hooks?.restart()
  })
  // Any running game continues, and the player gets a new window.
  window.on('crashed', reason => {
    if (endsAgain(reason)) return
    log.error(`The window ended unexpectedly and is opened again: ${reason}`)
    createWindow()
    loadPage()
  })
}

/** Ends the launcher at the second crash within a short time: a third try would end the same way. */
function endsAgain(reason: string): boolean {
  const now = performance.now()
  const isSecond = now - lastEnd < RETRY_MS
  lastEnd = now
  if (isSecond) {
    log.error(`The window ended again: ${reason}`)
    hooks?.fail(`${APP.name} has to close`, `Its window can’t be kept open: ${reason}`)
  }
  return isSecond
}

function follow(window: DesktopWindow): void {
  const saveSoon = debounceTrailing(saveBounds, SAVE_BOUNDS_MS)
  const onStateChange = () => {
    saveSoon()
    send('event:shell', { maximized: window.isMaximised() })
  }
  window.on('restore', ensureOnScreen)
  window.on('resize', saveSoon)
  window.on('move', saveSoon)
  window.on('maximise', onStateChange)
  window.on('unmaximise', onStateChange)
  window.on('minimise', () => {
    if (settings.all().general.minimizeToTray) closeToBackground()
  })
  window.on('closed', () => {
    // After a crash, the next window is open already.
    if (current !== window) return
    saveBounds()
    current = null
  })
}

function clampZoom(factor: unknown): number {
  return Math.min(ZOOM.max, Math.max(ZOOM.min, Number(factor) || 1))
}
