/*
 * Turns a picture into two accent colours, a swatch and a background that suit a dark or light
 * theme. `paletteFor` answers from a cache or has the picture shrunk to a small square, whose
 * pixels `paletteOf` sorts into hue buckets. Only the hues come from the picture: saturation and
 * starting lightness come from the tone, and the lightness then moves until the contrast suffices.
 * The current palette is separate state: `paletteFor` doesn't touch it, so a caller passes its
 * result to `setCurrentPalette`, which tells the listeners.
 */
import { themeById } from '../../../shared/themes.js'

export interface WallpaperPalette {
  /** The picture's main hue, adjusted until it is readable. */
  accent: string
  /** Colour of a second, clearly different hue. */
  accent2: string
  /** Hue of `accent`, in degrees. */
  hue: number
  /**
   * Both accents, then a variant of the first that is darker for a dark tone and lighter for a
   * light one.
   */
  swatch: readonly [string, string, string]
  /** A background of two gradients in both accents. */
  aurora: string
  source: 'wallpaper'
}

export type Rgb = readonly [red: number, green: number, blue: number]
export type Hsl = readonly [hue: number, saturation: number, lightness: number]
export type Tone = 'dark' | 'light'

const SAMPLE = 64 // px, side length of the square that the picture is reduced to
const HUE_BUCKETS = 36
const BUCKET_WIDTH = 360 / HUE_BUCKETS
const MIN_SATURATION = 0.14
const MIN_ALPHA = 200
/**
 * Buckets are 10 degrees wide, so the runner-up could otherwise be nearly the same hue as the
 * first.
 */
const MIN_HUE_GAP = 35 // degrees
const MIN_CONTRAST = 3
const CACHE_SIZE = 24

/**
 * Starting values for `tune`. `second` is the lightness of the second accent, and `background` is
 * what the contrast is measured against.
 */
const TONE: Readonly<
  Record<Tone, { lightness: number; saturation: number; second: number; background: Rgb }>
> = {
  dark: { lightness: 0.72, saturation: 0.66, second: 0.68, background: [11, 18, 32] },
  light: { lightness: 0.44, saturation: 0.78, second: 0.52, background: [238, 242, 249] },
}

/**
 * Null is a stored answer too, for a picture without strong colours or one that failed to load, so
 * neither is tried again until the cache is emptied.
 */
const cache = new Map<string, WallpaperPalette | null>()
const listeners = new Set<(palette: WallpaperPalette | null) => void>()
let current: WallpaperPalette | null = null

// ---------------------------------------------------------------- the current palette

/** The colours of a picture for a theme, or null if it has no strong colours or can't be read. */
export async function paletteFor(address: string, themeId = 'frost'): Promise<WallpaperPalette | null> {
  if (!address) return null
  // The theme belongs in the key because its tone changes the colours made from the same picture.
  const key = `${themeId}|${address}`
  const known = cache.get(key)
  if (known !== undefined) return known
  const palette = await extract(address, themeById(themeId).kind).catch(() => null)
  // Clears before storing, so the newest palette survives.
  if (cache.size > CACHE_SIZE) cache.clear()
  cache.set(key, palette)
  return palette
}

export function setCurrentPalette(palette: WallpaperPalette | null): void {
  current = palette
  // The copy lets listeners subscribe or unsubscribe meanwhile; one added during the loop first
  // hears of the next change.
  for (const listener of [...listeners]) {
    try {
      listener(palette)
    } catch {
      // One failing listener must not stop the others.
    }
  }
}

export function currentPalette(): WallpaperPalette | null {
  return current
}

/**
 * Doesn't call the listener with the present palette; read `currentPalette` for that. The returned
 * function unsubscribes.
 */
export function onPaletteChange(listener: (palette: WallpaperPalette | null) => void): () => void {
  listeners.add(listener)
  return () => {
    listeners.delete(listener)
  }
}

// ---------------------------------------------------------------- from picture to colours

async function extract(address: string, tone: Tone): Promise<WallpaperPalette | null> {
  // Unlike an image element's picture, this one isn't decoded in the page's own thread.
  const image = await createImageBitmap(await (await fetch(address)).blob())
  const canvas = document.createElement('canvas')
  canvas.width = SAMPLE
  canvas.height = SAMPLE
  const context = canvas.getContext('2d', { willReadFrequently: true })
  if (!context) return null
  // The larger ratio fills the whole square and crops the overhang evenly. A picture of 1920 ×
  // 1080 becomes about 114 × 64 and loses about 25 px on the left and right.
  const scale = Math.max(SAMPLE / image.width, SAMPLE / image.height)
  const width = image.width * scale
  const height = image.height * scale
  context.drawImage(image, (SAMPLE - width) / 2, (SAMPLE - height) / 2, width, height)
  // Frees the bitmap's memory, so it has to come after its size has been read and it has been
  // drawn.
  image.close()
  return paletteOf(context.getImageData(0, 0, SAMPLE, SAMPLE).data, tone)
}

