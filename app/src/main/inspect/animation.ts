/**
 * Finds endless animations and animated blurs, which keep the player's computer busy all evening, and themes
 * whose two accents are the same.
 */
import { isFailed } from './kit.js'
import type { CheckResult, Evaluate } from './types.js'

/**
 * The text runs inside the page, where nothing from this module can be reached, and the doubled
 * backslash is needed so that the page receives `\s`. The computed end of an effect is Infinity
 * only if it repeats for ever, so a fade of 300 ms is left out. Because `closest` starts at the
 * node itself, a mark exempts its own element as well as everything below it.
 */
const READ_MOVING = `(() => {
  const classOf = node => (node.getAttribute('class') ?? node.tagName.toLowerCase()).trim().split(/\\s+/).join('.')
  const forever = document.getAnimations()
    .filter(animation => animation.playState === 'running' && animation.effect?.getComputedTiming().endTime === Infinity)
    .map(animation => ({ node: animation.effect.target, name: animation.animationName ?? 'animation' }))
    .filter(({ node }) => node && !node.closest('[data-endless="ok"], #ambient, [data-busy="true"], [data-loading="true"]'))
    .map(({ node, name }) => ({ class: classOf(node), value: name }))
  const blurred = [...document.querySelectorAll('body *')]
    .filter(node => !node.closest('#ambient') && /blur/.test(getComputedStyle(node).filter) && node.checkVisibility())
    .map(node => ({ class: classOf(node), value: getComputedStyle(node).filter }))
  return { forever, blurred }
})()`

/**
 * The values are trimmed because a custom property can keep the spaces around it, which would make
 * two equal accents look different.
 */
const READ_ACCENTS = `(() => {
  const style = getComputedStyle(document.documentElement)
  const [first, second] = ['--accent', '--accent-2'].map(name => style.getPropertyValue(name).trim())
  return { first, second, theme: document.documentElement.dataset.theme }
})()`

export async function probeAnimationBlur(evaluate: Evaluate): Promise<CheckResult> {
  const reading = await evaluate(READ_MOVING)
  // Without a usable answer the result says `measured: false` and names no problem, so a failed
  // reading can't pass for a page at rest.
  if (!reading || isFailed(reading)) return { measured: false, problems: [] }
  const { forever = [], blurred = [] } = Object(reading)
  const problems = [
    ...forever.map((item: Item) => `.${item.class} never rests (${item.value})`),
    ...blurred.map((item: Item) => `.${item.class} is drawn blurred (${item.value})`),
  ]
  // `problems` has to stay behind the spread: a field of that name in the reading would otherwise
  // replace the findings.
  return { measured: true, ...Object(reading), problems }
}

interface Item {
  class: string
  value: string
}

export async function probeEqualValues(evaluate: Evaluate): Promise<CheckResult> {
  const reading = await evaluate(READ_ACCENTS)
  if (!reading || isFailed(reading)) return { measured: false, problems: [] }
  const { first, second, theme } = Object(reading)
  // The two are compared as text, so two unset accents count as the same too.
  const problems =
    first === second ? [`The two accents of the look are the same: ${first}, in the theme ${theme}`] : []
  return { measured: true, ...Object(reading), problems }
}
