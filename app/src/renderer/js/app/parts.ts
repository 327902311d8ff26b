/** The parts of the window besides its pages. What is missing here is skipped. */
import { mount as ambient } from '../components/ambient/index.js'
import { mount as assistant } from '../components/assistant.js'
import * as palette from '../components/command-palette.js'
import { mount as cursorTrail } from '../components/cursor-trail.js'
import { mount as dropzone } from '../components/dropzone.js'
import * as notifications from '../components/notifications.js'
import { mount as sidebar } from '../components/sidebar/index.js'
import { mount as titlebar } from '../components/titlebar.js'
import { mount as wallpaper } from '../components/wallpaper.js'
import type { CommandPalette, ComponentHandle, Context, NotificationCentre } from './context.js'
import { installShortcuts } from './shortcuts.js'

/**
 * For parts that are built into an element which the caller provides.
 */
type MountIn = (container: HTMLElement, context: Context) => ComponentHandle
/**
 * These get no container, only the context.
 */
type Mount = (context: Context) => ComponentHandle

/**
 * Every part is optional, so callers have to check for it before they use it.
 */
export interface Parts {
  titlebar?: MountIn
  sidebar?: MountIn
  notifications?: NotificationCentre
  /**
   * `layer` may be null, so `init` has to cope without one. Its result is `unknown`, so callers
   * can't rely on it.
   */
  palette?: CommandPalette & { init(layer: HTMLElement | null, context: Context): unknown }
  /** Catches files that are dropped anywhere on the window. */
  dropzone?: Mount
  assistant?: Mount
  wallpaper?: Mount
  ambient?: Mount
  cursorTrail?: Mount
  installShortcuts?: (context: Context) => () => void
}

/**
 * `notifications` and `palette` are whole modules, so their exports must fit the types above. The
 * annotation keeps each entry optional for importers, even though all are set here.
 */
export const parts: Parts = {
  titlebar,
  sidebar,
  notifications,
  palette,
  dropzone,
  assistant,
  wallpaper,
  ambient,
  cursorTrail,
  installShortcuts,
}
