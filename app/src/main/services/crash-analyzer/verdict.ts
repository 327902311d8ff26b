/** Decides what kind of crash a log shows: first by the lines about the crash, and only then by the rest. */
import type { CrashAnalysis, CrashCure, CrashRule } from '../../../shared/records/crash.js'
import { contextOf } from './context.js'
import {
  type CrashLines,
  isEndOfJava,
  isLog,
  isOfLoader,
  isStackFrame,
  MAIN_CLASS_MISSING,
} from './crash-lines.js'
import type { Directory } from './directory.js'
import type { Complaint } from './loader-messages.js'
import {
  CHECK_FILES,
  CLEAR_OPTIONS,
  FIND_MOD,
  KNOWN_BY_ERROR,
  LAUNCHERS_JAVA,
  RULES,
  WITHOUT_SERVER_MODS,
} from './rules.js'

export interface Verdict extends Pick<CrashAnalysis, 'title' | 'cause' | 'confidence'> {
  fixes: readonly CrashCure[]
}

/** Some rules take time that grows with the cube of a line's length. What they look for is near its start. */
const MAX_OWN_LENGTH = 500
const MAX_OWN_LINES = 200
const MAX_OTHER_LENGTH = 200

/** Java's own files are missing. */
const DAMAGED_JAVA =
  /^Error: (?:(?:could not open|missing) `|(?:Invalid or corrupt|Unable to access) jarfile)/
/** The lines of a crash report about a mod that failed to load. */
const ABOUT_MOD = /^\s*(?:-- MOD |Mod File:|Failure message:|Exception message:|Caused by \d+:)/i
/** Errors that the rules don't know or would misread. The first one found decides. */
const MEANINGS: readonly [words: RegExp, rule: string][] = [
  [/OutOfMemoryError|Could not reserve enough space/, 'insufficient-memory'],
  // A failed mixin is named together with the file that lists it: `lantern.mixins.json:GlowMixin`.
  [/MixinTransformerError|VerifyError|mixins?\b[\w.-]*\.json:\w/, 'mixin-failure'],
  // Since version 9, Java has closed off its internals, which old loaders use.
  [/InaccessibleObjectException|AppClassLoader cannot be cast/, 'jvm-start-failure'],
  [MAIN_CLASS_MISSING, 'jvm-start-failure'],
  [DAMAGED_JAVA, 'jvm-start-failure'],
  [/module\.ResolutionException: Modules? /, 'repeated-mods'],
  [/Not in GZIP format|Loading NBT data|Failed to parse level\.dat/, 'broken-world'],
  // What can't be unpacked otherwise is mostly a world: see below.
  [/zip\.ZipException: (?:zip |error in opening|invalid (?:CEN|LOC|END))/, 'mod-load-error'],
  [
    /Unknown registry (?:key|element) in ResourceKey|Unbound values in registry|\bRemapException: |Failed to load registries/,
    'broken-registry-remap',
  ],
  [/\bLockException|session\.lock: already locked/, 'file-locked'],
  [/No space left on device|not enough space on the disk/i, 'full-disk'],
  [/UnsatisfiedLinkError/, 'blocked-library'],
  [/\b(?:NoSuchMethodError|NoSuchFieldError|AbstractMethodError|IllegalAccessError)\b/, 'stale-method'],
  // The mod is made for dedicated servers only.
  [/for invalid dist|in environment type/, 'mod-load-error'],
]
/** A mod that couldn't start, if nothing else shows why. */
const FAILED_TO_START =
  /Failed to create mod instance|Could not execute entrypoint|\) has failed to load correctly/
/** Code that throws errors of one kind only. Their messages can be in any language, or say nothing. */
const PLACES: readonly [frame: RegExp, rule: string][] = [
  [/^\s*at (?:\S*\/)?java\.io\.(?:FileOutputStream|RandomAccessFile)\.open0?\(/, 'file-locked'],
  [
    /^\s*at (?:\S*\/)?(?:java\.io\.\w+\.writeBytes|sun\.nio\.ch\.\w*FileDispatcher\w*\.p?write\w*)\(/,
    'full-disk',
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
  [
    /^(?:net.minecraft|com.mojang|net.minecraftforge|net.neoforged|cpw.mods|net.fabricmc.(?:api|loader)|org.lwjgl|org.joml|io.netty|com.google|org.apache|it.unimi)\b/,
    'mismatched-version',
  ],
]
/** How the names of graphics driver libraries begin. */
const DRIVERS =
  /^(?:nv(?:ogl|wgf|d3d)|ati|amd|ig[a-z0-9]*icd|igd|igc|libgl|libegl|libgallium|libnvidia|libvulkan|\w+_dri\b)/i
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
const WRONG_JAVA = /(?:UnsupportedClassVersionError|Unsupported class file major version).*/
const MADE_FOR_JAVA = /UnsupportedClassVersionError: ([\w$/.]+)/
const JAVA_REFUSES = /^Error occurred during initialization of/
/** Java's messages that don't include the reason. */
const PHRASES = /^(?:Error occurred during|Error: Could not create the Java|Error: A fatal exception)/

/** Memory that Java gets from the system, and not from the game's own share. */
const NO_ROOM = /OutOfMemoryError: (?:unable to create (?:new )?native thread|Map failed|Out of swap)/
const SOUND = /^(?:soft_?oal|lib)?openal/i
const OWN_CODE = /^(?:lib)?jvm\b/

const UNKNOWN_FIXES = [
  {
    label: 'Start the game once more',
    detail: 'If it crashes again, analyse the new log. It may show the reason.',
  },
  FIND_MOD,
  WITHOUT_SERVER_MODS,
]

const SOUND_CRASHED: Omit<Verdict, 'cause'> = {
  title: 'The game’s sound crashed',
  confidence: 'medium',
  fixes: [
    {
      label: 'Close programs that change the sound',
      detail: 'Equalisers and surround effects do this, such as Nahimic or Sonic Studio.',
    },
    {
      label: 'Choose another sound device',
      detail: 'Do it in the system’s sound settings before you start the game.',
    },
    { label: 'Update the sound driver', detail: 'Get it from the maker of your computer or headset.' },
  ],
}

const JAVA_CRASHED: Omit<Verdict, 'cause'> = {
  title: 'Java itself crashed',
  confidence: 'medium',
  fixes: [
    {
      label: 'Update the graphics driver',
      detail: 'Get it from the maker of your graphics card, then restart the computer.',
    },
    { label: 'Close overlays', detail: 'Screen recorders and FPS counters can get in the game’s way.' },
    LAUNCHERS_JAVA,
    CLEAR_OPTIONS,
  ],
}

const JAVA_BROKE: Verdict = {
  title: 'Java itself crashed',
  cause: 'It broke in its own code. Damaged files, unusual options and some mods can do that.',
  confidence: 'low',
  fixes: [LAUNCHERS_JAVA, CLEAR_OPTIONS, CHECK_FILES, FIND_MOD],
}

/** Java itself got no memory from the system, whatever the game's own limit is. */
const COMPUTER_FULL: Verdict = {
  title: 'The computer had no memory left for the game',
  cause: 'The game asked for more memory than was free.',
  confidence: 'high',
  fixes: [
    {
      label: 'Give the game less memory',
      detail: 'Lower the maximum {place}. For most games 4 GB is enough.',
      place: 'memory',
    },
    { label: 'Close other programs', detail: 'Browsers with many tabs take the most.' },
    {
      ...LAUNCHERS_JAVA,
      detail: 'A Java made for 32-bit computers can’t use more than 1 or 2 GB.',
    },
  ],
}

/** A method of the game that is gone. The places of its arguments come after the bracket. */
const OF_GAME = /NoSuchMethodError: [^(]*(?<![\w./])net[./]minecraft[\w$./]*\(/
const OLD_MOD: Verdict = {
  title: 'A mod doesn’t fit this game version',
  cause: 'It called something that this version of the game doesn’t have.',
  confidence: 'high',
  fixes: [
    {
      label: 'Install the right release of the mod',
      detail: 'Choose the one that is made for your exact game version.',
    },
    { label: 'Switch the mod off', detail: 'The game then starts without it.' },
  ],
}

const OF_LOADER = /\bfabric-?loader\b/i
const OLD_LOADER: Verdict = {
  title: 'A mod needs a newer mod loader',
  cause: 'New mods often refuse an older one.',
  confidence: 'high',
  fixes: [
    {
      label: 'Update the mod loader',
      detail: 'The launcher installs the newest Fabric for your game version.',
      action: 'update-loader',
    },
    { label: 'Install an earlier release of the mod', detail: 'It still has to fit your game version.' },
  ],
}

const CONFLICT: Verdict = {
  title: 'Two mods exclude each other',
  cause: 'One of them refuses to run beside the other, or beside this version of it.',
  confidence: 'high',
  fixes: [
    { label: 'Switch one of them off', detail: 'Keep the one that you need more.' },
    {
      label: 'Look for other releases',
      detail: 'If the mod loader names a version that fits, install that one.',
    },
  ],
}

/** The launcher chooses the Java that the game needs. Another one would only help the mod. */
const MOD_NEEDS_JAVA: Verdict = {
  title: 'A mod needs another Java',
  cause: 'The mod was made for another Java than the game runs on, so it’s mostly for another game version.',
  confidence: 'high',
  fixes: [
    LAUNCHERS_JAVA,
    {
      label: 'Install the right release of the mod',
      detail: 'Choose the one that is made for your exact game version.',
    },
    { label: 'Switch the mod off', detail: 'The game then starts without it.' },
  ],
}

/** The rules that match, the likeliest first. */
export function rulesFor(
  lines: readonly string[],
  crash: CrashLines | undefined,
  complaints: readonly Complaint[],
  directory: Directory,
): CrashRule[] {
  const said = complaints.find(({ rule }) => rule)?.rule
  if (crash) {
    const isDriver = DRIVERS.test(placeInJava(crash) ?? '')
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

export function verdictOf(
  rule: CrashRule | undefined,
  crash: CrashLines | undefined,
  complaints: readonly Complaint[],
): Verdict {
  const end = crash && isEndOfJava(crash) ? crash : undefined
  const words = crash?.trace ?? []
  if (rule?.id === 'insufficient-memory' && (end || words.some(line => NO_ROOM.test(line)))) {
    return COMPUTER_FULL
  }
  if (rule?.id === 'jvm-start-failure' && isMadeForOtherJava(words, complaints)) return MOD_NEEDS_JAVA
  if (rule?.id === 'stale-method' && words.some(line => OF_GAME.test(line))) return OLD_MOD
  if (rule?.id === 'mismatched-version' && complaints.some(({ isConflict }) => isConflict)) return CONFLICT
  if (rule?.id === 'mismatched-version' && complaints.some(({ text }) => OF_LOADER.test(text))) {
    return OLD_LOADER
  }
  if (rule) {
    const { title, cause, confidence, fixes } = rule
    const reason = rule.id === 'jvm-start-failure' && end && reasonOfJava(end)
    return { title, cause: reason ? `Java says: ${reason}` : cause, confidence, fixes }
  }
  if (end) return endOf(placeInJava(end))
  return {
    title: 'A crash we don’t know yet',
    cause: 'Nothing in the log says why the game ended.',
    confidence: 'low',
    fixes: UNKNOWN_FIXES,
  }
}

/** Java says in which library it crashed, if it was in one. */
function endOf(place = ''): Verdict {
  if (SOUND.test(place)) return { ...SOUND_CRASHED, cause: `It broke in ${place}, which plays the sound.` }
  if (OWN_CODE.test(place)) return JAVA_BROKE
  const where = place && `, in ${place}`
  const cause = `It broke outside the game’s own code${where}. The cause is usually a driver.`
  return { ...JAVA_CRASHED, cause }
}

/** Whether a mod, and not the game, needs another Java. */
function isMadeForOtherJava(words: readonly string[], complaints: readonly Complaint[]): boolean {
  if (complaints.some(({ rule }) => rule === 'jvm-start-failure')) return true
  const made = words.map(line => MADE_FOR_JAVA.exec(line)?.[1]).find(Boolean)
  return made !== undefined && !CLASSES.some(([name]) => name.test(made))
}

export const NO_CRASH: Verdict = {
  title: 'No crash found',
  cause: 'Nothing in this log would stop the game.',
  confidence: 'low',
  fixes: UNKNOWN_FIXES,
}

/** Why Java didn't start, in its own words. */
export function reasonOfJava({ trace }: Pick<CrashLines, 'trace'>): string | undefined {
  const first = trace.findIndex(line => PHRASES.test(line))
  if (first < 0) return trace.find(line => DAMAGED_JAVA.test(line))
  const isReason = (line: string) => line.trim() !== '' && !PHRASES.test(line)
  return (trace.slice(first).find(isReason) ?? trace.slice(0, first).findLast(isReason))?.trim()
}

/** The library that Java crashed in: `# C  [nvoglv64.dll+0xe2318e]`. */
function placeInJava({ trace }: CrashLines): string | undefined {
  const place = trace[trace.findIndex(line => line.startsWith('# Problematic frame:')) + 1]
  // The game's own code, as Java has translated it: `# J 1234 c2 net.minecraft.Thing.run()V`.
  if (/^# +J /i.test(place ?? '')) return 'jvm'
  return /\[([^\]+]+)/.exec(place ?? '')?.[1]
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
  if (meaning) return meaning[1]
  const missing = lines.map(line => MISSING_CLASS.exec(line)?.[1]).find(Boolean)
  if (missing) {
    const known = CLASSES.find(([name]) => name.test(missing))?.[1]
    // The mod is there, but not with what another one expects of it.
    return (
      known ?? (directory.homeOfClass(missing.replaceAll('/', '.')) ? 'stale-method' : 'unmet-dependency')
    )
  }
  return lines.some(line => FAILED_TO_START.test(line)) ? 'mod-load-error' : undefined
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
