/**
 * Names the mod behind a crash, like a person who knows these logs: first a mod that the error itself names,
 * then the one whose code was running. If neither shows, no mod is blamed.
 */
import type { CrashSuspect } from '../../../shared/records/crash.js'
import type { ListedMod } from '../../../shared/records/mods.js'
import { exceptionsIn, type Frame, framesIn } from './context.js'
import { type CrashLines, isStackFrame } from './crash-lines.js'
import type { Complaint } from './loader-messages.js'

/** The parts of an installed mod that the search needs. */
export type SuspectMod = Pick<
  ListedMod,
  'fileName' | 'displayName' | 'loader' | 'flagged' | 'enabled' | 'modId' | 'modified'
>

interface Score {
  mod: SuspectMod
  points: number
  reasons: Set<string>
}

const MAX_SUSPECTS = 6
const MAX_NEWEST = 3
/** At most this many lines are searched for names. */
const MAX_WORDS = 500

const CANT_RUN = { points: 30, reason: 'The mod loader can’t run it like this' }
const FAILED_CHANGE = { points: 30, reason: 'Its change to the game or to another mod failed' }
const NAMED = { points: 14, reason: 'The error names this mod' }
const IN_MESSAGE = { points: 4, reason: 'The error message mentions it' }
const IN_TRACE = 'Its code was running when the game crashed'
const NEWEST = 'The log names no mod, but this one changed most recently'

/** How loaders name the mod that an error is about. The id looks the same in every language. */
const NAMINGS: readonly RegExp[] = [
  /\bfrom mod ([\w.-]+)/g,
  /\bfor mod ([\w.-]+) failed/g,
  /\bprovided by '([\w.-]+)'/g,
  /\bfor modid '?([\w.-]+)/g,
  /\bModID: ([\w.-]+)/g,
  /\bCaught exception from .*\(([\w-]+)\)/g,
  /\(([a-z][\w-]+)\) (?:v?\d|requires\b|encountered an error|has failed)/g,
]
/** The lines of a crash report about a mod that failed to load. */
const ABOUT_MOD = /^\s*(?:Mod File|Failure message|Exception message|Caused by \d+):/i
/** A mixin, with the file that lists it: `lantern.mixins.json:GlowMixin`. */
const MIXIN = /(?<![\w.-])([\w.-]*mixins?\b[\w.-]*)\.json:\w/g
/** Parts of such a file's name that aren't part of the mod's name. */
const MIXIN_WORDS = /^(?:mixins?|client|common|compat|fabric|forge|neoforge|quilt|server)$/
/** The id of the mod that adds a block or item, at the beginning of its full name: `create:belt`. */
const NAMESPACE = /\b[a-z][\w-]+(?=:[a-z_])/g
const CLASS = /\b[a-z][\w$]*(?:[./][\w$]+){2,}/g
/** What a crash report says about the entity, block or screen involved. */
const AT_WORK = /^\s*(?:Entity Type|Block Entity Type|Block|Block type|Item Type|Name|Screen name):/

/** Code that a mod has added to a class of the game has the mod's id in its name. */
const MIXED_IN = /\.(?:[a-zA-Z]+\$[a-z]{3}[0-9a-f]{3}|md[0-9a-f]+)\$([\w-]+)\$/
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
/** If a library fails, the reason is mostly the mod that uses it. */
const LIBRARY = /(?:lib|library|api|core)$/
/** Parts of class names that don't show which mod a class belongs to. */
const COMMON_WORDS = new Set(
  'block client common compat config core data entity event events fabric features forge game github gitlab handler impl init integration item items library main minecraft mixin mixins mods model neoforge network plugin render renderer screen server sound sounds util utils world'.split(
    ' ',
  ),
)

