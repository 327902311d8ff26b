import type { Theme } from '../../../shared/records/settings.js'

export type ThemeRecord = Readonly<Omit<Theme, 'season'>>

const FROST: ThemeRecord = {
  id: 'frost',
  label: 'Frost',
  kind: 'dark',
  blurb: 'Blue hour, one lamp lit',
  swatch: ['#0b1220', '#8cbbee', '#ffd9a3'],
  particles: 'flakes',
}

/** In the order in which the player sees them. The first is the default. */
export const THEMES: readonly ThemeRecord[] = [
  FROST,
  {
    id: 'aurora',
    label: 'Aurora',
    kind: 'dark',
    blurb: 'Green light over a long night',
    swatch: ['#07151a', '#7fdcb4', '#8fbdf0'],
    particles: 'motes',
  },
  {
    id: 'dusk',
    label: 'Dusk',
    kind: 'dark',
    blurb: 'Pink sky over blue snow',
    swatch: ['#131526', '#f2a9b6', '#9dbcf2'],
    particles: 'flakes',
  },
  {
    id: 'midnight',
    label: 'Midnight',
    kind: 'dark',
    blurb: 'Nearly black, for tired eyes',
    swatch: ['#060708', '#93a7bd', '#f3f5f7'],
    particles: 'motes',
  },
  {
    id: 'autumn',
    label: 'Autumn',
    kind: 'dark',
    blurb: 'Rust, rowan and a low sun',
    swatch: ['#17100e', '#f0a86b', '#d8c373'],
    particles: 'leaves',
  },
  {
    id: 'daylight',
    label: 'Daylight',
    kind: 'light',
    blurb: 'Clear sky on fresh snow',
    swatch: ['#eef2f9', '#1f66b5', '#ffd68f'],
    particles: 'flakes',
  },
  {
    id: 'meadow',
    label: 'Meadow',
    kind: 'light',
    blurb: 'Rye paper and June green',
    swatch: ['#f2f0e4', '#35703a', '#a3541c'],
    particles: 'motes',
  },
]

/** Memory offered for an instance with one click, in MB. */
export const RAM_PRESETS: readonly number[] = [2048, 4096, 6144, 8192, 12288, 16384]

export function themeById(id?: string): ThemeRecord {
  return THEMES.find(theme => theme.id === id) ?? FROST
}

export function particlesFor(id?: string): ThemeRecord['particles'] {
  return themeById(id).particles
}