/** Weighs the hues of RGBA pixels by how colourful they are. */
export function paletteOf(pixels: ArrayLike<number>, tone: Tone): WallpaperPalette | null {
  const hues = dominantHues(pixels)
  const hue = hues[0]
  if (hue === undefined) return null
  // Takes the heaviest hue that is far enough away. If there is none, it turns the first by 148
  // degrees: 300 gives 88.
  const second = hues.find(other => hueDistance(other, hue) >= MIN_HUE_GAP) ?? (hue + 148) % 360
  const { lightness, saturation, second: secondLightness } = TONE[tone]
  const accent = tune(hue, lightness, saturation, tone)
  const accent2 = tune(second, secondLightness, saturation * 0.78, tone)
  return {
    accent,
    accent2,
    hue: Math.round(hue),
    swatch: [accent, accent2, accentMix(accent, tone)],
    aurora: auroraFor(accent, accent2, tone),
    source: 'wallpaper',
  }
}

interface Bucket {
  weight: number
  sin: number
  cos: number
}

/** The mean hue of every group of colourful pixels, most frequent first. */
function dominantHues(pixels: ArrayLike<number>): number[] {
  const buckets: Bucket[] = Array.from({ length: HUE_BUCKETS }, () => ({ weight: 0, sin: 0, cos: 0 }))
  for (let at = 0; at + 3 < pixels.length; at += 4) {
    if (Number(pixels[at + 3]) < MIN_ALPHA) continue
    const [hue, saturation, lightness] = rgbToHsl(
      Number(pixels[at]),
      Number(pixels[at + 1]),
      Number(pixels[at + 2]),
    )
    // Greys and almost black or white pixels have hues that say little about the picture.
    if (saturation < MIN_SATURATION || lightness < 0.06 || lightness > 0.96) continue
    // The upper limit keeps a hue that rounds up to 360 in the last bucket, as 360 / 10 would be
    // index 36.
    const bucket = buckets[Math.min(HUE_BUCKETS - 1, Math.floor(hue / BUCKET_WIDTH))]
    if (!bucket) continue
    // Squaring lets small vivid areas beat large dull ones: a saturation of 0.8 weighs 16 times as
    // much as 0.2.
    const weight = saturation ** 2
    const angle = (hue * Math.PI) / 180
    bucket.weight += weight
    bucket.sin += Math.sin(angle) * weight
    bucket.cos += Math.cos(angle) * weight
  }
  return buckets
    .map((bucket, index) => ({ weight: bucket.weight, hue: meanHue(bucket, index) }))
    .filter(entry => entry.weight > 0)
    .sort((a, b) => b.weight - a.weight)
    .map(entry => entry.hue)
}

function meanHue({ sin, cos }: Bucket, index: number): number {
  // An empty bucket has no direction, so its middle stands in; `dominantHues` then drops it for
  // its zero weight.
  if (sin === 0 && cos === 0) return (index + 0.5) * BUCKET_WIDTH
  // `atan2` gives -180 to 180 degrees, and the turn makes -90 into 270.
  return ((Math.atan2(sin, cos) * 180) / Math.PI + 360) % 360
}

/** Moves the lightness until the colour stands out from the theme's background. */
function tune(hue: number, start: number, saturation: number, tone: Tone): string {
  // Light themes need darker colours and dark themes lighter ones.
  const step = tone === 'light' ? -0.02 : 0.02
  let lightness = start
  let colour = hslToRgb(hue, saturation, lightness)
  for (let steps = 0; steps < 24 && contrastRatio(colour, TONE[tone].background) < MIN_CONTRAST; steps += 1) {
    lightness += step
    // Stops before mixing the colour again, so the last one within the limits is kept even if its
    // contrast is still too low.
    if (lightness <= 0.12 || lightness >= 0.92) break
    colour = hslToRgb(hue, saturation, lightness)
  }
  return rgbToHex(...colour)
}

function accentMix(accent: string, tone: Tone): string {
  const [hue, saturation, lightness] = rgbToHsl(...hexToRgb(accent))
  const moved = tone === 'light' ? lightness + 0.22 : Math.max(0.08, lightness - 0.24)
  return rgbToHex(...hslToRgb(hue, Math.min(1, saturation * 0.85), moved))
}

