/** Decides which mods are shown, and formats their details. */
import type { ListedMod } from '../../../../shared/records/mods.js'

export type Filter = 'all' | 'enabled' | 'disabled' | 'flagged'
export type View = 'grid' | 'list'

const SHORT_VERSION = 12 // characters

const FILTERS: Readonly<Record<Filter, (mod: ListedMod) => boolean>> = {
  all: () => true,
  enabled: ({ enabled }) => enabled,
  disabled: ({ enabled }) => !enabled,
  flagged: ({ flagged }) => flagged !== null,
}

/** Whether a mod passes the filter and holds the searched text. */
export function isVisible(mod: ListedMod, filter: Filter, search: string): boolean {
  const { displayName, modId, fileName, authors } = mod
  const text = [displayName, modId ?? '', fileName, authors.join(' ')].join(' ').toLowerCase()
  return FILTERS[filter](mod) && text.includes(search.trim().toLowerCase())
}

/** `1.20+` for `>=1.20 <1.22`, and for a list that begins with 1.20. */
export function compactMc(versions: readonly string[] = []): string {
  const first = (versions[0] ?? '').trim()
  const least = />=\s*(\d+(?:\.\d+)*)/.exec(first)?.[1]
  if (least) return `${least}+`
  const version = /\d+(?:\.\d+)*/.exec(first)?.[0]
  if (version) return versions.length > 1 ? `${version}+` : version
  return first.slice(0, SHORT_VERSION)
}

/** Two letters in place of a picture: `FA` for "Fabric API", `LA` for "Lantern". */
export function monogram(name?: string | null): string {
  const words = (name ?? '').split(/[\s_-]+/).filter(Boolean)
  const letters = words.length > 1 ? words.slice(0, 2).map(word => [...word][0]) : [...(words[0] ?? '?')]
  return letters.slice(0, 2).join('').toUpperCase()
}
