import type { DeepPartial } from '../../../shared/deep-partial.js'
import type { SettingsDocument } from '../../../shared/records/settings.js'
import type { Theme } from '../../../shared/themes.js'
import { THEMES, themeById } from '../../../shared/themes.js'
import { clamp } from './dom.js'
import { currentPalette, rgba, type WallpaperPalette } from './palette.js'

/** The colours that the launcher offers, with their names. */
const COLOUR_NAMES: Readonly<Record<string, string>> = {
  '#8cbbee': 'Blue',
  '#7fd3e0': 'Turquoise',
  '#7fdcb4': 'Mint',
  '#a5cf7a': 'Green',
  '#e3cf74': 'Yellow',
  '#f0b873': 'Amber',
  '#f0906f': 'Coral',
  '#f2a9b6': 'Pink',
  '#c3a9ee': 'Violet',
  '#c9d3de': 'Silver',
}
export const ACCENT_PRESETS: readonly string[] = Object.keys(COLOUR_NAMES)

/** The settings that affect the look. Missing ones use their default. */
export type LookSettings = DeepPartial<Pick<SettingsDocument, 'appearance' | 'performance'>>

export interface AppliedLook {
  theme: string
  motion: string
  opacity: number
  /** Pixels. */
  blur: number
  /** The accent colour from the wallpaper, if it is used. */
  palette: string | null
}

const DEFAULT_OPACITY = 0.55
const DEFAULT_RADIUS = 14
const WASH_ALPHA = 0.045

/** Writes the player's look to the document root, where every style sheet reads it. */
export function applyAppearance({ appearance = {}, performance = {} }: LookSettings = {}): AppliedLook {
  const { dataset, style } = document.documentElement
  const lowMemory = Boolean(performance.lowMemoryMode)

  const theme = themeById(appearance.theme).id
  const motion = appearance.motion ?? 'full'
  dataset.theme = theme
  dataset.motion = lowMemory && motion === 'full' ? 'reduced' : motion
  dataset.quality = lowMemory ? 'low' : (performance.animationQuality ?? 'high')
  dataset.cursor = lowMemory ? 'system' : (appearance.cursor ?? 'snow')
  dataset.font = appearance.displayFont === 'pixel' ? 'pixel' : 'grotesk'

  const palette = appearance.paletteFromWallpaper === false ? null : currentPalette()
  applyAccent(palette, appearance.accentMode === 'custom' ? appearance.accent : undefined)
  applyGradient(appearance.gradient ?? {})

  const opacity = clampNumber(appearance.glassOpacity, 0.15, 1, DEFAULT_OPACITY)
  const blur = lowMemory ? 0 : clampNumber(appearance.blur, 0, 40, 22)
  const radius = clampNumber(appearance.radius, 0, 26, DEFAULT_RADIUS)
  const grain = lowMemory ? 0 : clampNumber(appearance.grain, 0, 0.12, 0.035)
  style.setProperty('--glass-alpha', (opacity / DEFAULT_OPACITY).toFixed(3))
  style.setProperty('--blur-strength', `${Math.round(blur)}px`)
  style.setProperty('--radius-scale', (radius / DEFAULT_RADIUS).toFixed(3))
  style.setProperty('--radius', `${Math.round(radius * 0.92)}px`)
  style.setProperty('--grain-alpha', String(grain))
  style.setProperty('--vignette', String(clampNumber(appearance.vignette, 0, 1, 0.55)))
  style.setProperty('--wallpaper-alpha', String(clampNumber(appearance.wallpaperOpacity, 0.05, 1, 0.28)))

  return { theme, motion: dataset.motion, opacity, blur, palette: palette?.accent ?? null }
}

/** The wallpaper's colours come before the player's own, and those before the theme's. */
function applyAccent(palette: WallpaperPalette | null, custom: string | undefined): void {
  const { dataset, style } = document.documentElement
  const write = (name: string, value: string | undefined): void => {
    if (value) style.setProperty(name, value)
    else style.removeProperty(name)
  }
  const own = colour(custom)
  write('--accent', palette?.accent ?? own)
  write('--accent-2', palette?.accent2)
  write('--aurora', palette?.aurora)
  write('--palette-wash', palette ? rgba(palette.accent, WASH_ALPHA) : 'transparent')
  dataset.accent = palette ? 'from-wallpaper' : own ? 'custom' : 'from-theme'
  dataset.palette = palette ? 'on' : 'off'
}

/** Settings may come from a stranger's file, and a style can also name a picture to load. */
function colour(value: string | undefined): string | undefined {
  return value && CSS.supports('color', value) ? value : undefined
}

function applyGradient(gradient: NonNullable<NonNullable<LookSettings['appearance']>['gradient']>): void {
  const { dataset, style } = document.documentElement
  dataset.gradient = gradient.enabled === false ? 'off' : 'on'
  if (gradient.enabled === false) return
  style.setProperty('--gradient-from', colour(gradient.from) ?? '#2f6f8f')
  style.setProperty('--gradient-to', colour(gradient.to) ?? '#c98f77')
  style.setProperty('--gradient-angle', `${clampNumber(gradient.angle, -Infinity, Infinity, 135)}deg`)
  style.setProperty('--gradient-speed', `${Math.max(4, Number(gradient.speed) || 22)}s`)
}

export function currentThemeId(): string {
  return document.documentElement.dataset.theme ?? 'frost'
}

export function accentPresets(): readonly string[] {
  return ACCENT_PRESETS
}

/** A word for one of the colours above; any other keeps its code. */
export function colourName(colour: string): string {
  return COLOUR_NAMES[colour] ?? colour
}

export function themes(): readonly Theme[] {
  return THEMES
}

/** Some players edit the settings file by hand, so anything that isn't a number becomes the fallback. */
function clampNumber(value: unknown, low: number, high: number, fallback: number): number {
  return value !== null && Number.isFinite(Number(value)) ? clamp(value, low, high) : fallback
}
