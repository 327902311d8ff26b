/*
 * Builds a dialog from the app record in the store and then acts on the way it was closed. The
 * record is read once, before the dialog opens, and the same copy feeds both the table of facts
 * and the row of buttons. Those buttons do their work while the dialog is open, whereas a check
 * for updates starts only after its answer has come back.
 */
import { APP } from '../../../../shared/constants.js'
import type { AppInfo } from '../../../../shared/records/shell.js'
import { type ButtonOptions, button, kv, launcherMark } from '../../components/widgets/index.js'
import { el, formatDate } from '../../core/dom.js'
import * as modal from '../../core/modal.js'
import { openLink, writeReport } from '../common-actions.js'
import { attempt, store } from '../state.js'
import { lookForUpdates } from '../updates.js'
import { context } from './current.js'

const UNKNOWN = '—'

/**
 * Shows the version details that support asks for, and buttons that help. Closing the dialog without pressing Done
 * also checks for updates.
 */
export async function about(): Promise<void> {
  const { api } = context()
  const { app } = store.state
  const answer = await modal.open<'check'>({
    name: 'about',
    title: `About ${APP.name}`,
    icon: launcherMark('logo-mark--night'),
    body: el('div', { class: 'grid' }, [kv(facts(app)), el('div', { class: 'row' }, actions(app))]),
    actions: [{ label: 'Check for updates', onClick: dialog => dialog.close('confirm', 'check') }],
    cancelLabel: false,
    confirmLabel: 'Done',
  })
  // Neither check is awaited, so the caller's promise settles without waiting for the network. A
  // failed check that the player asked for ends in a toast.
  if (answer === 'check') void attempt(lookForUpdates({ api }), { title: 'Couldn’t check for updates' })
  // The player didn't ask for this check, so only a new version is worth a message.
  else if (answer === null) void api.updater.check({ silent: false }).catch(() => null)
}

function facts(app: Partial<AppInfo>): [label: string, value: string | undefined][] {
  // Defaults stand in for undefined fields, because the record is empty until the first snapshot.
  // The rows then read "— (? threads)" and "— free of — MB".
  const { cpu, cpuCount = '?', freeMemoryMb = UNKNOWN, totalMemoryMb = UNKNOWN } = app
  return [
    ['Version', app.version],
    ['Built', app.builtAt ? formatDate(app.builtAt) : 'On this computer, from its sources'],
    ['Shell', app.shellVersion],
    ['Browser engine', app.engineVersion],
    ['Script runtime', app.runtimeVersion],
    ['System', `${app.os ?? ''} ${app.arch ?? ''}`.trim()],
    ['Processor', `${cpu ?? UNKNOWN} (${cpuCount} threads)`],
    ['Memory', `${freeMemoryMb} free of ${totalMemoryMb} MB`],
    ['Data folder', app.dataDir],
    ['Installation', app.launcherId],
  ]
}

function actions({ dataDir = '', discordInvite }: Partial<AppInfo>): (HTMLElement | null)[] {
  const { api } = context()
  const small = (options: ButtonOptions) => button({ size: 'sm', ...options })
  // Without an address the result is null instead of a button that leads nowhere.
  const link = (label: string, icon: string, address: string | undefined) =>
    address
      ? small({
          label,
          icon,
          onClick: () => attempt(openLink({ api }, address), { title: 'Couldn’t open the page' }),
        })
      : null
  return [
    small({
      label: 'Save a report',
      icon: 'scroll',
      busy: true,
      // The promise from `attempt` is handed back to the button and never rejects, since a failure
      // becomes a toast.
      onClick: () => attempt(writeReport({ api }), { title: 'Couldn’t save the report' }),
    }),
    small({
      label: 'Data folder',
      icon: 'folder-open',
      onClick: () => attempt(api.app.openPath({ target: dataDir }), { title: 'Couldn’t open the folder' }),
    }),
    link('Website', 'globe', APP.website),
    link('Discord', 'discord', discordInvite),
  ]
}
