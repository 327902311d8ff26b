/**
 * The quick check of a build (`PELTO_SMOKE=1`). The launcher starts as usual, shows its window for a while,
 * and checks that page, bridge and requests work. It prints one line of JSON, and exits with code 0 only if
 * everything works.
 */
import type { DesktopWindow } from '../../platform/index.js'
import { evaluatorOf, fieldsOf } from '../inspect/kit.js'
import { printAndExit } from '../inspect/outcome.js'
import { LIVE_PAGE } from '../inspect/scripts/page.js'
import { coverage, type IpcCoverage } from '../ipc/registry.js'
import * as network from '../services/network.js'
import { messageOf } from '../util/errors.js'
import { logger } from '../util/logger.js'

export interface RunOptions {
  window?: DesktopWindow | null
  /** How long the page may take to start. */
  timeoutMs?: number
}

/** The line of JSON that is printed. */
interface SmokeResult {
  /**
   * True exactly when `failures` is empty; warnings don't change it.
   */
  ok: boolean
  failures: string[]
  warnings: string[]
  /**
   * Stays empty if the check ends early, without a window or through an exception.
   */
  detail: Record<string, unknown>
  when: string
}

interface Outcome {
  problems?: string[]
  warnings?: string[]
  detail?: SmokeResult['detail']
}

export const MARKER = 'PELTO-CHECK'
const ANSWER_MS = 4000
const EXIT_MS = 150
const MOST_WARNINGS = 8
/**
 * Limits warnings from the console and errors from the start of the page. Errors from the console
 * are kept whole.
 */
const TEXT_LENGTH = 300
const MIN_SIDEBAR_ITEMS = 5
const MIN_TITLE_BAR_BUTTONS = 4

/**
 * This runs in the page as text, so it can't use anything from this module except what is inserted
 * here. The doubled backslash leaves `\s` in the script, and `LIVE_PAGE` stands between single
 * quotes, so it must not contain one.
 */
const PAGE_STATE = `(() => {
  const count = selector => document.querySelectorAll(selector).length
  const boot = window.peltoBoot ?? {}
  return {
    title: document.title,
    titleBar: count('#titlebar') === 1,
    titleBarButtons: count('#titlebar button'),
    sidebar: count('#sidebar') === 1,
    sidebarItems: count('#sidebar button.nav'),
    started: boot.done === true,
    boot: { stage: boot.stage, errors: boot.errors },
    splash: document.getElementById('boot')?.textContent.trim().replace(/\\s+/g, ' ') ?? '',
    pages: count('${LIVE_PAGE}'),
    heading: count('#pageStack h1, #pageStack h2') > 0,
    page: document.querySelector('${LIVE_PAGE}')?.dataset.page,
    wizardOpen: count('[data-wizard]') > 0,
  }
})()`

/**
 * A rejected request is caught in the page and returned as `error`. That way `check` can tell a
 * back end that fails from a bridge that is missing.
 */
const BRIDGE_STATE = `(async () => {
  const bridge = window.pelto
  if (typeof bridge?.invoke !== 'function') return { found: false }
  try {
    const { version, builtAt } = await bridge.invoke('app:info')
    return { found: true, version, builtAt }
  } catch (error) {
    return { found: true, error: String(error?.message ?? error) }
  }
})()`

const log = logger.scope('smoke')

/** Returns immediately; the process exits when the check is over. */
export function run({ window, timeoutMs = 9000 }: RunOptions = {}): void {
  // Without a window there is nothing to wait for, so the run fails at once.
  if (!window) {
    finishSmoke({ problems: ['There is no window to check'] })
    return
  }
  // The listeners below and `check` share these two lists. What the page reports while the probes
  // are running therefore still gets into the result.
  const problems: string[] = []
  const warnings: string[] = []
  // A failure to reach other computers is no fault of the build.
  window.page.on('loadFailed', ({ url, reason }) => {
    if (url.startsWith('app:')) problems.push(`Could not be loaded: ${reason} (${url})`)
  })
  window.page.on('gone', reason => problems.push(`The page has died: ${reason || 'no reason given'}`))
  window.page.on('console', ({ level, text }) => {
    if (level === 'error') problems.push(`The console says: ${text}`)
    else if (level === 'warn') warnings.push(text.slice(0, TEXT_LENGTH))
  })
  // The check begins after the whole time, even if the page is ready sooner. With the default,
  // events of the first nine seconds are collected before anything is probed.
  setTimeout(() => {
    check(window, problems, warnings).catch(error => {
      // Without this, an exception in `check` would end the run with no line printed. The problems
      // found so far are kept, and the exception is added as the last one.
      finishSmoke({ problems: [...problems, `The check stopped: ${messageOf(error)}`], warnings })
    })
  }, timeoutMs)
}

