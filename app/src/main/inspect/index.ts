/**
 * The launcher inspects itself (`PELTO_INSPECT=1`). It visits its own pages, checks them as a careful tester
 * would, prints the results as JSON, and exits with code 0 only if nothing is wrong.
 */
import { mkdirSync } from 'node:fs'
import { resolve } from 'node:path'
import type { DesktopWindow } from '../../platform/index.js'
import { messageOf } from '../util/errors.js'
import { evaluatorOf, namesIn, pauseFor, pauseMs, selectedPages } from './kit.js'
import { emitReport } from './outcome.js'
import { PHASES } from './phases.js'
import type { Evaluate, InspectionOptions, InspectionRun } from './types.js'

export interface RunOptions {
  window?: DesktopWindow | null
  /** How long to wait on pages without their own time. */
  dwellMs?: number
  /** How long to wait before the page is touched. */
  readyMs?: number
}

const MESSAGE_LENGTH = 400
/** A busy computer may need this long until the first page is ready. */
const START_LIMIT_MS = 5 * 60_000
const START_POLL_MS = 250
const SETTLE_MS = 500
const RESIZE_MS = 400
const SIZE = /^(\d{3,5})x(\d{3,5})$/
const POSTER_THEME = 'frost'

/**
 * Skips the setup, which would cover every page, in the same way as a player. Returns true once it is gone.
 */
const SKIP_FIRST_STEPS = `(async () => {
  const { shell } = await import('/page.js')
  document.querySelector('[data-act="skip-wizard"]')?.click()
  return window.peltoBoot.done === true && shell('firstRun') === false && !document.querySelector('[data-wizard]')
})()`
const CLOSE_TOASTS = `document.querySelectorAll('.toast__close').forEach(button => button.click())`

/** Returns immediately; the process exits when the inspection is over. */
export function run({ window, dwellMs = 700, readyMs = 3200 }: RunOptions = {}): void {
  if (!window) {
    emitReport({ ok: false, failures: ['There is no window to inspect'] })
    return
  }
  const evalInPage = evaluatorOf(window.page)
  const state: InspectionRun = {
    window,
    contents: window.page,
    options: readOptions(dwellMs),
    report: { pages: {}, errors: [], shots: [], clickSummary: {} },
    failures: [],
    warnings: [],
    notes: [],
    animation: { measured: false, forever: [], blurred: [], problems: [] },
    consoleErrors: [],
    evalInPage,
    pauseMs: pauseFor(evalInPage),
    connection: null,
    pageLabel: 'start',
    walkPages: selectedPages(),
    cleanup: async () => {},
  }
  const record = (text: string): void => {
    state.consoleErrors.push({ page: state.pageLabel, message: text.slice(0, MESSAGE_LENGTH) })
  }
  window.page.on('console', ({ level, text }) => {
    if (level === 'error') record(text)
  })
  // A failure to reach other computers is no fault of the launcher.
  window.page.on('loadFailed', ({ url, reason }) => {
    if (url.startsWith('app:')) record(`${reason} (${url})`)
  })
  inspect(state, readyMs).catch(async error => {
    await state.cleanup()
    emitReport({ ok: false, failures: [`The inspection stopped: ${messageOf(error)}`] })
  })
}

async function inspect(state: InspectionRun, readyMs: number): Promise<void> {
  const { window, options, failures, report, evalInPage, pauseMs: settle } = state
  await pauseMs(readyMs)
  await waitForStart(evalInPage)
  await evalInPage(CLOSE_TOASTS)
  await settle(SETTLE_MS)
  if (options.size) {
    if (window.isMaximised()) window.unmaximise()
    window.setBounds({ ...window.bounds(), ...options.size })
    await settle(RESIZE_MS)
  }
  if (options.dir) mkdirSync(options.dir, { recursive: true })
  for (const phase of PHASES) {
    if ((await phase(state)) === 'end') return
  }
  report.warnings = state.warnings
  report.shotNotes = state.notes
  report.consoleErrors = state.consoleErrors
  failures.push(...state.consoleErrors.map(({ page, message }) => `[${page}] The console says: ${message}`))
  await state.cleanup()
  emitReport({ ok: failures.length === 0, failures, report })
}

/** Rejects if the start takes too long, because no result would mean anything then. */
async function waitForStart(evaluate: Evaluate): Promise<void> {
  const began = performance.now()
  while ((await evaluate(SKIP_FIRST_STEPS)) !== true) {
    if (performance.now() - began > START_LIMIT_MS) throw new Error('The page never finished its start.')
    await pauseMs(START_POLL_MS)
  }
}

function readOptions(dwellMs: number): InspectionOptions {
  const text = (name: string): string => process.env[`PELTO_INSPECT${name}`]?.trim() ?? ''
  const [, width, height] = SIZE.exec(text('_SIZE')) ?? []
  const themes = namesIn(process.env.PELTO_INSPECT_THEMES)
  const dir = text('_SHOTS') === '' ? null : resolve(text('_SHOTS'))
  return {
    dwellMs,
    size: width && height ? { width: Number(width), height: Number(height) } : null,
    dir,
    themes: themes.length > 0 ? themes : [null],
    perTheme: themes.length > 0,
    posterTheme: process.env.PELTO_INSPECT_SHOT_DEFAULT?.trim() ?? POSTER_THEME,
    shotsOnly: process.env.PELTO_INSPECT_SHOTS_ONLY === '1' && dir !== null,
    hoverOnly: process.env.PELTO_INSPECT_HOVER === '1',
    wallpaper: text('_WALLPAPER') || null,
    expectAdmin: process.env.PELTO_ADMIN === '1',
  }
}
