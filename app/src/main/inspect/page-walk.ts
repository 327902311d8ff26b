/** Visits every page as a careful tester would, and then checks everything that belongs to no single page. */
import { setTimeout as sleep } from 'node:timers/promises'
import type { Inspector } from '../../platform/index.js'
import type { PageId } from '../../shared/records/shell.js'
import * as settings from '../services/settings.js'
import * as wallpaper from '../services/wallpaper.js'
import { probeAnimationBlur, probeEqualValues } from './animation.js'
import { checkAccountSwitch } from './checks/account-switch.js'
import { checkBadges } from './checks/badges.js'
import { checkLightFlash } from './checks/light-flash.js'
import { checkMotionRest } from './checks/motion-rest.js'
import { checkOverlay } from './checks/overlay.js'
import { checkWallpaper } from './checks/wallpaper.js'
import { seedDemoMods } from './demo-mods.js'
import { checkHoverDisplacement } from './displacement.js'
import { addResult, dwellByPage, fieldsOf, isFailed, warnWithout } from './kit.js'
import { CLOSE_LAYERS } from './scripts/page.js'
import { PROBE, READ_JUMPS } from './scripts/probe.js'
import { LIST_VIEW, PAGE_AUDIT, pressScript } from './scripts/walk.js'
import { restoreTheme, shootPage } from './shots.js'
import type { InspectionRun, Phase, Reading } from './types.js'

interface Click {
  label: string
  /** Whether anything visible happened; null if that isn't known. */
  worked: boolean | null
  /** The page that was open afterwards. */
  landed: string | null
}

const PAGES_WITH_BADGES: readonly string[] = ['home', 'profile']
const PAGE_WITH_LIST_VIEW = 'mods'
/**
 * The length of one look in milliseconds. With five looks, a page that never rests costs four
 * seconds.
 */
const REST_MS = 800
/** What a page that rests spends at most on its scripts and layout. Drawing doesn't count: it depends on the computer. */
const MOST_WORK = 0.1
/** Something may happen during one look, but not during all of them. */
const LOOKS = 5
/**
 * Names of Chromium's performance metrics. They are running totals in seconds, so only the
 * difference between two readings says anything.
 */
const KINDS_OF_WORK = ['ScriptDuration', 'LayoutDuration', 'RecalcStyleDuration']

/**
 * Visits the pages one after the other, because the visits share one window, one list of console
 * errors and one animation summary. The checks that follow belong to the whole app.
 */
export const pageWalk: Phase = async run => {
  const { report, animation, evalInPage, pauseMs, window, failures } = run
  for (const page of run.walkPages) await visit(run, page)

  run.pageLabel = 'after the pages'
  report.animationSummary = animation
  // collectMoving fills this summary during the visits, so its problems can be taken over only
  // after the last page.
  failures.push(...animation.problems)
  addResult(run, 'equalValues', await probeEqualValues(evalInPage))
  // Read before the check, so that what is painted can be compared with the rotation and the
  // settings that apply now.
  const rotation = wallpaper.state()
  const { paletteFromWallpaper, vignette } = settings.all().appearance
  const painted = await checkWallpaper(evalInPage, rotation, { palette: paletteFromWallpaper, vignette })
  const { enabled, count, current, minutes } = rotation
  addResult(run, 'wallpaperCheck', { rotation: { enabled, count, current, minutes }, ...painted })
  addResult(run, 'motionRest', await checkMotionRest(evalInPage, pauseMs))
  addResult(run, 'accountSwitch', await checkAccountSwitch(evalInPage, pauseMs))
  addResult(run, 'lightFlash', await checkLightFlash(window, evalInPage, pauseMs))
  // Closes what is still open and gives it 900 ms to go, so that the check of the overlay starts
  // from a plain page.
  await evalInPage(CLOSE_LAYERS)
  await pauseMs(900)
  addResult(run, 'overlay', await checkOverlay(evalInPage, pauseMs))
  run.pageLabel = 'the features'
  return undefined
}

/**
 * Reads one page from the gentlest step to the roughest: first the untouched page, then its
 * pictures and its focus order, then clicks, and hovering last. A later step may change what an
 * earlier one has to see, so the order must stay.
 */
