/** Tries the features one by one, then visits the pages again in a narrow window. */
import type { PageId } from '../../shared/records/shell.js'
import { checkAdminGate } from './checks/admin-gate.js'
import { checkAssistant } from './checks/assistant.js'
import { checkMenu } from './checks/menu.js'
import { checkModBrowser } from './checks/mod-browser.js'
import { checkScanner } from './checks/scanner.js'
import { checkServersPage } from './checks/servers-page.js'
import { checkSettingsSearch } from './checks/settings-search.js'
import { checkSidebar } from './checks/sidebar.js'
import { checkVersionsList } from './checks/versions-list.js'
import { checkHoverDisplacement } from './displacement.js'
import { addResult, fieldsOf } from './kit.js'
import { judgeButtons, judgeOverlaps, judgePages, judgeShares, judgeWidths } from './page-rules.js'
import { CONFIRM_PAGE, openPageScript } from './scripts/page.js'
import { readNarrowScript } from './scripts/probe.js'
import { LIST_PAGES, TIME_PAGES } from './scripts/walk.js'
import type { InspectionRun, Phase, Reading } from './types.js'
import { restoreWindowSize, setSize, sizeOf, sizeText } from './window-size.js'

/**
 * What `openPageConfirmed` found out. Either the fields confirm the page together (`live` is the
 * requested page, `mounted` is 1, `settled` is true) or they are null, null and false; a half-open
 * state is never passed on.
 */
interface PageConfirmation {
  live: string | null
  mounted: number | null
  settled: boolean
}

/** Limit for opening all pages one after the other. */
const PAGES_LIMIT_MS = 5000
/**
 * Visited only if `walkPages` holds them too, so a run limited to some pages stays limited here.
 */
const NARROW_PAGES: readonly PageId[] = ['home', 'instances', 'mods', 'servers', 'settings']
const NARROW_WIDTH = 1060
const NARROW_MIN_HEIGHT = 700

/**
 * Judges what is already in `report.pages`, so the visit that fills it has to come first. The
 * timing is only stored here; `features` hands it to `judgeTiming` later.
 */
export const judgeWalk: Phase = async ({ report, failures, warnings, evalInPage }) => {
  report.pageTiming = await evalInPage(TIME_PAGES)
  const verdict = judgePages(report.pages)
  failures.push(...verdict.failures)
  warnings.push(...verdict.warnings)
  return undefined
}

/**
 * Each check is awaited before the next, because they share one page and would disturb each other.
 * `addResult` stores a result under its key and turns its problems into failures, so a check that
 * finds faults doesn't keep the later ones from running.
 */
export const features: Phase = async run => {
  const { report, failures, contents, connection, evalInPage, pauseMs } = run
  failures.push(...judgeTiming(report.pageTiming))
  report.postWalkList = (await evalInPage(LIST_PAGES)) ?? []
  addResult(run, 'sidebar', await checkSidebar(evalInPage, pauseMs))
  addResult(run, 'serversPage', await checkServersPage(evalInPage, pauseMs))
  addResult(run, 'menu', await checkMenu(evalInPage, pauseMs))
  if (connection) {
    addResult(run, 'settingsSearch', await checkSettingsSearch(contents, connection, evalInPage, pauseMs))
  }
  addResult(run, 'scanner', await checkScanner(evalInPage, pauseMs))
  addResult(run, 'assistant', await checkAssistant(evalInPage, pauseMs))
  addResult(run, 'versionsList', await checkVersionsList(evalInPage, pauseMs))
  addResult(run, 'modBrowser', await checkModBrowser(evalInPage, pauseMs))
  return undefined
}

export const narrowWalk: Phase = async run => {
  const { window, report, failures } = run
  const before = sizeOf(window)
  // The height never shrinks: 1280x640 becomes 1060x700, but 1280x900 becomes 1060x900.
  setSize(window, { width: NARROW_WIDTH, height: Math.max(NARROW_MIN_HEIGHT, before.height) })
  const readings: Record<string, Reading> = {}
  report.narrow = readings
  for (const page of NARROW_PAGES) {
    if (run.walkPages.includes(page)) readings[page] = await readNarrow(run, page)
  }
  // The old size can return before anything is judged, because `judgeNarrow` needs only the stored
  // readings and not the window.
  const restored = await restoreWindowSize(window, before)
  if (!restored.ok) {
    failures.push(`The window should be ${sizeText(before)} again but stays at ${sizeText(restored)}`)
  }
  for (const [page, reading] of Object.entries(readings)) failures.push(...judgeNarrow(page, reading))
  return undefined
}