/** The suspects, the likeliest first. */
export function suspectsIn(
  { trace, details }: CrashLines,
  mods: readonly SuspectMod[],
  complaints: readonly Complaint[] = [],
): CrashSuspect[] {
  const exceptions = exceptionsIn(trace).map(({ text }) => text)
  // When memory runs out, any code can fail, so the trace proves nothing.
  if (exceptions.some(text => text.includes('OutOfMemoryError'))) return []

  const directory = new Directory(mods)
  const scores = new Map<SuspectMod, Score>()
  const accuse = (mod: SuspectMod | undefined, points: number, reason: string) => {
    if (!mod) return
    const score = scores.get(mod) ?? { mod, points: 0, reasons: new Set() }
    // Each reason counts once: many lines about a mod prove no more than one.
    if (!score.reasons.has(reason)) score.points += points
    score.reasons.add(reason)
    scores.set(mod, score)
  }

  const words = [
    ...trace.filter(line => !isStackFrame(line)),
    ...details.filter(line => ABOUT_MOD.test(line)),
  ]
  for (const { mods: ids, text } of complaints) {
    const named = ids.length > 0 ? ids.map(id => directory.named(id)) : directory.filesIn(text)
    for (const mod of named) accuse(mod, CANT_RUN.points, CANT_RUN.reason)
  }
  for (const line of words.slice(0, MAX_WORDS)) {
    for (const id of NAMINGS.flatMap(naming => Array.from(line.matchAll(naming), match => match[1] ?? ''))) {
      accuse(directory.named(id), NAMED.points, NAMED.reason)
    }
    for (const mod of directory.filesIn(line)) accuse(mod, NAMED.points, NAMED.reason)
    accuse(directory.named(MIXED_IN.exec(line)?.[1] ?? ''), NAMED.points, NAMED.reason)
    for (const [, list = ''] of line.matchAll(MIXIN)) {
      accuse(directory.ownerOfMixins(list), FAILED_CHANGE.points, FAILED_CHANGE.reason)
    }
  }
  for (const [index, frame] of innermostFirst(trace).entries()) {
    accuse(directory.ownerOf(frame), index < 12 ? 6 : index < 40 ? 3 : 1, IN_TRACE)
  }
  // For a missing value, Java names fields and methods, and those may have the same name as a mod.
  const messages = exceptions.map(text => text.replace(/: Cannot .*/, ''))
  for (const text of [...messages, ...details.filter(line => AT_WORK.test(line))]) {
    for (const id of text.match(NAMESPACE) ?? [])
      accuse(directory.named(id), IN_MESSAGE.points, IN_MESSAGE.reason)
    for (const name of text.match(CLASS) ?? []) {
      accuse(directory.ownerOfClass(name.replaceAll('/', '.')), IN_MESSAGE.points, IN_MESSAGE.reason)
    }
  }

  const isLibrary = ({ mod }: Score) => Number(LIBRARY.test(plain(mod.modId || mod.displayName)))
  const ranked = [...scores.values()].sort((a, b) => b.points - a.points || isLibrary(a) - isLibrary(b))
  const most = ranked[0]?.points ?? 0
  return ranked
    .filter(({ points }) => points * 2 >= most)
    .slice(0, MAX_SUSPECTS)
    .map(({ mod, points, reasons }) => suspect(mod, points, sentenceOf([...reasons])))
}

/** The mods that changed last, no matter when. Mods that changed together with many others don't count. */
export function newestOf(mods: readonly SuspectMod[]): CrashSuspect[] {
  const age = ({ modified }: SuspectMod) => -(modified ?? 0)
  const newest = mods
    .filter(mod => mod.enabled && mod.modified && unlessGoBetween(mod))
    .sort((a, b) => age(a) - age(b))
  const next = newest[MAX_NEWEST]
  return newest
    .slice(0, MAX_NEWEST)
    .filter(({ modified }) => modified !== next?.modified)
    .map(mod => suspect(mod, 0, NEWEST))
}

function sentenceOf([first = '', ...others]: string[]): string {
  return [first, ...others.map(text => text.charAt(0).toLowerCase() + text.slice(1))].join(', ')
}