async function visit(run: InspectionRun, page: PageId): Promise<void> {
  const { options, report, failures, contents, connection, evalInPage, pauseMs } = run
  // Comes before the probe, so that the reading of this page can include the demo mods.
  if (page === 'mods') report.demoMods = seedDemoMods()
  run.pageLabel = page
  // Marks where the errors of this page begin. With 3 errors before and 5 after the probe, the
  // last two are added to the report.
  const errorsBefore = run.consoleErrors.length
  const answer = await evalInPage(PROBE(page, dwellByPage[page] ?? options.dwellMs))
  // Object turns null and undefined into an empty object, so a missing answer can be taken apart
  // without throwing.
  const { __timeout, __error } = Object(answer)
  if (__timeout) failures.push(`${page}: took too long to be read`)
  else if (__error !== undefined) failures.push(`${page}: could not be read: ${__error}`)
  // A failed answer is kept as raw, and the flag beside it is the one that judgeLanding looks for.
  const record: Record<string, unknown> =
    answer && !isFailed(answer) ? Object(answer) : { failed: true, raw: answer }
  // The report holds this very object, so the fields that are added to the record further down
  // appear there too, even if the visit ends early.
  report.pages[page] = record
  report.errors.push(...run.consoleErrors.slice(errorsBefore))

  // Nobody touches the page yet, so whatever moves or works does so by itself.
  if (connection) {
    record.busy = await measureWork(connection)
    failures.push(...judgeWork(page, record.busy))
  }
  const jumps = await evalInPage(READ_JUMPS)
  warnWithout(jumps, `${page}: what jumps`, run)
  // Has to be a list, because the rule for jumps loops over it.
  record.jumps = Array.isArray(jumps) ? jumps : []
  if (options.dir !== null) {
    // The pictures are taken before any click, so they show the page as it opened. If the theme
    // had to be restored, the page gets half a second to settle.
    report.shots.push(...(await shootPage(run, options.dir, page)))
    if (options.perTheme && (await restoreTheme(run))) await pauseMs(500)
  }

  await auditPage(run, page)
  const left = await clickPage(run, page)
  // The clicks have opened another page, so what follows would measure the wrong one. The record
  // gets the last landing and the labels, which judgeLanding turns into a warning.
  if (left.length > 0) {
    const clicked = left.map(({ label }) => label || 'a control')
    record.clickedLabels = clicked
    record.landedPage = left.at(-1)?.landed ?? null
    listIn(report, 'landings').push({ page, landed: record.landedPage, clicked })
    return
  }
  // Here landedPage still comes from the probe. A failed probe has none and ends the visit here
  // too, with "none" in the message.
  if (record.landedPage !== page) {
    failures.push(`Asked for the page "${page}", the window shows "${record.landedPage ?? 'none'}"`)
    return
  }

  const moving = await probeAnimationBlur(evalInPage)
  if (!moving.measured) run.warnings.push(`${page}: what moves could not be measured`)
  collectMoving(run, page, moving)
  if (connection) {
    // The problems are split off, so they go to the failures and aren't stored a second time with
    // the measurements.
    const { problems, ...displacement } = await checkHoverDisplacement(contents, connection, page)
    record.displacement = displacement
    failures.push(...problems)
    if (PAGES_WITH_BADGES.includes(page)) {
      const badges = await checkBadges(contents, connection, evalInPage, pauseMs)
      const { tiles, locked, hues, hover } = badges
      record.badgeSummary = { tiles, locked, hues, hover }
      failures.push(...badges.problems.map(problem => `${page}: ${problem}`))
    }
    // The same check runs again with the other layout, after 900 ms for the change. Its label
    // differs, so that the problems of both views can be told apart.
    if (page === PAGE_WITH_LIST_VIEW) {
      await evalInPage(LIST_VIEW)
      await pauseMs(900)
      const list = await checkHoverDisplacement(contents, connection, `${page} (as a list)`)
      const { candidates, moved, collisions, unstable } = list
      record.secondViewDisplacement = { candidates, moved, collisions, unstable }
      failures.push(...list.problems)
    }
  }
}

/** The share of the time in which a page is at work while nothing happens: that of the calmest of several looks. */
export async function measureWork(connection: Inspector): Promise<number> {
  const read = async (): Promise<{ at: number; work: number }> => {
    const { metrics } = Object(await connection.send('Performance.getMetrics'))
    const metric = (wanted: string) => Number(metrics.find(({ name }: Reading) => name === wanted)?.value)
    return { at: metric('Timestamp'), work: KINDS_OF_WORK.reduce((sum, kind) => sum + metric(kind), 0) }
  }
  await connection.send('Performance.enable')
  // Starts at the full share, which is above the limit, so at least one look takes place.
  let least = 1
  // One calm look is enough and ends the loop; only a page that is busy in all looks is measured
  // to the end.
  for (let looks = 0; looks < LOOKS && least > MOST_WORK; looks++) {
    const before = await read()
    await sleep(REST_MS)
    const after = await read()
    // Work of 0.04 s within 0.8 s is a share of 0.05, which is below the limit. The time is taken
    // from the same metrics, because the pause may last longer than asked.
    least = Math.min(least, (after.work - before.work) / (after.at - before.at))
  }
  await connection.send('Performance.disable')
  return least
}

/**
 * A share of exactly 0.1 passes, and 0.25 is reported as 25 %. Anything that isn't a number passes
 * too, since nothing was measured.
 */
