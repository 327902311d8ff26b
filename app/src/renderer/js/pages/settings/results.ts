/** What the settings page shows while the player searches. */
import { button, emptyState, panel } from '../../components/widgets/index.js'
import { el, formatCount, icon } from '../../core/dom.js'
import { speak } from '../../core/speak.js'
import { highlighted } from './search.js'
import type { ListedSection, SettingsSearchEntry } from './search-index.js'

export interface ResultsOptions {
  query: string
  /**
   * Sets the number in the heading; the order within a group is the order here.
   */
  matches: readonly SettingsSearchEntry[]
  /** All words of the search, with their synonyms. */
  terms: readonly string[]
  /**
   * Sets the order of the groups. It has to contain the section of every match, since the groups
   * are made from this list but the heading counts the matches.
   */
  sections: readonly ListedSection[]
  /** Searches for something else. An empty text ends the search. */
  search(text: string): void
  openSection(id: string): void
  jumpTo(entry: SettingsSearchEntry): void
}

/**
 * Each label is also the text that its button searches for, so it has to find something as it
 * stands.
 */
const SUGGESTIONS = ['Theme', 'Memory', 'Wallpaper', 'Sound', 'Account', 'Updates']

/**
 * Returns siblings for the caller to insert: the heading, a divider, and either the suggestions or
 * the groups. Each call also hands the count to speak, so it does more than build elements.
 */
export function results(options: ResultsOptions): HTMLElement[] {
  const { query, matches, terms, sections, search, openSection, jumpTo } = options
  // Makes a new button each time, because an empty result shows it twice and an element can stand
  // in only one place.
  const clear = () =>
    button({ label: 'Clear search', icon: 'close', tone: 'quiet', size: 'sm', onClick: () => search('') })
  const found = matches.length === 0 ? 'Nothing found' : formatCount(matches.length, 'setting')
  speak(found)
  const head = el('header', { class: 'settings-head' }, [
    el('div', { class: 'settings-head__titles' }, [
      el('div', { class: 'eyebrow', text: 'Search' }),
      el('h2', { text: found }),
      el('p', { text: `“${query}”` }),
    ]),
    el('span', { class: 'spacer' }),
    clear(),
  ])
  const divider = el('div', { class: 'divider' })
  if (matches.length === 0) {
    return [
      head,
      divider,
      panel({
        body: [
          emptyState({
            icon: 'search',
            title: `No setting matches “${query}”`,
            message: 'Try a shorter word, or one of these.',
            action: clear(),
          }),
          el(
            'div',
            { class: 'setting-search__suggestions' },
            SUGGESTIONS.map(label => button({ label, size: 'sm', onClick: () => search(label) })),
          ),
        ],
      }),
    ]
  }
  // Goes through the sections rather than the matches, so groups keep the order of the navigation
  // data. Sections A, B and C with matches in C, A and C give two groups, A with one row and C
  // with two; B yields an empty array, which flatMap drops.
  const groups = sections.flatMap(({ id }) => {
    const entries = matches.filter(({ section }) => section === id)
    const [first] = entries
    return first ? [resultGroup(first, entries)] : []
  })
  return [head, divider, el('div', { class: 'settings-results' }, groups)]

  // All entries belong to one section, so the first can supply the icon, label and id for the
  // whole group.
  function resultGroup(first: SettingsSearchEntry, entries: readonly SettingsSearchEntry[]): HTMLElement {
    return el('section', { class: 'settings-results__group glass', dataset: { section: first.section } }, [
      el('div', { class: 'settings-results__head' }, [
        icon(first.icon),
        el('strong', { class: 'settings-results__label', text: first.sectionLabel }),
        el('span', { class: 'section__count', text: entries.length }),
        el('span', { class: 'spacer' }),
        button({
          label: 'Open section',
          icon: 'chevron-right',
          tone: 'quiet',
          size: 'sm',
          onClick: () => openSection(first.section),
        }),
      ]),
      ...entries.map(resultRow),
    ])
  }

  // A row may have nothing marked: the search also covers the panel title, the section's texts and
  // the words on controls, but only the title and hint are highlighted here.
  function resultRow(entry: SettingsSearchEntry): HTMLElement {
    return el('button', { type: 'button', class: 'setting-result', onClick: () => jumpTo(entry) }, [
      el('span', { class: 'setting-result__icon' }, icon(entry.icon)),
      el('span', { class: 'setting-result__text' }, [
        el('span', { class: 'setting-result__title' }, highlighted(entry.title, terms)),
        entry.hint ? el('span', { class: 'setting-result__hint' }, highlighted(entry.hint, terms)) : null,
      ]),
      el('span', { class: 'spacer' }),
      el('span', { class: 'setting-result__where', text: entry.where }),
      icon('chevron-right', 'setting-result__go'),
    ])
  }
}
