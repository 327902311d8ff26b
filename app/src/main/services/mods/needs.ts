/** Works out which mods can't run without which others. */
import type { InnerMod } from './inner-mods.js'

export interface Needing {
  name: string
  /** Its own id, and the others that it answers to. */
  ids: readonly string[]
  requires: readonly string[]
  inner: readonly InnerMod[]
}

/** For each mod the requirements that others meet, each with the names of these others. One of them is enough. */
export type Requirements = ReadonlyMap<string, readonly (readonly string[])[]>

/** Leaves out ids that a mod brings itself, that are in `always`, and that no mod has. */
export function requirementsOf(mods: readonly Needing[], always: ReadonlySet<string>): Requirements {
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

/** By id. Of several mods with one id the loader takes the one in a file of its own, otherwise the newest. */
function providersIn(mods: readonly Needing[]): ReadonlyMap<string, string[]> {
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
 * All others that each mod can't run without, in an order in which those come first. Mods that need one another
 * follow one another.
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

/** For when each mod that is left needs another one of them: as few as can run together. */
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

/** These mods and all that can't run without them. */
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
