import type { LogAnalysis } from '../../../../shared/records/logs.js'
import { switchAllMods } from '../../app/common-actions.js'
import type { PageContext } from '../../app/context.js'
import * as logbus from '../../app/logbus.js'
import { attempt } from '../../app/state.js'
import { canFindMod, copyReport, evidenceOf, fixList, suspectList } from '../../app/ui/crash-report.js'
import { overviewCard } from '../../components/overview-card.js'
import {
  button,
  emptyState,
  notice,
  panel,
  progress,
  skeletonRows,
  statusLine,
} from '../../components/widgets/index.js'
import { el, formatDate, icon, keepPlace, setChildren } from '../../core/dom.js'
import { type LogsPageState, MAX_RENDERED } from './state.js'

export interface AnalysisPanel {
  readonly node: HTMLElement
  renderAnalysis(): void
  /** Analyses the given file, or else the one that the player has opened, or else the latest crash. */
  runAnalysis(file?: string): Promise<void>
  /** Removes the analysis, and ignores one that is still running. */
  forget(): void
}

export interface AnalysisOptions {
  startBisect(): unknown
  /** Opens the log that was analysed, and scrolls to it. */
  showLog(analysis: LogAnalysis): unknown
  /** Opens the log without scrolling, unless the player is reading another one. */
  openLog(analysis: LogAnalysis): unknown
}

const SHOWN_SUSPECTS = 6
/** The back end takes no more of a log than this, and only passes on what describes the crash. */
const EXCERPT = 40_000 // characters
const BEFORE_ERROR = 8000 // characters