async function check(window: DesktopWindow, problems: string[], warnings: string[]): Promise<void> {
  const probeInPage = evaluatorOf(window.page)
  // The probes run one after the other, so a page that doesn't answer can use up the waiting time
  // twice.
  const page = await probeInPage(PAGE_STATE, ANSWER_MS)
  addFailure('The page', page, problems)
  const bridge = await probeInPage(BRIDGE_STATE, ANSWER_MS)
  addFailure('The bridge', bridge, problems)
  const { found, error, version = null, builtAt = null } = fieldsOf(bridge)
  // A probe that has timed out has no `found` either, so it is reported here as well as by
  // `addFailure`.
  if (found !== true) problems.push('The page has no bridge to the back end')
  else if (error) problems.push(`The back end did not answer: ${error}`)

  const state = fieldsOf(page)
  problems.push(...judgePage(state))
  // Read after both probes, so that requests the page makes in the meantime can still count.
  const requests = coverage()
  judgeRequests(requests, problems, warnings)
  const { byChannel, calls, errors } = requests.stats
  finishSmoke({
    problems,
    warnings,
    detail: {
      page: state.page,
      navItems: state.sidebarItems,
      wizardOpen: state.wizardOpen,
      ipcCalls: calls,
      ipcChannelsUsed: Object.keys(byChannel).length,
      ipcByChannel: byChannel,
      declaredChannels: requests.declared.length,
      errors,
      version,
      builtAt,
      bridge: bridge ?? null,
    },
  })
}

function addFailure(who: string, answer: unknown, problems: string[]): void {
  // `Object` turns null and undefined into an empty object, which can be taken apart without an
  // exception. An answer with neither field adds no problem.
  const { __timeout, __error } = Object(answer)
  if (__timeout) problems.push(`${who} did not answer in time`)
  else if (__error !== undefined) problems.push(`${who} could not be read: ${__error}`)
}

/** Lists what is wrong with the frame of the page. */
export function judgePage(state: Record<string, unknown>): string[] {
  const problems: string[] = []
  const expect = (holds: boolean, problem: string): void => {
    if (!holds) problems.push(problem)
  }
  expect(String(state.title ?? '').includes('PeltoLauncher'), `The window has a wrong title: ${state.title}`)
  expect(state.titleBar === true, 'The title bar is missing')
  // A missing count becomes NaN, which is not less than anything, so it passes: 3 is reported, 4
  // and undefined are not. The count of navigation items below works the same way.
  expect(
    !(Number(state.titleBarButtons) < MIN_TITLE_BAR_BUTTONS),
    `Too few buttons in the title bar: ${state.titleBarButtons}`,
  )
  expect(state.sidebar === true, 'The navigation is missing')
  expect(
    !(Number(state.sidebarItems) < MIN_SIDEBAR_ITEMS),
    `Too few pages in the navigation: ${state.sidebarItems} (at least ${MIN_SIDEBAR_ITEMS})`,
  )
  if (state.started !== true) {
    const { stage, errors } = Object(state.boot)
    // Empty parts drop out. A splash text “Loading” and the stage “pages” give “it shows: Loading,
    // at: pages”; if both are missing, the message says so.
    const details = [state.splash && `it shows: ${state.splash}`, stage && `at: ${stage}`].filter(Boolean)
    problems.push(`The page has not finished its start (${details.join(', ') || 'it says nothing'})`)
    // The page sets this value itself and may have left it out, so it is only spread if it is a
    // list.
    if (Array.isArray(errors))
      problems.push(...errors.map(text => `While starting: ${String(text).slice(0, TEXT_LENGTH)}`))
  }
  // Unlike the counts above, a missing number fails here, because NaN is not 1. No page at all
  // fails as well as two.
  expect(Number(state.pages) === 1, `${state.pages} pages are shown at once`)
  expect(state.heading === true, 'The page shown has no heading')
  return problems
}

/**
 * A request that nothing answers fails the build, but one that ended in an error is only a
 * warning.
 */
function judgeRequests({ missing, stats }: IpcCoverage, problems: string[], warnings: string[]): void {
  if (stats.calls === 0) problems.push('The page has asked the back end for nothing')
  if (missing.length > 0) problems.push(`Nothing answers these requests: ${missing.join(', ')}`)
  if (stats.errors > 0) warnings.push(`${stats.errors} requests ended in an error`)
}

/** Prints the result and ends the process. Called once in a run. */
function finishSmoke({ problems = [], warnings = [], detail = {} }: Outcome = {}): void {
  const ok = problems.length === 0
  // Failures are printed in full, while warnings after the eighth are dropped.
  const result: SmokeResult = {
    ok,
    failures: problems,
    warnings: warnings.slice(0, MOST_WARNINGS),
    detail,
    when: new Date().toISOString(),
  }
  if (ok) log.info('The launcher starts as it should')
  else log.error(`The launcher does not start as it should: ${problems.join(' | ')}`)
  try {
    network.shutdown()
  } catch {
    // If this fails, the process ends anyway.
  }
  // `JSON.stringify` escapes line breaks inside texts, so the result stays on one line even if a
  // failure quotes several. The marker in front tells this line from other output.
  printAndExit(`${MARKER} ${JSON.stringify(result)}\n`, ok, EXIT_MS)
}
