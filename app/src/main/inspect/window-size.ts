/** Makes the window smaller, checks whether everything still fits, and restores its size. */
import type { DesktopWindow } from '../../platform/index.js'
import { fieldsOf, pauseMs } from './kit.js'
import type { Evaluate, InspectionRun, Phase, Size } from './types.js'

/**
 * The inherited width and height are the size that the window really has at the end, which may not
 * be the wanted one.
 */
export interface SizeRestoreResult extends Size {
  /** How often the window was asked to change its size. */
  attempts: number
  ok: boolean
}

/**
 * The shrink test goes no lower than this. A window of 1000×700 would come to 720×546 and is
 * therefore set to 940×620.
 */
export const SMALLEST: Size = { width: 940, height: 620 }
const SHRUNK = { width: 0.72, height: 0.78 }
/**
 * In pixels, for each of the two readings on its own: 6 still passes, 7 doesn't.
 */
const TOLERANCE = 6
const SHRUNK_MS = 900
const RESTORED_MS = 500
const ATTEMPT_MS = 250

/**
 * Runs inside the page, so it can use nothing from this module. The backslash in `\\s` is doubled
 * because the template string would otherwise swallow it.
 */
const READ_LAYOUT = `(() => {
  const content = document.getElementById('content')
  const shell = document.getElementById('shell')
  if (!content || !shell) return { ready: false }
  return {
    ready: true,
    sideways: Math.max(0, content.scrollWidth - content.clientWidth),
    bottomGap: Math.abs(innerHeight - shell.getBoundingClientRect().bottom),
    texts: [...document.querySelectorAll('#titlebar, #sidebar')].map(node => node.innerText.replace(/\\s+/g, ' ').trim()),
  }
})()`

export function measureLayout(evaluate: Evaluate): Promise<unknown> {
  return evaluate(READ_LAYOUT)
}

export const shrinkTest: Phase = async run => {
  const { window, report, failures, evalInPage, pauseMs } = run
  const size = sizeOf(window)
  // Has to be stored before the first change of size, because `launchSizeOf` relies on it later.
  run.launchSize = size
  report.layoutAtLaunch = await measureLayout(evalInPage)
  // A window of 1600×1000 becomes 1152×780.
  setSize(window, {
    width: Math.max(SMALLEST.width, Math.round(size.width * SHRUNK.width)),
    height: Math.max(SMALLEST.height, Math.round(size.height * SHRUNK.height)),
  })
  // The page needs time to lay itself out again. A reading taken at once could still show the old
  // layout.
  await pauseMs(SHRUNK_MS)
  report.layoutShrunk = await measureLayout(evalInPage)
  setSize(window, size)
  await pauseMs(RESTORED_MS)
  if (sizeOf(window).width !== size.width) {
    setSize(window, size)
    await pauseMs(RESTORED_MS)
  }
  failures.push(
    ...judgeLayout(report.layoutAtLaunch, 'at the size of the start'),
    ...judgeLayout(report.layoutShrunk, 'in a small window'),
  )
  return undefined
}

export function judgeLayout(reading: unknown, label: string): string[] {
  const { ready, sideways, bottomGap } = fieldsOf(reading)
  if (ready !== true) return [`The layout could not be measured ${label}`]
  // A missing number turns into NaN, which fails both comparisons, so an incomplete reading counts
  // as a problem.
  if (Number(sideways) <= TOLERANCE && Number(bottomGap) <= TOLERANCE) return []
  return [
    `The content is ${sideways} px too wide and ends ${Math.round(Number(bottomGap))} px off the window’s bottom ${label}`,
  ]
}

export async function restoreWindowSize(
  window: DesktopWindow,
  wanted: Size,
  maxAttempts = 6,
): Promise<SizeRestoreResult> {
  // The size is compared before each attempt, so a window that already fits returns with 0
  // attempts. The last attempt is judged after the loop.
  for (let attempts = 0; attempts < maxAttempts; attempts++) {
    if (isSame(sizeOf(window), wanted)) return { ...sizeOf(window), attempts, ok: true }
    if (window.isMaximised()) window.unmaximise()
    setSize(window, wanted)
    await pauseMs(ATTEMPT_MS)
  }
  return { ...sizeOf(window), attempts: maxAttempts, ok: isSame(sizeOf(window), wanted) }
}

export function sizeOf(window: DesktopWindow): Size {
  const { width, height } = window.bounds()
  return { width, height }
}

export function setSize(window: DesktopWindow, size: Size): void {
  // The current bounds come first, so the window keeps its position and only width and height are
  // replaced.
  window.setBounds({ ...window.bounds(), ...size })
}

export function isSame(a: Size, b: Size): boolean {
  return a.width === b.width && a.height === b.height
}

export function sizeText({ width, height }: Size): string {
  return `${width}×${height}`
}

/**
 * Before `shrinkTest` has run, nothing is stored yet and the current size is used.
 */
export function launchSizeOf(run: InspectionRun): Size {
  return run.launchSize ?? sizeOf(run.window)
}
