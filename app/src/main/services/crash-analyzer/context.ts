/** Splits a log into the parts that the rules and the search for a suspect need. */
import type { CrashContext, ExceptionRecord, StackFrame } from '../../../shared/records/crash.js'

/** A place in the code, with the two marks that may name its jar. */
export interface Frame extends StackFrame {
  /** File name of the jar, if the log gives one. */
  jar: string | undefined
  /** Name of the class loader or module before the class, such as `knot//`. */
  module: string
}

export const CRASH_BANNER = '---- Minecraft Crash Report ----'

const LINE_WINDOW = 4000
/** How much of a long text is read, in characters. */
const TEXT_WINDOW = 16_000_000
/** How many places in the code are kept for each error: an endless recursion lists thousands. */
const FRAMES_KEPT = 500
/** Some rules take time that grows with the square of a line's length. No line of a trace is this long. */
const MAX_LINE_LENGTH = 1000
const MAX_EXCEPTIONS = 40
const MAX_FRAMES = 400
const MAX_DESCRIPTION = 300

/** Under Fabric, the game's own exceptions have generated names: `net.minecraft.class_148: Rendering overlay`. */
const THROWN =
  /^(?:\[[^\]]+\]\s*|Exception in thread "[^"]*" )?((?:[a-z][\w$]*\.)+(?:[A-Z][\w$]*)?(?:Exception|Error|Throwable)|net\.minecraft\.class_[\w$]+(?=: ))(?::\s*(.*))?$/
/** Some loaders put a time and a place before each line of an error that was printed. */
const PRINTED =
  /^\[[^\]]*\] \[([^\]/]+)\/\w+\](?: \[[^\]]*\])?: \[java\.lang\.(Throwable:printStackTrace|ThreadGroup:uncaughtException):\d+\]: (.*)/
const CONTINUED = /^(?:\s|Caused by:)/
const FRAME = /^\s*at\s+(?:([^\s()]*)\/)?([\w$.<>-]+)\(([^)]*)\)(?:\s+~?\[([^\]]+?\.jar)\b)?/

/**
 * The lines of a text that are analysed: the first ones of a crash report, which begins with the reason, and
 * the last ones of a log.
 */
export function windowOf(text: string): string[] {
  const isReport = text.slice(0, 1000).includes(CRASH_BANNER)
  const part = isReport ? text.slice(0, TEXT_WINDOW) : text.slice(-TEXT_WINDOW)
  let frames = 0
  const lines = part.split(/\r?\n/).filter(line => {
    frames = /^\s*at /.test(line) ? frames + 1 : 0
    return frames <= FRAMES_KEPT
  })
  const shown = isReport ? lines.slice(0, LINE_WINDOW) : lines.slice(-LINE_WINDOW)
  return shown.map(line => asPrinted(line.length > MAX_LINE_LENGTH ? line.slice(0, MAX_LINE_LENGTH) : line))
}

function asPrinted(line: string): string {
  const [, thread, printer, text = ''] = PRINTED.exec(line) ?? []
  if (!printer) return line
  if (CONTINUED.test(text)) return text
  return printer.startsWith('ThreadGroup') ? `Exception in thread "${thread}" ${text}` : line
}

export function contextOf(lines: string[]): CrashContext {
  const text = lines.join('\n')
  return {
    text,
    lower: text.toLowerCase(),
    lines,
    exceptions: exceptionsIn(lines),
    frames: framesIn(lines).map(({ owner, location }) => ({ owner, location })),
    description: descriptionIn(lines),
  }
}

export function exceptionsIn(lines: readonly string[]): ExceptionRecord[] {
  const records: ExceptionRecord[] = []
  for (const [line, raw] of lines.entries()) {
    if (records.length === MAX_EXCEPTIONS) break
    const text = raw.trim()
    const cause = /^Caused by:\s*(.+)$/.exec(text)?.[1]
    if (cause !== undefined) records.push({ kind: 'caused-by', text: cause.trim(), line })
    else {
      const [, type, message = ''] = THROWN.exec(text) ?? []
      if (type !== undefined) {
        records.push({ kind: 'thrown', text: text.slice(text.indexOf(type)), type, message, line })
      }
    }
  }
  return records
}

export function framesIn(lines: readonly string[]): Frame[] {
  const frames: Frame[] = []
  for (const line of lines) {
    if (frames.length === MAX_FRAMES) break
    const [, module = '', owner, location = '', jar] = FRAME.exec(line) ?? []
    if (owner !== undefined) frames.push({ owner, location, jar, module })
  }
  return frames
}

/** What the crash report says the game was doing, including continuation lines. */
function descriptionIn(lines: readonly string[]): string | null {
  const start = lines.findIndex(line => line.trim().startsWith('Description:'))
  if (start < 0) return null
  const parts = lines.slice(start, start + 4).map(line => line.trim())
  const end = parts.indexOf('')
  return parts
    .slice(0, end < 0 ? undefined : end)
    .join(' ')
    .replace(/^Description:\s*/, '')
    .slice(0, MAX_DESCRIPTION)
}
