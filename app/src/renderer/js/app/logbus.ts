/** The game's latest lines. They are kept while other pages are shown, so that the log page opens filled. */
import type { LogLevel } from '../../../shared/records/logs.js'

export interface LogBusLine {
  text: string
  level: LogLevel
  /** ms since the epoch. */
  at: number
  /** Line number since the window opened, from 1. */
  seq: number
}

export interface LogBusUpdate {
  /**
   * Number of the first new line, or null after the log was cleared. If very many lines came at the same time, that
   * line may already be gone.
   */
  from: number | null
  /** The buffer itself, oldest line first. Don't change it. */
  lines: readonly LogBusLine[]
}

/** The text is taken from the first of the three fields that is set. */
export interface LogInput {
  text?: unknown
  line?: unknown
  message?: unknown
  level?: LogLevel
  at?: number
}

type Listener = (update: LogBusUpdate) => void

export const DEFAULT_LIMIT = 4000
/** Smallest and largest number of lines that can be kept. */
const SMALLEST_LIMIT = 201
const LARGEST_LIMIT = 50_000
const TEXT_LIMIT = 8000 // characters

const listeners = new Set<Listener>()
let limit = DEFAULT_LIMIT
/** May exceed the limit by a quarter, so that the lines aren't moved for every new one. */
let lines: LogBusLine[] = []
let sequence = 0
let scheduled = false
let dirtyFrom: number | null = null

export function push(input: string | LogInput): void {
  pushMany([input])
}

export function pushMany(inputs: readonly (string | LogInput)[] = []): void {
  dirtyFrom ??= sequence + 1
  for (const input of inputs) lines.push(normalise(input))
  trim()
  schedule()
}

/** A copy of the last lines. */
export function recent(count = 500): LogBusLine[] {
  return count > 0 ? lines.slice(-Math.min(count, limit)) : []
}

export function size(): number {
  return Math.min(lines.length, limit)
}

/** Drops every line and notifies the listeners immediately. */
export function clear(): void {
  lines = []
  dirtyFrom = null
  tell({ from: null, lines })
}

/** Subscribes to new lines, delivered once per animation frame. Returns a function that unsubscribes. */
export function on(listener: Listener): () => void {
  listeners.add(listener)
  return () => {
    listeners.delete(listener)
  }
}

export function offAll(): void {
  listeners.clear()
}

export function configure({ maxLines }: { maxLines?: unknown } = {}): void {
  if (typeof maxLines === 'number' && Number.isFinite(maxLines) && Math.floor(maxLines) >= SMALLEST_LIMIT) {
    limit = Math.min(Math.floor(maxLines), LARGEST_LIMIT)
  }
  trim()
}

function normalise(input: string | LogInput): LogBusLine {
  sequence += 1
  if (typeof input === 'string') return { text: input, level: 'info', at: Date.now(), seq: sequence }
  const { text, line, message, level = 'info', at = Date.now() } = input
  return { text: String(text ?? line ?? message ?? '').slice(0, TEXT_LIMIT), level, at, seq: sequence }
}

function trim(): void {
  if (lines.length > 1.25 * limit) lines = lines.slice(-limit)
}

function schedule(): void {
  if (scheduled) return
  scheduled = true
  requestAnimationFrame(() => {
    scheduled = false
    const from = dirtyFrom
    dirtyFrom = null
    tell({ from, lines })
  })
}

function tell(update: LogBusUpdate): void {
  for (const listener of [...listeners]) {
    try {
      listener(update)
    } catch (error) {
      console.error('A listener of the game log failed', error)
    }
  }
}
