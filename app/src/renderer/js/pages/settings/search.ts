/** Finds settings by the words that players use. */
import { el } from '../../core/dom.js'
import type { SettingsSearchEntry } from './search-index.js'

/** Synonyms for words that players may search for. Every term here has to be a word on the page. */
export const SETTINGS_SYNONYMS: Readonly<Record<string, readonly string[]>> = {
  ram: ['memory'],
  heap: ['memory'],
  xmx: ['memory'],
  memory: ['java options'],
  gc: ['memory clean-up'],
  lag: ['effects', 'memory'],
  slow: ['effects', 'memory'],
  battery: ['effects'],
  laptop: ['effects'],
  quality: ['effects'],
  fps: ['frames', 'per second'],
  colour: ['accent', 'theme'],
  color: ['colour'],
  dark: ['theme', 'midnight'],
  light: ['theme', 'daylight'],
  font: ['typeface'],
  image: ['picture'],
  wallpaper: ['slideshow'],
  rotate: ['slideshow'],
  interval: ['time for each'],
  transparency: ['opacity'],
  glass: ['panel'],
  blur: ['glass'],
  vignette: ['shaded'],
  weather: ['snow'],
  particle: ['snow'],
  parallax: ['depth'],
  animation: ['movement', 'snow'],
  motion: ['movement'],
  mouse: ['pointer'],
  compact: ['narrow'],
  resolution: ['window size'],
  monitor: ['window size'],
  username: ['account'],
  signin: ['account'],
  login: ['account'],
  logout: ['account'],
  microsoft: ['account'],
  password: ['account'],
  anonymous: ['hide', 'not for you'],
  tracking: ['reports', 'privacy'],
  telemetry: ['reports'],
  analytic: ['reports'],
  statistic: ['reports'],
  presence: ['discord'],
  status: ['discord'],
  ping: ['join a server'],
  autoconnect: ['join a server'],
  autostart: ['start with'],
  boot: ['start with'],
  tray: ['background', 'minimise'],
  minimize: ['minimise'],
  exit: ['when closed'],
  path: ['folder', 'java chosen'],
  directory: ['folder'],
  location: ['folder'],
  disk: ['folder'],
  jvm: ['java'],
  runtime: ['java'],
  argument: ['java options'],
  args: ['java options'],
  delete: ['reset'],
  restore: ['settings in a file', 'reset'],
  everything: ['all settings'],
  save: ['settings in a file'],
  cache: ['storage', 'downloaded pictures'],
  storage: ['keep downloaded'],
  speed: ['at once'],
  bandwidth: ['at once'],
  parallel: ['at once'],
  thread: ['at once'],
  retries: ['extra tries'],
  mirror: ['fabric api from'],
  network: ['downloads'],
  metered: ['mobile data'],
  wifi: ['mobile data'],
  offline: ['mobile data'],
  sound: ['note'],
  volume: ['sounds'],
  mute: ['sounds'],
  toast: ['in the corner'],
  alert: ['in the corner'],
  dnd: ['do not disturb'],
  updates: ['early versions'],
  updater: ['updates'],
  beta: ['early versions'],
  console: ['log'],
  debug: ['log'],
  keys: ['shortcuts'],
  hotkey: ['shortcuts'],
  openrouter: ['assistant', 'scan report'],
  assistant: ['answers', 'explain'],
  llm: ['assistant'],
  gpt: ['assistant'],
  chatbot: ['assistant'],
}

/**
 * Fits slice: the character at start belongs to the range, the one at end doesn't.
 */
interface Range {
  start: number
  end: number
}

/** One group for each word: the word itself, also without an “s” at its end, and its synonyms. */
export function queryGroups(text: string): string[][] {
  const words = text
    .toLowerCase()
    .split(/\s+/)
    .filter(word => word !== '')
  return words.map(word => {
    // The pattern asks for three characters before the “s”, so “mods” also gives “mod”, while
    // “fps” stays whole.
    const forms = /...s$/.test(word) ? [word, word.slice(0, -1)] : [word]
    // Synonyms aren't looked up in turn: “color” leads to “colour”, but not on to “accent”. The
    // hasOwn check keeps a typed word such as “constructor” from finding an inherited property.
    const synonyms = forms.flatMap(form =>
      Object.hasOwn(SETTINGS_SYNONYMS, form) ? (SETTINGS_SYNONYMS[form] ?? []) : [],
    )
    // “animations” becomes animations, animation, movement and snow; the set drops terms that
    // occur twice.
    return [...new Set([...forms, ...synonyms])]
  })
}

/** The entries that match every group, in their own order. */
export function matchingEntries(
  entries: readonly SettingsSearchEntry[],
  groups: readonly (readonly string[])[],
): SettingsSearchEntry[] {
  // Without this, an empty search would return all entries, because every() is true for an empty
  // list.
  if (groups.length === 0) return []
  // One term per group is enough, but no group may fail: “dark mods” needs dark, theme or
  // midnight, and also mods or mod. A term may match inside a longer word. Haystack and groups are
  // both in lower case.
  return entries.filter(({ haystack }) => groups.every(terms => terms.some(term => haystack.includes(term))))
}

/** Marks every occurrence of the terms in the text. */
export function highlighted(text: string | undefined, terms: readonly string[]): HTMLElement {
  const shown = text ?? ''
  const parts: (string | HTMLElement)[] = []
  let at = 0
  // The search runs on lower-case text so that “ram” finds “RAM”, but the pieces are cut from the
  // shown text and keep their capitals. “Mod pictures” with the term “picture” splits into “Mod ”,
  // a marked “picture” and “s”.
  for (const { start, end } of occurrences(shown.toLowerCase(), terms)) {
    if (start > at) parts.push(shown.slice(at, start))
    parts.push(el('mark', { class: 'setting-search__hit', text: shown.slice(start, end) }))
    at = end
  }
  // The rest after the last mark, or the whole text if nothing was found.
  if (at < shown.length) parts.push(shown.slice(at))
  return el('span', {}, parts)
}

/** Where the terms occur, in order. Ranges that overlap or touch become one. */
function occurrences(text: string, terms: readonly string[]): Range[] {
  const found: Range[] = []
  for (const term of terms) {
    // An empty term is found at every position and has no length to move on by, so the loop below
    // would never end.
    if (term === '') continue
    for (let start = text.indexOf(term); start >= 0; start = text.indexOf(term, start + term.length)) {
      found.push({ start, end: start + term.length })
    }
  }
  const merged: Range[] = []
  // Once sorted by start, a range can only meet the last merged one. In “sounds”, the terms
  // “sounds” and “sound” give 0 to 6 and 0 to 5; taking the larger end keeps 6, so highlighted
  // gets a single mark and no letter twice.
  for (const range of found.sort((a, b) => a.start - b.start)) {
    const last = merged.at(-1)
    if (last && range.start <= last.end) last.end = Math.max(last.end, range.end)
    else merged.push({ ...range })
  }
  return merged
}
