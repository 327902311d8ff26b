/** Shows the current wallpaper behind everything, and takes the window's colours from it. */

import type { WallpaperState } from '../../../shared/records/wallpaper.js'
import type { ComponentHandle } from '../app/context.js'
import { settings, store } from '../app/state.js'
import { applyAppearance, currentThemeId } from '../core/appearance.js'
import { paletteFor, setCurrentPalette, type WallpaperPalette } from '../core/palette.js'

/** Two layers on top of each other: a new picture fades in on the hidden one. */
const LAYERS = ['ambientWallpaperA', 'ambientWallpaperB'] as const

export interface WallpaperHandle extends ComponentHandle {
  /** Shows the current wallpaper. Calls during a change are combined into one more change. */
  refresh(): Promise<void>
  /** The picture's colours, or null if they aren't used. */
  palette(): WallpaperPalette | null
}

export function mount(): WallpaperHandle {
  const root = document.documentElement
  const layers = LAYERS.map(id => document.getElementById(id)).filter(layer => layer !== null)
  /** The picture that each layer shows. */
  const painted: (string | null)[] = layers.map(() => null)
  const preloaded = new Set<string>()
  let lit = 0
  let palette: WallpaperPalette | null = null
  let running = false
  let again = false

  async function refresh(): Promise<void> {
    if (running) {
      again = true
      return
    }
    running = true
    try {
      do {
        again = false
        const { wallpaper } = store.state
        const address = pickWallpaper(wallpaper)
        preload(wallpaper)
        await crossFadeTo(address)
        await applyPalette(address)
      } while (again)
    } finally {
      running = false
    }
  }

  /** Loads pictures early, so that the next change is immediate. */
  function preload(state: WallpaperState | null): void {
    for (const address of [state?.current, ...(state?.upcoming ?? [])]) {
      if (!address || preloaded.has(address)) continue
      preloaded.add(address)
      void loadImage(address, 'low')
    }
  }

  async function crossFadeTo(address: string | null): Promise<void> {
    const current = layers[lit]
    const next = layers[1 - lit]
    if (!current || !next) {
      if (address) root.style.setProperty('--wallpaper', cssUrl(address))
      return
    }
    if (painted[lit] === address) return
    if (!address) {
      current.dataset.active = 'false'
      next.dataset.active = 'false'
      next.style.removeProperty('background-image')
      painted[lit] = null
      return
    }
    if (!(await loadImage(address, 'high'))) return
    next.style.backgroundImage = cssUrl(address)
    painted[1 - lit] = address
    await new Promise(requestAnimationFrame)
    next.dataset.active = 'true'
    current.dataset.active = 'false'
    lit = 1 - lit
    root.style.setProperty('--wallpaper', cssUrl(address))
  }

  async function applyPalette(address: string | null): Promise<void> {
    const wanted = settings('appearance.paletteFromWallpaper') === true
    const theme = settings('appearance.theme') ?? currentThemeId()
    const before = palette
    palette = wanted && address ? await paletteFor(address, theme) : null
    setCurrentPalette(palette)
    if (palette !== before) applyAppearance(settings())
  }

  const unsubscribe = store.subscribe(['wallpaper', 'settings.appearance'], refresh)
  void refresh()
  return { destroy: unsubscribe, refresh, palette: () => palette }
}

/** The slideshow's picture, or else the one that the player has chosen. */
function pickWallpaper(state: WallpaperState | null): string | null {
  if (state?.enabled && state.current) return state.current
  return settings('appearance.staticWallpaper') || null
}

function loadImage(address: string, priority: 'high' | 'low'): Promise<boolean> {
  return new Promise(resolve => {
    const image = new Image()
    image.decoding = 'async'
    image.fetchPriority = priority
    image.onload = () => resolve(true)
    image.onerror = () => resolve(false)
    image.src = address
  })
}

function cssUrl(address: string): string {
  return `url(${JSON.stringify(address)})`
}
