/*
 * Shows the theme cards with the saved theme pressed, and saves a click at once, so the step needs
 * no gate.
 */
import { setSetting, settings } from '../../app/state.js'
import { el, themeCards } from '../widgets/index.js'
import { stepBody } from './parts.js'

export function themeStep(): HTMLElement {
  return stepBody(
    themeCards({
      value: settings('appearance.theme'),
      onChange: id => setSetting('appearance.theme', id, { immediate: true }),
    }),
    el('p', { class: 'note', text: 'You’ll find wallpapers, accent colours and motion in the settings.' }),
  )
}
