import { appendFileSync, closeSync, mkdirSync, openSync, renameSync, rmSync, statSync } from 'node:fs'
import { dirname } from 'node:path'
import type { LogLevel } from '../../shared/records/logs.js'
import { messageOf } from './errors.js'

/** `silent` keeps no record at all. */
export type MinimumLevel = LogLevel | 'silent'

export interface LogRecord {
  /** 1 for the first record of a run; dropped records take no number. */
  seq: number
  /** Milliseconds since the epoch. */
  time: number
  level: LogLevel
  scope: string
  message: string
  /** A plain copy of the data passed in; missing if there was none. */
  meta?: unknown
  /** The line in the log file, without its line end. */
  line: string
}

export type ScopedLogger = Record<LogLevel, (message?: unknown, meta?: unknown) => void>

const WEIGHTS: Record<MinimumLevel, number> = { debug: 10, info: 20, warn: 30, error: 40, silent: 99 }
const RING_RECORDS = 2000
const ROTATE_BYTES = 2 * 1024 * 1024
const UNPRINTABLE = '[value could not be written]'

/** Keeps the latest records in memory and writes each to the log file. No method throws. */
export class Logger {
  #minimum: MinimumLevel = 'info'
  #path = ''
  #file: number | undefined
  #unwritten: string[] = []
  #writeFailed = false
  #ring: LogRecord[] = []
  #seq = 0
  readonly #subscribers = new Set<(record: LogRecord) => void>()

  /**
   * Opens the log file, after renaming one that has grown too large to `<file>.1`. Earlier records are
   * written to it, too.
   */
  init(file: string, level?: string): void {
    if (level !== undefined) this.setLevel(level)
    this.#path = file
    try {
      mkdirSync(dirname(file), { recursive: true })
      this.#rotate()
      this.#file = openSync(file, 'a')
      process.on('exit', this.#flush)
      for (const { line } of this.#ring) this.#write(line)
    } catch (error) {
      console.error(`The log file can't be opened, logging goes on without it: ${messageOf(error)}`)
    }
  }

  /** Unknown names don't change the level. */
  setLevel(name: string): void {
    if (isMinimumLevel(name)) this.#minimum = name
  }

  subscribe(callback: (record: LogRecord) => void): () => void {
    this.#subscribers.add(callback)
    return () => {
      this.#subscribers.delete(callback)
    }
  }

  scope(name: string): ScopedLogger {
    return {
      debug: (message, meta) => this.log('debug', name, message, meta),
      info: (message, meta) => this.log('info', name, message, meta),
      warn: (message, meta) => this.log('warn', name, message, meta),
      error: (message, meta) => this.log('error', name, message, meta),
    }
  }

  log(level: LogLevel, scope: string, message?: unknown, meta?: unknown): void {
    if (WEIGHTS[level] < WEIGHTS[this.#minimum]) return
    const time = Date.now()
    const text = printable(message)
    const json = meta === undefined ? undefined : jsonOf(meta)
    const suffix = json === undefined ? '' : ` ${typeof meta === 'string' ? meta : json}`
    const line = `${new Date(time).toISOString()} ${level.toUpperCase().padEnd(5)} [${scope}] ${text}${suffix}`
    this.#seq += 1
    const record: LogRecord = { seq: this.#seq, time, level, scope, message: text, line }
    if (json !== undefined) record.meta = json === UNPRINTABLE ? UNPRINTABLE : JSON.parse(json)

    this.#ring.push(record)
    if (this.#ring.length > RING_RECORDS) this.#ring.shift()
    this.#write(line)
    this.#echo(record)
    for (const subscriber of this.#subscribers) {
      try {
        subscriber(record)
      } catch {
        // Logging this failure could call the same listener for ever.
      }
    }
  }

  /** The latest `count` records, oldest first. */
  recent(count = 200): LogRecord[] {
    return this.#ring.slice(-count)
  }

  text(): string {
    return this.#ring.map(record => record.line).join('\n')
  }

  close(): void {
    if (this.#file === undefined) return
    this.#flush()
    process.off('exit', this.#flush)
    closeSync(this.#file)
    this.#file = undefined
  }

  #rotate(): void {
    try {
      if (statSync(this.#path).size < ROTATE_BYTES) return
      rmSync(`${this.#path}.1`, { force: true })
      renameSync(this.#path, `${this.#path}.1`)
    } catch {
      // There is no file yet, or it can't be renamed: then the log continues in the old file.
    }
  }

  /** Lines from one turn of the event loop are written together. */
  #write(line: string): void {
    if (this.#file === undefined) return
    if (this.#unwritten.length === 0) setImmediate(this.#flush)
    this.#unwritten.push(`${line}\n`)
  }

  /** Also runs when the process exits, so that the last lines before a crash reach the file. */
  readonly #flush = (): void => {
    if (this.#file === undefined || this.#unwritten.length === 0) return
    const text = this.#unwritten.join('')
    this.#unwritten = []
    try {
      appendFileSync(this.#file, text)
      this.#writeFailed = false
    } catch (error) {
      if (!this.#writeFailed) console.error(`The log file can't be written: ${messageOf(error)}`)
      this.#writeFailed = true
    }
  }

  #echo({ level, line }: LogRecord): void {
    if (level !== 'error' && this.#minimum !== 'debug') return
    const terminal = level === 'error' || level === 'warn' ? process.stderr : process.stdout
    // The terminal may be closed while the launcher is running. Without a listener, the next line would then
    // end the launcher.
    if (terminal.listenerCount('error') === 0) terminal.on('error', () => {})
    if (level === 'error') console.error(line)
    else if (level === 'warn') console.warn(line)
    else console.log(line)
  }
}

export const logger = new Logger()

function isMinimumLevel(name: string): name is MinimumLevel {
  return Object.hasOwn(WEIGHTS, name)
}

function printable(value: unknown): string {
  try {
    return String(value ?? '')
  } catch {
    return UNPRINTABLE
  }
}

/** Compact JSON, or a placeholder for what JSON can't hold. */
function jsonOf(value: unknown): string {
  try {
    return JSON.stringify(value) ?? UNPRINTABLE
  } catch {
    return UNPRINTABLE
  }
}
