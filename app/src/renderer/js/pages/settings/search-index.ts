/** Lists every row of every section for the search. To do so, it builds the sections out of sight and reads them. */
import { SECTION_BUILDERS } from './sections.js'

/** A section that the navigation lists. */
export interface ListedSection {
  id: string
  label: string
  icon?: string
  blurb?: string
}

export interface SettingsSearchEntry {
  section: string
  sectionLabel: string
  icon: string
  title: string
  hint: string
  panelTitle: string
  /** Where the player finds it: the section and the panel. */
  where: string
  /** All searchable text, in lower case. */
  haystack: string
}

export interface SearchIndex {
  entries(): readonly SettingsSearchEntry[]
  destroy(): void
}

const FALLBACK_ICON = 'sliders'

/** `onNews` is called when a section has added rows after the back end answered. */
export function buildSearchIndex(sections: readonly ListedSection[], onNews: () => void): SearchIndex {
  const drafts = sections.flatMap(section => {
    const draft = document.createElement('div')
    try {
      const build = SECTION_BUILDERS[section.id]
      if (!build) return []
      draft.append(build())
    } catch (error) {
      console.error(`The section "${section.id}" can't be searched`, error)
      return []
    }
    return [{ section, draft }]
  })
  const read = () => drafts.flatMap(({ section, draft }) => readRows(section, draft))
  let entries = read()
  const observer = new MutationObserver(() => {
    const now = read()
    const isNews = now.length !== entries.length
    entries = now
    if (isNews) onNews()
  })
  for (const { draft } of drafts) observer.observe(draft, { childList: true, subtree: true })
  return { entries: () => entries, destroy: () => observer.disconnect() }
}

function readRows(section: ListedSection, draft: HTMLElement): SettingsSearchEntry[] {
  return [...draft.querySelectorAll('.setting')].flatMap(row => {
    const title = rowTitle(row)
    if (title === '') return []
    const hint = textIn(row, '.setting__hint')
    const panelTitle = textIn(row.closest('.panel'), '.panel__head > h2')
    return {
      section: section.id,
      sectionLabel: section.label,
      icon: section.icon || FALLBACK_ICON,
      title,
      hint,
      panelTitle,
      where: [section.label, panelTitle].filter(Boolean).join(' · '),
      haystack: [title, hint, panelTitle, section.label, section.blurb, ...controlWords(row)]
        .filter(Boolean)
        .join(' | ')
        .toLowerCase(),
    }
  })
}

/** What stands on a row's buttons and in its fields. */
function controlWords(row: Element): string[] {
  const controls = row.querySelectorAll('button, input, textarea')
  return Array.from(controls, control =>
    [control.textContent, control.getAttribute('aria-label'), control.getAttribute('placeholder')]
      .filter(Boolean)
      .join(' '),
  )
}

export function rowTitle(row: Element): string {
  return textIn(row, '.setting__title')
}

function textIn(element: Element | null, selector: string): string {
  return element?.querySelector(selector)?.textContent?.trim() ?? ''
}
