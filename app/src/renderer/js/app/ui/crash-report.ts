import type { CrashAnalysis, CrashFix, CrashSuspect } from '../../../../shared/records/crash.js'
import type { AnalysisMeta, LogAnalysis } from '../../../../shared/records/logs.js'
import { button, el } from '../../components/widgets/index.js'
import { messageOf } from '../../core/dom.js'
import * as modal from '../../core/modal.js'
import * as toast from '../../core/toast.js'
import { selectInstance } from '../instances.js'
import { attempt, store } from '../state.js'
import { context } from './current.js'

/** With a higher score than this, the mod is very likely the cause. */
const STRONG_SCORE = 12

/** Shows why the game crashed and what to try. */
export async function crashReport(analysis: LogAnalysis): Promise<void> {
  const { title, cause, suspects, fixes, meta } = analysis
  await modal.open({
    name: 'crash-report',
    title,
    icon: 'alert',
    body: el('div', { class: 'crash' }, [
      el('p', { text: cause }),
      evidenceOf(analysis),
      suspects.length > 0 && section('Suspects', suspectList(suspects)),
      fixes.length > 0 && section('What to try', fixList(fixes, store.state.bisect?.active !== true && meta)),
    ]),
    actions: [
      { label: 'Copy report', icon: 'copy', onClick: () => copyReport(analysis) },
      {
        label: 'Open the log',
        icon: 'scroll',
        onClick: async dialog => {
          dialog.close('close')
          if (await showCrashed(meta)) await context().go('logs', { analyse: true, file: analysis.file })
        },
      },
    ],
    cancelLabel: false,
    confirmLabel: 'Close',
  })
}

/** Lists the likeliest suspect first. `action` builds the control at the end of each row. */
export function suspectList(
  suspects: readonly CrashSuspect[],
  action?: (suspect: CrashSuspect) => HTMLElement,
): HTMLElement {
  const rows = suspects.map(suspect => {
    const { name, why, score } = suspect
    const tone = score > STRONG_SCORE ? 'bad' : score > 0 ? 'warn' : undefined
    return el('li', { class: 'entry', dataset: { tone } }, [
      el('span', { class: 'entry__mark', text: score || '?' }),
      words(name, why),
      action?.(suspect),
    ])
  })
  return el('ul', { class: 'entries' }, rows)
}

/** Numbers the fixes in the order to try them. With `searchIn`, the launcher offers to search for the broken mod. */
export function fixList(fixes: readonly CrashFix[], searchIn: AnalysisMeta | false): HTMLElement {
  const rows = fixes.map(({ label, detail, action }, index) =>
    el('li', { class: 'entry' }, [
      el('span', { class: 'entry__mark', text: index + 1, 'aria-hidden': 'true' }),
      words(label, detail),
      searchIn &&
        action === 'find-mod' &&
        button({
          label: 'Start',
          icon: 'search',
          size: 'sm',
          busy: true,
          onClick: () => findMod(searchIn),
        }),
    ]),
  )
  return el('ol', { class: 'entries' }, rows)
}

/** Starts the search and opens the logs page, which guides the player through it. */
async function findMod(crashed: AnalysisMeta): Promise<void> {
  const { api, go } = context()
  if (!(await showCrashed(crashed))) return
  const reply = await attempt(api.mods.bisectStart({}), { title: 'Couldn’t start the search' })
  if (!reply.ok) return
  modal.closeAll()
  await go('logs')
}

/** Selects the instance that crashed, since pages only show the selected one. */
function showCrashed({ instanceId, instanceName }: AnalysisMeta): Promise<boolean> {
  return selectInstance({ id: instanceId, name: instanceName })
}

export async function copyReport(analysis: LogAnalysis): Promise<void> {
  try {
    await context().api.logs.copyReport(analysis)
    toast.success('Report copied', 'Paste it wherever you ask for help.')
  } catch (error) {
    toast.error('Couldn’t copy the report', messageOf(error, 'Try again in a moment.'))
  }
}

function section(title: string, list: HTMLElement): HTMLElement {
  return el('section', {}, [el('h3', { text: title }), list])
}

function words(title: string, meta: string): HTMLElement {
  return el('span', { class: 'entry__body' }, [
    el('span', { class: 'entry__title', text: title }),
    el('span', { class: 'entry__meta', text: meta }),
  ])
}

/** The mod loader's own message, which often names the fix, or else the error for anyone who can read it. */
export function evidenceOf({ evidence, cause }: CrashAnalysis): HTMLElement | null {
  const said = evidence.filter(({ label }) => label === 'The mod loader says')
  if (said.length > 0) {
    return el('blockquote', { class: 'crash__said' }, [
      el('strong', { text: 'The mod loader says' }),
      ...said.map(({ value }) => el('p', { text: value })),
    ])
  }
  const error = evidence.find(({ label }) => label === 'Error')?.value
  return error && !cause.includes(error) ? el('code', { class: 'crash__error', text: error }) : null
}
