import type { CrashAnalysis } from './crash.js'

export type LogLevel = 'error' | 'warn' | 'info' | 'debug'

/** Where a line comes from: the game's output, the launcher itself, or the game's log file. */
export type LogSource = 'game' | 'launcher' | 'file'

/** One line of game output. */
export interface LogLine {
  /** Counts from 1, and starts again when the log is cleared. */
  seq: number
  /** ms since the epoch. */
  time: number
  level: LogLevel
  text: string
  source: LogSource
}

export interface LogLineEvent {
  type: 'line'
  lines: LogLine[]
  source: LogSource
}

export interface LogClearedEvent {
  type: 'cleared'
}

/** All lines so far. The page may know some of them already, which it sees by `seq`. */
export interface LogBacklogEvent {
  type: 'backlog'
  lines: LogLine[]
}

/** Events of the log service for other services. */
export type LogEvent = LogLineEvent | LogClearedEvent

/** Events for the page. */
export type GameLogEvent = LogEvent | LogBacklogEvent

export type LogFileKind = 'game' | 'crash' | 'launcher'

export interface LogFileInfo {
  name: string
  path: string
  kind: LogFileKind
  /** Bytes. */
  size: number
  /** ms since the epoch. */
  modified: number
  crash: boolean
}

export interface LogReadResult {
  /** Null if the lines come from the live log. */
  file: LogFileInfo | null
  lines: string[]
  files: LogFileInfo[]
  /** Set if the instance has no log file yet. */
  live?: true
}

/** Facts about the instance, for the report that players share. */
export interface AnalysisMeta {
  launcherVersion: string
  instanceId: string
  instanceName: string
  version: string
  loader: string
  /** Number of enabled mods. */
  modCount: number
  /** The search for a broken mod has enough mods to choose from. */
  canSearch: boolean
}

export interface LogAnalysis extends CrashAnalysis {
  /** File name, or a label for the live log. */
  source: string
  /** Path of the file; missing for the live log. */
  file?: string
  /** When the game wrote it, in ms since the epoch. */
  at?: number
  meta: AnalysisMeta
}

export interface LogTailReply {
  tailing: true
  /** Path of the followed file. */
  file: string
}
