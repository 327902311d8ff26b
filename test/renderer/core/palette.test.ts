/*
 * Feeds hand-made pixel lists to paletteOf and checks hue, contrast and the null for colourless
 * pictures, then how hexToRgb and themeById treat unusual input.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  contrastRatio,
  hexToRgb,
  hslToRgb,
  hueDistance,
  paletteOf,
  rgbToHsl,
} from '#app/renderer/js/core/palette.js'
import { themeById } from '#app/shared/themes.js'

const DARK = [11, 18, 32] as const
const LIGHT = [238, 242, 249] as const

/**
 * Returns flat RGBA values, four for each pixel: [2, 255, 0, 0] becomes two opaque red pixels,
 * eight numbers in all.
 */
function picture(...colours: [count: number, r: number, g: number, b: number, alpha?: number][]): number[] {
  return colours.flatMap(([count, r, g, b, alpha = 255]) => Array(count).fill([r, g, b, alpha]).flat())
}

test('the accents come from the two strongest hues of the picture', () => {
  const palette = paletteOf(picture([60, 30, 80, 200], [30, 200, 120, 40], [900, 128, 128, 128]), 'dark')
  assert.ok(palette)
  // The blue pixels span 200 − 30 = 170, so their hue is 240 + 60 × (30 − 80) / 170 ≈ 222. The 900
  // grey ones have no hue and must not win.
  assert.equal(palette.hue, 222)
  assert.ok(hueDistance(rgbToHsl(...hexToRgb(palette.accent2))[0], 30) < 3)
  assert.match(palette.aurora, /^radial-gradient.+rgba\(\d+, \d+, \d+, 0\.2\).+, radial-gradient.+0\.16\)/)
})

test('an accent can be read on the background of its theme, whatever its hue', () => {
  for (let hue = 0; hue < 360; hue += 15) {
    const pixels = picture([10, ...hslToRgb(hue, 0.9, 0.5)])
    const [dark, light] = [paletteOf(pixels, 'dark'), paletteOf(pixels, 'light')]
    assert.ok(dark && light)
    for (const accent of [dark.accent, dark.accent2]) assert.ok(contrastRatio(hexToRgb(accent), DARK) >= 3)
    for (const accent of [light.accent, light.accent2]) assert.ok(contrastRatio(hexToRgb(accent), LIGHT) >= 3)
  }
})

test('a picture without colour doesn’t change the theme’s accents', () => {
  // Grey and white have no hue. The nine red pixels have one, but at alpha 100 they must not count
  // either.
  assert.equal(
    paletteOf(picture([50, 127, 127, 127], [50, 255, 255, 255], [9, 255, 0, 0, 100]), 'dark'),
    null,
  )
})

test('a colour may have a short form, and an invalid one counts as black', () => {
  assert.deepEqual(hexToRgb('#f80'), [255, 136, 0])
  // Only the unreadable pair becomes 0; 88 still gives 136.
  assert.deepEqual(hexToRgb('#zz8800'), [0, 136, 0])
})

test('a theme that no longer exists is replaced by the first one', () => {
  assert.equal(themeById('gone').id, 'frost')
})
