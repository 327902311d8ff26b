import type { CrashAnalysis } from './crash.js'

export type LogLevel = 'error' | 'warn' | 'info' | 'debug'

/** Who wrote a line: the game's output, the launcher about the game, or the game's log file. */
export type LogSource = 'game' | 'launcher' | 'file'

/** One line of game output. */
export interface LogLine {
  /** Counts from 1, and starts over after the log was cleared. */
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

/** The lines buffered so far; some may have been sent before, `seq` tells. */
export interface LogBacklogEvent {
  type: 'backlog'
  lines: LogLine[]
}

/** What the log service tells its listeners. */
export type LogEvent = LogLineEvent | LogClearedEvent

/** What reaches the page. */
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
  /** Null when the lines are the buffered ones. */
  file: LogFileInfo | null
  lines: string[]
  files: LogFileInfo[]
  /** Present when the instance has no log file yet. */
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
}

export interface LogAnalysis extends CrashAnalysis {
  /** Base name of the file, or a label for the live log. */
  source: string
  /** Path of the file; absent when the live log was analysed. */
  file?: string
  meta: AnalysisMeta
}

export interface LogTailReply {
  tailing: true
  /** Path of the followed file. */
  file: string
}
