/**
 * Names the mod behind a crash, like a person who knows these logs: first a mod that the error itself names,
 * then the one whose code was running. If neither shows, no mod is blamed.
 */
import type { CrashSuspect } from '../../../shared/records/crash.js'
import { exceptionsIn, type Frame, framesIn } from './context.js'
import { type CrashLines, isStackFrame } from './crash-lines.js'
import {
  type Directory,
  isOfPlatform,
  MIXED_IN,
  plain,
  type SuspectMod,
  unlessGoBetween,
} from './directory.js'
import type { Complaint } from './loader-messages.js'
import { FILE_REFUSED } from './recognise.js'

interface Accusation {
  points: number
  reason: string
}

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
const FAILED_FIRST = { points: 30, reason: 'It failed while the game was starting' }
/** Mods that others extend fail together with those. */
const FAILED_TOO = { points: 20, reason: 'It failed together with a mod that extends it' }
const FAILED_CHANGE = { points: 30, reason: 'Its change to the game or to another mod failed' }
const IN_THE_WAY = { points: 14, reason: 'It’s in the way of a change that another mod makes' }
const MADE_CALL = { points: 14, reason: 'It uses something that isn’t there' }
const LACKS_PART = { points: 10, reason: 'It lacks something that another mod expects of it' }
const EXTENDS = { points: 14, reason: 'It extends the mod in which the game broke, and may not fit it' }
const OWN_LIBRARY = { points: 20, reason: 'Java crashed in a library that it uses' }
const DAMAGED = { points: 30, reason: 'Its file is damaged' }
const BROKE = { points: 5, reason: 'The error began in its code' }
const NAMED = { points: 14, reason: 'The error names this mod' }
const IN_MESSAGE = { points: 4, reason: 'The error message mentions it' }
const FROM_IT = { points: 8, reason: 'Something from this mod was involved' }
const IN_TRACE = 'Its code was running when the game crashed'
const NEWEST = 'The log names no mod, but this one changed most recently'

