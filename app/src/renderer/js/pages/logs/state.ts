/** State that the parts of the log page share. Each visit starts with a new one. */
import type { BisectStatus } from '../../../../shared/records/bisect.js'
import type { LogAnalysis, LogFileInfo } from '../../../../shared/records/logs.js'
import type { LogBusLine } from '../../app/logbus.js'

/** Most lines that the page keeps and draws. */
export const MAX_RENDERED = 1500

export type LineFilter = 'all' | 'errors' | 'warnings' | 'other'

/** A line of the open file, or one that the game has just written. */
export type LineItem = LogBusLine | { readonly text: string }

export interface LogsPageState {
  /** Newest first. */
  files: readonly LogFileInfo[]
  /** Path of the open file; null in the live view. */
  active: string | null
  /** The player has opened it: otherwise it is only the newest, which may be older than the latest crash. */
  isChosen: boolean
  /** The lines before filter and search. */
  lines: readonly LineItem[]
  /** Why there are none, if it isn't because nothing was written. */
  blank: 'cleared' | 'unreadable' | null
  live: boolean
  /** While its end is visible, the line view keeps it visible. */
  following: boolean
  filter: LineFilter
  /** Lets the lines appear one after the other next time they are drawn. */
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
    blank: null,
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