function auroraFor(accent: string, accent2: string, tone: Tone): string {
  const [first, second] = tone === 'light' ? [0.14, 0.1] : [0.2, 0.16]
  return [
    `radial-gradient(70% 60% at 82% 4%, ${rgba(accent, first)}, transparent 70%)`,
    `radial-gradient(60% 55% at 8% 96%, ${rgba(accent2, second)}, transparent 70%)`,
  ].join(', ')
}

// ---------------------------------------------------------------- colours

export function rgbToHsl(red: number, green: number, blue: number): Hsl {
  const [r, g, b] = [red / 255, green / 255, blue / 255]
  const max = Math.max(r, g, b)
  const min = Math.min(r, g, b)
  const lightness = (max + min) / 2
  const difference = max - min
  // Greys have no hue, and the divisions below would be by zero.
  if (difference === 0) return [0, 0, lightness]
  const saturation = difference / (lightness > 0.5 ? 2 - max - min : max + min)
  // Adding 6 keeps reds that lean towards blue positive: 255, 0, 51 gives 60 × 5.8 = 348 rather
  // than -12.
  if (max === r) return [60 * ((g - b) / difference + (g < b ? 6 : 0)), saturation, lightness]
  if (max === g) return [60 * ((b - r) / difference + 2), saturation, lightness]
  return [60 * ((r - g) / difference + 4), saturation, lightness]
}

export function hslToRgb(hue: number, saturation: number, lightness: number): Rgb {
  // The second remainder is for negative hues: -30 becomes 330.
  const turned = ((hue % 360) + 360) % 360
  const chroma = (1 - Math.abs(2 * lightness - 1)) * saturation
  const x = chroma * (1 - Math.abs(((turned / 60) % 2) - 1))
  const sectors: readonly Rgb[] = [
    [chroma, x, 0],
    [x, chroma, 0],
    [0, chroma, x],
    [0, x, chroma],
    [x, 0, chroma],
    [chroma, 0, x],
  ]
  // Hue 210 with saturation and lightness 0.5 has chroma 0.5 and x 0.25. Sector 3 gives 0, 0.25,
  // 0.5, and the base of 0.25 lifts that to 64, 128, 191.
  const [r, g, b] = sectors[Math.min(5, Math.floor(turned / 60))] ?? [0, 0, 0]
  const base = lightness - chroma / 2
  return [Math.round((r + base) * 255), Math.round((g + base) * 255), Math.round((b + base) * 255)]
}

/** As defined by the WCAG, from 1 to 21. */
export function contrastRatio(first: Rgb, second: Rgb): number {
  const [a, b] = [luminance(first), luminance(second)]
  // The order of the colours doesn't matter. White on black gives 1.05 / 0.05 = 21.
  return (Math.max(a, b) + 0.05) / (Math.min(a, b) + 0.05)
}

function luminance([red, green, blue]: Rgb): number {
  // Undoes the sRGB curve, since luminance adds up light and not stored channel values.
  const linear = (channel: number): number => {
    const value = channel / 255
    return value <= 0.03928 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4
  }
  return 0.2126 * linear(red) + 0.7152 * linear(green) + 0.0722 * linear(blue)
}

/** In degrees around the circle, 0 to 180. */
export function hueDistance(first: number, second: number): number {
  const difference = Math.abs(first - second) % 360
  // Takes the shorter way round: 350 and 10 are 20 apart, not 340.
  return difference > 180 ? 360 - difference : difference
}

/**
 * Expects whole numbers from 0 to 255, as `hslToRgb` returns them. The padding turns 10 into `0a`.
 */
export function rgbToHex(red: number, green: number, blue: number): string {
  return `#${[red, green, blue].map(channel => channel.toString(16).padStart(2, '0')).join('')}`
}

/** Takes short and long forms; what can't be read counts as 0. */
export function hexToRgb(colour: unknown): Rgb {
  const digits = String(colour).replace('#', '')
  // Doubles each digit of a short form, so `abc` becomes `aabbcc`. Digits after the sixth are
  // ignored.
  const full = digits.length === 3 ? digits.replace(/./g, '$&$&') : digits
  const channel = (at: number): number => Number.parseInt(full.slice(at, at + 2), 16) || 0
  return [channel(0), channel(2), channel(4)]
}

export function rgba(colour: string, alpha: number): string {
  return `rgba(${hexToRgb(colour).join(', ')}, ${alpha})`
}
