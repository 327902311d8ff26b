/*
 * Greets the player, offers the switch for update checks and, where it applies, explains how to
 * bring worlds from another computer. The switch saves directly to the settings, so the step has
 * nothing to check or keep when it is left.
 */
import { setSetting, settings, store } from '../../app/state.js'
import { el, settingRow, toggle } from '../widgets/index.js'
import { stepBody } from './parts.js'

export function welcomeStep(): HTMLElement {
  const hero = el('div', { class: 'hero on-picture' }, [
    el('div', { class: 'hero__banner' }),
    el('div', { class: 'hero__shade' }),
    el('div', { class: 'hero__info' }, [
      el('h3', { text: 'We left the light on.' }),
      el('p', { class: 'hero__meta', text: `PeltoLauncher ${store.get('app.version', '—')}` }),
      el('p', { class: 'hero__note', text: 'Made for the players of Pelto SMP.' }),
    ]),
  ])
  // Only an explicit false shows the switch as off; a missing setting shows as on.
  const updates = settingRow({
    title: 'Check for updates at startup',
    hint: 'You decide when they are installed.',
    control: toggle({
      value: settings('general.checkUpdatesOnStartup') !== false,
      onChange: isOn => setSetting('general.checkUpdatesOnStartup', isOn, { immediate: true }),
    }),
  })
  // The note about worlds needs a known folder and a launcher in which no instance has been
  // played. `every` is also true for an empty list, so a launcher without instances counts as new.
  const { dataDir, platform } = store.state.app
  const afterReset =
    platform === 'win32'
      ? ' If this computer was reset, they may still be in C:\\Windows.old, which Windows deletes after some days.'
      : ''
  // It would replace worlds that are here already.
  const isNew = store.state.instances.list.every(({ lastPlayed }) => lastPlayed === 0)
  // Most players only know the folder of the program, and save that one.
  const worlds =
    dataDir &&
    isNew &&
    el('p', {
      class: 'note',
      text: `Do you have worlds on another computer? They’re in ${dataDir} there, and not beside the launcher. Before you play here, close it, copy that folder to the same place, then start it again.${afterReset}`,
    })
  return stepBody(hero, updates, worlds)
}