/** Shows why the game crashed, which mods are suspected and what to try. */
export function analysisPanel(
  state: LogsPageState,
  { api, go, settings }: PageContext,
  { startBisect, showLog, openLog }: AnalysisOptions,
): AnalysisPanel {
  /** Number of the latest analysis. Results of earlier ones are ignored. */
  let latest = 0
  const node = el('div', { class: 'logs__analysis halves' })

  async function runAnalysis(file = (state.isChosen && state.active) || undefined): Promise<void> {
    const number = ++latest
    state.analysing = true
    renderAnalysis()
    const reply = await attempt(api.logs.analyse({ file }), { title: 'Couldn’t analyse the log' })
    if (number !== latest) return
    state.analysis = reply.ok ? reply.value : null
    state.analysing = false
    renderAnalysis()
    focusAnswer()
    if (state.analysis) openLog(state.analysis)
  }

  /** The button that was pressed is gone, and a screen reader wouldn't read what came instead. */
  function focusAnswer(): void {
    const heading = node.querySelector<HTMLElement>('h2, h3')
    if (heading) heading.tabIndex = -1
    const target = heading ?? node.querySelector('button')
    target?.focus({ preventScroll: true })
  }

  function forget(): void {
    latest += 1
    state.analysis = null
    state.analysing = false
    renderAnalysis()
  }

  function renderAnalysis(): void {
    const { analysing, analysis } = state
    keepPlace(node, () =>
      setChildren(node, analysing ? reading() : analysis ? result(analysis) : invitation()),
    )
  }

  function invitation(): HTMLElement[] {
    const start = button({
      label: 'Find the cause',
      size: 'sm',
      tone: state.bisect ? 'plain' : 'primary',
      onClick: () => runAnalysis(),
    })
    const words = entry('bug', [
      el('strong', { class: 'entry__title', text: 'Did the game crash?' }),
      el('p', { class: 'entry__meta', text: 'The launcher reads the log and names the likely cause.' }),
    ])
    words.append(start)
    const isPrivate = settings('privacy.crashReports') === false
    return [
      ...(isPrivate
        ? [notice({ title: 'Crash reports are off', message: 'Crashes stay between you and your computer.' })]
        : []),
      panel({ tight: true, body: words }),
    ]
  }

  function reading(): HTMLElement[] {
    const body = [progress({ indeterminate: true, label: '' }), skeletonRows(2, 40)]
    return [panel({ title: 'Reading the log', body })]
  }

  function result(analysis: LogAnalysis): HTMLElement[] {
    const { title, cause, suspects, meta } = analysis
    // With more suspects, the search has its own button.
    const fixes = analysis.fixes.filter(({ action }) => action !== 'find-mod' || suspects.length < 2)
    if (analysis.empty) return [panel({ body: emptyState({ icon: 'scroll', title, message: cause }) })]
    return [
      panel({ tight: true, body: summary(analysis) }),
      ...(suspects.length > 0
        ? [
            panel({
              className: 'half',
              title: 'Suspects',
              blurb: 'More points mean more traces in the crash',
              body: suspectList(suspects.slice(0, SHOWN_SUSPECTS), meta),
            }),
          ]
        : []),
      ...(fixes.length > 0
        ? [
            panel({
              ...(suspects.length > 0 && { className: 'half' }),
              title: 'What to try',
              blurb: 'Start at the top',
              body: fixList(fixes, meta),
            }),
          ]
        : []),
      actions(analysis),
      ...(isCrash(analysis) ? [crashOverview(analysis)] : []),
    ]
  }

  function summary(analysis: LogAnalysis): HTMLElement {
    const { title, cause, suspects, signature, at } = analysis
    const words = entry(suspects.length > 0 ? 'alert' : 'info', [
      el('h2', { text: title }),
      el('p', { text: cause }),
      evidenceOf(analysis),
      at || signature
        ? statusLine([
            at && `${isCrash(analysis) ? 'Crashed' : 'Written'} ${formatDate(at)}`,
            signature && { text: signature, data: true },
          ])
        : null,
    ])
    if (isCrash(analysis)) words.dataset.tone = 'bad'
    words.append(
      button({ label: 'Show the log', icon: 'scroll', size: 'sm', onClick: () => showLog(analysis) }),
    )
    return words
  }

  function actions(analysis: LogAnalysis): HTMLElement {
    const { suspects, meta } = analysis
    // A single suspect is quicker to switch off than to search for. Without any, the fixes offer the search if it helps.
    const isOpen = suspects.length > 1
    return el('div', { class: 'row' }, [
      button({ label: 'Copy report', icon: 'copy', size: 'sm', onClick: () => copyReport(analysis) }),
      ...(meta.modCount > 0
        ? [
            button({ label: 'Open mods', icon: 'package', size: 'sm', onClick: () => go('mods') }),
            button({
              label: 'Switch all mods off…',
              size: 'sm',
              onClick: () => switchAllMods({ api }, false),
            }),
          ]
        : []),
      isOpen &&
        canFindMod(meta) &&
        button({
          label: 'Find the broken mod',
          icon: 'search',
          size: 'sm',
          // A view has one primary button. If there was an earlier search, its panel has it.
          tone: state.bisect ? 'plain' : 'primary',
          busy: true,
          onClick: startBisect,
        }),
    ])
  }

  function crashOverview(analysis: LogAnalysis): HTMLElement {
    const { signature, file, evidence, stats, meta } = analysis
    const facts = [signature, file, stats?.lines, ...evidence.map(({ value }) => value)]
    return overviewCard({
      key: `crash:${facts.join(':')}`,
      emptyText: 'The assistant found nothing to add.',
      request: async () => {
        const { result } = await api.ai.explainCrash({
          log: await excerptOf(analysis),
          file,
          instance: meta.instanceName,
          version: meta.version,
        })
        return result.text
      },
    })
  }

  /** The part of the log around the error. */
  async function excerptOf({ file, evidence, isCrashReport }: LogAnalysis): Promise<string> {
    const lines = file
      ? (await api.logs.read({ file, lines: MAX_RENDERED })).lines
      : logbus.recent(MAX_RENDERED).map(({ text }) => text)
    const log = lines.join('\n')
    const error = evidence.find(({ label }) => label === 'Error')?.value
    // A crash report repeats its error further down.
    const place = !error ? -1 : isCrashReport ? log.indexOf(error) : log.lastIndexOf(error)
    const start = place < 0 ? log.length - EXCERPT : place - BEFORE_ERROR
    return log.slice(Math.max(0, start)).slice(0, EXCERPT)
  }

  return { node, renderAnalysis, runAnalysis, forget }
}

/** Not every log describes a crash. */
function isCrash({ signature, evidence }: LogAnalysis): boolean {
  return signature !== null || evidence.length > 0
}

function entry(image: string, words: readonly (HTMLElement | null)[]): HTMLElement {
  return el('div', { class: 'entry' }, [icon(image), el('div', { class: 'entry__body' }, words)])
}
