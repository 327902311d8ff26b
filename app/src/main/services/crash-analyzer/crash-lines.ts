/** Finds the part of a log that is about the crash. The rest names mods that have nothing to do with it. */
import { CRASH_BANNER } from './context.js'
import { DAMAGED_JAVA, ENDED_BY_MAC, withCaller } from './java-errors.js'

export interface CrashLines {
  /** The error and its causes. */
  trace: string[]
  /** What a crash report adds about the entity, block or mod involved. */
  details: string[]
  /** Error entries before the crash. They hold the reason if the crash itself is only announced. */
  earlier: string[]
  /** Ids of the mods that failed before, if the report doesn't say why. Empty if it doesn't name them. */
  failed?: string[]
}

/** Lines that begin a log entry. All others belong to the entry above them. */
const ENTRY_START = /^(?:\[[^\]]*\d\d:\d\d|\d{4}-\d\d-\d\d |\d\d:\d\d:\d\d|Exception in thread )/
const DESCRIPTION = /^\s*Description:/
const WALKTHROUGH = /^(?:A detailed walkthrough of the error|-- .+ --)/
const SYSTEM_DETAILS = /^-- System Details --/
const STACK_FRAME = /^\s*at\s+\S+\(/
const ERROR_TEXT = /^(?:Internal Exception: )?(?:[a-z][\w$]*\.)+[A-Z][\w$]*(?:Exception|Error)(?::|$)/
const LOADER =
  /^\s*at (?:\S*\/)?(?:net\.fabricmc\.loader|(?:net\.minecraftforge|cpw\.mods)\.fml\.(?:loading|common\.Loader))\./

/** Signs that the game itself has failed. Threads of mods may die without harm. */
const FATAL =
  /\bFATAL\]|Exception in thread "(?:main|(?:Render|Client|Server) thread)"|(?:has|Game) crashed|eported exception thrown|Encountered an unexpected exception|Failed to start|Unable to launch|can't proceed with server load|Failed to load vanilla datapack|Incompatible mod|Missing or unsupported mandatory dependenc|(?:ERROR|FATAL)\].* [Dd]uplicate (?:mandatory )?mods?\b|ERROR\]: Out of memory\s*$|(?:ERROR|FATAL)\].*(?:failed to start because|Missing language \S+ version|needs language provider)|FormattedException|LoadingFailedException|ModLoadingException|find or load main class|Quilt Loader: Failed to load|^X Error of failed request|^(?:(?:Terminating|Aborting) due to )?java\.lang\.OutOfMemoryError: Java heap space/
/** Java's last messages when it gives up. They have no time or thread, and may be in either output. */
const JAVA_ENDS =
  /fatal error has been detected by the Java|^# Problematic frame:|insufficient memory for the Java Runtime|Error occurred during initialization of (?:VM|boot layer)|Could not create the Java Virtual Machine|LinkageError occurred while loading main class|^ERROR: (?:transport error|JDWP)|\bAgentConfigurationError\b/
/** Java reports this in the player's language; only the name of the class is always the same. */
export const MAIN_CLASS_MISSING =
  /ClassNotFoundException: (?:net\.minecraft\.(?:client\.main\.Main|launchwrapper\.Launch)|net\.fabricmc\.loader\.\S*\.Knot\w*|cpw\.mods\.\S*Launcher)\b/
/** Marks chat messages, in which players may talk about crashes. */
const CHAT = '[CHAT]'
/** Warnings, and errors of threads that don't end the game. */
const HARMLESS =
  /\/(?:WARN|INFO|DEBUG)\]|\[(?!(?:main|(?:Render|Client|Server) thread|modloading-worker-\d+)\/)[^\]/]+\/(?:ERROR|FATAL)\]/
