/*
 * Builds the settings panel of keyboard shortcuts from the shared `SHORTCUTS` table, one row for
 * each entry and one `kbd` element for each key, so a change to that table shows here too.
 */
import { SHORTCUTS } from '../../app/shortcuts.js'
import { panel } from '../../components/widgets/index.js'
import { el } from '../../core/dom.js'

export function shortcuts(): HTMLElement {
  return panel({
    title: 'Keyboard shortcuts',
    blurb: 'They work on every page.',
    body: el(
      'ul',
      { class: 'shortcuts' },
      SHORTCUTS.map(({ keys, label }) =>
        el('li', { class: 'setting' }, [
          el('span', { class: 'setting__title', text: label }),
          el('span', { class: 'spacer' }),
          ...keys.map(text => el('kbd', { class: 'kbd', text })),
        ]),
      ),
    ),
  })
}
