/** What the inspection of the running launcher shares with its phases and checks. */
import type { DesktopWindow, Inspector, Page } from '../../platform/index.js'
import type { PageId } from '../../shared/records/shell.js'

/** What a page script answered, by field. Scripts have no types: whoever reads a field tests it. */
// biome-ignore lint/suspicious/noExplicitAny: see above
export type Reading = Record<string, any>

/** What a page script gave, or why it gave nothing: `{ __timeout: true }` or `{ __error: text }`. */
export type Evaluate = (script: string, limitMs?: number) => Promise<unknown>
export type Pause = (ms: number) => Promise<void>

/** Filed whole in the report; only `problems` decides anything. */
export interface CheckResult {
  measured?: boolean
  problems: string[]
  [reading: string]: unknown
}

export interface ConsoleErrorEntry {
  /** What the inspection was doing when the message came. */
  page: string
  message: string
}

/** One picture on the disk. */
export interface ShotEntry {
  page: string
  [detail: string]: unknown
}

export interface ShotNote {
  page: string
  [detail: string]: unknown
}

/** What moves for ever and what is blurred, gathered page by page. */
export interface AnimationSummary {
  measured: boolean
  forever: unknown[]
  blurred: unknown[]
  problems: string[]
}

export interface Size {
  width: number
  height: number
}

export interface InspectionOptions {
  /** How long a page may settle that has no time of its own in `dwellByPage`. */
  dwellMs: number
  size: Size | null
  /** Folder for screenshots. */
  dir: string | null
  /** Theme ids, or one null: the theme that is on. */
  themes: (string | null)[]
  perTheme: boolean
  posterTheme: string
  shotsOnly: boolean
  hoverOnly: boolean
  /** File name of the one wallpaper to show. */
  wallpaper: string | null
  expectAdmin: boolean
}

/** In the order in which the keys are first set; printed behind `ok` and `failures`. */
export interface InspectionReport {
  pages: Record<string, Record<string, unknown>>
  errors: ConsoleErrorEntry[]
  shots: ShotEntry[]
  clickSummary: Record<string, unknown>
  [reading: string]: unknown
}

export interface InspectionRun {
  readonly window: DesktopWindow
  readonly contents: Page
  readonly options: InspectionOptions
  readonly report: InspectionReport
  /** Texts; a run without any has passed. */
  readonly failures: string[]
  /** Worth a look, but no failure. */
  readonly warnings: string[]
  readonly notes: ShotNote[]
  readonly animation: AnimationSummary
  readonly consoleErrors: ConsoleErrorEntry[]
  readonly evalInPage: Evaluate
  readonly pauseMs: Pause
  /** Attached by the hover pass. */
  connection: Inspector | null
  /** Stands beside every console error that comes from now on. */
  pageLabel: string
  /** The window's size before it was first changed. */
  launchSize?: Size
  /** What the walk visits, in order. */
  walkPages: readonly PageId[]
  /** Lets go of what the run holds; never fails. */
  cleanup(): Promise<void>
}

/** One step of the run; `end` leaves out all that follow. */
export type Phase = (run: InspectionRun) => Promise<'end' | undefined>
