/*
 * Looks up themes and their particles by id, with one shared fallback.
 */
import { THEMES } from '../../../shared/defaults.js'
import type { Theme } from '../../../shared/records/settings.js'

const [DEFAULT_THEME] = THEMES

export function themeById(id?: string): Theme {
  const theme = THEMES.find(theme => theme.id === id) ?? DEFAULT_THEME
  // Only an empty list leads here: a missing or unknown id gets the first theme.
  if (!theme) throw new Error('The launcher has no themes.')
  return theme
}

export function particlesFor(id?: string): Theme['particles'] {
  return themeById(id).particles
}
