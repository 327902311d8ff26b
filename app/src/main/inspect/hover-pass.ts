/** Opens the connection that simulates hovering, checks the controls, and prepares the visit of all pages. */
import { messageOf } from '../util/errors.js'
import { waitForIdle } from './checks/idle.js'
import { auditHoverChanges } from './hover-audit.js'
import { emitReport } from './outcome.js'
import { READ_THEME } from './scripts/hover.js'
import type { Phase } from './types.js'
import { isSame, launchSizeOf, restoreWindowSize, sizeOf, sizeText } from './window-size.js'

const SETTLE_MS = 260

/**
 * Stores the connection in `run`, where later phases find it, and leaves the window at its launch
 * size for the visit. If the inspection can't be set up, that is a failure, but the phase goes on.
 */
export const hoverPass: Phase = async run => {
  const { window, contents, options, report, failures, warnings, evalInPage, pauseMs } = run
  const connection = contents.inspect()
  run.connection = connection
  try {
    await connection.attach()
    await connection.send('DOM.enable')
    await connection.send('CSS.enable')
  } catch (error) {
    failures.push(`The page could not be inspected: ${messageOf(error)}`)
  }
  // Set before the audit, so that `inspect` can detach even if a later step rejects. Errors while
  // detaching are ignored, so they can't keep the report from being printed.
  run.cleanup = async () => {
    await connection.detach().catch(() => {})
  }
  const audit = await auditHoverChanges(contents, connection)
  report.hover = audit
  failures.push(...(audit.problems ?? []))
  if (!audit.available) warnings.push(`The hovered controls could not be measured: ${audit.reason}`)
  await pauseMs(SETTLE_MS)
  report.busyAfterHover = await waitForIdle(evalInPage, pauseMs)
  if (options.hoverOnly) {
    // `'end'` makes `inspect` return at once, without its own cleanup and report, so both happen
    // here.
    await run.cleanup()
    emitReport({ ok: failures.length === 0, failures, report: { hover: audit } })
    return 'end'
  }
  const atLaunch = launchSizeOf(run)
  const beforeWalk = sizeOf(window)
  // Tells whether a restoration was needed, not whether it worked; that is `ok`. With equal sizes
  // nothing is resized and `attempts` is 0.
  const restored = !isSame(atLaunch, beforeWalk)
  const result = restored
    ? await restoreWindowSize(window, atLaunch)
    : { ...beforeWalk, attempts: 0, ok: true }
  const { attempts, ok, width, height } = result
  report.windowSize = { atLaunch, beforeWalk, atWalk: { width, height }, restored, attempts, ok }
  if (!ok) {
    failures.push(
      `The window stays at ${sizeText(result)} instead of ${sizeText(atLaunch)} after ${attempts} attempts`,
    )
  }
  if (options.dir && options.perTheme && report.startTheme === undefined) {
    const theme = await evalInPage(READ_THEME)
    // A failed evaluation gives an object, which is stored as null.
    report.startTheme = typeof theme === 'string' ? theme : null
  }
  return undefined
}
