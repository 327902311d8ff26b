/** Finds the part of a log that tells of the crash. The rest names mods that have nothing to do with it. */
import { CRASH_BANNER } from './context.js'

export interface CrashLines {
  /** The error and its causes. */
  trace: string[]
  /** What a crash report adds about the entity, block or mod that was at work. */
  details: string[]
}

/** Other lines belong to the entry above them. */
const ENTRY_START = /^(?:\[[^\]]*\d\d:\d\d|\d{4}-\d\d-\d\d |\d\d:\d\d:\d\d|Exception in thread )/
const DESCRIPTION = /^\s*Description:/
const WALKTHROUGH = /^A detailed walkthrough of the error/
const SYSTEM_DETAILS = /^-- System Details --/
const STACK_FRAME = /^\s*at\s+\S+\(/

/** Threads of mods may die without harm to the game; these can't. */
const FATAL =
  /\bFATAL\]|Exception in thread "(?:main|(?:Render|Client|Server) thread)"|(?:has|Game) crashed|eported exception thrown|Failed to start|Incompatible mod|Missing or unsupported mandatory dependenc|(?:ERROR|FATAL)\].* duplicate mods?\b|FormattedException|LoadingFailedException|ModLoadingException|find or load main class/
/** Java's own last words. It prints them plainly, part of them on either output. */
const JAVA_ENDS =
  /fatal error has been detected by the Java|insufficient memory for the Java Runtime|Error occurred during initialization of (?:VM|boot layer)|Could not create the Java Virtual Machine/
/** Java tells of it in the player's language, but for the class. */
export const MAIN_CLASS_MISSING =
  /ClassNotFoundException: (?:net\.minecraft\.(?:client\.main\.Main|launchwrapper\.Launch)|net\.fabricmc\.loader\.\S*\.Knot\w*|cpw\.mods\.\S*Launcher)\b/
/** Players talk about crashes too. */
const CHAT = '[CHAT]'
/** Errors of other threads than these don't end the game either. */
const HARMLESS =
  /\/(?:WARN|INFO|DEBUG)\]|\[(?!(?:main|(?:Render|Client|Server) thread|modloading-worker-\d+)\/)[^\]/]+\/(?:ERROR|FATAL)\]/
const CHATTER = /[/[](?:WARN|INFO|DEBUG|TRACE)\]/
/** Some loaders show what went wrong, and let the player close the game in the usual way. */
const REPORT_SAVED = /\bcrash report (?:has been )?saved to\b/i
const CLEAN_STOP = /\]: Stopping!\s*$/
/** An error that the game goes on after for longer did not end it. */
const LAST_WORDS = 25
/** The mixin that could not be applied, by its file and name. */
const FAILED_MIXIN = /\bMixin \[([^\s\]]+:[\w.$]+)/

/** Whether a crash report begins here. Reports and players quote the same words elsewhere. */
export function startsReport(line: string): boolean {
  return line.trimEnd().endsWith(CRASH_BANNER) && !line.includes(CHAT)
}

/** Undefined when the log tells of no crash. */
export function crashLinesIn(lines: readonly string[]): CrashLines | undefined {
  const banner = lines.findLastIndex(startsReport)
  if (banner >= 0) {
    const report = ofReport(lines.slice(banner))
    return { ...report, trace: withReason(report.trace, entriesOf(lines.slice(0, banner))) }
  }
  const all = entriesOf(lines)
  const isSaved = all.some(([line = '']) => REPORT_SAVED.test(line))
  const stop = isSaved ? -1 : all.findLastIndex(entry => entry.some(line => CLEAN_STOP.test(line)))
  const entries = all.slice(stop + 1)
  const isFatal = (entry: string[]) =>
    entry.some(line => FATAL.test(line) || JAVA_ENDS.test(line) || MAIN_CLASS_MISSING.test(line))
  const last = entries.findLastIndex(isFatal)
  // Some only announce the end; the reason then stands above them.
  const trace =
    entries.findLast(entry => entry.length > 1 && isFatal(entry)) ??
    // What goes wrong while the game puts itself away did not end it.
    (stop < 0 ? lastWords(last < 0 ? entries : entries.slice(0, last)) : undefined) ??
    entries[last]
  return trace && { trace: withReason(trace, entries), details: [] }
}

/** Whether Java itself gave up, before the game began or in the middle of it. */
export function isEndOfJava({ trace }: CrashLines): boolean {
  return trace.some(line => JAVA_ENDS.test(line))
}

/**
 * Without what a game says when all is well, and without the list of everything that is installed. Errors may come
 * out right behind an ordinary line, with nothing of their own in front.
 */
export function withoutChatter(lines: readonly string[]): string[] {
  return entriesOf(lines).flatMap(entry => {
    const error = entry.findIndex((line, index) => index > 0 && /^\S/.test(line))
    const isChatter = CHATTER.test(entry[0] ?? '')
    const told = entry.slice(!isChatter ? 0 : error < 0 ? entry.length : error)
    return told.slice(0, indexOr(told, SYSTEM_DETAILS, told.length))
  })
}

export function isStackFrame(line: string): boolean {
  return /^\s*(?:at\s|\.\.\. \d+ )/.test(line)
}

function ofReport(report: readonly string[]): CrashLines {
  const end = indexOr(report, SYSTEM_DETAILS, report.length)
  const walkthrough = Math.min(end, indexOr(report, WALKTHROUGH, end))
  // Above the description stand a joke and names of mods that changed the game, guilty or not.
  const start = indexOr(report.slice(0, walkthrough), DESCRIPTION, 0)
  return { trace: report.slice(start, walkthrough), details: report.slice(walkthrough, end) }
}

function indexOr(lines: readonly string[], pattern: RegExp, otherwise: number): number {
  const index = lines.findIndex(line => pattern.test(line))
  return index < 0 ? otherwise : index
}

/** A line of the chat becomes an empty entry: it may say anything. */
function entriesOf(lines: readonly string[]): string[][] {
  const entries: string[][] = []
  let isAfterChat = false
  for (const line of lines) {
    const entry = isAfterChat ? undefined : entries.at(-1)
    // Java's last words have a mark of their own. What follows them in its report describes the whole computer.
    const begins = ENTRY_START.test(line) || line.startsWith('#') !== entry?.at(-1)?.startsWith('#')
    isAfterChat = line.includes(CHAT)
    if (isAfterChat) entries.push([''])
    else if (entry && !begins) entry.push(line)
    else entries.push([line])
  }
  return entries
}

/** Why a mixin could not be applied, and whose code was in its way, is told apart from the crash, before it. */
function withReason(trace: string[], entries: readonly string[][]): string[] {
  const mixin = trace.map(line => FAILED_MIXIN.exec(line)?.[1]).find(name => name !== undefined)
  const reason = mixin && entries.find(entry => entry !== trace && entry[0]?.includes(mixin))
  return reason ? [...reason, ...trace] : trace
}

/** The error that the log breaks off after, if it does. */
function lastWords(entries: readonly string[][]): string[] | undefined {
  const index = entries.findLastIndex(entry => entry.some(line => STACK_FRAME.test(line)))
  const after = entries.slice(index + 1).flat()
  const entry = entries[index]
  if (!entry || after.length > LAST_WORDS) return undefined
  return HARMLESS.test(entry[0] ?? '') ? undefined : entry
}
