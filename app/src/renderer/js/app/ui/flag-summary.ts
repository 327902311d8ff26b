/*
 * Shows flagged mods in a dialog, one row each with what gave the mod away and a button to remove
 * it. `flagSummary` returns while the dialog is still open and deals with the answer in a promise
 * chain, so a caller can't wait for it. Each row from `findingRow` keeps its own node and button,
 * and marks itself as handled once its mod is deleted.
 */
import type { FlagNotice } from '../../../../shared/records/mods.js'
import { button, chip } from '../../components/widgets/index.js'
import { el, esc, icon } from '../../core/dom.js'
import * as modal from '../../core/modal.js'
import * as toast from '../../core/toast.js'
import { sharersOf } from '../instances.js'
import { instance as instanceOf } from '../state.js'
import { context } from './current.js'

/** Lists mods that look like forbidden clients, and offers to remove them. */
export function flagSummary(flags: readonly FlagNotice[] = []): void {
  const { go, router } = context()
  const body = el('div', {}, [
    el('p', {
      text: 'They look like cheats, which Pelto SMP and most other servers ban. Blocked ones stay switched off.',
    }),
    ...flags.map(findingRow),
  ])
  // The cancel button is labelled `Open mods`, so the answer `cancel` is the one that leads on to
  // a page.
  modal
    .choose({
      name: 'flagged-mods',
      title: flags.length === 1 ? 'This mod was flagged' : 'These mods were flagged',
      icon: 'shield',
      width: 'wide',
      body,
      cancelLabel: 'Open mods',
      confirmLabel: 'Done',
    })
    .then(async answer => {
      // Opening the mods page again would clear the player's search.
      if (answer === 'cancel' && router.currentId() !== 'mods') await go('mods')
    })
    .catch(console.error)
}

function findingRow(notice: FlagNotice): HTMLElement {
  // Only an explicit `false` in `blocked` shows `Switched on`. A notice without that field shows
  // `Switched off`.
  const { instanceId, name, flag, signal, blocked } = notice
  const evidence = signal || flag?.evidence
  const remove = button({ label: 'Remove…', tone: 'danger', size: 'sm', onClick: () => askToRemove() })
  remove.setAttribute('aria-label', `Remove ${name}`)
  const node = el('div', { class: 'setting setting--finding' }, [
    icon('alert'),
    el('div', { class: 'setting__body' }, [
      el('div', { class: 'setting__title', text: name }),
      el('div', {
        class: 'setting__hint',
        text: `${flag?.label ?? 'An unknown client'}${evidence ? ` · found by “${evidence}”` : ''}`,
      }),
    ]),
    el('div', { class: 'setting__control' }, [
      blocked === false ? chip('Switched on', 'warn') : chip('Switched off', 'bad'),
      remove,
    ]),
  ])

  async function askToRemove(): Promise<void> {
    // The player may have selected another instance since the mod was found.
    const instance = instanceOf(instanceId)
    // Empty parts are filtered out before joining. If none is left, the message speaks of `the
    // mods folder` instead.
    const places = [instance && `“${instance.name}”`, sharersOf(instance)].filter(Boolean).join(', ')
    await modal.confirm({
      title: `Remove ${name}?`,
      icon: 'trash',
      message: `It’s removed from ${esc(places || 'the mods folder')}. The launcher keeps a backup. Worlds that need it lose what it has added.`,
      confirmLabel: 'Remove',
      cancelLabel: 'Keep it',
      onConfirm: async () => {
        // If the deletion fails, the lines after it don't run, so the row isn't marked and its
        // button stays usable.
        await context().api.mods.delete({ id: name, instanceId })
        node.dataset.handled = 'true'
        remove.disabled = true
        toast.success('Mod removed', `${esc(name)} is no longer in the mods folder.`)
      },
    })
  }
  return node
}
