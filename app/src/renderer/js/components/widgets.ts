/**
 * The kit that pages and dialogs are built from. Every widget is a function from one options record to a
 * fresh element: it reports what the player did and never saves anything itself.
 */
export {
  el,
  esc,
  formatBytes,
  formatHours,
  formatRelative,
  icon,
} from '../core/dom.js'
export * from './widgets/badge-tile.js'
export * from './widgets/controls.js'
export * from './widgets/display.js'
export * from './widgets/layout.js'
export * from './widgets/long-grid.js'
export { tipWhenCut } from './widgets/parts.js'
export * from './widgets/theme-cards.js'
