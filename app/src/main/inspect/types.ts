/** Types that the inspection shares with its phases and checks. */
import type { DesktopWindow, Inspector, Page } from '../../platform/index.js'
import type { PageId } from '../../shared/records/shell.js'

/** The result of a page script, by field. Scripts have no types, so every field has to be checked when it is read. */
// biome-ignore lint/suspicious/noExplicitAny: see above
export type Reading = Record<string, any>

/** The result of a page script, or why there is none: `{ __timeout: true }` or `{ __error: text }`. */
export type Evaluate = (script: string, limitMs?: number) => Promise<unknown>
export type Pause = (ms: number) => Promise<void>

/** Printed in full in the report, but only `problems` count as failures. */
export interface CheckResult {
  measured?: boolean
  problems: string[]
  [reading: string]: unknown
}

export interface ConsoleErrorEntry {
  /** What the inspection was doing when the message appeared. */
  page: string
  message: string
}

/** A saved picture. */
export interface ShotEntry {
  page: string
  [detail: string]: unknown
}

export interface ShotNote {
  page: string
  [detail: string]: unknown
}

/** Endless animations and blurred elements, collected from all pages. */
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
  /** How long to wait on a page that has no time of its own in `dwellByPage`. */
  dwellMs: number
  size: Size | null
  /** Folder for screenshots. */
  dir: string | null
  /** Ids of themes. A single null stands for the current theme. */
  themes: (string | null)[]
  perTheme: boolean
  posterTheme: string
  shotsOnly: boolean
  hoverOnly: boolean
  /** File name of the only wallpaper to show. */
  wallpaper: string | null
  expectAdmin: boolean
}

/** Printed after `ok` and `failures`, in the order in which the keys were set. */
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
  /** The run has passed if this list stays empty. */
  readonly failures: string[]
  /** Worth a look, but not failures. */
  readonly warnings: string[]
  readonly notes: ShotNote[]
  readonly animation: AnimationSummary
  readonly consoleErrors: ConsoleErrorEntry[]
  readonly evalInPage: Evaluate
  readonly pauseMs: Pause
  /** Attached in the hover phase. */
  connection: Inspector | null
  /** Added to every console error from now on. */
  pageLabel: string
  /** The window's size before it was first changed. */
  launchSize?: Size
  /** The pages to visit, in order. */
  walkPages: readonly PageId[]
  /** Releases everything that the run uses. Never rejects. */
  cleanup(): Promise<void>
}

/** A step of the run. `end` skips all later ones. */
export type Phase = (run: InspectionRun) => Promise<'end' | undefined>
