/** The latest lines of the game's output, kept in memory for the live view. */
import type { LogEvent, LogLevel, LogLine, LogSource } from '../../../shared/records/logs.js'
import { maskTokens } from '../../util/mask-tokens.js'

const DEFAULT_CAPACITY = 4000
const MAX_LINE_LENGTH = 4000
const CUT_MARK = ' … [cut]'
/** Listeners are told at once of a single line; a flood reaches them in portions this far apart. */
const PORTION_MS = 50

/** The first that matches decides. */
const LEVEL_RULES: readonly [LogLevel, RegExp][] = [
  ['error', /\b(?:ERROR|FATAL|SEVERE)\b|\/ERROR\]|Exception in thread/],
  ['warn', /\bWARN(?:ING)?\b|\/WARN\]/],
  ['debug', /\bDEBUG\b|\/DEBUG\]|TRACE/],
]

const listeners = new Set<(event: LogEvent) => void>()
let capacity = DEFAULT_CAPACITY
let buffer: LogLine[] = []
let seq = 0
let untold: LogLine[] = []
let pause: NodeJS.Timeout | undefined

/** Lines. Anything but a positive number gives the default. */
export function setCapacity(lines: unknown): void {
  const wanted = typeof lines === 'number' ? Math.floor(lines) : 0
  capacity = wanted > 0 ? wanted : DEFAULT_CAPACITY
}

/** The returned function ends the subscription. */
export function on(listener: (event: LogEvent) => void): () => void {
  listeners.add(listener)
  return () => {
    listeners.delete(listener)
  }
}

/** Adds one line. Sign-in tokens in it are masked. */
export function pushGameLine(line: unknown, source: LogSource = 'game'): LogLine {
  const stored = lineOf(line, source)
  add([stored])
  return stored
}

/**
 * Adds every line of a text. The text has to end where a line ends: a last piece without a line end counts as a
 * line. Output that arrives in chunks goes through a `LineDecoder` first.
 */
export function pushLines(text: unknown, source: LogSource = 'game'): LogLine[] {
  const pieces = textOf(text).split(/\r?\n/)
  if (pieces.at(-1) === '') pieces.pop()
  const lines = pieces.map(piece => lineOf(piece, source))
  add(lines)
  return lines
}

/** The latest lines, oldest first; at least one if there is any. */
export function recent(count = 500): LogLine[] {
  return buffer.slice(-Math.max(1, Math.min(Math.floor(count) || 1, capacity)))
}

/** Forgets all lines. The next one has the number 1. */
export function empty(): void {
  buffer = []
  seq = 0
  untold = []
  tell({ type: 'cleared' })
}

function lineOf(value: unknown, source: LogSource): LogLine {
  // Cut generously before the search for tokens and exactly after it, so that no half token stays.
  const text = maskTokens(
    textOf(value)
      .slice(0, 4 * MAX_LINE_LENGTH)
      .replaceAll('\r', ''),
  )
  const shown = text.length > MAX_LINE_LENGTH ? text.slice(0, MAX_LINE_LENGTH) + CUT_MARK : text
  seq += 1
  return { seq, time: Date.now(), level: levelOf(shown), text: shown, source }
}

function levelOf(text: string): LogLevel {
  return LEVEL_RULES.find(([, pattern]) => pattern.test(text))?.[0] ?? 'info'
}

function textOf(value: unknown): string {
  return String(value ?? '')
}

function add(lines: readonly LogLine[]): void {
  if (lines.length === 0) return
  buffer = latest(buffer, lines)
  untold = latest(untold, lines)
  if (!pause) tellLines()
}

function latest(before: LogLine[], lines: readonly LogLine[]): LogLine[] {
  for (const line of lines) before.push(line)
  if (before.length > capacity) before.splice(0, before.length - capacity)
  return before
}

function tellLines(): void {
  pause = undefined
  if (untold.length === 0) return
  const lines = untold
  untold = []
  pause = setTimeout(tellLines, PORTION_MS).unref()
  for (let start = 0; start < lines.length; ) {
    const source = lines[start]?.source ?? 'game'
    const next = lines.findIndex((line, index) => index > start && line.source !== source)
    const end = next < 0 ? lines.length : next
    tell({ type: 'line', lines: lines.slice(start, end), source })
    start = end
  }
}

function tell(event: LogEvent): void {
  for (const listener of listeners) {
    try {
      listener(event)
    } catch {
      // One listener's failure is no reason to keep the line from the others.
    }
  }
}
