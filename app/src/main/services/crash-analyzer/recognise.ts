/** Decides what kind of crash a log shows: first by the lines about the crash, and only then by the rest. */
import type { CrashRule } from '../../../shared/records/crash.js'
import { contextOf } from './context.js'
import {
  type CrashLines,
  isEndOfJava,
  isLog,
  isOfLoader,
  isStackFrame,
  MAIN_CLASS_MISSING,
} from './crash-lines.js'
import { type Directory, MIXED_IN } from './directory.js'
import { DAMAGED_JAVA, GRAPHICS_FULL, placeInJava } from './java-errors.js'
import type { Complaint } from './loader-messages.js'
import { KNOWN_BY_ERROR, RULES } from './rules.js'

/** Some rules take time that grows with the cube of a line's length. What they look for is near its start. */
const MAX_OWN_LENGTH = 500
const MAX_OWN_LINES = 200
const MAX_OTHER_LENGTH = 200

/** The lines of a crash report about a mod that failed to load. */
const ABOUT_MOD = /^\s*(?:-- MOD |Mod File:|Failure message:|Exception message:|Caused by \d+:)/i
/** The player held F3 and C, or something lay on them. */
export const BY_PLAYER = /Manually triggered debug crash/
/** A picture doesn't fit into the largest one that the graphics card takes. */
export const TOO_LARGE = /\bUnable to fit: /
/** Old loaders, or old mods, want what newer versions of Java don't give them. */
export const CLOSED_OFF =
  /InaccessibleObjectException|AppClassLoader cannot be cast|because module java\.\w+ does not (?:export|open) /
/** The game was given two versions of the same library. */
export const TWO_LIBRARIES =
  /\bduplicate [\w ]{1,40} classes found on classpath|\bModule named \S+ was already on the JVMs module path/
/** Java itself opens a port only if an option tells it to. */
export const PORT_OF_JAVA = /\bbind failed: |\bPort already in use: /
/** The letters of a path are lost where the system's older programs don't know them. */
const LOST_LETTERS = /InvalidPathException: (?:Malformed input|Illegal char <\?>)/
export const NEWER_WORLD = /saved with newer version of minecraft/i
/** Errors that the rules don't know or would misread. The first one found decides. */
const MEANINGS: readonly [words: RegExp, rule: string][] = [
  [GRAPHICS_FULL, 'graphics-driver'],
  [TOO_LARGE, 'graphics-driver'],
  [
    /OutOfMemoryError|OutOfMemory encountered|Could not reserve enough space|maximum representable size/,
    'insufficient-memory',
  ],
  // A failed mixin is named together with the file that lists it: `lantern.mixins.json:GlowMixin`.
  [/MixinTransformerError|VerifyError|\bMixin transformation of |mixins?\b[\w.-]*\.json:\w/, 'mixin-failure'],
  // Since version 9, Java has closed off its internals, which old loaders use.
  [CLOSED_OFF, 'jvm-start-failure'],
  [MAIN_CLASS_MISSING, 'jvm-start-failure'],
  [/compatibility level JAVA_/, 'jvm-start-failure'],
  [DAMAGED_JAVA, 'jvm-start-failure'],
  [TWO_LIBRARIES, 'blocked-library'],
  [/module\.ResolutionException: Modules? |\bduplicate mandatory mod/i, 'repeated-mods'],
  // Java looks for its own modules before the loader's.
  [/initialization of boot layer/, 'jvm-start-failure'],
  // The mod lacks its own beginning.
  [/LanguageAdapterException: java\.lang\.ClassNotFoundException/, 'mod-load-error'],
  [/Error reading \S+\.json file for mod|\bmodule\.FindException: /, 'mod-load-error'],
  [/Not in GZIP format|Loading NBT data|Failed to parse level\.dat/, 'broken-world'],
  [NEWER_WORLD, 'broken-world'],
  // What can't be unpacked otherwise is mostly a world: see below.
  [/zip\.ZipException: (?:zip |error in opening|invalid (?:CEN|LOC|END))/, 'mod-load-error'],
  [
    /Unknown registry (?:key|element) in ResourceKey|Unbound values in registry|\bRemapException: |Failed to load registries/,
    'broken-registry-remap',
  ],
  [/\bLockException|session\.lock: already locked/, 'file-locked'],
  [/No space left on device|not enough space on the disk/i, 'full-disk'],
  // What the system says about it is in the player's language.
  [/\bnio\.file\.(?:FileSystem|AccessDenied)Exception: /, 'file-locked'],
  [LOST_LETTERS, 'unreadable-path'],
  [/\bBindException: /, 'port-in-use'],
  [PORT_OF_JAVA, 'port-in-use'],
  [/\bAgentConfigurationError\b/, 'jvm-start-failure'],
  [/\bShader\w*Exception\b/, 'shader-error'],
  [/UnsatisfiedLinkError|digest error for |signer information does not match/, 'blocked-library'],
  // The names of jars are left out here.
  [/\bNoSuchFileException: .*[\\/]mods[\\/][^\\/]*$/, 'blocked-library'],
  [/\b(?:NoSuchMethodError|NoSuchFieldError|AbstractMethodError|IllegalAccessError)\b/, 'stale-method'],
  [/\bgraphics driver\b|\bRTSS\b/i, 'graphics-driver'],
  [/^java\.lang\.Error: Watchdog|ServerHangWatchdog/, 'tick-loop-entity'],
  // The mod is made for dedicated servers only.
  [/for invalid dist|in environment type/, 'mod-load-error'],
]
/** A mod that couldn't start, if nothing else shows why. */
const FAILED_TO_START =
  /\bMod [Ll]oading has failed|Failed to create mod instance|dispatch for modid|encountered an error during the|Could not execute entrypoint|\) has failed to load correctly/
