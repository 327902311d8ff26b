/**
 * Decides what kind of crash a log tells of: by the crash's own words, and only if they say nothing by the
 * rest.
 */
import type { CrashAnalysis, CrashRule } from '../../../shared/records/crash.js'
import { contextOf } from './context.js'
import {
  type CrashLines,
  isEndOfJava,
  isStackFrame,
  MAIN_CLASS_MISSING,
  withoutChatter,
} from './crash-lines.js'
import type { Complaint } from './loader-words.js'
import { FIND_MOD, RULES } from './rules.js'

export type Verdict = Pick<CrashAnalysis, 'title' | 'cause' | 'confidence' | 'fixes'>

/**
 * Some rules take a time that grows with the cube of a line's length. What they look for stands near its
 * start.
 */
const MAX_OWN_LENGTH = 500
const MAX_OWN_LINES = 200
const MAX_OTHER_LENGTH = 200

/** In a report, what it says of a mod that failed to load. */
const ABOUT_MOD = /^\s*(?:-- MOD |Mod File:|Failure message:|Exception message:|Caused by \d+:)/i
/** Errors that the rules don't know, or take for something else. The first one found decides. */
const MEANINGS: readonly [words: RegExp, rule: string][] = [
  [/OutOfMemoryError/, 'insufficient-memory'],
  // A change that a mod makes to the game comes with the file that lists it: `lantern.mixins.json:GlowMixin`.
  [/MixinTransformerError|mixins?\b[\w.-]*\.json:\w/, 'mixin-failure'],
  // Java keeps its inner parts to itself since version 9, and old loaders reach into them.
  [/InaccessibleObjectException|AppClassLoader cannot be cast/, 'jvm-start-failure'],
  [MAIN_CLASS_MISSING, 'jvm-start-failure'],
  [/module\.ResolutionException: Modules? /, 'repeated-mods'],
  [/zip\.ZipException/, 'mod-load-error'],
  [/\bLockException/, 'file-locked'],
]
/** A class that isn't there, with slashes or dots. */
const MISSING_CLASS = /\b(?:NoClassDefFoundError|ClassNotFoundException): L?([a-z][\w$]*[./][\w$./]+)/
/** Who brings a class of that name. All others come with mods. */
const CLASSES: readonly [name: RegExp, rule: string][] = [
  [/^(?:java|jdk|sun)\b/, 'jvm-start-failure'],
  [/^net.optifine\b/, 'optifine-conflict'],
  [
    /^(?:net.minecraft|com.mojang|net.minecraftforge|net.neoforged|cpw.mods|net.fabricmc.(?:api|loader)|org.lwjgl|org.joml|io.netty|com.google|org.apache|it.unimi)\b/,
    'mismatched-version',
  ],
]
/** Libraries of graphics drivers, by how their names begin. */
const DRIVERS =
  /^(?:nv(?:ogl|wgf|d3d)|ati|amd|ig[a-z0-9]*icd|igd|igc|libgl|libegl|libgallium|libnvidia|libvulkan|\w+_dri\b)/i
/** File names and one loader's packages name other loaders; a game alone has a "memory connection", not a network. */
const MISLEADING = /net\.neoforged\.|Ticking memory connection|(?<![^\s/\\])[^\s/\\]+\.jar\b/g
/** Newer games and older ones put it in words of their own. */
const TICKING_BLOCK = /Ticking (?:block|tile) entity/i
/** An error that the mod loader threw itself is one of loading mods, whatever it says. */
const LOADER = /^\s*at (?:\S*\/)?net\.(?:fabricmc\.loader|minecraftforge\.fml\.loading)\./
/** Whatever loads a class that is made for another Java reports that as a failure of its own. */
const WRONG_JAVA = /(?:UnsupportedClassVersionError|Unsupported class file major version).*/
const JAVA_REFUSES = /^Error occurred during initialization of/
/** Java's words that say nothing of the reason. */
const PHRASES = /^(?:Error occurred during|Error: Could not create the Java|Error: A fatal exception)/

const UNKNOWN_FIXES = [
  {
    label: 'Start the game once more',
    detail: 'If it ends again, analyse the new log: the reason may show there.',
  },
  FIND_MOD,
]

