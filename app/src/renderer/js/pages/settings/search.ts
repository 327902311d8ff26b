/** Finds settings by the words that players use. */
import { el } from '../../core/dom.js'
import type { SettingsSearchEntry } from './search-index.js'

/** Synonyms for words that players may search for. Every term here has to be a word on the page. */
export const SETTINGS_SYNONYMS: Readonly<Record<string, readonly string[]>> = {
  ram: ['memory'],
  memory: ['java options'],
  lag: ['effects', 'memory'],
  fps: ['frames', 'per second'],
  colour: ['accent', 'theme'],
  color: ['colour'],
  dark: ['theme', 'midnight'],
  light: ['theme', 'daylight'],
  username: ['account'],
  signin: ['account'],
  anonymous: ['hide', 'not for you'],
  tracking: ['reports', 'privacy'],
  ping: ['join a server'],
  tray: ['background', 'minimise'],
  path: ['folder', 'java chosen'],
  delete: ['reset'],
  everything: ['all settings'],
  cache: ['storage', 'downloaded pictures'],
  blur: ['glass'],
  sound: ['note'],
  updates: ['early versions'],
  openrouter: ['assistant', 'scan report'],
  assistant: ['answers', 'explain'],
  llm: ['assistant'],
  gpt: ['assistant'],
  chatbot: ['assistant'],
}

interface Range {
  start: number
  end: number
}

/** One group for each word: the word itself and its synonyms. */
export function queryGroups(text: string): string[][] {
  const words = text
    .toLowerCase()
    .split(/\s+/)
    .filter(word => word !== '')
  return words.map(word => [
    word,
    ...(Object.hasOwn(SETTINGS_SYNONYMS, word) ? (SETTINGS_SYNONYMS[word] ?? []) : []),
  ])
}

/** The entries that match every group, in their own order. */
export function matchingEntries(
  entries: readonly SettingsSearchEntry[],
  groups: readonly (readonly string[])[],
): SettingsSearchEntry[] {
  if (groups.length === 0) return []
  return entries.filter(({ haystack }) => groups.every(terms => terms.some(term => haystack.includes(term))))
}

/** Marks every occurrence of the terms in the text. */
export function highlighted(text: string | undefined, terms: readonly string[]): HTMLElement {
  const shown = text ?? ''
  const parts: (string | HTMLElement)[] = []
  let at = 0
  for (const { start, end } of occurrences(shown.toLowerCase(), terms)) {
    if (start > at) parts.push(shown.slice(at, start))
    parts.push(el('mark', { class: 'setting-search__hit', text: shown.slice(start, end) }))
    at = end
  }
  if (at < shown.length) parts.push(shown.slice(at))
  return el('span', {}, parts)
}

/** Where the terms occur, in order. Ranges that overlap or touch become one. */
function occurrences(text: string, terms: readonly string[]): Range[] {
  const found: Range[] = []
  for (const term of terms) {
    if (term === '') continue
    for (let start = text.indexOf(term); start >= 0; start = text.indexOf(term, start + term.length)) {
      found.push({ start, end: start + term.length })
    }
  }
  const merged: Range[] = []
  for (const range of found.sort((a, b) => a.start - b.start)) {
    const last = merged.at(-1)
    if (last && range.start <= last.end) last.end = Math.max(last.end, range.end)
    else merged.push({ ...range })
  }
  return merged
}
