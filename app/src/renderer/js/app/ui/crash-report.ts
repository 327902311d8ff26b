/*
 * Turns a crash analysis into a dialog with the cause, the suspected mods and numbered fixes, and
 * carries out what their buttons offer. Buttons of fixes go through the `ACTIONS` table, those of
 * suspects to `switchOff` or to the launcher's settings. Actions on the mods or logs of the
 * crashed instance first await `showCrashed` and go on only if it gives true, because they depend
 * on which instance is selected. The handlers carry the `AnalysisMeta` of the crash with them, so
 * no state is kept here between calls.
 */
import type { CrashAnalysis, CrashFix, CrashSuspect, FixAction } from '../../../../shared/records/crash.js'
import type { AnalysisMeta, LogAnalysis } from '../../../../shared/records/logs.js'
import { button, el } from '../../components/widgets/index.js'
import { esc, messageOf } from '../../core/dom.js'
import * as modal from '../../core/modal.js'
import * as toast from '../../core/toast.js'
import type { PageParams } from '../context.js'
import { selectInstance } from '../instances.js'
import { attempt, instance as instanceOf, store } from '../state.js'
import { context } from './current.js'

/** With a higher score than this, the mod is very likely the cause. */
const STRONG_SCORE = 12

/**
 * One entry of `ACTIONS`. `run` is handed the crash and the clicked fix on each click, so the
 * table itself can stay constant.
 */
interface Help {
  label: string
  run(crashed: AnalysisMeta, fix: CrashFix): Promise<unknown>
}

/** What the buttons beside the fixes do. Most open the place where the player can do it. */
const ACTIONS: Readonly<Record<FixAction, Help>> = {
  'find-mod': { label: 'Start', run: findMod },
  'update-loader': { label: 'Update', run: updateLoader },
  'check-files': {
    label: 'Check',
    run: ({ instanceId }) => context().ui.checkFiles(instanceOf(instanceId)),
  },
  'edit-instance': {
    label: 'Edit',
    run: async ({ instanceId }) => {
      // When the lookup finds no instance for this id, the click opens nothing.
      const instance = instanceOf(instanceId)
      if (instance) await context().ui.instanceManager(instance)
    },
  },
  'java-settings': {
    label: 'Open',
    run: (_, { setting }) => context().go('settings', { section: 'java', setting }),
  },
  'game-settings': {
    label: 'Open',
    run: (_, { setting }) => context().go('settings', { section: 'minecraft', setting }),
  },
  'server-mods': { label: 'Open', run: openServerMods },
  mods: { label: 'Open', run: crashed => openMods(crashed) },
  catalogue: { label: 'Find', run: (crashed, { search = '' }) => openMods(crashed, { find: search }) },
}

