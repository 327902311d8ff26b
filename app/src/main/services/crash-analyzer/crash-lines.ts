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
  /\bFATAL\]|Exception in thread "(?:main|(?:Render|Client|Server) thread)"|(?:has|Game) crashed|eported exception thrown|Failed to start|Incompatible mod|Missing or unsupported mandatory dependenc|FormattedException|LoadingFailedException|ModLoadingException|find or load main class/
/** Java's own last words. It prints them plainly, part of them on either output. */
const JAVA_ENDS =
  /fatal error has been detected by the Java|insufficient memory for the Java Runtime|Error occurred during initialization of (?:VM|boot layer)|Could not create the Java Virtual Machine/
/** Players talk about crashes too. */
const CHAT = '[CHAT]'
/** Errors of other threads than these don't end the game either. */
const HARMLESS =
  /\/(?:WARN|INFO|DEBUG)\]|\[(?!(?:main|(?:Render|Client|Server) thread)\/)[^\]/]+\/(?:ERROR|FATAL)\]/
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
  const stop = all.findLastIndex(entry => entry.some(line => CLEAN_STOP.test(line)))
  const entries = all.slice(stop + 1)
  const isFatal = (entry: string[]) =>
    entry.some(line => (FATAL.test(line) || JAVA_ENDS.test(line)) && !line.includes(CHAT))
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

/** The lines without the list of everything that is installed, which names every suspect there is. */
export function withoutSystemDetails(lines: readonly string[]): string[] {
  const start = lines.findIndex(line => SYSTEM_DETAILS.test(line))
  if (start < 0) return [...lines]
  const end = lines.findIndex((line, index) => index > start && ENTRY_START.test(line))
  return [...lines.slice(0, start), ...(end < 0 ? [] : lines.slice(end))]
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

function entriesOf(lines: readonly string[]): string[][] {
  const entries: string[][] = []
  for (const line of lines) {
    const entry = entries.at(-1)
    const begins = ENTRY_START.test(line) || (line.startsWith('#') && !entry?.at(-1)?.startsWith('#'))
    if (entry && !begins) entry.push(line)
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