export function judgeWork(page: string, share: unknown): string[] {
  if (typeof share !== 'number' || share <= MOST_WORK) return []
  return [`${page}: never rests, even while nothing happens (${Math.round(100 * share)} %)`]
}

async function auditPage(run: InspectionRun, page: string): Promise<void> {
  const { report, failures, evalInPage } = run
  // A missing answer is stored as failed, so the report has an entry for the page in any case.
  const audit = (await evalInPage(PAGE_AUDIT)) ?? { failed: true }
  warnWithout(audit, `${page}: what can be focused`, run)
  // Keeps the audits of the pages before this one; on the first page there may be none yet.
  report.pageAudits = { ...fieldsOf(report.pageAudits), [page]: audit }
  failures.push(...judgeAudit(page, audit))
}

/**
 * Turns each list that isn't empty into one problem. A failed audit has none of these lists, so it
 * yields no problem here.
 */
export function judgeAudit(page: string, audit: unknown): string[] {
  const {
    hidden = [],
    dead = [],
    covered = [],
    unmarked = [],
    jumping = [],
    isFixed,
  } = fieldsOf(audit) as Partial<Record<'hidden' | 'dead' | 'covered' | 'unmarked' | 'jumping', string[]>> & {
    isFixed?: boolean
  }
  const problems: string[] = []
  if (hidden.length > 0) problems.push(`${page}: can be focused but not seen: ${hidden.join(', ')}`)
  if (dead.length > 0) problems.push(`${page}: ${dead.length} icons without a picture — ${dead.join(' | ')}`)
  if (covered.length > 0)
    problems.push(`${page}: can't be clicked, because something is above it: ${covered.join(', ')}`)
  if (unmarked.length > 0)
    problems.push(`${page}: nothing shows the keyboard focus on ${unmarked.join(', ')}`)
  if (jumping.length > 0) problems.push(`${page}: the Tab key jumps to ${jumping.join(', ')} first`)
  if (isFixed) problems.push(`${page}: can't be scrolled to its end`)
  return problems
}

/**
 * Clicks the controls that are marked as harmless. Each must cause a visible change. Returns those that
 * opened another page.
 */
async function clickPage(run: InspectionRun, page: PageId): Promise<Click[]> {
  const { report, failures, evalInPage } = run
  const reading = await evalInPage(pressScript(page))
  warnWithout(reading, `${page}: what its controls do`, run)
  const answer = fieldsOf(reading)
  const clicks = clicksIn(answer)
  // Clicks with an unknown result are only noted in the report, as they prove neither success nor
  // failure.
  const odd = clicks.filter(({ worked }) => worked === null)
  report.clickSummary[page] = answer.summary ?? null
  failures.push(...judgeClicks(page, answer))
  if (odd.length > 0) listIn(report, 'clickNotes').push({ page, why: labelsOf(odd) })
  // A click with an unknown result still counts if the page is a different one afterwards. So does
  // one after which no page was known, because null isn't the page either.
  return clicks.filter(({ worked, landed }) => worked !== false && landed !== page)
}

/**
 * Dead controls come first. An empty list alone isn't enough for the second message: the script
 * must also have said that there was nothing to try, as an unreadable answer has no clicks either.
 */
export function judgeClicks(page: string, answer: Reading): string[] {
  const clicks = clicksIn(answer)
  const dead = clicks.filter(({ worked }) => worked === false)
  if (dead.length > 0) return [`${page}: nothing happens after a click on ${labelsOf(dead)}`]
  const isUntried = clicks.length === 0 && answer.status === 'none'
  return isUntried ? [`${page}: there is no control that can be tried without harm`] : []
}

function clicksIn({ tried }: Reading): Click[] {
  return Array.isArray(tried) ? tried : []
}

function labelsOf(clicks: readonly Click[]): string {
  return clicks.map(({ label }) => label).join(', ')
}

/**
 * Adds what moved on one page to the summary that all visits share. Once a page could be measured,
 * the flag stays true.
 */
function collectMoving({ animation }: InspectionRun, page: string, moving: Record<string, unknown>): void {
  const {
    measured,
    forever = [],
    blurred = [],
    problems = [],
  } = moving as Partial<InspectionRun['animation']>
  if (measured) animation.measured = true
  // These entries carry their page, so the same animation on two pages is listed twice. The
  // problems below are added without a page and therefore only once.
  animation.forever.push(...forever.map(item => ({ page, ...Object(item) })))
  animation.blurred.push(...blurred.map(item => ({ page, ...Object(item) })))
  for (const problem of problems) if (!animation.problems.includes(problem)) animation.problems.push(problem)
}

/**
 * Returns the list that the report itself holds, so callers can push straight into it. A value
 * that isn't a list is replaced by an empty one.
 */
function listIn(report: InspectionRun['report'], key: string): unknown[] {
  const known = report[key]
  const list: unknown[] = Array.isArray(known) ? known : []
  report[key] = list
  return list
}
