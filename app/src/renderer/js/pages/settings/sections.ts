/** What each section of the settings page shows. */
import { accounts } from './accounts.js'
import { advanced } from './advanced.js'
import { appearance } from './appearance.js'
import { backup } from './backup.js'
import { developer } from './developer.js'
import { downloads } from './downloads.js'
import { game } from './game.js'
import { general } from './general.js'
import { java } from './java.js'
import { notifications } from './notifications.js'
import { performance } from './performance.js'
import { privacy } from './privacy.js'
import { serverModsSection } from './server-mods.js'
import { shortcuts } from './shortcuts.js'

export type SectionBuilder = () => HTMLElement

/** Builders by section id. Each call reads the current settings and builds new elements. */
export const SECTION_BUILDERS: Readonly<Record<string, SectionBuilder>> = {
  launcher: serverModsSection,
  general,
  appearance,
  minecraft: game,
  java,
  accounts,
  performance,
  downloads,
  notifications,
  advanced,
  privacy,
  developer,
  backup,
  shortcuts,
}
