export interface WindowBounds {
  width: number
  height: number
  /** Null if the system should choose the window's position. */
  x: number | null
  y: number | null
  maximized: boolean
}

/** What the launcher remembers about its interface. Times are in ms since the epoch. */
export interface UiState {
  window: WindowBounds
  lastPage: string
  lastSeenBadgeAt: number
  sessionCount: number
  lastSessionAt: number
  firstRunAt: number
  sidebarCollapsed: boolean
  /** Whether each group of the sidebar is open. */
  sidebarSections: Record<string, boolean>
  homeLayout: string
  version: number
}
