/** How a diagnostic run ends: its result on standard output, everything saved, and the process with it. */
import { application } from '../../platform/index.js'
import { saveAll } from '../life-cycle.js'

/** In case nobody reads the output. */
const LAST_EXIT_MS = 5000

export function printAndExit(text: string, ok: boolean, delayMs: number): void {
  const exit = (): void => {
    // What the run has put back must not stay behind in memory.
    saveAll()
    application.exit(ok ? 0 : 1)
  }
  process.stdout.write(text, () => setTimeout(exit, delayMs))
  setTimeout(exit, LAST_EXIT_MS).unref()
}
