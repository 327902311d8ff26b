/** The themes to choose from. Their colours are in `renderer/styles/themes.css`. */

export type ThemeId = 'frost' | 'aurora' | 'dusk' | 'midnight' | 'autumn' | 'daylight' | 'meadow'

export interface Theme {
  id: ThemeId
  label: string
  kind: 'dark' | 'light'
  blurb: string
  /** Three preview colours. */
  swatch: readonly [string, string, string]
  particles: 'flakes' | 'motes' | 'leaves'
  season: 'winter' | 'autumn' | null
}

/** The first theme is the default one. */
export const THEMES: readonly Theme[] = [
  {
    id: 'frost',
    label: 'Frost',
    kind: 'dark',
    blurb: 'Blue hour, one lamp lit',
    swatch: ['#0b1220', '#8cbbee', '#ffd9a3'],
    particles: 'flakes',
    season: 'winter',
  },
  {
    id: 'aurora',
    label: 'Aurora',
    kind: 'dark',
    blurb: 'Green light over a long night',
    swatch: ['#07151a', '#7fdcb4', '#8fbdf0'],
    particles: 'motes',
    season: null,
  },
  {
    id: 'dusk',
    label: 'Dusk',
    kind: 'dark',
    blurb: 'Pink sky over blue snow',
    swatch: ['#131526', '#f2a9b6', '#9dbcf2'],
    particles: 'flakes',
    season: null,
  },
  {
    id: 'midnight',
    label: 'Midnight',
    kind: 'dark',
    blurb: 'Nearly black, for tired eyes',
    swatch: ['#060708', '#93a7bd', '#f3f5f7'],
    particles: 'motes',
    season: null,
  },
  {
    id: 'autumn',
    label: 'Autumn',
    kind: 'dark',
    blurb: 'Rust, rowan and a low sun',
    swatch: ['#17100e', '#f0a86b', '#d8c373'],
    particles: 'leaves',
    season: 'autumn',
  },
  {
    id: 'daylight',
    label: 'Daylight',
    kind: 'light',
    blurb: 'Clear sky on fresh snow',
    swatch: ['#eef2f9', '#1f66b5', '#ffd68f'],
    particles: 'flakes',
    season: null,
  },
  {
    id: 'meadow',
    label: 'Meadow',
    kind: 'light',
    blurb: 'Rye paper and June green',
    swatch: ['#f2f0e4', '#35703a', '#a3541c'],
    particles: 'motes',
    season: null,
  },
]

const [DEFAULT_THEME] = THEMES

export function themeById(id?: string): Theme {
  const theme = THEMES.find(theme => theme.id === id) ?? DEFAULT_THEME
  if (!theme) throw new Error('The launcher has no themes.')
  return theme
}

export function particlesFor(id?: string): Theme['particles'] {
  return themeById(id).particles
}
