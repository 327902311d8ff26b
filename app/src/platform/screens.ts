/**
 * Returns the screens at any time without waiting: from the running browser, before that as they were last
 * time, and on the very first start from the X server.
 */

import { spawnSync } from 'node:child_process'
import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { Protocol } from 'devtools-protocol'
import { Emitter } from './emitter.js'
import { currentEngine, type Engine, engine, isHeadless } from './engine.js'
import { dataFolder } from './folders.js'
import type { Display, Rectangle, Unsubscribe } from './types.js'

const POLL_MS = 5000
const PROBE_LIMIT_MS = 2000

const wholeScreen = { x: 0, y: 0, width: 1600, height: 1000 }
const usualDisplay: Display = {
  id: 'default',
  bounds: wholeScreen,
  workArea: wholeScreen,
  scaleFactor: 1,
  primary: true,
}

const events = new Emitter<{ change: [] }>()
let known: Display[] | undefined

void engine().then(() => {
  void refresh()
  setInterval(refresh, POLL_MS).unref()
})

/** Always returns at least one. The work area is the screen without task bars. */
export function displays(): Display[] {
  known ??= isHeadless() ? [usualDisplay] : (remembered() ?? probed() ?? [usualDisplay])
  return known
}

/** The screen that shows most of a rectangle, or else the nearest one. */
export function displayMatching(rectangle: Rectangle): Display {
  const [first = usualDisplay, ...others] = displays()
  return others.reduce((best, display) => {
    const difference = shared(display.bounds, rectangle) - shared(best.bounds, rectangle)
    if (difference !== 0) return difference > 0 ? display : best
    return distance(display.bounds, rectangle) < distance(best.bounds, rectangle) ? display : best
  }, first)
}

/** Subscribes to any change of the screens: their number, size, position or task bars. */
export function onChange(listener: () => void): Unsubscribe {
  return events.on('change', listener)
}

function shared(a: Rectangle, b: Rectangle): number {
  const width = Math.min(a.x + a.width, b.x + b.width) - Math.max(a.x, b.x)
  const height = Math.min(a.y + a.height, b.y + b.height) - Math.max(a.y, b.y)
  return Math.max(0, width) * Math.max(0, height)
}

function distance(a: Rectangle, b: Rectangle): number {
  const x = Math.max(a.x - (b.x + b.width), b.x - (a.x + a.width), 0)
  const y = Math.max(a.y - (b.y + b.height), b.y - (a.y + a.height), 0)
  return Math.hypot(x, y)
}

async function refresh(): Promise<void> {
  const browser = currentEngine()
  if (!browser) return
  try {
    const { sessionId } = await browser.page
    const { screenInfos } = await browser.send('Emulation.getScreenInfos', undefined, sessionId)
    void watchPage(browser, sessionId)
    update(screenInfos.map(toDisplay), !browser.headless)
  } catch {
    // The window is closing, or the browser is too old to report screens. Then the known ones stay.
  }
}

let watched: string | undefined

/**
 * Waits for the page to report a change, which is faster than polling. A new document forgets the listener,
 * so every poll adds it again if needed.
 */
async function watchPage(browser: Engine, sessionId: string): Promise<void> {
  if (watched === sessionId) return
  watched = sessionId
  const expression = `new Promise(changed => screen.addEventListener('change', changed, { once: true })).then(() => true)`
  const answer = await browser
    .send('Runtime.evaluate', { expression, awaitPromise: true, returnByValue: true }, sessionId)
    .catch(() => undefined)
  watched = undefined
  if (answer?.result.value === true) await refresh()
}

function toDisplay(info: Protocol.Emulation.ScreenInfo): Display {
  return {
    id: info.id,
    bounds: { x: info.left, y: info.top, width: info.width, height: info.height },
    workArea: { x: info.availLeft, y: info.availTop, width: info.availWidth, height: info.availHeight },
    scaleFactor: info.devicePixelRatio,
    primary: info.isPrimary,
  }
}

function update(next: Display[], isWorthKeeping: boolean): void {
  if (next.length === 0 || JSON.stringify(next) === JSON.stringify(known)) return
  const isNews = !known || describe(next) !== describe(known)
  known = next
  if (isWorthKeeping) remember(next)
  if (isNews) events.emit('change')
}

/** Compares screens without their ids, which change with every start of the browser. */
function describe(screens: Display[]): string {
  return JSON.stringify(
    screens.map(screen => [screen.bounds, screen.workArea, screen.scaleFactor, screen.primary]),
  )
}

function file(): string {
  return join(dataFolder(), 'browser', 'screens.json')
}

function remember(value: Display[]): void {
  try {
    mkdirSync(dirname(file()), { recursive: true })
    writeFileSync(`${file()}.new`, JSON.stringify(value))
    renameSync(`${file()}.new`, file())
  } catch {
    // Without the file, the next start asks the X server.
  }
}

function remembered(): Display[] | undefined {
  try {
    return parse(readFileSync(file(), 'utf8'))
  } catch {
    return undefined
  }
}

/** Asks the X server through a helper process, because this one has to wait for the answer synchronously. */
function probed(): Display[] | undefined {
  if (!process.env.DISPLAY) return undefined
  const program = fileURLToPath(new URL('print-screens.js', import.meta.url))
  const { stdout } = spawnSync(process.execPath, [program], { encoding: 'utf8', timeout: PROBE_LIMIT_MS })
  try {
    return parse(stdout)
  } catch {
    return undefined
  }
}

function parse(text: string): Display[] | undefined {
  const value: unknown = JSON.parse(text)
  return Array.isArray(value) && value.length > 0 && value.every(isDisplay) ? value : undefined
}

function isDisplay(value: unknown): value is Display {
  const { id, bounds, workArea, scaleFactor, primary } = Object(value)
  return (
    typeof id === 'string' &&
    isRectangle(bounds) &&
    isRectangle(workArea) &&
    Number.isFinite(scaleFactor) &&
    typeof primary === 'boolean'
  )
}

function isRectangle(value: unknown): boolean {
  const { x, y, width, height } = Object(value)
  return [x, y, width, height].every(Number.isFinite) && width > 0 && height > 0
}