/** The game does without a picture, a recipe or a voice that it can't load. */
const DOES_WITHOUT =
  /\/ERROR\].*: (?:Parsing error loading|Couldn't (?:parse|load)|Could not decode|Failed to load function|Error while loading the narrator)/
/** Nor does it need every answer from the internet. */
const NO_ANSWER = /^(?:Caused by: )?(?:com\.mojang\.authlib|java\.net|javax\.net|io\.netty)\.\S*Exception/
const ERROR = /\/(?:ERROR|FATAL)\]/
const CHATTER = /[/[](?:WARN|INFO|DEBUG|TRACE)\]/
/** The game or its loader shows the error and lets the player close the game in the usual way. */
const ERROR_SHOWN =
  /\bcrash report (?:has been )?saved to\b|ERROR\]: Out of memory\s*$|Failed to create mod instance|Failed to complete lifecycle event|Missing or unsupported mandatory dependenc/i
/** If the player enters a world after an error, that error didn't end the game. */
const WORLD_ENTERED = /\]: (?:Starting integrated minecraft server|Connecting to \S+, \d)/
const CLEAN_STOP = /\]: Stopping!\s*$/
/** If the log continues for more lines than this after an error, the error didn't end the game. */
const LAST_WORDS = 3
/** The file and name of a mixin that couldn't be applied, or else the class that it should have changed. */
const FAILED_MIXIN = /\bMixin (?:\[([^\s\]]+:[\w.$]+)|transformation of ([\w.$]+) failed)/

/** Some crashes only say that a mixin failed, and not which. */
const CHANGE_FAILED = /\bMixinTransformerError\b/
const MIXIN_REFUSED = /\/(?:ERROR|FATAL)\].*\bMixin apply (?:for mod \S+ )?failed /
/** The loader reads all files before it runs any, and names them only there. */
export const NEWER_CLASS = /Unsupported class file major version/
const SEE_ABOVE = /\bFailed to load registries due to\b/
const ERROR_LIST = /\/ERROR\].*: Registry loading errors:/

/**
 * A mod failed to start. The game goes on for a moment without it, and breaks in the first mod that notices.
 */
const FIRST_FAILURE =
  /\/(?:ERROR|FATAL)\].*(?:Failed to create mod instance|Caught exception during event \S+ dispatch for modid)/