const JAVA_CRASHED: Omit<Verdict, 'cause'> = {
  title: 'Java itself crashed',
  confidence: 'medium',
  fixes: [
    {
      label: 'Update the graphics driver',
      detail: 'Get it from the maker of your graphics card, then restart the computer.',
    },
    { label: 'Close overlays', detail: 'Recorders and frame counters reach into the running game.' },
    {
      label: 'Let the launcher choose Java',
      detail: 'Under Settings › Java, switch on “Choose Java for me” and empty the options.',
    },
  ],
}

/** The rules that match, the likeliest first. */
export function rulesFor(
  lines: readonly string[],
  crash: CrashLines | undefined,
  complaints: readonly Complaint[],
): CrashRule[] {
  const said = complaints.find(({ rule }) => rule)?.rule
  if (crash) {
    const isDriver = DRIVERS.test(placeInJava(crash) ?? '')
    const own = matching(ownWords(crash), isDriver ? 'graphics-driver' : said)
    if (own.length > 0 || isEndOfJava(crash)) return own
  }
  return matching(withoutChatter(lines).map(line => line.slice(0, MAX_OTHER_LENGTH)))
}

export function verdictOf(rule: CrashRule | undefined, crash: CrashLines | undefined): Verdict {
  const end = crash && isEndOfJava(crash) ? crash : undefined
  if (rule) {
    const { title, cause, confidence, fixes } = rule
    const reason = rule.id === 'jvm-start-failure' && end && reasonOfJava(end)
    return { title, cause: reason ? `Java says: ${reason}` : cause, confidence, fixes }
  }
  if (end) {
    const place = placeInJava(end)
    return {
      ...JAVA_CRASHED,
      cause: `It broke outside the game’s own code${place ? `, in ${place}` : ''}. Mostly a driver is behind that.`,
    }
  }
  return {
    title: 'A crash we don’t know yet',
    cause: 'Nothing in the log says why the game ended.',
    confidence: 'low',
    fixes: UNKNOWN_FIXES,
  }
}

export const NO_CRASH: Verdict = {
  title: 'No crash found',
  cause: 'Nothing in this log would stop the game.',
  confidence: 'low',
  fixes: UNKNOWN_FIXES,
}

/** Why Java did not start, in its own words. */
export function reasonOfJava({ trace }: CrashLines): string | undefined {
  const first = trace.findIndex(line => PHRASES.test(line))
  if (first < 0) return undefined
  const isReason = (line: string) => line.trim() !== '' && !PHRASES.test(line)
  return (trace.slice(first).find(isReason) ?? trace.slice(0, first).findLast(isReason))?.trim()
}

/** The library that Java crashed in: `# C  [nvoglv64.dll+0xe2318e]`. */
function placeInJava({ trace }: CrashLines): string | undefined {
  const place = trace[trace.findIndex(line => line.startsWith('# Problematic frame:')) + 1]
  return /\[([^\]+]+)/.exec(place ?? '')?.[1]
}

/** The rule that is known to fit comes first. */
function matching(lines: string[], known = meaningOf(lines)): CrashRule[] {
  const context = contextOf(lines)
  const isKnown = ({ id }: CrashRule) => id === known
  return [...RULES.filter(isKnown), ...RULES.filter(rule => !isKnown(rule) && rule.test(context))]
}

function meaningOf(lines: readonly string[]): string | undefined {
  const meaning = MEANINGS.find(([pattern]) => lines.some(line => pattern.test(line)))
  if (meaning) return meaning[1]
  const missing = lines.map(line => MISSING_CLASS.exec(line)?.[1]).find(Boolean)
  return missing && (CLASSES.find(([name]) => name.test(missing))?.[1] ?? 'unmet-dependency')
}

/** The messages, without the places in the code: the mod loader stands somewhere in those of every crash. */
function ownWords({ trace, details }: CrashLines): string[] {
  const thrower = trace.find(isStackFrame) ?? ''
  const words = [
    ...(LOADER.test(thrower) ? [thrower] : []),
    ...trace.filter(line => !isStackFrame(line)),
    ...details.filter(line => ABOUT_MOD.test(line)),
  ]
    .slice(0, MAX_OWN_LINES)
    .map(line => line.slice(0, MAX_OWN_LENGTH))
  const wrongJava = words.flatMap(line => WRONG_JAVA.exec(line) ?? [])
  if (wrongJava.length > 0) return wrongJava
  // Java prints this sentence on its other output, if at all.
  return words.some(line => JAVA_REFUSES.test(line))
    ? [...words, 'Error: Could not create the Java Virtual Machine.']
    : words.map(line => line.replace(MISLEADING, '').replace(TICKING_BLOCK, 'Ticking BlockEntity'))
}
