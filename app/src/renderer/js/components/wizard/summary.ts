/*
 * Lists what the setup led to and hands the same facts to `speak`. The version comes from the
 * shared `state`, the rest from the store and the settings at the moment the step is built, so
 * coming back to it gives a fresh list.
 */
import { themeById } from '../../../../shared/themes.js'
import { playInstance, settings, store } from '../../app/state.js'
import { formatMemory } from '../../core/dom.js'
import { speak } from '../../core/speak.js'
import { el, kv, panel } from '../widgets/index.js'
import { state, stepBody } from './parts.js'

export function summaryStep(): HTMLElement {
  const facts: [string, string][] = [
    ['Game version', state.version ?? 'Chosen when you press Play'],
    ['Instance', playInstance()?.name ?? 'Made when you press Play'],
    ['Theme', themeById(settings('appearance.theme')).label],
    ['Memory', formatMemory(settings('java.maxMemoryMb'))],
    ['Updates', settings('general.checkUpdatesOnStartup') ? 'Checked at startup' : 'Only when you ask'],
  ]
  // Joins the rows into sentences: `['Theme', 'Frost']` becomes `Theme: Frost.`
  speak(facts.map(([name, value]) => `${name}: ${value}.`).join(' '))
  // The note about the folder is built only if this is set.
  const { dataDir } = store.state.app
  return stepBody(
    panel({ plain: true, body: kv(facts) }),
    el('p', {
      class: 'note',
      text: 'To begin, press Play on the home page. The first time, the game downloads, which takes a few minutes.',
    }),
    dataDir &&
      el('p', {
        class: 'note',
        text: `Your worlds stay on this computer, in ${dataDir}. Before you reset it or give it away, copy that folder.`,
      }),
  )
}
