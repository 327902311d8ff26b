/*
 * Builds a group of buttons, one for each entry of `THEMES`, with the chosen one marked as
 * pressed. The pressed state lives only in the `aria-pressed` attributes: a click and the returned
 * `setValue` go through the same function, which rewrites it on all cards.
 */
import type { ThemeId } from '../../../../shared/themes.js'
import { THEMES, themeById } from '../../../../shared/themes.js'
import { el, icon } from '../../core/dom.js'

export interface ThemeCardsOptions {
  /** A theme's id; without one the first is pressed. */
  value?: string
  onChange?: (id: ThemeId) => unknown
}

/** `setValue` doesn't call `onChange`. */
export type ThemeCards = HTMLElement & { setValue: (id: string | undefined) => void }

/** One card for each theme, in its colours. */
export function themeCards({ value, onChange }: ThemeCardsOptions = {}): ThemeCards {
  const cards = THEMES.map(({ id, label, blurb, swatch: [ground, tint, lamp] }) => {
    // Neighbouring colours meet at the same position, so the strip has hard edges: ground until
    // 55%, tint until 80%, then lamp.
    const stops = `${ground} 55%, ${tint} 55% 80%, ${lamp} 80%`
    return el(
      'button',
      {
        type: 'button',
        class: 'theme-card',
        dataset: { theme: id },
        onClick: () => {
          setValue(id)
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
  })
  function setValue(id: string | undefined): void {
    // Comparing the resolved id, not the one passed in, keeps a card pressed when `id` is
    // undefined.
    const chosen = themeById(id).id
    for (const card of cards) card.setAttribute('aria-pressed', String(card.dataset.theme === chosen))
  }
  setValue(value)
  return Object.assign(el('div', { class: 'themes', role: 'group', 'aria-label': 'Theme' }, cards), {
    setValue,
  })
}