/** Shows why the game crashed and what to try. */
export async function crashReport(analysis: LogAnalysis): Promise<void> {
  const { title, cause, suspects, fixes, meta } = analysis
  // Empty `suspects` or `fixes` put `false` among the children, which leaves out the heading
  // together with its list.
  await modal.open({
    name: 'crash-report',
    title,
    icon: 'alert',
    body: el('div', { class: 'crash' }, [
      el('p', { text: cause }),
      evidenceOf(analysis),
      suspects.length > 0 && section('Suspects', suspectList(suspects, meta)),
      fixes.length > 0 && section('What to try', fixList(fixes, meta)),
    ]),
    actions: [
      { label: 'Copy report', icon: 'copy', onClick: () => copyReport(analysis) },
      {
        label: 'Open the log',
        icon: 'scroll',
        // Closes the report first, so that the logs page doesn't open beneath it. If the crashed
        // instance can't be selected, the page isn't opened at all, since it would show the log of
        // another one.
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

/** Lists the likeliest suspect first, each with its switch. The server's mods have one of their own. */
export function suspectList(suspects: readonly CrashSuspect[], crashed: AnalysisMeta): HTMLElement {
  // Nothing is sorted here: the rows keep the order of `suspects`, so the caller has to pass the
  // likeliest first.
  const rows = suspects.map(suspect => {
    const { name, why, score } = suspect
    // A score of 13 gives `bad`, 12 and 1 give `warn`, and 0 gives no tone. With 0 the mark is
    // also a `?`, because `0 || '?'` takes the right side.
    const tone = score > STRONG_SCORE ? 'bad' : score > 0 ? 'warn' : undefined
    return el('li', { class: 'entry', dataset: { tone } }, [
      el('span', { class: 'entry__mark', text: score || '?' }),
      words(name, why),
      suspect.isServerMod
        ? button({ label: 'Open their switch', size: 'sm', onClick: openServerMods })
        : switchFor(suspect, crashed),
    ])
  })
  return el('ul', { class: 'entries' }, rows)
}

/**
 * The visible label is the same in each row, so the mod's name goes into `aria-label` to tell the
 * buttons apart for a screen reader.
 */
function switchFor(suspect: CrashSuspect, crashed: AnalysisMeta): HTMLElement {
  const label = 'Switch off'
  const node = button({ label, size: 'sm', busy: true, onClick: () => switchOff(suspect, crashed) })
  node.setAttribute('aria-label', `${label}: ${suspect.name}`)
  return node
}

/** Switches it off where the game crashed, even if the player selects another instance meanwhile. */
async function switchOff({ name, fileName }: CrashSuspect, crashed: AnalysisMeta): Promise<void> {
  if (!(await showCrashed(crashed))) return
  // The mod is addressed by its file name, and the instance by the id from the crash, not by
  // whatever is selected when the call goes out.
  const reply = await attempt(
    context().api.mods.setEnabled({ id: fileName, enabled: false, instanceId: crashed.instanceId }),
    { title: `Couldn’t switch off ${name}` },
  )
  if (!reply.ok) return
  // The call can succeed without doing anything, when the mod was off before. The player then gets
  // a plain note and no warning about worlds.
  if (!reply.value.changed) {
    toast.info('Already off', `${esc(name)} doesn’t load any more.`)
    return
  }
  toast.success(
    'Switched off',
    `${esc(name)} won’t load next time you play. Worlds that need it lose what it has added.`,
  )
}

/** Numbers the fixes in the order to try them, with a button for each that the launcher can help with. */
export function fixList(fixes: readonly CrashFix[], crashed: AnalysisMeta): HTMLElement {
  // Filters before numbering, so that the numbers have no gap: if the first of three fixes is a
  // search that can't help, the other two become 1 and 2. Fixes with another action, or with none,
  // stay.
  const helpful = fixes.filter(({ action }) => action !== 'find-mod' || canFindMod(crashed))
  const rows = helpful.map((fix, index) =>
    el('li', { class: 'entry' }, [
      el('span', { class: 'entry__mark', text: index + 1, 'aria-hidden': 'true' }),
      words(fix.label, fix.detail),
      fix.action && helpButton(ACTIONS[fix.action], fix, crashed),
    ]),
  )
  return el('ol', { class: 'entries' }, rows)
}

/**
 * Passes the whole fix on to the action, which is how its `search` or `setting` reaches the page
 * that opens.
 */
function helpButton({ label, run }: Help, fix: CrashFix, crashed: AnalysisMeta): HTMLElement {
  const node = button({ label, size: 'sm', busy: true, onClick: () => run(crashed, fix) })
  node.setAttribute('aria-label', `${label}: ${fix.label}`)
  return node
}

/** Whether a search for the broken mod can tell anything new. */
export function canFindMod({ canSearch, instanceId }: AnalysisMeta): boolean {
  const { bisect } = store.state
  // A search that is still running rules out another, whichever instance it is for.
  if (!canSearch || bisect?.active) return false
  // Both outcomes mean that no single mod was found, so a repeat for the same instance isn't
  // offered. Without an earlier search, `bisect?.instanceId` is undefined and differs from
  // `instanceId`, so the answer is true.
  const wasInVain = bisect?.outcome === 'not-mods' || bisect?.outcome === 'combination'
  return bisect?.instanceId !== instanceId || !wasInVain
}

/** Starts the search and opens the logs page, which guides the player through it. */
async function findMod(crashed: AnalysisMeta): Promise<void> {
  const { api, go } = context()
  // `bisectStart` below is given no instance, so the crashed one has to be selected before it.
  if (!(await showCrashed(crashed))) return
  const reply = await attempt(api.mods.bisectStart({}), { title: 'Couldn’t start the search' })
  if (!reply.ok) return
  // Only after a successful start, so that a failure leaves the report open with its other fixes.
  modal.closeAll()
  await go('logs')
}

/**
 * Installs the loader and then compares the result with the loader named in the analysis, to tell
 * an update from a repeat. Case is ignored: `fabric 1.2.3` in the analysis and a result of `1.2.3`
 * count as the same, and the player reads that there is nothing to update.
 */
async function updateLoader({ instanceId, loader }: AnalysisMeta): Promise<void> {
  const reply = await attempt(context().api.loader.install({ id: instanceId }), {
    title: 'Couldn’t update the mod loader',
  })
  if (!reply.ok) return
  const name = `Fabric ${reply.value.result.loaderVersion}`
  if (loader.toLowerCase() === name.toLowerCase()) {
    toast.info('Nothing to update', `${esc(name)} is already the newest for this game version.`)
  } else toast.success('The mod loader is updated', `The next game starts with ${esc(name)}.`)
}

/**
 * Serves both `mods` and `catalogue`. The latter adds `find`, which is an empty string if the fix
 * has no `search`.
 */
async function openMods(crashed: AnalysisMeta, params?: PageParams): Promise<void> {
  if (await showCrashed(crashed)) await context().go('mods', params)
}

/**
 * Needs no `showCrashed`, because the switch for these mods is in the launcher's settings and not
 * on a page of the instance.
 */
async function openServerMods(): Promise<void> {
  await context().go('settings', { section: 'launcher' })
}

/** Selects the instance that crashed, since pages only show the selected one. */
function showCrashed({ instanceId, instanceName }: AnalysisMeta): Promise<boolean> {
  return selectInstance({ id: instanceId, name: instanceName })
}

/**
 * A failure ends in a toast and isn't thrown on, so a caller that awaits this can't tell it from
 * success.
 */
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
  // Labels are compared word for word, here and for `Error` below, so they have to stay the same
  // as those that the analysis writes into `evidence`.
  const said = evidence.filter(({ label }) => label === 'The mod loader says')
  if (said.length > 0) {
    return el('blockquote', { class: 'crash__said' }, [
      el('strong', { text: 'The mod loader says' }),
      ...said.map(({ value }) => el('p', { text: value })),
    ])
  }
  // The error is left out if the cause already quotes it: with the cause `Stopped by: out of
  // memory` and the error `out of memory`, the result is null.
  const error = evidence.find(({ label }) => label === 'Error')?.value
  return error && !cause.includes(error) ? el('code', { class: 'crash__error', text: error }) : null
}
