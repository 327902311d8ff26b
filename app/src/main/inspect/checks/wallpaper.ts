/**
 * Checks that the page shows the wallpaper, its colours and its dark edges as the back end and the settings
 * say.
 */
import type { WallpaperState } from '../../../shared/records/wallpaper.js'
import { isFailed } from '../kit.js'
import type { CheckResult, Evaluate } from '../types.js'

/**
 * Opacity below which the dark edges count as not there. The measured opacity is compared with
 * this limit and not with the setting itself.
 */
const FAINTEST = 0.02
/**
 * Smallest width in px of the decoded image. An image that failed to decode has no decoded size
 * and counts as 0.
 */
const SMALLEST = 8

/** Waits until fading has ended. */
const READ = `(async () => {
  const look = () => {
    const layers = [...document.querySelectorAll('.ambient__wallpaper')]
    const lit = layers.filter(node => node.dataset.active === 'true')
    const style = lit[0] && getComputedStyle(lit[0])
    const paintedUrl = /url\\("?(.*?)"?\\)/.exec(lit[0]?.style.backgroundImage ?? '')?.[1] ?? ''
    return { layers: layers.length, lit: lit.length, paintedUrl, layerAlpha: style?.opacity ?? 0 }
  }
  let reading = look()
  for (let tries = 0; tries < 20; tries++) {
    await new Promise(done => setTimeout(done, 150))
    const next = look()
    const same = JSON.stringify(next) === JSON.stringify(reading)
    reading = next
    if (same) break
  }
  const image = new Image()
  if (reading.paintedUrl) {
    image.src = reading.paintedUrl
    await image.decode().catch(() => {})
  }
  const root = getComputedStyle(document.documentElement)
  const vignette = document.querySelector('.ambient__vignette')
  return {
    ...reading,
    ...(image.naturalWidth && { decoded: { w: image.naturalWidth, h: image.naturalHeight } }),
    painted: Boolean(reading.paintedUrl),
    accentSource: document.documentElement.dataset.accent ?? '',
    appliedAccent: root.getPropertyValue('--accent').trim(),
    secondAccent: root.getPropertyValue('--accent-2').trim(),
    vignetteAlpha: vignette ? Number(getComputedStyle(vignette).opacity) : null,
  }
})()`

/**
 * Takes one reading of the page and compares it with the state from the back end and with the two
 * settings. Parts that are switched off are mostly left unjudged.
 */
export async function checkWallpaper(
  evaluate: Evaluate,
  state: WallpaperState,
  { palette, vignette }: { palette: boolean; vignette: number },
): Promise<CheckResult> {
  const reading = await evaluate(READ)
  if (!reading || isFailed(reading)) return { measured: false, problems: [] }
  const problems: string[] = []
  const fail = (text: string): void => {
    problems.push(text)
  }
  // Object() gives a loosely typed view of the reading, so its fields can be read without a cast
  // for each.
  const seen = Object(reading)
  // Expected even when wallpapers are switched off: one layer fades out while the other fades in.
  if (seen.layers !== 2) fail(`The wallpaper needs 2 layers to fade, but has ${seen.layers}`)
  // With wallpapers on, exactly one layer must be lit. With them off, one lit layer is still
  // accepted and only two or more are reported.
  if (state.enabled) {
    if (state.count <= 0) fail(`The wallpapers change, but there are ${state.count}`)
    if (seen.lit !== 1) fail(`${seen.lit} wallpapers are shown at once`)
    // The tests build on each other, so only the first that fails is reported. Both addresses are
    // decoded before they are compared, so "a%20b.png" and "a b.png" count as the same picture.
    if (!seen.paintedUrl) fail(`No wallpaper is painted, although it should be ${state.current}`)
    else if ((seen.decoded?.w ?? 0) < SMALLEST) fail(`The wallpaper ${seen.paintedUrl} can't be drawn`)
    else if (state.current && decodeURIComponent(seen.paintedUrl) !== decodeURIComponent(state.current)) {
      fail(`The page shows the wallpaper ${seen.paintedUrl} instead of ${state.current}`)
    }
    // The opacity is a string when a layer is lit, so '0' is shown as 0 in the message. The number
    // 0 stands for no lit layer and is shown as "none".
    if (!(Number(seen.layerAlpha) > 0))
      fail(`The wallpaper can't be seen: its opacity is ${seen.layerAlpha || 'none'}`)
  } else if (seen.lit > 1) fail(`${seen.lit} wallpapers are shown at once`)
  // Without a painted picture there is nothing to take colours from, and its absence has been
  // reported above, so the colours are skipped.
  if (palette && state.enabled && seen.painted) {
    const accent = String(seen.appliedAccent ?? '')
    if (seen.accentSource !== 'from-wallpaper') fail(`The colours don't come from the wallpaper (${accent})`)
    else if (!accent.startsWith('#')) fail(`The colour of the wallpaper is none: ${JSON.stringify(accent)}`)
    else if (accent === seen.secondAccent) fail(`Both colours of the wallpaper are the same: ${accent}`)
  }
  if (vignette > 0) {
    // null means that the page has no element for the edges, which differs from an element that is
    // there but too faint, for example at 0.01.
    if (seen.vignetteAlpha === null) fail('The edges of the wallpaper are not darkened')
    else if (seen.vignetteAlpha < FAINTEST) {
      fail(`The edges of the wallpaper are darkened by ${seen.vignetteAlpha} instead of ${vignette}`)
    }
  }
  return { measured: true, ...seen, problems }
}
