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
} from '../../core/dom.js'
export * from './badge-tile.js'
export * from './controls.js'
export * from './display.js'
export * from './layout.js'
export * from './long-grid.js'
export { tipWhenCut } from './parts.js'
export * from './theme-cards.js'
