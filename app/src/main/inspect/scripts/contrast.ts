/** Compares the colour of every text with what is behind it. */
import { FIND_TEXTS } from './texts.js'

/** Less than this can't be read in a bright room. Large and unimportant texts get by with little more. */
const LEAST_CONTRAST = 2.5

/**
 * Collects the backgrounds from the text's parent upwards until one is opaque, then blends them
 * from the bottom up, starting with a middle grey in case none is. The text colour is blended onto
 * the result, weakened by the opacity around it. The contrast is the usual ratio of relative
 * luminances: black on white gives 1.05 / 0.05 = 21, while the grey 170,170,170 on white gives 2.3
 * and is reported. Disabled and hidden texts and those on pictures are left out. A name is listed
 * once, with its first pale text, and the list ends after ten.
 */
export const READ_CONTRAST = `(() => {
  ${FIND_TEXTS}
  const paper = new OffscreenCanvas(1, 1).getContext('2d', { willReadFrequently: true })
  const known = new Map()
  // Colours are written in many ways, so one is painted to find out what it is.
  const paint = colour => {
    if (!known.has(colour)) {
      paper.clearRect(0, 0, 1, 1)
      paper.fillStyle = colour
      paper.fillRect(0, 0, 1, 1)
      const [red, green, blue, alpha] = paper.getImageData(0, 0, 1, 1).data
      known.set(colour, { light: [red, green, blue], alpha: alpha / 255 })
    }
    return known.get(colour)
  }
  const over = ({ light, alpha }, below) => light.map((part, place) => part * alpha + below[place] * (1 - alpha))
  const brightnessOf = light => {
    const [red, green, blue] = light.map(part => (part <= 10 ? part / 3295 : ((part / 255 + 0.055) / 1.055) ** 2.4))
    return 0.2126 * red + 0.7152 * green + 0.0722 * blue
  }
  // Null if there is a picture, which has its own shade.
  const behind = node => {
    const layers = []
    for (let part = node; part; part = part.parentElement) {
      const { backgroundColor, backgroundImage } = getComputedStyle(part)
      if (part.matches('.on-picture') || /url|radial/.test(backgroundImage)) return null
      layers.push(paint(backgroundColor))
      if (layers.at(-1).alpha === 1) break
    }
    return layers.reduceRight((below, layer) => over(layer, below), [128, 128, 128])
  }
  const pale = new Map()
  for (const { parent, text } of texts) {
    if (parent.closest(':disabled, [aria-disabled="true"], [aria-hidden="true"]')) continue
    const ground = behind(parent)
    if (!ground) continue
    const ink = paint(getComputedStyle(parent).color)
    const [dark, bright] = [over({ ...ink, alpha: ink.alpha * opacityAround(parent) }, ground), ground].map(brightnessOf).sort((a, b) => a - b)
    const contrast = Math.round(10 * (bright + 0.05) / (dark + 0.05)) / 10
    const element = nameOf(parent)
    if (contrast < ${LEAST_CONTRAST} && !pale.has(element)) pale.set(element, { element, contrast, text })
  }
  return [...pale.values()].slice(0, 10)
})()`
