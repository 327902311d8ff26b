/** Remembers the window’s size and position, the last page, and how often the launcher has started. */
import { type Rectangle, screens } from '../../platform/index.js'
import type { UiState, WindowBounds } from '../../shared/records/ui-state.js'
import { logger } from '../util/logger.js'
import { JsonStore, type StoreChange } from './json-store.js'
import { paths } from './paths.js'

export const DEFAULTS: Readonly<UiState> = {
  window: { width: 1220, height: 780, x: null, y: null, maximized: false },
  lastPage: 'home',
  lastSeenBadgeAt: 0,
  sessionCount: 0,
  lastSessionAt: 0,
  firstRunAt: 0,
  sidebarCollapsed: false,
  sidebarSections: {},
  homeLayout: 'standard',
  version: 1,
}

const PAGE_ID_LENGTH = 32
/** At least this much of the window's top left corner must be on a screen, so that the player can move it. */
const VISIBLE_CORNER = { width: 120, height: 80 }

const log = logger.scope('state')
let store: JsonStore<UiState> | undefined

/** Opens the file and counts this start of the launcher. */
export function init(): JsonStore<UiState> {
  store = new JsonStore<UiState>({
    file: paths.files.state,
    defaults: DEFAULTS,
    debounceMs: 500,
    onCorrupt: (backup, error) =>
      log.warn('The interface state could not be read and was reset', { reason: error.message, backup }),
  })
  const { firstRunAt, sessionCount } = store.load()
  const now = Date.now()
  store.patch({ firstRunAt: firstRunAt || now, sessionCount: sessionCount + 1, lastSessionAt: now })
  return store
}

/** The record itself, not a copy: don't change it. */
export function get(): UiState {
  return opened().data
}

/** The saved position and size. Without the position if it isn't on a connected screen any more. */
export function windowBounds(workAreas?: readonly Rectangle[]): WindowBounds {
  const bounds = get().window
  const { x, y } = bounds
  if (x === null || y === null) return bounds
  const areas = workAreas ?? screens.displays().map(display => display.workArea)
  const visible = areas.some(
    area =>
      x < area.x + area.width &&
      x + VISIBLE_CORNER.width > area.x &&
      y < area.y + area.height &&
      y + VISIBLE_CORNER.height > area.y,
  )
  return visible ? bounds : { ...bounds, x: null, y: null }
}

export function saveWindowBounds(bounds: Rectangle | null | undefined, maximized: boolean): void {
  if (!bounds) return
  opened().patch({
    window: {
      width: Math.round(bounds.width),
      height: Math.round(bounds.height),
      x: Math.round(bounds.x),
      y: Math.round(bounds.y),
      maximized,
    },
  })
}

export function setLastPage(page: unknown): void {
  if (typeof page === 'string' && page !== '') opened().patch({ lastPage: page.slice(0, PAGE_ID_LENGTH) })
}

/** Resets everything except the time of the first start. */
export function reset(): StoreChange<UiState> {
  return opened().replace({ firstRunAt: get().firstRunAt })
}

export function flush(): void {
  store?.flush()
}

function opened(): JsonStore<UiState> {
  if (!store) throw new Error('The interface state is not open yet.')
  return store
}
