/** What each section of the settings page shows. */
import { backup } from './backup.js'
import { downloads, general, notifications, performance } from './compact.js'
import { shortcuts } from './shortcuts.js'

export type SectionBuilder = () => HTMLElement

/** By the id of the section. Each call reads the settings afresh and builds new elements. */
export const SECTION_BUILDERS: Readonly<Record<string, SectionBuilder>> = {
  general,
  performance,
  downloads,
  notifications,
  backup,
  shortcuts,
}
