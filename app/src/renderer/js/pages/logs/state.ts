/** What the parts of the log page share. It is made anew at every visit. */
import type { BisectStatus } from '../../../../shared/records/bisect.js'
import type { LogAnalysis, LogFileInfo } from '../../../../shared/records/logs.js'
import type { LogBusLine } from '../../app/logbus.js'

/** The most lines that the page keeps and draws. */
export const MAX_RENDERED = 1500

export type LineFilter = 'all' | 'errors' | 'warnings' | 'other'

/** A line of the open file, or one that the game has just written. */
export type LineItem = LogBusLine | { readonly text: string }

export interface LogsPageState {
  /** The newest first. */
  files: readonly LogFileInfo[]
  /** Path of the open file; null in the live view. */
  active: string | null
  /** The player has opened it: otherwise it is only the newest, which may be older than the latest crash. */
  isChosen: boolean
  /** What the line view shows, before filter and search. */
  lines: readonly LineItem[]
  live: boolean
  /** The line view stays at its end while that is on show. */
  following: boolean
  filter: LineFilter
  /** The next drawing lets the lines appear one after the other. */
  animateNext: boolean
  query: string
  analysis: LogAnalysis | null
  analysing: boolean
  bisect: BisectStatus | null
}

export function initialState(bisect: BisectStatus | null): LogsPageState {
  return {
    files: [],
    active: null,
    isChosen: false,
    lines: [],
    live: false,
    following: true,
    filter: 'all',
    animateNext: false,
    query: '',
    analysis: null,
    analysing: false,
    bisect,
  }
}
