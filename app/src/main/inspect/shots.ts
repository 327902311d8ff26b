/** Takes pictures of the pages in the requested themes. */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { DesktopWindow } from '../../platform/index.js'
import type { PageId } from '../../shared/records/shell.js'
import { messageOf } from '../util/errors.js'
import { seedDemoMods } from './demo-mods.js'
import { dwellByPage, isFailed } from './kit.js'
import { emitReport } from './outcome.js'
import { READ_THEME, themeSwitchScript } from './scripts/hover.js'
import { CLOSE_LAYERS, LIVE_PAGE, openPageScript } from './scripts/page.js'
import type { Evaluate, InspectionRun, Pause, Phase, ShotEntry, ShotNote } from './types.js'

/**
 * The two arrays, problems and notes, belong to the caller and are appended to in place, while the
 * pictures come back as the result. A caller that counts its failures afterwards therefore sees
 * those from here too.
 */
export interface ShotOptions {
  window: DesktopWindow
  inspect: Evaluate
  wait: Pause
  /**
   * Has to exist already, because writing a file doesn't create its folder. A failed write ends up
   * in the problems.
   */
  dir: string
  page: PageId
  /**
   * Null takes the picture in whatever theme the page has at that moment, without switching.
   */
  themes: readonly (string | null)[]
  /**
   * Puts the theme into the file name, as in "mods-dark.png". Without it each theme writes to
   * "mods.png", and the last one stays.
   */
  perTheme: boolean
  posterTheme: string
  problems: string[]
  notes: ShotNote[]
}

/**
 * Applies to pages that have no entry in dwellByPage. An entry of 0 counts as an entry, because
 * the fallback only replaces null and undefined.
 */
const DWELL_MS = 1200

/**
 * Has to remain a bare expression without a semicolon, because both scripts below append their own
 * map to it. Sharing it makes the check and the reset agree on what counts as scrolled: the page
 * itself or anything in it, in either direction.
 */
const FIND_SCROLLED = `[...document.querySelectorAll('${LIVE_PAGE}, ${LIVE_PAGE} *')]
  .filter(node => node.scrollTop > 0 || node.scrollLeft > 0)`
const scrollCheckScript = `${FIND_SCROLLED}.map(node => node.className)`
/**
 * The instant behavior overrides smooth scrolling from the styles, which could still be moving
 * when the check or the picture follows. The class names tell the caller what had been scrolled.
 */
const scrollResetScript = `${FIND_SCROLLED}.map(node => { node.scrollTo({ top: 0, left: 0, behavior: 'instant' }); return node.className })`
/**
 * Null means that no layer is active. An active layer without an inline image gives an empty
 * string, which shotsOnly reports as "none".
 */
const READ_WALLPAPER = `(() => {
  const layer = document.querySelector('.ambient__wallpaper[data-active="true"]')
  return layer ? layer.style.backgroundImage : null
})()`
const STILL_POINTER = `document.querySelector('.cursor-trail')?.setAttribute('hidden', '')`
const READ_PAGE = `(() => {
  const page = document.querySelector('${LIVE_PAGE}')
  return { page: page?.dataset.page ?? null, height: page?.scrollHeight, headings: [...(page?.querySelectorAll('h1, h2') ?? [])].map(node => node.textContent) }
})()`

