/** Finds installed mods by the names that logs give them and their code. */
import type { ListedMod } from '../../../shared/records/mods.js'
import type { Frame } from './context.js'

/** The parts of an installed mod that the search for a suspect needs. */
export interface SuspectMod
  extends Pick<
    ListedMod,
    'fileName' | 'displayName' | 'loader' | 'flagged' | 'enabled' | 'modId' | 'modified' | 'requires'
  > {
  /** Why its file can't be read, if it's damaged. */
  error?: ListedMod['error']
  isServerMod?: true
  /** The game also crashed without it. */
  isInnocent?: boolean
}

/** Parts of the name of a mixin list that aren't part of the mod's name. */
const MIXIN_WORDS = /^(?:mixins?|client|common|compat|fabric|forge|neoforge|quilt|server)$/
/** Code that a mod has added to a class of the game has the mod's id in its name. */
export const MIXED_IN = /\.(?:[a-zA-Z]+\$[a-z]{3}[0-9a-f]{3}|md[0-9a-f]+)\$([\w-]+)\$/
/**
 * Packages of the game, Java and the libraries that come with them. The game's own package names are all
 * lower case.
 */
const PLATFORM =
  /^(?:java|javax|jdk|sun|com\.sun|net\.minecraft(?!\.[A-Z]\w*\.)|com\.mojang|net\.fabricmc|org\.quiltmc|net\.minecraftforge|net\.neoforged|cpw\.mods|org\.spongepowered|com\.llamalad7|org\.lwjgl|io\.netty|com\.google|org\.apache|org\.slf4j|it\.unimi|kotlin|scala)\./
/** Mods in the trace of nearly every crash, because other mods work through them. */
const GO_BETWEENS = new Set([
  'fabric',
  'fabricapi',
  'fabriclanguagekotlin',
  'architectury',
  'quiltedfabricapi',
])
/** Parts of class names that don't show which mod a class belongs to. */
const COMMON_WORDS = new Set(
  'block client common compat config core data entity event events fabric features forge game github gitlab handler impl init integration item items library main minecraft mixin mixins mods model neoforge network plugin render renderer screen server sound sounds util utils world'.split(
    ' ',
  ),
)
/** Puts the file of an older version before that of a newer one. */
const VERSIONS = new Intl.Collator('en', { numeric: true })
/** Words of any package name, which aren't the initials of a mod. */
const NO_INITIALS = /^(?:api|com|dev|fml|gui|lib|mcp|mod|nbt|net|org)$/
/** How many of a class's packages may name the mod. The others only divide the mod's code. */
const MAX_PACKAGES = 6
const MAX_NAMES = 5
/** An installed mod and those packed inside it, as crash reports and the loader's first lines list them. */
const LISTED = /^\t(?:\t([\w.-]+): \S|- ([\w.-]+) \S)/
const LISTED_INSIDE = /^\t(?:\t\t+([\w.-]+): \S|[ |]*(?:\\--|\|--) ([\w.-]+) \S)/

export class Directory {
  readonly #ids = new Map<string, SuspectMod>()
  readonly #jars = new Map<string, SuspectMod>()
  readonly #words: { mod: SuspectMod; words: Set<string> }[] = []

  /** `lines` may list which mods are packed inside others. */
  constructor(mods: readonly SuspectMod[], lines: readonly string[] = []) {
    // If a mod is installed in two versions, the enabled one counts, and then the newer one.
    const sorted = mods.toSorted(
      (a, b) => Number(a.enabled) - Number(b.enabled) || VERSIONS.compare(a.fileName, b.fileName),
    )
    // Players know a mod by its title, which its packages may be named after.
    for (const mod of sorted) {
      this.#add(initialsOf(mod.displayName), mod)
    }
    for (const mod of sorted) this.#add(mod.displayName, mod)
    for (const mod of sorted) {
      const jar = mod.fileName.replace(/\.disabled$/i, '')
      this.#jars.set(jar.toLowerCase(), mod)
      this.#add(mod.modId || mod.displayName, mod)
      const words = `${mod.displayName} ${jar}`.toLowerCase().split(/[^a-z0-9]+/)
      this.#words.push({ mod, words: new Set(words.filter(isDistinctive)) })
    }
    for (const [inner, outer] of carriersIn(lines)) {
      const carrier = this.#ids.get(plain(outer))
      if (carrier && !this.#ids.has(plain(inner))) this.#ids.set(plain(inner), carrier)
    }
  }

  #add(name: string, mod: SuspectMod): void {
    if (plain(name) !== '') this.#ids.set(plain(name), mod)
  }

  /** Finds a mod by its id or the file name of its jar, or the mod that it is packed in. */
  named(id: string): SuspectMod | undefined {
    return this.#ids.get(plain(id)) ?? this.#jars.get(id.toLowerCase())
  }

