import { THEMES } from '../../../../shared/defaults.js'
import type { ThemeId } from '../../../../shared/records/settings.js'
import { el, icon } from '../../core/dom.js'
import { themeById } from '../../core/themes.js'

export interface ThemeCardsOptions {
  /** A theme's id; without one the first is pressed. */
  value?: string
  onChange?: (id: ThemeId) => unknown
}

/** One card for each theme, in its colours. */
export function themeCards({ value, onChange }: ThemeCardsOptions = {}): HTMLElement {
  const current = themeById(value)
  const cards = THEMES.map(({ id, label, blurb, swatch: [ground, tint, lamp] }) => {
    const stops = `${ground} 55%, ${tint} 55% 80%, ${lamp} 80%`
    const card = el(
      'button',
      {
        type: 'button',
        class: 'theme-card',
        'aria-pressed': String(id === current.id),
        dataset: { theme: id },
        onClick: () => {
          for (const other of cards) other.setAttribute('aria-pressed', String(other === card))
          onChange?.(id)
        },
      },
      [
        el('span', {
          class: 'theme-card__strip',
          style: { background: `linear-gradient(100deg, ${stops})` },
        }),
        el('span', { class: 'theme-card__label', text: label }),
        icon('check', 'theme-card__tick'),
        el('span', { class: 'theme-card__blurb', text: blurb }),
      ],
    )
    return card
  })
  return el('div', { class: 'themes', role: 'group', 'aria-label': 'Theme' }, cards)
}