/** Doesn't restore the theme afterwards. */
export async function capturePageShots(options: ShotOptions): Promise<ShotEntry[]> {
  const { window, inspect, wait, dir, page, themes, perTheme, posterTheme, problems, notes } = options
  const shots: ShotEntry[] = []
  // An evaluation that failed or gave no list counts as nothing scrolled, so it doesn't stop the
  // picture.
  const listOf = (reading: unknown): unknown[] => (Array.isArray(reading) ? reading : [])
  for (const theme of themes) {
    if (theme !== null) {
      const result = await inspect(themeSwitchScript(theme))
      if (!result || isFailed(result)) {
        // Object() turns a missing answer into an empty object, so reading the error from it can't
        // throw.
        problems.push(`${page}: no picture in the theme ${theme} (${Object(result).__error ?? 'no answer'})`)
        // Without skipping, the previous theme would be photographed under the name of this one.
        continue
      }
      const { changed = false, before = null } = Object(result)
      notes.push({ page, theme, changed, before })
      await wait(700)
    }
    const scrolled = listOf(await inspect(scrollResetScript))
    if (scrolled.length > 0) notes.push({ page, theme, scrolled })
    await wait(160)
    // Something may have scrolled again during the short wait, so there is one more reset with a
    // longer pause. If that doesn't hold either, it is only noted and the picture is taken anyway.
    if (listOf(await inspect(scrollCheckScript)).length > 0) {
      await inspect(scrollResetScript)
      await wait(300)
      const stillScrolled = listOf(await inspect(scrollCheckScript))
      if (stillScrolled.length > 0) notes.push({ page, theme, stillScrolled })
    }
    const file = perTheme ? `${page}-${theme}.png` : `${page}.png`
    try {
      const { width, height, png } = await window.page.capture()
      writeFileSync(join(dir, file), png)
      shots.push({ page, theme, file, width, height })
      const poster = `${page}-poster.png`
      // The last condition matters for a theme that is itself called "poster": with perTheme its
      // picture already has the name of the poster and would be written and listed twice.
      if (theme !== null && theme === posterTheme && poster !== file) {
        writeFileSync(join(dir, poster), png)
        shots.push({ page, theme, file: poster, poster: true, width, height })
      }
    } catch (error) {
      // A picture is listed only after its file has been written, so a failure leaves no entry
      // without a file, and the next theme still gets its turn.
      problems.push(`${page}: the picture ${file} could not be taken (${messageOf(error)})`)
    }
  }
  return shots
}

export function shootPage(run: InspectionRun, dir: string, page: PageId): Promise<ShotEntry[]> {
  const { themes, perTheme, posterTheme } = run.options
  return capturePageShots({
    window: run.window,
    inspect: run.evalInPage,
    wait: run.pauseMs,
    dir,
    page,
    themes,
    perTheme,
    posterTheme,
    problems: run.failures,
    notes: run.notes,
  })
}

/** Restores the theme that the page had before the pictures. */
export async function restoreTheme(run: InspectionRun): Promise<boolean> {
  const { startTheme } = run.report
  // Needs the start theme that shotsOnly stores in the report before its first picture. True is
  // returned only if a switch was requested, not if the theme was unknown or already right.
  if (typeof startTheme !== 'string') return false
  const theme = await run.evalInPage(READ_THEME)
  if (typeof theme !== 'string' || theme === startTheme) return false
  await run.evalInPage(themeSwitchScript(startTheme))
  return true
}

/** Only takes pictures, then ends the inspection. */
export const shotsOnly: Phase = async run => {
  const { options, report, failures, evalInPage, pauseMs } = run
  const { dir } = options
  if (!options.shotsOnly || dir === null) return undefined
  await evalInPage(CLOSE_LAYERS)
  await evalInPage(STILL_POINTER)
  await pauseMs(700)
  // Has to be read before any picture switches the theme, because restoreTheme goes back to this
  // value.
  const theme = await evalInPage(READ_THEME)
  report.startTheme = typeof theme === 'string' ? theme : null
  if (options.wallpaper) {
    const reading = await evalInPage(READ_WALLPAPER)
    const painted = typeof reading === 'string' ? reading : null
    report.wallpaperPin = { wanted: options.wallpaper, painted }
    // The style holds the name as part of an encoded address: "blue sky.png" appears there as
    // "blue%20sky.png", so the plain name wouldn't be found.
    if (!painted?.includes(encodeURIComponent(options.wallpaper))) {
      failures.push(`The wallpaper should be ${options.wallpaper} but is ${painted || 'none'}`)
    }
  }
  const readings: Record<string, unknown> = {}
  for (const page of run.walkPages) {
    if (page === 'mods') report.demoMods = seedDemoMods()
    run.pageLabel = page
    const { landedPage } = Object(await evalInPage(openPageScript(page)))
    // The pictures are still taken after this and carry the name of the requested page, whatever
    // is open.
    if (landedPage !== page) failures.push(`The page ${page} did not open, but "${landedPage ?? 'none'}"`)
    await pauseMs(dwellByPage[page] ?? DWELL_MS)
    readings[page] = await evalInPage(READ_PAGE)
    // This is the same object in each round, so the report already holds the earlier pages if a
    // later one throws.
    report.pageReadings = readings
    report.shots.push(...(await shootPage(run, dir, page)))
  }
  await restoreTheme(run)
  report.shotNotes = run.notes
  emitReport({ ok: failures.length === 0, failures, report })
  return 'end'
}
