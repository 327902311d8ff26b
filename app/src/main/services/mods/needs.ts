/** Works out which mods need which others. */
import type { InnerMod } from './inner-mods.js'

export interface ModNeeds {
  name: string
  /** The mod's own id, and any others that it provides. */
  ids: readonly string[]
  requires: readonly string[]
  inner: readonly InnerMod[]
}

/**
 * For each mod, its requirements that other mods meet. Each requirement lists those mods, and one of them is
 * enough.
 */
export type Requirements = ReadonlyMap<string, readonly (readonly string[])[]>

/** Skips ids that the mod itself contains, that are in `always`, or that no mod has. */
export function requirementsOf(mods: readonly ModNeeds[], always: ReadonlySet<string>): Requirements {
  const providers = providersIn(mods)
  return new Map(
    mods.map(({ name, ids, requires, inner }) => {
      const present = new Set([...always, ...ids, ...inner.flatMap(mod => mod.ids)])
      const wanted = new Set([...requires, ...inner.flatMap(mod => mod.requires)])
      const missing = [...wanted].filter(id => !present.has(id))
      return [name, missing.map(id => providers.get(id) ?? []).filter(({ length }) => length > 0)]
    }),
  )
}

/**
 * The mods that provide each id. If several do, the loader uses the one in its own file, or else the newest.
 */
function providersIn(mods: readonly ModNeeds[]): ReadonlyMap<string, string[]> {
  const providers = new Map<string, string[]>()
  const versions = new Map<string, string>()
  for (const { name, inner } of mods) {
    for (const { ids, version } of inner) {
      for (const id of ids) {
        const order = version.localeCompare(versions.get(id) ?? '', 'en', { numeric: true })
        if (order < 0) continue
        providers.set(id, order > 0 ? [name] : [...(providers.get(id) ?? []), name])
        versions.set(id, version)
      }
    }
  }
  for (const { name, ids } of mods) for (const id of ids) providers.set(id, [name])
  return providers
}

/**
 * Orders the mods so that each comes after those it needs, and lists everything that each one needs. Mods
 * that need each other are next to each other.
 */
export function arrange(requirements: Requirements): Map<string, string[]> {
  const arranged = new Map<string, string[]>()
  const waiting = new Set(requirements.keys())
  const groupsOf = (name: string) => requirements.get(name) ?? []
  while (waiting.size > 0) {
    const next = [...waiting].find(name =>
      groupsOf(name).every(group => group.some(other => arranged.has(other))),
    )
    const together = next === undefined ? smallestRing(requirements, waiting) : [next]
    const needed = new Set(together)
    for (const name of together.flatMap(groupsOf).flat()) {
      const others = arranged.get(name)
      if (others) for (const other of [...others, name]) needed.add(other)
    }
    for (const name of together) {
      waiting.delete(name)
      arranged.set(
        name,
        [...needed].filter(other => other !== name),
      )
    }
  }
  return arranged
}

/** Used if every remaining mod needs another one of them. Finds the smallest group that can run together. */
function smallestRing(requirements: Requirements, waiting: ReadonlySet<string>): string[] {
  let ring = [...waiting]
  for (const name of waiting) {
    const others = ring.filter(other => other !== name)
    const gone = [...waiting].filter(other => !others.includes(other))
    const off = withDependents(requirements, gone)
    const able = others.filter(other => !off.has(other))
    if (able.length > 0) ring = able
  }
  return ring
}

/** These mods, and all that can't run without them. */
export function withDependents(requirements: Requirements, names: readonly string[]): Set<string> {
  const off = new Set(names)
  for (let before = 0; before !== off.size; ) {
    before = off.size
    for (const [name, groups] of requirements) {
      if (groups.some(group => group.every(other => off.has(other)))) off.add(name)
    }
  }
  return off
}
