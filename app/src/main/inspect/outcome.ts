/** Ends a diagnostic run: prints the result, saves everything and exits. */
import { application } from '../../platform/index.js'
import { removeCheckFolder } from '../check-folder.js'
import { saveAll } from '../page/restart.js'
import { logger } from '../util/logger.js'

export const MARKER = 'PELTO-INSPECTION'
const EXIT_MS = 40
/** Exits after this time even if nobody reads the output. */
const LAST_EXIT_MS = 5000

const log = logger.scope('inspect')

/** Prints the result and ends the process. Called once in a run. */
export function emitReport(result: { ok: boolean; failures?: string[]; report?: object }): void {
  const { ok, failures = [], report = {} } = result
  if (ok) log.info('The inspection found nothing wrong')
  else log.error(`The inspection found ${failures.length} faults`)
  printAndExit(`${MARKER}\n${JSON.stringify({ ok, failures, ...report }, null, 1)}\n`, ok, EXIT_MS)
}

export function printAndExit(text: string, ok: boolean, delayMs: number): void {
  const exit = (): void => {
    // The run has restored some settings, which must be saved, too.
    saveAll()
    process.once('exit', removeCheckFolder)
    void application.exitAfterBrowsers(ok ? 0 : 1)
  }
  process.stdout.on('error', () => {})
  process.stdout.write(text, () => setTimeout(exit, delayMs))
  setTimeout(exit, LAST_EXIT_MS).unref()
}
