/** Tries every harmless control on the pages, and reports those that do nothing. */
import type { PageId } from '../../shared/records/shell.js'
import { coverage } from '../ipc/registry.js'
import { fieldsOf, isFailed, warnWithout } from './kit.js'
import { openPageScript } from './scripts/page.js'
import { LIST_KINDS, tryScript } from './scripts/tries.js'
import type { Evaluate, Phase } from './types.js'

export interface Tried {
  name: string
  isSearch: boolean
  answered: boolean
  /** It has opened a dialog that Escape doesn't close. */
  isStuck: boolean
  /**
   * Controls after which whoever uses the keyboard has to start again at the top of the window: this one, or some in
   * the dialog that it has opened.
   */
  lostFocus: string[]
}

/** Runs near the end of an inspection, because clicking changes what the pages show. */
export const tries: Phase = async run => {
  const { report, failures, evalInPage, walkPages } = run
  const tried: Record<string, number> = {}
  report.tried = tried
  for (const page of walkPages) {
    run.pageLabel = `${page} (every control)`
    await evalInPage(openPageScript(page))
    await run.pauseMs(0)
    const kinds = await evalInPage(LIST_KINDS)
    warnWithout(kinds, `${page}: what its controls do`, run)
    const found: Tried[] = []
    for (const kind of Array.isArray(kinds) ? kinds : []) {
      const reading = await tryControl(evalInPage, page, kind)
      if (isFailed(reading)) run.warnings.push(`${page}: "${kind}" couldn't be tried`)
      else if (reading) found.push(reading as Tried)
    }
    tried[page] = found.length
    failures.push(...judgeTries(page, found))
  }
  return undefined
}

/** Null if there is no such control any more. */
async function tryControl(evaluate: Evaluate, page: PageId, kind: string): Promise<unknown> {
  // The last click may have opened another page.
  await evaluate(openPageScript(page))
  const { calls } = coverage().stats
  const reading = await evaluate(tryScript(kind))
  const { isSearch, answered } = fieldsOf(reading)
  // Some buttons only send a request to the back end, for example to open a file dialog.
  const hasAsked = answered === false && !isSearch && coverage().stats.calls > calls
  return hasAsked ? { ...Object(reading), answered: true } : reading
}

export function judgeTries(page: string, tried: readonly Tried[]): string[] {
  return tried.flatMap(({ name, isSearch, answered, isStuck, lostFocus }) => [
    ...(answered
      ? []
      : [
          `${page}: ${isSearch ? 'nothing changes after typing into' : 'nothing happens after a click on'} "${name}"`,
        ]),
    ...(isStuck ? [`${page}: Escape doesn't close what "${name}" has opened`] : []),
    ...[...new Set(lostFocus)].map(control => `${page}: the keyboard focus is lost after "${control}"`),
  ])
}
