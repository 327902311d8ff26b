/** Finds the part of a log that tells of the crash. The rest names mods that have nothing to do with it. */
import { CRASH_BANNER } from './context.js'

export interface CrashLines {
  /** The error and its causes. */
  trace: string[]
  /** What a crash report adds about the entity or block that was at work. */
  details: string[]
}

/** Other lines belong to the entry above them. */
const ENTRY_START = /^(?:\[[^\]]*\d\d:\d\d|\d{4}-\d\d-\d\d |\d\d:\d\d:\d\d|Exception in thread )/
const WALKTHROUGH = /^A detailed walkthrough of the error/
const SYSTEM_DETAILS = /^-- System Details --/
const STACK_FRAME = /^\s*at\s+\S+\(/

/** Threads of mods may die without harm to the game; these can't. */
const FATAL =
  /\bFATAL\]|Exception in thread "(?:main|(?:Render|Client|Server) thread)"|(?:has|Game) crashed|eported exception thrown|Failed to start|Incompatible mod|FormattedException|LoadingFailedException|ModLoadingException|fatal error has been detected|Could not create the Java Virtual Machine|find or load main class/
/** Players talk about crashes too. */
const CHAT = '[CHAT]'
const HARMLESS = /\/(?:WARN|INFO|DEBUG)\]/
const CLEAN_STOP = /Stopping!\s*$/
/** An error that the game goes on after for longer did not end it. */
const LAST_WORDS = 25

/** Undefined when the log tells of no crash. */
export function crashLinesIn(lines: readonly string[]): CrashLines | undefined {
  const banner = lines.findLastIndex(line => line.includes(CRASH_BANNER) && !line.includes(CHAT))
  if (banner >= 0) return ofReport(lines.slice(banner))
  const entries = entriesOf(lines)
  const isFatal = (entry: string[]) => entry.some(line => FATAL.test(line) && !line.includes(CHAT))
  const last = entries.findLastIndex(isFatal)
  // Some only announce the end; the reason then stands above them.
  const trace =
    entries.findLast(entry => entry.length > 1 && isFatal(entry)) ??
    lastWords(last < 0 ? entries : entries.slice(0, last)) ??
    entries[last]
  return trace && { trace, details: [] }
}

function ofReport(report: readonly string[]): CrashLines {
  const end = indexOr(report, SYSTEM_DETAILS, report.length)
  const walkthrough = Math.min(end, indexOr(report, WALKTHROUGH, end))
  return { trace: report.slice(0, walkthrough), details: report.slice(walkthrough, end) }
}

function indexOr(lines: readonly string[], pattern: RegExp, otherwise: number): number {
  const index = lines.findIndex(line => pattern.test(line))
  return index < 0 ? otherwise : index
}

function entriesOf(lines: readonly string[]): string[][] {
  const entries: string[][] = []
  for (const line of lines) {
    const entry = entries.at(-1)
    if (entry && !ENTRY_START.test(line)) entry.push(line)
    else entries.push([line])
  }
  return entries
}

/** The error that the log breaks off after, if it does. */
function lastWords(entries: readonly string[][]): string[] | undefined {
  const index = entries.findLastIndex(entry => entry.some(line => STACK_FRAME.test(line)))
  const after = entries.slice(index + 1).flat()
  const entry = entries[index]
  if (!entry || after.length > LAST_WORDS || after.some(line => CLEAN_STOP.test(line))) return undefined
  return HARMLESS.test(entry[0] ?? '') ? undefined : entry
}