/** How loaders name the mod that an error is about. The id looks the same in every language. */
const NAMINGS: readonly RegExp[] = [
  /\bfrom mod ([\w.-]+)/g,
  /\bfor mod (?!at\b)([\w.-]+)/g,
  /\bprovided by '([\w.-]+)'/g,
  /\bfor modid '?([\w.-]+)/g,
  /\bModID: ([\w.-]+)/g,
  // A block or a landscape that the mod adds.
  /\bResourceKey\[\S{1,80} \/ ([a-z][\w.-]*):/g,
  /\bErrors in element ([a-z][\w.-]*):/g,
  /\bCaught exception from .*\(([\w-]+)\)/g,
  /\(([a-z][\w-]+)\) (?:v?\d|requires\b|encountered an error|has failed)/g,
  // Java names a third one that only notices it.
  /\bModules (\S+) and \S+ export package/g,
  /\bModules \S+ and (\S+) export package/g,
  /\bModule (\S+) contains package/g,
]
/** The lines of a crash report about a mod that failed to load. */
const ABOUT_MOD = /^\s*(?:Mod File|Failure message|Exception message|Caused by \d+):/i
/** A mixin, with the file that lists it: `lantern.mixins.json:GlowMixin`. */
const MIXIN = /(?<![\w.-])([\w.-]*mixins?\b[\w.-]*)\.json:\w/g
/** Two mods change the same place, and this one came first. */
const MERGED = /\bmerged by ([\w.$]+)/
/** The same, as told by its mixins. */
const CAME_FIRST = / already redirected by /
/** The mod that a mixin belongs to, as newer versions say after it. */
const CHANGER = /\.json:\S+ from mod ([\w.-]+)/
/** The id of the mod that adds a block or item, at the beginning of its full name: `create:belt`. */
const NAMESPACE = /\b[a-z][\w-]+(?=:[a-z_])/g
const CLASS = /\b[a-z][\w$]*(?:[./][\w$]+){2,}/g
/** What a crash report says about the entity, block, screen or picture involved. */
const AT_WORK =
  /^\s*(?:Entity Type|Block Entity Type|Block|Block type|Item Type|Name|Screen name|Structure|Feature|Sprite):/

/** A class, method or field is gone. The code that asks for it was made for another version. */
const MISSING_PART =
  /\b(?:NoClassDefFoundError|ClassNotFoundException|NoSuchMethodError|NoSuchFieldError|IllegalAccessError|IncompatibleClassChangeError)\b/
/** A class lacks what is expected of it. The class is named, or only what it extends. */
const MISSING_ANSWER =
  /\bAbstractMethodError: (?:Receiver class ([\w.$/]+)|.*\bof (?:abstract class|interface) ([\w.$/]+))/
/** A class of the game that no mod could change as it wanted. Whoever asks for it next then misses it. */
const CHANGE_FAILED = /\bMixin(?:TransformerError|ApplyError)\b/
/**
 * Errors that no mod causes: when memory runs out, for example, any code can fail. Some mods refuse to run beside
 * certain drivers and overlays.
 */
const BLAMELESS =
  /OutOfMemoryError|\b(?:FileSystem|AccessDenied)Exception: |Manually triggered debug crash|\bUnable to fit: |\bShader\w*Exception\b|\bgraphics driver\b|\bRTSS\b/i
/** Java rarely says which archive it means. */
const DAMAGED_ARCHIVE = /\bzip\.ZipException: /
/** If a library fails, the reason is mostly the mod that uses it. */
const LIBRARY = /(?:lib|library|api|core)$/

/** The suspects, the likeliest first. */
export function suspectsIn(
  crash: CrashLines,
  directory: Directory,
  complaints: readonly Complaint[] = [],
): CrashSuspect[] {
  const { trace, details, failed } = crash
  const exceptions = exceptionsIn(trace).map(({ text }) => text)
  if (exceptions.some(text => BLAMELESS.test(text)) || FILE_REFUSED.test(innermostOf(trace))) return []
  const scores = new Scores()
  // What breaks after a mod has failed is mostly a consequence.
  if (failed && complaints.length === 0) {
    accuseFailed(failed, directory, scores)
    return scores.ranked()
  }
  for (const { mods, text } of complaints) {
    const named = mods.length > 0 ? mods.map(id => directory.named(id)) : directory.filesIn(text)
    for (const mod of named) scores.accuse(mod, CANT_RUN)
  }
  const words = [
    ...trace.filter(line => !isStackFrame(line)),
    ...details.filter(line => ABOUT_MOD.test(line)),
  ].slice(0, MAX_WORDS)
  const changers = accuseNamed(words, directory, scores)
  if (words.some(line => DAMAGED_ARCHIVE.test(line))) {
    for (const mod of directory.damaged()) scores.accuse(mod, DAMAGED)
  }
  const isGone = changers.length > 0 && !changers.some(Boolean) && complaints.length === 0
  // If the mod at fault isn't installed any more, the others only had to do with what it changed.
  const known = isGone ? new Scores() : scores
  for (const line of words) known.accuse(directory.ownerOfClass(MERGED.exec(line)?.[1] ?? ''), IN_THE_WAY)
  if (isGone) return known.ranked()
  if (accuseExtensions(exceptions, directory, scores)) return scores.ranked()

  const asking = askingIn(trace)
  const caller = asking && directory.ownerOf(asking)
  scores.accuse(caller, MADE_CALL)
  const places = innermostFirst(trace)
  const broke = asking ?? places.find(({ owner }) => !isOfPlatform(owner))
  const breaker = broke && breakerOf(broke, places, directory)
  if (!asking && breaker && !isLibrary(breaker)) scores.accuse(breaker, BROKE)
  // If nobody knows whose code broke, the mods that called it prove nothing.
  if (!broke || breaker) {
    for (const [index, frame] of places.entries()) {
      const points = index < 12 ? 6 : index < 40 ? 3 : 1
      scores.accuse(directory.ownerOf(frame), { points, reason: IN_TRACE })
    }
  }
  if (!asking || caller) accuseMentioned(exceptions, caller, directory, scores)
  accuseMentioned(
    details.filter(line => AT_WORK.test(line)),
    undefined,
    directory,
    scores,
    FROM_IT,
  )
  return scores.ranked()
}

/** The mod whose own library has crashed Java. Those of the game and of the system are called by all mods. */
export function ownerOfLibrary(callers: readonly string[], directory: Directory): CrashSuspect[] {
  if (isOfPlatform(callers[0] ?? 'java.')) return []
  const mod = callers.map(name => directory.ownerOfClass(name)).find(Boolean)
  return mod ? [suspect(mod, OWN_LIBRARY.points, OWN_LIBRARY.reason)] : []
}

/** The mod whose code this is. If nobody knows the code, it belongs to the change to the game that called it. */
function breakerOf(broke: Frame, places: readonly Frame[], directory: Directory): SuspectMod | undefined {
  const owner = directory.ownerOf(broke)
  if (owner) return owner
  const callers = places.slice(places.findIndex(place => place.owner === broke.owner) + 1)
  const caller = callers.find(frame => isOfPlatform(frame.owner) || directory.ownerOf(frame))
  return caller && isOfPlatform(caller.owner) ? directory.ownerOf(caller) : undefined
}

function accuseFailed(ids: readonly string[], directory: Directory, scores: Scores): void {
  const mods = ids.flatMap(id => directory.named(id) ?? [])
  for (const mod of mods) {
    const isBase = mods.some(other => other !== mod && isExtensionOf(other, mod))
    scores.accuse(mod, isBase ? FAILED_TOO : FAILED_FIRST)
  }
}

/** Returns the mods whose changes to the game failed, with undefined for each that isn't installed. */
function accuseNamed(
  lines: readonly string[],
  directory: Directory,
  scores: Scores,
): (SuspectMod | undefined)[] {
  const changers = new Map<string, SuspectMod | undefined>()
  for (const words of lines) {
    const [line = '', first = ''] = words.split(CAME_FIRST)
    for (const [, list = ''] of first.matchAll(MIXIN))
      scores.accuse(directory.ownerOfMixins(list), IN_THE_WAY)
    for (const id of NAMINGS.flatMap(naming => Array.from(line.matchAll(naming), match => match[1] ?? ''))) {
      scores.accuse(directory.named(id), NAMED)
    }
    for (const mod of directory.filesIn(line)) scores.accuse(mod, NAMED)
    scores.accuse(directory.named(MIXED_IN.exec(line)?.[1] ?? ''), NAMED)
    for (const [, list = ''] of line.matchAll(MIXIN)) {
      if (changers.has(list)) continue
      const changer = directory.ownerOfMixins(list) ?? directory.named(CHANGER.exec(line)?.[1] ?? '')
      scores.accuse(changer, FAILED_CHANGE)
      changers.set(list, changer)
    }
  }
  return [...changers.values()]
}

/**
 * If a class lacks what the mod expects that it extends, that mod only noticed it. Returns whether it is so, and the
 * class unknown.
 */
function accuseExtensions(exceptions: readonly string[], directory: Directory, scores: Scores): boolean {
  const [, receiver, base] = exceptions.map(text => MISSING_ANSWER.exec(text)).find(Boolean) ?? []
  scores.accuse(receiver ? directory.ownerOfClass(dotted(receiver)) : undefined, MADE_CALL)
  const extended = base && directory.ownerOfClass(dotted(base))
  if (!extended) return false
  for (const mod of directory.dependentsOf(extended)) scores.accuse(mod, EXTENDS)
  return true
}

function accuseMentioned(
  texts: readonly string[],
  caller: SuspectMod | undefined,
  directory: Directory,
  scores: Scores,
  mentioned = IN_MESSAGE,
): void {
  for (const text of texts) {
    // For a missing value, Java names fields and methods, and those may have the same name as a mod.
    const sure = text.replace(/: Cannot .*/, '')
    for (const id of sure.match(NAMESPACE) ?? []) scores.accuse(directory.named(id), mentioned)
    const isMissing = caller !== undefined && MISSING_PART.test(text)
    for (const name of sure.match(CLASS) ?? []) {
      const owner = isMissing ? directory.homeOfClass(dotted(name)) : directory.ownerOfClass(dotted(name))
      if (owner !== caller) scores.accuse(owner, isMissing ? LACKS_PART : mentioned)
    }
  }
}

/** The mods that changed last, no matter when. Mods that changed together with many others don't count. */
export function newestOf(mods: readonly SuspectMod[]): CrashSuspect[] {
  const age = ({ modified }: SuspectMod) => -(modified ?? 0)
  const newest = mods
    .filter(mod => mod.enabled && !mod.isInnocent && mod.modified && unlessGoBetween(mod))
    .sort((a, b) => age(a) - age(b))
  const next = newest[MAX_NEWEST]
  return newest
    .slice(0, MAX_NEWEST)
    .filter(({ modified }) => modified !== next?.modified)
    .map(mod => suspect(mod, 0, NEWEST))
}

class Scores {
  readonly #scores = new Map<SuspectMod, Score>()

  accuse(mod: SuspectMod | undefined, { points, reason }: Accusation): void {
    if (!mod) return
    const score = this.#scores.get(mod) ?? { mod, points: 0, reasons: new Set() }
    // Each reason counts once: many lines about a mod prove no more than one.
    if (!score.reasons.has(reason)) score.points += points
    score.reasons.add(reason)
    this.#scores.set(mod, score)
  }

  ranked(): CrashSuspect[] {
    const sorted = [...this.#scores.values()].sort(
      (a, b) => b.points - a.points || Number(isLibrary(a.mod)) - Number(isLibrary(b.mod)),
    )
    const most = sorted[0]?.points ?? 0
    return sorted
      .filter(({ points }) => points * 2 >= most)
      .slice(0, MAX_SUSPECTS)
      .map(({ mod, points, reasons }) => suspect(mod, points, sentenceOf([...reasons])))
      .map((mod, _, all) =>
        all.some(other => isNamesake(mod, other)) ? { ...mod, name: mod.fileName } : mod,
      )
  }
}

/** Two versions of a mod can only be told apart by their files. */
function isNamesake(one: CrashSuspect, other: CrashSuspect): boolean {
  return one !== other && one.name === other.name
}

function sentenceOf([first = '', ...others]: string[]): string {
  return [first, ...others.map(text => text.charAt(0).toLowerCase() + text.slice(1))].join(', ')
}

function suspect(mod: SuspectMod, score: number, why: string): CrashSuspect {
  const { fileName, displayName, modId, loader, flagged, isServerMod } = mod
  return {
    name: displayName || fileName,
    fileName,
    modId: modId ?? null,
    loader,
    score,
    why,
    flagged: flagged?.label ?? null,
    ...(isServerMod && { isServerMod }),
  }
}

function isLibrary({ modId, displayName }: SuspectMod): boolean {
  return LIBRARY.test(plain(modId || displayName))
}

function isExtensionOf(mod: SuspectMod, base: SuspectMod): boolean {
  if (!mod.modId || !base.modId) return false
  return mod.requires?.includes(base.modId) || plain(mod.modId).startsWith(plain(base.modId))
}

/** The place in a mod that asked for a class or method that isn't there. */
function askingIn(trace: readonly string[]): Frame | undefined {
  if (trace.some(line => CHANGE_FAILED.test(line))) return undefined
  for (const part of partsOf(trace)) {
    if (!part.some(line => MISSING_PART.test(line))) continue
    const frames = framesIn(part)
    // The game itself only misses something if a mod has replaced whole classes of it.
    if (frames[0]?.owner.startsWith('net.minecraft.') && part.some(line => line.includes('xf:OptiFine:'))) {
      return { owner: 'net.optifine.Config.get', location: '', jar: undefined, module: '' }
    }
    const frame = frames.find(({ owner }) => !isOfPlatform(owner))
    if (frame) return frame
  }
  return undefined
}

function dotted(className: string): string {
  return className.replaceAll('/', '.')
}

/** The line that names the place in the code where the first of all errors was thrown. */
function innermostOf(trace: readonly string[]): string {
  return partsOf(trace)[0]?.find(isStackFrame) ?? ''
}

/** The places in the code, innermost first. */
function innermostFirst(trace: readonly string[]): Frame[] {
  return framesIn(partsOf(trace).flat())
}

/** The errors, each with its places in the code. Java prints the cause of an error below it. */
function partsOf(trace: readonly string[]): string[][] {
  const parts: string[][] = [[]]
  for (const line of trace) {
    if (/^\s*Caused by:/.test(line)) parts.push([])
    parts.at(-1)?.push(line)
  }
  return parts.reverse()
}
