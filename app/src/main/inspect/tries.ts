/**
 * Visits every page once more, in the smallest window that the launcher allows: reads its texts, also in a light
 * theme, scrolls it, and tries every harmless control. Reports whatever doesn't fit, can't be read, or does nothing.
 */
import type { PageId } from '../../shared/records/shell.js'
import { coverage } from '../ipc/registry.js'
import * as instances from '../services/instances.js'
import * as settings from '../services/settings.js'
import { LIGHT_THEME } from './checks/light-flash.js'
import { judgeNarrow } from './feature-phase.js'
import { fieldsOf, isFailed, warnWithout } from './kit.js'
import { judgeAudit } from './page-walk.js'
import { READ_CONTRAST } from './scripts/contrast.js'
import { READ_THEME, themeSwitchScript } from './scripts/hover.js'
import { openPageScript } from './scripts/page.js'
import { placeScript } from './scripts/place.js'
import { readNarrowScript } from './scripts/probe.js'
import { LIST_KINDS, tryScript, WHEN_STILL } from './scripts/tries.js'
import { PAGE_AUDIT } from './scripts/walk.js'
import type { Evaluate, InspectionRun, Phase } from './types.js'
import { restoreWindowSize, SMALLEST, setSize, sizeOf } from './window-size.js'

export interface Tried {
  name: string
  how: 'typing into' | 'a click on' | 'Enter on'
  /** The control belongs to a choice of this name, and stands for one of its options. */
  choice: string | null
  answered: boolean
  /** It has opened a dialog that Escape doesn't close. */
  isStuck: boolean
  /** It has opened a dialog in which the Tab key doesn't reach every control. */
  isTrapped: boolean
  /** What it has opened doesn't fit into the window. */
  tooLarge: boolean
  /** A switch that shows something else once the page has been opened again. */
  forgets: boolean
  /**
   * Controls after which whoever uses the keyboard has to start again at the top of the window: this one, or some in
   * the dialog that it has opened.
   */
  lostFocus: string[]
  /** The items that open a dialog, in the menu that it has opened. */
  dialogs: string[]
}

/** Runs near the end of an inspection, because clicking changes what the pages show. */
export const tries: Phase = async run => {
  const { window, report, failures, evalInPage, walkPages } = run
  const tried: Record<string, number> = {}
  report.tried = tried
  const before = sizeOf(window)
  const selected = instances.selected()
  const { sidebarCompact } = settings.all().appearance
  setSize(window, SMALLEST)
  // The wide sidebar leaves the least space to the pages.
  settings.patch({ appearance: { sidebarCompact: false } })
  for (const page of walkPages) {
    run.pageLabel = `${page} (every control)`
    // Some controls select another instance, which may have nothing to show.
    if (selected) instances.select(selected.id)
    await evalInPage(openPageScript(page))
    await run.pauseMs(0)
    await readPage(run, page)
    const kinds = await evalInPage(LIST_KINDS)
    warnWithout(kinds, `${page}: what its controls do`, run)
    const found: Tried[] = []
    const queue: [kind: string, item?: string][] = Array.isArray(kinds) ? kinds.map(kind => [kind]) : []
    for (const [kind, item] of queue) {
      const reading = await tryControl(evalInPage, page, kind, item)
      if (isFailed(reading)) run.warnings.push(`${page}: "${kind}" couldn't be tried`)
      else if (reading) {
        const one = reading as Tried
        found.push(one)
        if (!item) queue.push(...one.dialogs.map((item): [string, string] => [kind, item]))
      }
    }
    tried[page] = found.length
    failures.push(...judgeTries(page, found))
  }
  settings.patch({ appearance: { sidebarCompact } })
  await restoreWindowSize(window, before)
  return undefined
}

/** Reads what the player sees before doing anything. */
async function readPage(run: InspectionRun, page: PageId): Promise<void> {
  const { failures, evalInPage } = run
  failures.push(...judgeNarrow(page, fieldsOf(await evalInPage(readNarrowScript(page)))))
  const audit = await evalInPage(PAGE_AUDIT)
  warnWithout(audit, `${page}: what can be focused in a small window`, run)
  failures.push(...judgeAudit(`${page} (in a small window)`, audit))
  const theme = await evalInPage(READ_THEME)
  for (const shown of [theme, LIGHT_THEME]) {
    await evalInPage(themeSwitchScript(String(shown)))
    const pale = await evalInPage(READ_CONTRAST)
    warnWithout(pale, `${page}: whether its texts stand out`, run)
    failures.push(...judgeContrast(page, String(shown), pale))
  }
  await evalInPage(themeSwitchScript(String(theme)))
  const place = await evalInPage(placeScript(page))
  warnWithout(place, `${page}: whether it keeps its place`, run)
  failures.push(...judgePlace(page, place))
}

export function judgeContrast(page: string, theme: string, reading: unknown): string[] {
  const pale: { element: string; contrast: number; text: string }[] = Array.isArray(reading) ? reading : []
  return pale.map(
    ({ element, contrast, text }) =>
      `${page}: in the theme ${theme}, ${element} hardly differs from what is behind it (${contrast}): "${text}"`,
  )
}

export function judgePlace(page: string, reading: unknown): string[] {
  const { afterNews = [], onReturn = [] } = fieldsOf(reading) as { afterNews?: string[]; onReturn?: string[] }
  return [
    ...afterNews.map(name => `${page}: ${name} loses its place when something changes`),
    ...onReturn.map(name => `${page}: ${name} loses its place while another page is open`),
  ]
}

/** Null if there is no such control any more. */
async function tryControl(
  evaluate: Evaluate,
  page: PageId,
  kind: string,
  item: string | undefined,
): Promise<unknown> {
  // The last click may have opened another page.
  await evaluate(openPageScript(page))
  await evaluate(WHEN_STILL)
  const { calls } = coverage().stats
  const reading = await evaluate(tryScript(kind, item))
  const { how, answered } = fieldsOf(reading)
  // Some buttons only send a request to the back end, for example to open a file dialog.
  const hasAsked = answered === false && how !== 'typing into' && coverage().stats.calls > calls
  return hasAsked ? { ...Object(reading), answered: true } : reading
}

export function judgeTries(page: string, tried: readonly Tried[]): string[] {
  // An option changes nothing if all that is listed belongs to it. But one of them has to.
  const alive = new Set(tried.filter(({ answered }) => answered).map(({ choice }) => choice))
  const dead = new Set(tried.filter(({ answered }) => !answered).map(({ choice }) => choice))
  return [
    ...[...dead]
      .filter(choice => choice !== null && !alive.has(choice))
      .map(choice => `${page}: nothing changes with the choice "${choice}"`),
    ...tried.flatMap(({ name, how, choice, answered, isStuck, isTrapped, tooLarge, forgets, lostFocus }) => [
      ...(answered || choice !== null ? [] : [`${page}: nothing happens after ${how} "${name}"`]),
      ...(isStuck ? [`${page}: Escape doesn't close what "${name}" has opened`] : []),
      ...(isTrapped ? [`${page}: the Tab key doesn't reach everything that "${name}" has opened`] : []),
      ...(tooLarge ? [`${page}: what "${name}" opens doesn't fit into a small window`] : []),
      ...(forgets ? [`${page}: "${name}" shows something else when the page is opened again`] : []),
      ...[...new Set(lostFocus)].map(control => `${page}: the keyboard focus is lost after "${control}"`),
    ]),
  ]
}
