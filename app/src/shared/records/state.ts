export interface WindowBounds {
  width: number
  height: number
  /** Null lets the system place the window. */
  x: number | null
  y: number | null
  maximized: boolean
}

/** What the launcher remembers about its own interface between runs. Times are in ms since the epoch. */
export interface UiState {
  window: WindowBounds
  lastPage: string
  lastSeenBadgeAt: number
  sessionCount: number
  lastSessionAt: number
  firstRunAt: number
  sidebarCollapsed: boolean
  /** Which groups of the sidebar stand open. */
  sidebarSections: Record<string, boolean>
  homeLayout: string
  version: number
}
