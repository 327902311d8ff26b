/** How a diagnostic run ends: its result on standard output, everything saved, and the process with it. */
import { application } from '../../platform/index.js'
import { removeCheckFolder } from '../check-folder.js'
import { saveAll } from '../page/restart.js'
import { logger } from '../util/logger.js'

export const MARKER = 'PELTO-INSPECTION'
const EXIT_MS = 40
/** In case the output is never taken. */
const LAST_EXIT_MS = 5000

const log = logger.scope('inspect')

/** Ends the process: called once in a run. */
export function emitReport(result: { ok: boolean; failures?: string[]; report?: object }): void {
  const { ok, failures = [], report = {} } = result
  if (ok) log.info('The inspection found nothing wrong')
  else log.error(`The inspection found ${failures.length} faults`)
  printAndExit(`${MARKER}\n${JSON.stringify({ ok, failures, ...report }, null, 1)}\n`, ok, EXIT_MS)
}

export function printAndExit(text: string, ok: boolean, delayMs: number): void {
  const exit = (): void => {
    // What the run has put back must not stay behind in memory.
    saveAll()
    process.once('exit', removeCheckFolder)
    void application.exitAfterBrowsers(ok ? 0 : 1)
  }
  process.stdout.on('error', () => {})
  process.stdout.write(text, () => setTimeout(exit, delayMs))
  setTimeout(exit, LAST_EXIT_MS).unref()
}