  /** All mods whose file names are in a text. Those names may contain anything, even spaces. */
  filesIn(text: string): SuspectMod[] {
    const lower = text.toLowerCase()
    if (!lower.includes('.jar')) return []
    return [...this.#jars].flatMap(([jar, mod]) => (lower.includes(jar) ? [mod] : []))
  }

  /** The mods that load although their files can't be read. */
  damaged(): SuspectMod[] {
    return [...this.#jars.values()].filter(({ enabled, error }) => enabled && error)
  }

  /** A mod's list of mixins is named after the mod, often with something added before or after. */
  ownerOfMixins(list: string): SuspectMod | undefined {
    const parts = list.split(/[._-]/).filter(part => !MIXIN_WORDS.test(part))
    const lengths = parts.map((_, index) => parts.length - index)
    const names = lengths.map(length => parts.slice(0, length).join(''))
    const named = names.map(name => this.#ids.get(plain(name))).find(mod => mod !== undefined)
    return named ?? this.#byWords(parts.map(plain))
  }

  ownerOf({ owner, jar, module }: Frame): SuspectMod | undefined {
    const mod =
      (jar && this.#jars.get(jar.toLowerCase())) ||
      this.#ids.get(plain(/^TRANSFORMER\/([\w-]+)@/.exec(module)?.[1] ?? '')) ||
      this.#ids.get(plain(MIXED_IN.exec(owner)?.[1] ?? ''))
    return mod ? unlessGoBetween(mod) : this.ownerOfClass(owner.slice(0, owner.lastIndexOf('.')))
  }

  /** Finds a mod by the package names of a class. */
  ownerOfClass(name: string): SuspectMod | undefined {
    if (isOfPlatform(name)) return undefined
    const packages = packagesOf(name)
    const mod = this.#byName(packages) ?? this.#byWords(packages)
    return mod && unlessGoBetween(mod)
  }

  /**
   * The mod that should have this class, if it is installed. Add-ons have the words of its name in theirs, and so
   * prove nothing here.
   */
  homeOfClass(name: string): SuspectMod | undefined {
    return isOfPlatform(name) ? undefined : this.#byName(packagesOf(name))
  }

  /** The mods that were made for this one, such as its add-ons. */
  dependentsOf({ modId }: SuspectMod): SuspectMod[] {
    const mods = new Set(this.#jars.values())
    return [...mods].filter(mod => mod.enabled && modId && mod.requires?.includes(modId))
  }

  #byName(segments: readonly string[]): SuspectMod | undefined {
    // An add-on has the name of the mod that it extends, and one more: `litematica.printer`.
    const pairs = segments.slice(1).map((segment, index) => `${segments[index]}${segment}`)
    return (
      [...pairs, ...segments.slice(0, MAX_NAMES).filter(isDistinctive)]
        // Some package names end in a number for the latest rewrite.
        .map(name => this.#ids.get(name) ?? this.#ids.get(name.replace(/\d+$/, '')))
        .find(mod => mod !== undefined)
    )
  }

  #byWords(segments: readonly string[]): SuspectMod | undefined {
    const names = segments.slice(0, MAX_NAMES).filter(isDistinctive)
    const shared = this.#words
      .map(({ mod, words }) => ({ mod, count: names.filter(segment => words.has(segment)).length }))
      .filter(({ count }) => count > 0)
      .sort((a, b) => b.count - a.count)
    // Two mods by the same author may share a package name. Then it proves nothing.
    return shared[0]?.count === shared[1]?.count ? undefined : shared[0]?.mod
  }
}

function packagesOf(className: string): string[] {
  return className.split('.').slice(0, -1).slice(0, MAX_PACKAGES).map(plain)
}

export function isOfPlatform(className: string): boolean {
  return PLATFORM.test(className)
}

export function unlessGoBetween(mod: SuspectMod): SuspectMod | undefined {
  return GO_BETWEENS.has(plain(mod.modId || mod.displayName)) ? undefined : mod
}

/** Some mods are known by these, also in their code: `Roughly Enough Items`. */
function initialsOf(title: string): string {
  const initials = title
    .split(/[^A-Za-z0-9'’]+/)
    .map(word => word.charAt(0))
    .join('')
    .toLowerCase()
  return isDistinctive(initials) && !NO_INITIALS.test(initials) ? initials : ''
}

/** A name as it can be compared, whatever its spelling. */
export function plain(name: string): string {
  return name.toLowerCase().replace(/[^a-z0-9]/g, '')
}

function isDistinctive(word: string): boolean {
  return word.length >= 3 && !COMMON_WORDS.has(word)
}

/** Ids of mods that are packed inside others, each with the installed one. */
function carriersIn(lines: readonly string[]): Map<string, string> {
  const carriers = new Map<string, string>()
  let outer: string | undefined
  for (const line of lines) {
    const inside = LISTED_INSIDE.exec(line)
    const inner = inside?.[1] ?? inside?.[2]
    if (inner && outer) carriers.set(inner, outer)
    if (inner) continue
    const listed = LISTED.exec(line)
    outer = listed?.[1] ?? listed?.[2]
  }
  return carriers
}
