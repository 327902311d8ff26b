/** The latest lines of the game's output, kept in memory for the live view. */
import { SETTINGS_DEFAULTS } from '../../../shared/defaults.js'
import type { LogEvent, LogLevel, LogLine, LogSource } from '../../../shared/records/logs.js'
import { Listeners } from '../../util/listeners.js'
import { maskTokens } from '../../util/mask-tokens.js'

const DEFAULT_CAPACITY = SETTINGS_DEFAULTS.advanced.gameLogBuffer
const MAX_LINE_LENGTH = 4000
const CUT_MARK = ' … [cut]'

/** The first rule that matches decides. */
const LEVEL_RULES: readonly [LogLevel, RegExp][] = [
  ['error', /\b(?:ERROR|FATAL|SEVERE)\b|\/ERROR\]|Exception in thread/],
  ['warn', /\bWARN(?:ING)?\b|\/WARN\]/],
  ['debug', /\bDEBUG\b|\/DEBUG\]|TRACE/],
]

const listeners = new Listeners<LogEvent>('logs')
let capacity = DEFAULT_CAPACITY
/** Grows to a quarter above the capacity before it is cut, because cutting at every line would be slow. */
let buffer: LogLine[] = []
let seq = 0
/** The instance whose game has written the lines. The game of an earlier launcher has no known owner. */
let owner: string | undefined

/** The number of lines to keep. Anything but a positive number sets the default. */
export function setCapacity(lines: unknown): void {
  const wanted = typeof lines === 'number' ? Math.floor(lines) : 0
  capacity = wanted > 0 ? wanted : DEFAULT_CAPACITY
}

export const on = listeners.add

/** Adds one line, with sign-in tokens masked. */
export function pushGameLine(line: unknown, source: LogSource = 'game'): LogLine {
  const stored = lineOf(withoutReturns(line), source, Date.now())
  add([stored], source)
  return stored
}

/**
 * Adds every line of a text, and notifies the listeners once. The last piece counts as a line even without a
 * line end, so pass output that arrives in chunks through a `LineDecoder` first.
 */
export function pushLines(text: unknown, source: LogSource = 'game'): LogLine[] {
  const pieces = withoutReturns(text).split('\n')
  if (pieces.at(-1) === '') pieces.pop()
  const time = Date.now()
  const lines = pieces.map(piece => lineOf(piece, source, time))
  add(lines, source)
  return lines
}

/** The latest lines, oldest first. Returns at least one line if there is any. */
export function recent(count = 500): LogLine[] {
  return buffer.slice(-Math.max(1, Math.min(Math.floor(count) || 1, capacity)))
}

/** The latest lines, but none if another instance's game has written them. */
export function recentOf(instanceId: string, count: number): LogLine[] {
  return owner === undefined || owner === instanceId ? recent(count) : []
}

export function setOwner(instanceId: string): void {
  owner = instanceId
}

/** Deletes all lines. The next one is number 1 again. */
export function empty(): void {
  buffer = []
  seq = 0
  listeners.emit({ type: 'cleared' })
}

function lineOf(whole: string, source: LogSource, time: number): LogLine {
  // Cut roughly before the search for tokens and exactly after it, so that no half token stays.
  const text = maskTokens(whole.slice(0, 4 * MAX_LINE_LENGTH))
  const shown = text.length > MAX_LINE_LENGTH ? text.slice(0, MAX_LINE_LENGTH) + CUT_MARK : text
  seq += 1
  return { seq, time, level: levelOf(shown), text: shown, source }
}

function levelOf(text: string): LogLevel {
  return LEVEL_RULES.find(([, pattern]) => pattern.test(text))?.[0] ?? 'info'
}

function withoutReturns(value: unknown): string {
  return String(value ?? '').replaceAll('\r', '')
}

function add(lines: LogLine[], source: LogSource): void {
  for (const line of lines) buffer.push(line)
  if (buffer.length > 1.25 * capacity) buffer = buffer.slice(-capacity)
  if (lines.length > 0) listeners.emit({ type: 'line', lines: lines.slice(-capacity), source })
}