/** Java could not open a file to write to it. */
export const FILE_REFUSED = /^\s*at (?:\S*\/)?java\.io\.(?:FileOutputStream|RandomAccessFile)\.open0?\(/
/** Code that throws errors of one kind only. Their messages can be in any language, or say nothing. */
const PLACES: readonly [frame: RegExp, rule: string][] = [
  [FILE_REFUSED, 'file-locked'],
  [
    /^\s*at (?:\S*\/)?(?:java\.io\.\w+\.writeBytes|sun\.nio\.ch\.\w*FileDispatcher\w*\.p?write\w*)\(/,
    'full-disk',
  ],
  // Sockets use `read` of the same classes.
  [
    /^\s*at (?:\S*\/)?(?:java\.io\.\w+\.readBytes|sun\.nio\.ch\.\w*FileDispatcher\w*\.pread\w*)\(/,
    'failing-disk',
  ],
  [/^\s*at (?:\S*\/)?java\.util\.zip\.(?:GZIP|Inflater)\w*\./, 'broken-world'],
  [/^\s*at org\.lwjgl\.opengl\.\w*Display\./, 'graphics-driver'],
]
/** A class that wasn't found, written with slashes or dots. */
const MISSING_CLASS = /\b(?:NoClassDefFoundError|ClassNotFoundException): L?([a-z][\w$]*[./][\w$./]+)/
/** What a missing class belongs to. Classes that match none of these belong to mods. */
const CLASSES: readonly [name: RegExp, rule: string][] = [
  [/^(?:java|jdk|sun)\b/, 'jvm-start-failure'],
  [/^net.optifine\b/, 'optifine-conflict'],
  // The mod loader itself needs these.
  [/^(?:org.objectweb|joptsimple)\b/, 'blocked-library'],
  [
    /^(?:net.minecraft|com.mojang|net.minecraftforge|net.neoforged|cpw.mods|net.fabricmc.(?:api|loader)|org.lwjgl|org.joml|io.netty|com.google|org.apache|it.unimi)\b/,
    'mismatched-version',
  ],
]
const OPTIFINE = /\bnet\.optifine\.|\bxf:OptiFine:/
const OTHER_GRAPHICS = /\.(?:sodium|rubidium|embeddium|magnesium|iris|irisshaders|oculus)\./
/** How the names of graphics driver libraries begin. */
const DRIVERS =
  /^(?:nv(?:ogl|wgf|d3d)|ati|amd|ig[a-z0-9]*icd|igd|igc|libgl|libegl|libgallium|libnvidia|libvulkan|\w+_dri\b|apple(?:intel|metal)|agxmetal|glengine|geforce)/i
/**
 * File names and the packages of one loader contain the names of other loaders. The "memory connection" of
 * single player is no network.
 */
const MISLEADING = /net\.neoforged\.|Ticking memory connection|(?<![^\s/\\])[^\s/\\]+\.jar\b/g
/** Newer and older games word this differently. */
const TICKING_BLOCK = /Ticking (?:block|tile) entity/i
/**
 * A class that was built for another Java version. The code that loads it often reports this as its own
 * failure.
 */
const WRONG_JAVA =
  /(?:UnsupportedClassVersionError|Unsupported class file major version|compatibility level JAVA_\d+ could not be set).*/
const JAVA_REFUSES = /^Error occurred during initialization of/

/** The rules that match, the likeliest first. */
export function rulesFor(
  lines: readonly string[],
  crash: CrashLines | undefined,
  complaints: readonly Complaint[],
  directory: Directory,
): CrashRule[] {
  const said = complaints.find(({ rule }) => rule)?.rule
  if (crash?.trace.some(line => BY_PLAYER.test(line))) return []
  if (crash) {
    const isDriver = isOfDriver(placeInJava(crash))
    const words = ownWords(crash)
    const failed = crash.failed ? 'mod-load-error' : undefined
    const meaning = said ?? failed ?? meaningOf(words, directory, crash.trace)
    const own = matching(words, isDriver ? 'graphics-driver' : meaning)
    if (own.length > 0 || isEndOfJava(crash)) return own
  }
  // Most games have gone on after many an error, so a log that only breaks off gives no reason.
  const others = (crash ? crash.earlier.slice(-MAX_OWN_LINES) : isLog(lines) ? [] : lines).map(line =>
    line.slice(0, MAX_OTHER_LENGTH),
  )
  return matching(others, meaningOf(others, directory))
}

/** Whether a library belongs to the driver of a graphics card. */
function isOfDriver(library = ''): boolean {
  return DRIVERS.test(library)
}

/** Whether a class belongs to the game, its loader or the libraries that come with them. */
export function isOfGame(className: string): boolean {
  return CLASSES.some(([name]) => name.test(className))
}

/** The rules that match, beginning with the `known` one. */
function matching(lines: string[], known: string | undefined): CrashRule[] {
  const context = contextOf(lines)
  const isKnown = ({ id }: CrashRule) => id === known
  return [
    ...[...RULES, ...KNOWN_BY_ERROR].filter(isKnown),
    ...RULES.filter(rule => !isKnown(rule) && rule.test(context)),
  ]
}

function meaningOf(
  lines: readonly string[],
  directory: Directory,
  trace: readonly string[] = [],
): string | undefined {
  const throwers = trace.filter((line, index) => isStackFrame(line) && !isStackFrame(trace[index - 1] ?? ''))
  const meaning =
    MEANINGS.find(([pattern]) => lines.some(line => pattern.test(line))) ??
    PLACES.find(([place]) => throwers.some(frame => place.test(frame)))
  if (!meaning && isCutShort(trace)) return 'broken-world'
  if (meaning)
    return meaning[1] === 'stale-method' && isOptiFineClash(trace) ? 'optifine-conflict' : meaning[1]
  const missing = lines.map(line => MISSING_CLASS.exec(line)?.[1]).find(Boolean)
  if (missing) {
    const known = isMissedByGame(trace)
      ? 'blocked-library'
      : CLASSES.find(([name]) => name.test(missing))?.[1]
    // The mod is there, but not with what another one expects of it.
    return (
      known ?? (directory.homeOfClass(missing.replaceAll('/', '.')) ? 'stale-method' : 'unmet-dependency')
    )
  }
  return lines.some(line => FAILED_TO_START.test(line)) ? 'mod-load-error' : undefined
}

/** Whether the game's own code lacks a class, and not what a mod has put into it. */
function isMissedByGame(trace: readonly string[]): boolean {
  const error = trace.findLastIndex(line => /\bNoClassDefFoundError\b/.test(line))
  const asker = (error < 0 ? undefined : trace[error + 1]) ?? ''
  return /^\s*at (?:\S*\/)?net\.minecraft\./.test(asker) && !MIXED_IN.test(asker)
}

/** Whether the game itself has met the end of a file too early. What it reads like this are worlds. */
function isCutShort(trace: readonly string[]): boolean {
  const error = trace.findLastIndex(line => /\bEOFException\b/.test(line))
  const reader = trace.slice(error + 1).find(line => !/^\s*at (?:\S*\/)?java\./.test(line))
  return error >= 0 && /^\s*at (?:\S*\/)?net\.minecraft\./.test(reader ?? '')
}

/** Whether the code of OptiFine and of another mod for graphics met where something was missing. */
function isOptiFineClash(trace: readonly string[]): boolean {
  const frames = trace.filter(isStackFrame)
  return [OPTIFINE, OTHER_GRAPHICS].every(mod => frames.some(frame => mod.test(frame)))
}

/** The messages without the places in the code, because the mod loader is in those of every crash. */
function ownWords({ trace, details }: CrashLines): string[] {
  const thrower = trace.find(isStackFrame) ?? ''
  const words = [
    // If the mod loader itself threw the error, it is about loading mods, whatever it says.
    ...(isOfLoader(thrower) ? ['Error while loading mods'] : []),
    ...trace.filter(line => !isStackFrame(line)),
    ...details.filter(line => ABOUT_MOD.test(line)),
  ]
    .slice(0, MAX_OWN_LINES)
    .map(line => line.slice(0, MAX_OWN_LENGTH))
  const wrongJava = words.flatMap(line => WRONG_JAVA.exec(line) ?? [])
  if (wrongJava.length > 0) return wrongJava
  // Java prints this sentence to its other output, if at all.
  return words.some(line => JAVA_REFUSES.test(line))
    ? [...words, 'Error: Could not create the Java Virtual Machine.']
    : words.map(line => line.replace(MISLEADING, '').replace(TICKING_BLOCK, 'Ticking BlockEntity'))
}