function suspect(mod: SuspectMod, score: number, why: string): CrashSuspect {
  const { fileName, displayName, modId, loader, flagged } = mod
  return {
    name: displayName || fileName,
    fileName,
    modId: modId ?? null,
    loader,
    score,
    why,
    flagged: flagged?.label ?? null,
  }
}

/** The places in the code, innermost first. Java prints the cause of an error below it. */
function innermostFirst(trace: readonly string[]): Frame[] {
  const parts: string[][] = [[]]
  for (const line of trace) {
    if (/^\s*Caused by:/.test(line)) parts.push([])
    parts.at(-1)?.push(line)
  }
  return framesIn(parts.reverse().flat())
}

/** Finds installed mods by the names that logs give them. */
class Directory {
  readonly #ids = new Map<string, SuspectMod>()
  readonly #jars = new Map<string, SuspectMod>()
  readonly #words: { mod: SuspectMod; words: Set<string> }[] = []

  constructor(mods: readonly SuspectMod[]) {
    // If a mod is installed in two versions, the enabled one counts.
    for (const mod of mods.toSorted((a, b) => Number(a.enabled) - Number(b.enabled))) {
      const jar = mod.fileName.replace(/\.disabled$/i, '')
      this.#jars.set(jar.toLowerCase(), mod)
      const id = plain(mod.modId || mod.displayName)
      if (id !== '') this.#ids.set(id, mod)
      const words = `${mod.displayName} ${jar}`.toLowerCase().split(/[^a-z0-9]+/)
      this.#words.push({ mod, words: new Set(words.filter(isDistinctive)) })
    }
  }

  /** Finds a mod by its id or the file name of its jar. */
  named(id: string): SuspectMod | undefined {
    return this.#ids.get(plain(id)) ?? this.#jars.get(id.toLowerCase())
  }

  /** All mods whose file names are in a text. Those names may contain anything, even spaces. */
  filesIn(text: string): SuspectMod[] {
    const lower = text.toLowerCase()
    if (!lower.includes('.jar')) return []
    return [...this.#jars].flatMap(([jar, mod]) => (lower.includes(jar) ? [mod] : []))
  }

  /** A mod's list of mixins is named after the mod, often with something added before or after. */
  ownerOfMixins(list: string): SuspectMod | undefined {
    const parts = list.split(/[._-]/).filter(part => !MIXIN_WORDS.test(part))
    const lengths = parts.map((_, index) => parts.length - index)
    const names = lengths.map(length => parts.slice(0, length).join(''))
    return names.map(name => this.#ids.get(plain(name))).find(mod => mod !== undefined)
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
    if (PLATFORM.test(name)) return undefined
    const mod = this.#byPackage(name.split('.').slice(0, -1))
    return mod && unlessGoBetween(mod)
  }

  #byPackage(segments: string[]): SuspectMod | undefined {
    const distinctive = segments.slice(0, 5).map(plain).filter(isDistinctive)
    // Some package names end in a number for the latest rewrite.
    const exact = distinctive
      .map(segment => this.#ids.get(segment) ?? this.#ids.get(segment.replace(/\d+$/, '')))
      .find(mod => mod !== undefined)
    if (exact) return exact
    const shared = this.#words
      .map(({ mod, words }) => ({ mod, count: distinctive.filter(segment => words.has(segment)).length }))
      .filter(({ count }) => count > 0)
      .sort((a, b) => b.count - a.count)
    // Two mods by the same author may share a package name. Then it proves nothing.
    return shared[0]?.count === shared[1]?.count ? undefined : shared[0]?.mod
  }
}

function unlessGoBetween(mod: SuspectMod): SuspectMod | undefined {
  return GO_BETWEENS.has(plain(mod.modId || mod.displayName)) ? undefined : mod
}

function plain(name: string): string {
  return name.toLowerCase().replace(/[^a-z0-9]/g, '')
}

function isDistinctive(word: string): boolean {
  return word.length >= 3 && !COMMON_WORDS.has(word)
}
