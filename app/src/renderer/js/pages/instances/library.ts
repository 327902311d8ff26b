/** Which instances are shown, and in which order. */
import type { InstanceView } from '../../../../shared/records/instances.js'

export type Sort = (typeof SORTS)[number]['value']

type Order = (a: InstanceView, b: InstanceView) => number

export const SORTS = [
  { value: 'recent', label: 'Recently played' },
  { value: 'name', label: 'Name' },
  { value: 'playtime', label: 'Play time' },
  { value: 'mods', label: 'Number of mods' },
] as const

/** Ignores capitals and accents, and puts "Pack 10" after "Pack 9". */
const NAMES = new Intl.Collator(undefined, { sensitivity: 'base', numeric: true })

const ORDERS: Readonly<Record<Sort, Order>> = {
  recent: (a, b) => (b.lastPlayed || 0) - (a.lastPlayed || 0),
  name: (a, b) => NAMES.compare(a.name, b.name),
  playtime: (a, b) => (b.playtimeMs || 0) - (a.playtimeMs || 0),
  mods: (a, b) => (b.modCount || 0) - (a.modCount || 0),
}

/** Returns the instances that match the search, sorted. Equal ones keep their order. */
export function visibleInstances(list: readonly InstanceView[], search: string, sort: Sort): InstanceView[] {
  const query = search.trim().toLowerCase()
  return list.filter(instance => searchText(instance).includes(query)).sort(ORDERS[sort])
}

/** A single text, so that "1.21.4 fabric" finds instances with both. */
function searchText({ name, version, loader, note }: InstanceView): string {
  return [name, version, loader?.type, note].filter(Boolean).join(' ').toLowerCase()
}
