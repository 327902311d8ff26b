/** Works out which mods need which others. */
import type { ModPart } from './inner-mods.js'
import { compareVersions, fits } from './version-ranges.js'

export interface ModFile {
  name: string
  /** The mod itself. If several files are joined, one of each, the newest first. */
  own: readonly ModPart[]
  /** The mods inside. */
  inner: readonly ModPart[]
}

/** All files with the same mod. They are named after the newest one. */
export interface JoinedMod extends ModFile {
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
   * For each mod, all mods that have any version of what it needs. The loader chooses one that fits everybody, so
   * only with all of them it surely takes the same one as ever.
   */
  versions: ReadonlyMap<string, readonly string[]>
  /**
   * For each mod, the ids of which it accepts only an older version than the newest one here. The loader may take that
   * version for its sake alone, so a crash can be the fault of either.
   */
  older: ReadonlyMap<string, readonly string[]>
}

/**
 * Joins files that have an id in common. The loader takes the newest one that fits, so they can only be tested
 * together: an older one alone may fail although it never runs otherwise.
 */
export function joinVersions(files: readonly ModFile[]): JoinedMod[] {
  let joined: JoinedMod[] = []
  for (const file of files) {
    const ids = idsOf(file.own)
    const same = joined.filter(({ own }) => idsOf(own).some(id => ids.includes(id)))
    const all = [...same, { ...file, files: [file.name] }].sort((one, other) =>
      compareVersions(other.own[0]?.version ?? '', one.own[0]?.version ?? ''),
    )
    const merged = {
      name: all[0]?.name ?? file.name,
      own: all.flatMap(({ own }) => own),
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

/** Skips what is in `always`, what no mod has, and what the mod itself contains, unless only another one's fits. */
export function needsOf(mods: readonly ModFile[], always: ReadonlySet<string>): Needs {
  const copies = new Map<string, { name: string; version: string }[]>()
  for (const { name, own, inner } of mods) {
    for (const { ids, version } of [...own, ...inner]) {
      for (const id of ids) copies.set(id, [...(copies.get(id) ?? []), { name, version }])
    }
  }
  const requirements = new Map<string, string[][]>()
  const versions = new Map<string, string[]>()
  const older = new Map<string, string[]>()
  for (const { name, own, inner } of mods) {
    const parts = [...own, ...inner]
    const contained = new Set(idsOf(parts))
    const groups: string[][] = []
    const all: string[] = []
    const outdated: string[] = []
    for (const { id, ranges } of parts.flatMap(({ needs }) => needs)) {
      const found = always.has(id) ? [] : (copies.get(id) ?? [])
      const fitting = found.filter(({ version }) => fits(version, ranges))
      const newest = found
        .map(({ version }) => version)
        .sort(compareVersions)
        .at(-1)
      if (fitting.length > 0 && newest !== undefined && !fits(newest, ranges)) outdated.push(id)
      const isMet = fitting.length > 0 ? fitting.some(copy => copy.name === name) : contained.has(id)
      if (isMet || found.length === 0) continue
      groups.push(namesOf(fitting.length > 0 ? fitting : found))
      all.push(...namesOf(found).filter(other => other !== name))
    }
    requirements.set(name, groups)
    versions.set(name, [...new Set(all)])
    older.set(name, [...new Set(outdated)])
  }
  return { requirements, versions, older }
}

function namesOf(copies: readonly { name: string }[]): string[] {
  return [...new Set(copies.map(({ name }) => name))]
}

function idsOf(parts: readonly ModPart[]): string[] {
  return parts.flatMap(({ ids }) => ids)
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
