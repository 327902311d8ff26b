/** Chooses the packaged picture behind the pages, and when the next one follows. */
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import type { WallpaperEvent, WallpaperState } from '../../shared/records/wallpaper.js'
import { messageOf } from '../util/errors.js'
import { Listeners } from '../util/listeners.js'
import { logger } from '../util/logger.js'
import type { JsonStore } from './json-store.js'
import type * as settingsService from './settings.js'

type SettingsStore = JsonStore<ReturnType<typeof settingsService.all>>

const FOLDER = 'wallpapers'
/**
 * Names that begin with a dot never match, so hidden files are left out. Upper-case endings such
 * as `.JPG` do match.
 */
const PICTURE = /^[^.].*\.(png|jpe?g|webp|avif|gif)$/i
/** Shown first to new players: the field that the network is named after. */
const WELCOME = 'field-at-dawn.webp'
/**
 * With the current picture, the queue holds at least three entries whenever there are pictures at
 * all.
 */
const UPCOMING = 2
const MINUTE_MS = 60_000
const MAX_MINUTES = 1440
const DEFAULT_MINUTES = 10

const log = logger.scope('wallpaper')
const listeners = new Listeners<WallpaperEvent>('wallpaper')
let assetsDir = ''
let settings: SettingsStore | undefined
/** The pictures' addresses, sorted by name. */
let images: string[] = []
/** The current picture, followed by the next ones. */
let queue: string[] = []
let pinned = false
let timer: NodeJS.Timeout | undefined
/**
 * The time of the next change in milliseconds since 1970, and null whenever no timer runs.
 */
let nextAt: number | null = null
let unfollow: (() => void) | undefined

export const on = listeners.add

/**
 * The order matters: the queue is emptied so that `scan` deals a fresh round, and the welcome
 * picture moves to the front before the first wait begins. Calling this again replaces the earlier
 * subscription instead of adding a second one.
 */
export function init(options: { assetsDir: string; settings: SettingsStore }): WallpaperState {
  assetsDir = options.assetsDir
  settings = options.settings
  queue = []
  scan()
  if (!settings.data.general.wizardCompleted) beginWith(WELCOME)
  schedule()
  unfollow?.()
  unfollow = settings.on('change', ({ changed }) => {
    // Other settings must not get through, because `schedule` starts the whole wait again.
    if (!changed.some(path => /^appearance\.rotate(Background|Minutes)$/.test(path))) return
    schedule()
    tell()
  })
  return state()
}

export function state(): WallpaperState {
  const [current = null] = queue
  return {
    enabled: isOn(),
    folder: FOLDER,
    count: images.length,
    index: current === null ? -1 : images.indexOf(current),
    current,
    upcoming: queue.slice(1, 1 + UPCOMING),
    images: [...images],
    minutes: minutes(),
    nextAt,
    source: pinned ? 'pinned' : 'packaged',
  }
}

/** Shows the next picture now. */
export function next(): WallpaperState {
  // A scan that finds pictures fills the queue itself, so advancing as well would skip the first
  // one.
  if (images.length === 0) scan()
  else advance()
  schedule()
  return tell()
}

/** Reads the folder again. */
export function rescan(): WallpaperState {
  scan()
  schedule()
  return tell()
}

export function shutdown(): void {
  clearTimeout(timer)
  timer = undefined
  nextAt = null
  unfollow?.()
  unfollow = undefined
}

/**
 * If the folder can't be read, the list and the queue end up empty, and `state` reports index -1.
 */
function scan(): void {
  const folder = join(assetsDir, FOLDER)
  let names: string[] = []
  try {
    names = readdirSync(folder).filter(name => PICTURE.test(name))
  } catch (error) {
    log.warn(`The wallpapers could not be listed: ${messageOf(error)}`)
  }
  const wanted = process.env.PELTO_INSPECT_WALLPAPER?.trim()
  // At most one name is left then, so `schedule` sets no timer.
  pinned = wanted !== undefined && wanted !== ''
  if (pinned) {
    names = names.filter(name => name === wanted)
    if (names.length === 0) log.warn(`There is no wallpaper ${wanted} in ${folder}`)
  }
  // Numbers count as numbers: `2.png` comes before `10.png`.
  const byName = new Intl.Collator('en', { numeric: true })
  images = names.sort(byName.compare).map(name => `app://assets/${FOLDER}/${encodeURIComponent(name)}`)
  // The current picture stays if its file is still there; otherwise the next one that remains
  // moves up.
  queue = queue.filter(image => images.includes(image))
  refill()
}

/** Shows every picture once before any is repeated, and never the same one twice in a row. */
function refill(): void {
  // A single picture needs three rounds to fill the queue; five pictures need one, and the next is
  // dealt when two are left.
  while (images.length > 0 && queue.length < 1 + UPCOMING) {
    const round = shuffled(images)
    // If the queue ends with C and the round is C, A, B, it becomes A, B, C.
    if (images.length > 1 && round[0] === queue.at(-1)) round.push(...round.splice(0, 1))
    queue.push(...round)
  }
}

function beginWith(name: string): void {
  const place = queue.findIndex(image => image.endsWith(`/${name}`))
  if (place > 0) queue.unshift(...queue.splice(place, 1))
}

function advance(): void {
  queue.shift()
  refill()
}

/**
 * Clearing first means that there is one timer at most, however often this is called.
 */
function schedule(): void {
  clearTimeout(timer)
  timer = undefined
  nextAt = null
  if (!isOn() || images.length < 2) return
  const wait = minutes() * MINUTE_MS
  nextAt = Date.now() + wait
  // The new wait is set before `tell`, so listeners get the new `nextAt`. The timer doesn't keep
  // the process running.
  timer = setTimeout(() => {
    advance()
    schedule()
    tell()
  }, wait).unref()
}

function tell(): WallpaperState {
  const current = state()
  listeners.emit({ type: 'change', state: current })
  return current
}

function isOn(): boolean {
  return settings?.data.appearance.rotateBackground === true && images.length > 0
}

function minutes(): number {
  const wanted = Number(settings?.data.appearance.rotateMinutes)
  // Zero and anything that isn't a number become 10; 0.4 and -3 become 1, and 5000 becomes 1440.
  return Math.min(MAX_MINUTES, Math.max(1, Math.round(wanted || DEFAULT_MINUTES)))
}

function shuffled<T>(items: readonly T[]): T[] {
  const rest = [...items]
  const result: T[] = []
  // It draws from a copy, so `images` stays sorted.
  while (rest.length > 0) result.push(...rest.splice(Math.floor(Math.random() * rest.length), 1))
  return result
}