/** How crash reports list a mod that failed: `create-6.jar |Create |create |6.0 |ERROR |…`. */
const FAILED_MOD = /^\s*\S.*\.jar\s*\|[^|]*\|\s*([\w-]+)\s*\|[^|]*\|ERROR\b/
/** Loaders that still show the game's first screen after a mod has failed, without the mods' own files. */
const GOES_ON = /^\s*(?:ModLauncher|FML|(?:Neo)?Forge): /
/** The same loaders note in each place of the code what has changed it. */
const LOADER_GOES_ON = /\{(?:re|pl|xf):|\bTRANSFORMER\//
const FILES_OF_MODS = /\bmod[_ ]resources\b/i
const MISSES_FILE = /^(?:Caused by: )?[\w.$]*(?:Exception|Error): .*\bnot found\b/i
/** A mod that should have added its things before, while all others did. */
const TOO_LATE = /\bRegistry is already frozen\b/
/** A report that says itself what was wrong with each mod, or that they only failed when the game began anew. */
const TOLD_WHY = /^\s*(?:Failure message:|Recovery: Yes)/
/** The game and its loader. If they failed, the mods in the list are only their victims. */
const PLATFORM_ID = /^(?:minecraft|mcp|fml|(?:neo)?forge)$/i

/** Whether a crash report begins here. Reports and players also quote these words elsewhere. */
export function startsReport(line: string): boolean {
  return line.trimEnd().endsWith(CRASH_BANNER) && !line.includes(CHAT)
}

/** The lines about the crash; undefined if the log shows none. */
export function crashLinesIn(lines: readonly string[]): CrashLines | undefined {
  const banner = lines.findLastIndex(startsReport)
  if (banner >= 0) {
    const { failed, ...report } = ofReport(lines.slice(banner))
    const before = entriesOf(lines.slice(0, banner))
    const first = before.find(isFirstFailure)
    const trace = first ?? withReason(report.trace, before)
    const isTold = first && failed?.length === 0
    return { ...report, trace, earlier: errorsIn(before), ...(failed && !isTold && { failed }) }
  }
  const all = entriesOf(lines)
  const stop = endsAtError(all) ? -1 : all.findLastIndex(entry => entry.some(line => CLEAN_STOP.test(line)))
  const entries = all.slice(stop + 1)
  const entered = entries.findLastIndex(([line = '']) => WORLD_ENTERED.test(line))
  const latest = entries.slice(Math.max(0, entered))
  const isFatal = (entry: string[]) =>
    entry.some(line => FATAL.test(line) || endsJava(line) || MAIN_CLASS_MISSING.test(line))
  const last = latest.findLastIndex(isFatal)
  const first = latest.find(isFirstFailure)
  if (first) return { trace: first, details: [], earlier: errorsIn(entries) }
  // Some entries only announce the crash. The reason is then in an entry before them.
  const trace =
    latest.findLast(entry => isFatal(entry) && entry.slice(1).some(line => line.trim() !== '')) ??
    // Errors while the game was shutting down didn't end it.
    (stop < 0 ? lastWords(last < 0 ? latest : latest.slice(0, last)) : undefined) ??
    latest[last]
  return (
    trace && {
      trace: withCaller(withReason(trace, entries), lines),
      details: [],
      earlier: errorsIn(entries),
    }
  )
}

/** Whether the game ended at an error screen, which leaves the player nothing to do but close the game. */
export function closedAtError(lines: readonly string[]): boolean {
  return endsAtError(entriesOf(lines))
}

/** Whether Java itself gave up, either at startup or while the game was running. */
export function isEndOfJava({ trace }: CrashLines): boolean {
  return trace.some(endsJava)
}

function endsJava(line: string): boolean {
  return JAVA_ENDS.test(line) || DAMAGED_JAVA.test(line) || ENDED_BY_MAC.test(line)
}

/**
 * Leaves out ordinary messages and the list of everything that is installed. An error that directly follows
 * an ordinary line, without its own time and thread, is kept.
 */
export function withoutChatter(lines: readonly string[]): string[] {
  return entriesOf(lines).flatMap(entry => {
    const error = entry.findIndex((line, index) => index > 0 && /^\S/.test(line))
    const isChatter = CHATTER.test(entry[0] ?? '')
    const told = entry.slice(!isChatter ? 0 : error < 0 ? entry.length : error)
    return told.slice(0, indexOr(told, SYSTEM_DETAILS, told.length))
  })
}

/** Whether a text is the log of a game, and not only what Java or a player wrote. */
export function isLog(lines: readonly string[]): boolean {
  return lines.some(line => ENTRY_START.test(line))
}

export function isStackFrame(line: string): boolean {
  return /^\s*(?:at\s|\.\.\. \d+ )/.test(line)
}

/** Whether a stack frame belongs to the mod loader. */
export function isOfLoader(frame: string): boolean {
  return LOADER.test(frame)
}

function ofReport(report: readonly string[]): Omit<CrashLines, 'earlier'> {
  const end = indexOr(report, SYSTEM_DETAILS, report.length)
  const walkthrough = Math.min(end, indexOr(report, WALKTHROUGH, end))
  // The lines above the description are a joke and the names of mods that changed the game, guilty or not.
  const start = indexOr(report.slice(0, walkthrough), DESCRIPTION, 0)
  const details = report.slice(walkthrough, end)
  const trace = report.slice(start, walkthrough)
  return { trace, details, ...failedIn(report.slice(end), details, trace) }
}

function isFirstFailure([line = '']: readonly string[]): boolean {
  return FIRST_FAILURE.test(line)
}

/** Which mods had failed before the crash, if the report doesn't tell about each. */
function failedIn(
  system: readonly string[],
  details: readonly string[],
  trace: readonly string[],
): Pick<CrashLines, 'failed'> {
  if (details.some(line => TOLD_WHY.test(line))) return {}
  const failed = system.flatMap(line => FAILED_MOD.exec(line)?.[1] ?? [])
  if (failed.some(id => PLATFORM_ID.test(id))) return {}
  const packs = details.find(line => /^\s*Packs: /.test(line))
  // If the report breaks off before its list of mods, nobody knows who has failed.
  const isCut = system.length === 0
  const goesOn = isCut
    ? trace.some(line => LOADER_GOES_ON.test(line))
    : system.some(line => GOES_ON.test(line))
  const isHalfLoaded = goesOn && (packs ? !FILES_OF_MODS.test(packs) : isCut)
  const isVictim = isHalfLoaded && trace.some(line => MISSES_FILE.test(line) || TOO_LATE.test(line))
  return failed.length > 0 || isVictim ? { failed } : {}
}

function indexOr(lines: readonly string[], pattern: RegExp, otherwise: number): number {
  const index = lines.findIndex(line => pattern.test(line))
  return index < 0 ? otherwise : index
}

/** Chat messages may say anything, so they become empty entries. */
function entriesOf(lines: readonly string[]): string[][] {
  const entries: string[][] = []
  let isAfterChat = false
  for (const line of lines) {
    const entry = isAfterChat ? undefined : entries.at(-1)
    // Lines of Java's crash report begin with `#`. The rest of the report only describes the computer.
    const begins = ENTRY_START.test(line) || line.startsWith('#') !== entry?.at(-1)?.startsWith('#')
    isAfterChat = line.includes(CHAT)
    if (isAfterChat) entries.push([''])
    else if (entry && !begins) entry.push(line)
    else entries.push([line])
  }
  return entries
}

function endsAtError(entries: readonly string[][]): boolean {
  const last = (words: RegExp) => entries.findLastIndex(([line = '']) => words.test(line))
  return last(ERROR_SHOWN) > last(WORLD_ENTERED)
}

function errorsIn(entries: readonly string[][]): string[] {
  return entries.filter(([line = '']) => ERROR.test(line)).flat()
}

/**
 * Adds the reason if it was logged in a separate entry before the crash: why a mixin couldn't be applied, with the
 * mod that was in the way, what the game didn't know of the landscapes that mods add, or whose file is made for a
 * newer Java.
 */
function withReason(trace: string[], entries: readonly string[][]): string[] {
  const listed =
    trace.some(line => SEE_ABOVE.test(line)) && entries.findLast(([line = '']) => ERROR_LIST.test(line))
  if (listed) return [...listed, ...trace]
  const isNewer = (entry: readonly string[]) => entry.some(line => NEWER_CLASS.test(line))
  const read =
    isNewer(trace) && entries.find(entry => entry !== trace && entry[0]?.includes('.jar') && isNewer(entry))
  if (read) return [...read, ...trace]
  const failed = trace.flatMap(line => FAILED_MIXIN.exec(line)?.slice(1) ?? []).filter(Boolean)
  const mixin = failed.find(name => name.includes(':')) ?? failed.map(name => `-> ${name}:`)[0]
  const isReason = ([line = '']: readonly string[]) =>
    mixin ? line.includes(mixin) : trace.some(error => CHANGE_FAILED.test(error)) && MIXIN_REFUSED.test(line)
  const reason = entries.find(entry => entry !== trace && isReason(entry))
  return reason ? [...reason, ...trace] : trace
}

/** The error at the end of a log that breaks off. */
function lastWords(entries: readonly string[][]): string[] | undefined {
  const index = entries.findLastIndex(entry =>
    entry.some(line => STACK_FRAME.test(line) || ERROR_TEXT.test(line)),
  )
  const after = entries.slice(index + 1).flat()
  const [first = '', ...others] = entries[index] ?? []
  if (index < 0 || after.length > LAST_WORDS) return undefined
  if (DOES_WITHOUT.test(first) || others.some(line => NO_ANSWER.test(line))) return undefined
  // Printed without a time and thread, it only follows the entry by chance.
  if (/\/INFO\]/.test(first)) return others
  return HARMLESS.test(first) ? undefined : [first, ...others]
}
