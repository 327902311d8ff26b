/** Works out which mods need which others. */
import type { InnerMod } from './inner-mods.js'

export interface ModNeeds {
  name: string
  version: string
  /** The mod's own id, and any others that it provides. */
  ids: readonly string[]
  requires: readonly string[]
  inner: readonly InnerMod[]
}

/** All files with the same mod. They are named after the newest one. */
export interface JoinedMod extends ModNeeds {
  files: readonly string[]
}

/**
 * For each mod, its requirements that other mods meet. Each requirement lists those mods, and one of them is
 * enough.
 */
export type Requirements = ReadonlyMap<string, readonly (readonly string[])[]>

export interface Needs {
  requirements: Requirements
  /**
   * For each mod, all mods that have any version of what it needs. The loader takes the newest that fits, so
   * only with all of them it surely takes the same one as ever.
   */
  versions: ReadonlyMap<string, readonly string[]>
}

/**
 * Joins files that have an id in common. The loader takes the newest one that fits, so they can only be tested
 * together: an older one alone may fail although it never runs otherwise.
 */
export function joinVersions(files: readonly ModNeeds[]): JoinedMod[] {
  let joined: JoinedMod[] = []
  for (const file of files) {
    const isSame = ({ ids }: ModNeeds) => ids.some(id => file.ids.includes(id))
    const same = joined.filter(isSame)
    const all = [...same, { ...file, files: [file.name] }]
    const newest = all.reduce((one, other) => (isOlder(one.version, other.version) ? other : one))
    const merged = {
      name: newest.name,
      version: newest.version,
      ids: all.flatMap(({ ids }) => ids),
      requires: all.flatMap(({ requires }) => requires),
      inner: all.flatMap(({ inner }) => inner),
      files: all.flatMap(({ files }) => files),
    }
    // Keeps the order in which the player sees the mods.
    const [first] = same
    const others = joined.filter(mod => mod === first || !same.includes(mod))
    joined = first ? others.map(mod => (mod === first ? merged : mod)) : [...joined, merged]
  }
  return joined
}

/** Skips ids that the mod itself contains, that are in `always`, or that no mod has. */
export function needsOf(mods: readonly ModNeeds[], always: ReadonlySet<string>): Needs {
  const providers = providersIn(mods)
  const requirements = new Map<string, string[][]>()
  const versions = new Map<string, string[]>()
  for (const { name, ids, requires, inner } of mods) {
    const present = new Set([...always, ...ids, ...inner.flatMap(mod => mod.ids)])
    const wanted = new Set([...requires, ...inner.flatMap(mod => mod.requires)])
    const met = [...wanted].flatMap(id => (present.has(id) ? [] : (providers.get(id) ?? [])))
    requirements.set(
      name,
      met.map(({ newest }) => newest),
    )
    versions.set(name, [...new Set(met.flatMap(({ all }) => all))])
  }
  return { requirements, versions }
}

/** The mods that have each id, in their own file or inside it. */
interface Providers {
  version: string
  /** Those with the newest version. */
  newest: string[]
  all: string[]
}

function providersIn(mods: readonly ModNeeds[]): ReadonlyMap<string, Providers> {
  const providers = new Map<string, Providers>()
  for (const { name, ids, version, inner } of mods) {
    for (const copy of [{ ids, version }, ...inner]) {
      for (const id of copy.ids) {
        const known = providers.get(id)
        if (!known || isOlder(known.version, copy.version)) {
          providers.set(id, { version: copy.version, newest: [name], all: [...(known?.all ?? []), name] })
          continue
        }
        known.all.push(name)
        if (!isOlder(copy.version, known.version)) known.newest.push(name)
      }
    }
  }
  return providers
}

function isOlder(version: string, than: string): boolean {
  return version.localeCompare(than, 'en', { numeric: true }) < 0
}

/**
 * Orders the mods so that each comes after those it needs, and lists everything that each one needs. Mods
 * that need each other are next to each other.
 */
export function arrange({ requirements, versions }: Needs): Map<string, string[]> {
  const arranged = new Map<string, string[]>()
  const waiting = new Set(requirements.keys())
  const groupsOf = (name: string) => requirements.get(name) ?? []
  const versionsFor = (name: string) => versions.get(name) ?? []
  const find = (isReady: (name: string) => boolean) => [...waiting].find(isReady)
  while (waiting.size > 0) {
    const next =
      find(name => versionsFor(name).every(other => arranged.has(other))) ??
      find(name => groupsOf(name).every(group => group.some(other => arranged.has(other))))
    const together = next === undefined ? smallestRing(requirements, waiting) : [next]
    const needed = new Set(together)
    for (const name of together.flatMap(versionsFor)) {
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
