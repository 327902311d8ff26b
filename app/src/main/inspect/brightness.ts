/** Measures how bright a picture of the window is, to find a flash of light between two dark pages. */
import type { Capture } from '../../platform/index.js'

export interface BrightnessStats {
  w: number
  h: number
  /** Average brightness, from 0 to 255. */
  mean: number
  /** The part of the samples that is nearly white. */
  bright: number
  /** The part of the samples that is lighter than middle grey. */
  light: number
}

export interface BrightMask {
  /** One byte for each sample, row by row: 1 if it is nearly white. */
  mask: Uint8Array
  w: number
  h: number
  stride: number
  samples: number
}

type Picture = Pick<Capture, 'width' | 'height' | 'pixels'>

const LUMINANCE_WEIGHTS = { r: 0.2126, g: 0.7152, b: 0.0722 }
const NEAR_WHITE = 200
const LIGHT = 120
/** For wider pictures, fewer samples are taken. */
const WIDE = 900

export function brightnessStats(picture: Picture): BrightnessStats {
  let samples = 0
  let sum = 0
  let bright = 0
  let light = 0
  visit(picture, (red, green, blue) => {
    const luminance = LUMINANCE_WEIGHTS.r * red + LUMINANCE_WEIGHTS.g * green + LUMINANCE_WEIGHTS.b * blue
    samples += 1
    sum += luminance
    if (luminance > LIGHT) light += 1
    if (isNearWhite(red, green, blue)) bright += 1
  })
  const share = (count: number): number => (samples === 0 ? 0 : rounded(count / samples, 4))
  return {
    w: picture.width,
    h: picture.height,
    mean: samples === 0 ? 0 : rounded(sum / samples, 1),
    bright: share(bright),
    light: share(light),
  }
}

export function brightMask(picture: Picture): BrightMask {
  const { width, height } = picture
  const stride = strideOf(width)
  const mask = new Uint8Array(Math.ceil(width / stride) * Math.ceil(height / stride))
  let samples = 0
  visit(picture, (red, green, blue) => {
    if (isNearWhite(red, green, blue)) mask[samples] = 1
    samples += 1
  })
  return { mask, w: width, h: height, stride, samples }
}

/**
 * Counts samples that are nearly white in the first mask and in none of the others. All masks must have the
 * same size.
 */
export function countNewBright(mask: Uint8Array, ...others: Uint8Array[]): number {
  return mask.reduce((count, lit, place) => {
    return lit && !others.some(other => other[place]) ? count + 1 : count
  }, 0)
}

function visit(picture: Picture, sample: (red: number, green: number, blue: number) => void): void {
  const { width, height } = picture
  const pixels = picture.pixels()
  const stride = strideOf(width)
  for (let y = 0; y < height; y += stride) {
    for (let x = 0; x < width; x += stride) {
      const at = (y * width + x) * 4
      sample(pixels[at] ?? 0, pixels[at + 1] ?? 0, pixels[at + 2] ?? 0)
    }
  }
}

function strideOf(width: number): number {
  return width < WIDE ? 2 : 3
}

function isNearWhite(red: number, green: number, blue: number): boolean {
  return red > NEAR_WHITE && green > NEAR_WHITE && blue > NEAR_WHITE
}

function rounded(value: number, decimals: number): number {
  return Number(value.toFixed(decimals))
}