export const adminGate: Phase = async run => {
  const { evalInPage, pauseMs, options } = run
  const { expectAdmin } = options
  addResult(run, 'adminGate', await checkAdminGate(evalInPage, pauseMs, { expectAdmin }))
  return undefined
}

/**
 * No reading, a skipped one or one with `__error` yields no problem. A timed-out one has no
 * `steps` and counts as not timed. The limit itself is allowed: 5000 ms passes, 5001 ms doesn't.
 */
export function judgeTiming(reading: unknown): string[] {
  if (!reading || Object(reading).skipped || Object(reading).__error !== undefined) return []
  const { steps, duration } = Object(reading)
  if (!Array.isArray(steps) || steps.length === 0) return ['The pages could not be timed']
  // Needs its own test, because `null > PAGES_LIMIT_MS` is false and an unknown time would pass as
  // a good one.
  if (duration === null) return ['The time of the pages is not known']
  if (duration > PAGES_LIMIT_MS) return [`The pages take ${duration} ms to open, more than ${PAGES_LIMIT_MS}`]
  return []
}

async function readNarrow(run: InspectionRun, page: PageId): Promise<Reading> {
  const { report, failures, contents, connection, evalInPage, pauseMs } = run
  // Set before the page opens, because console errors are recorded under the label that is current
  // when they arrive.
  run.pageLabel = `${page} (narrow)`
  const errorsBefore = run.consoleErrors.length
  const { live, mounted } = await openPageConfirmed(run, page)
  // A page that doesn't open is a failure, but the reading is still taken and returned.
  if (live !== page || mounted !== 1) {
    failures.push(`In a narrow window the page ${page} doesn't open, but ${JSON.stringify(live)}`)
  }
  await pauseMs(1100)
  // `Object` turns null or undefined into an empty object, so that `displacement` can be set on it
  // and `judgeNarrow` can take it apart.
  const reading: Reading = Object(await evalInPage(readNarrowScript(page)))
  report.errors.push(...run.consoleErrors.slice(errorsBefore))
  if (connection) {
    const result = await checkHoverDisplacement(contents, connection, `${page} (narrow)`)
    const { candidates, moved, collisions, unstable } = result
    reading.displacement = { candidates, moved, collisions, unstable }
    failures.push(...result.problems)
  }
  return reading
}

export function judgeNarrow(page: string, reading: Reading): string[] {
  const problems: string[] = []
  const fail = (text: string): void => {
    problems.push(`In a narrow window, ${page}: ${text}`)
  }
  const { contentWidth, viewportWidth, cutOff = [] } = reading
  // Up to 2 px of excess is tolerated: with a viewport of 1060, a content width of 1062 passes and
  // 1064 is reported as 4 px too wide. A missing or zero width skips the test.
  if (contentWidth && viewportWidth && contentWidth - viewportWidth > 2) {
    fail(`the content is ${contentWidth - viewportWidth} px too wide`)
  }
  for (const { element, visible, needed, text } of cutOff) {
    fail(`${element} cuts its text off (${visible} of ${needed} px): "${text}"`)
  }
  judgeButtons(reading, fail)
  judgeOverlaps(reading, fail)
  judgeShares(reading, fail)
  judgeWidths(reading, fail)
  return problems
}

/**
 * Sends the opening script again on each attempt until the page confirms itself, by default up to
 * four times with at least 600 ms between opening and asking.
 */
async function openPageConfirmed(
  { evalInPage, pauseMs }: InspectionRun,
  page: PageId,
  tries = 4,
): Promise<PageConfirmation> {
  for (let attempt = 0; attempt < tries; attempt++) {
    await evalInPage(openPageScript(page))
    await pauseMs(600)
    // `fieldsOf` makes a failed evaluation an empty reading, which confirms nothing and so leads
    // to the next attempt.
    const { live, mounted, settled } = fieldsOf(await evalInPage(CONFIRM_PAGE))
    if (live === page && settled && mounted === 1) return { live: page, mounted, settled: true }
  }
  return { live: null, mounted: null, settled: false }
}
