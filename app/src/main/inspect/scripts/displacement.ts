/** Page scripts for hovering one control after the other. */
import { END_TRANSITIONS } from './page.js'

/**
 * Connects the scripts: MARK_CANDIDATES writes a number into this attribute, the two measurements
 * find their controls by it, and CLEAR_MARKS removes it.
 */
export const MARK_ATTRIBUTE = 'data-inspect-mark'

/**
 * Joined into one selector, so a control that matches several entries is still found once. The
 * controls come in the order of the document, not in the order of this list.
 */
export const HOVER_CANDIDATE_SELECTORS = [
  '.btn',
  '.nav',
  '.winbtn',
  '.omni',
  '.mark',
  '.pill--status',
  '.select--trigger',
  '.settings-nav__item',
  '.account-chip',
  '.instance-card',
  '.inst-card',
  '.mod-card',
  '.server-card',
  '.scan-row',
  '.badge-tile',
  'button',
].join(', ')

/**
 * In pixels, for width and height alike; anything smaller can't sensibly be hovered.
 */
const SMALLEST = 2
/** Only the first few controls of each kind are checked. */
const PER_KIND = 2
/**
 * The limit for all kinds together, which bounds how long the hovering can take.
 */
const MOST = 40

/**
 * Has to run before controls are marked anew. MARK_CANDIDATES leaves old marks alone, so two
 * controls could otherwise carry the same number, and hoveredScript would take the first.
 */
export const CLEAR_MARKS = `document.querySelectorAll('[${MARK_ATTRIBUTE}]').forEach(node => node.removeAttribute('${MARK_ATTRIBUTE}'))`

/**
 * The kind is the whole class text, so "btn" and "btn active" are two kinds with two places each.
 * Numbers are given out from 0 without gaps, because the count rises only when a control is
 * marked. Controls fully above or below the window are skipped.
 */
export const MARK_CANDIDATES = `(() => {
  const kinds = new Map()
  let count = 0
  for (const node of document.querySelectorAll(${JSON.stringify(HOVER_CANDIDATE_SELECTORS)})) {
    const { width, height, top, bottom } = node.getBoundingClientRect()
    if (width < ${SMALLEST} || height < ${SMALLEST} || bottom <= 0 || top >= innerHeight) continue
    if (node.disabled || node.closest('[inert], [aria-disabled="true"], [data-state="exiting"]')) continue
    const kind = node.className
    const seen = kinds.get(kind) ?? 0
    if (seen >= ${PER_KIND} || count >= ${MOST}) continue
    kinds.set(kind, seen + 1)
    node.setAttribute('${MARK_ATTRIBUTE}', String(count++))
  }
  return { count, kinds: [...kinds.keys()] }
})()`

/** Used by both measurements, so that they give the same values for the same control. */
const MEASURE = `
  const classOf = node => (node.getAttribute('class') ?? node.tagName.toLowerCase()).trim().replace(/\\s+/g, '.')
  const boxOf = node => {
    const { left, top, right, bottom } = node.getBoundingClientRect()
    return { x: left, y: top, right, bottom }
  }
  const clips = node => {
    const { overflowX, overflowY } = getComputedStyle(node)
    return overflowX !== 'visible' || overflowY !== 'visible'
  }
  const containerOf = node => {
    let parent = node.parentElement
    while (parent && parent !== document.body && !clips(parent)) parent = parent.parentElement
    return parent && parent !== document.body ? parent : null
  }
  const measure = node => {
    const container = containerOf(node)
    const page = node.closest('.page')
    const neighbours = [...(node.parentElement?.children ?? [])].filter(other => {
      if (other === node) return false
      const { width, height } = other.getBoundingClientRect()
      const { position, pointerEvents, visibility } = getComputedStyle(other)
      return width > 0 && height > 0 && position !== 'absolute' && pointerEvents !== 'none' && visibility !== 'hidden'
    })
    return {
      index: Number(node.getAttribute('${MARK_ATTRIBUTE}')),
      box: boxOf(node),
      // Without any scaling, which changes no other element.
      size: [node.offsetWidth, node.offsetHeight],
      cls: classOf(node),
      neighbours: neighbours.map(other => ({ box: boxOf(other), cls: classOf(other) })),
      stamp: [innerWidth, innerHeight, page?.scrollTop, page?.scrollHeight, node.parentElement?.childElementCount].join(':'),
      container: container && {
        box: boxOf(container),
        cls: classOf(container),
        text: container.getAttribute('aria-label') ?? container.id ?? '',
      },
    }
  }`

/**
 * Measures all marked controls in one go, before any is hovered. Transitions are ended first, so
 * the boxes are the final ones and not a moment in between.
 */
export function baselineScript(): string {
  return `(() => {
    ${MEASURE}
    ${END_TRANSITIONS}
    return [...document.querySelectorAll('[${MARK_ATTRIBUTE}]')].map(measure)
  })()`
}

/**
 * Measures one control while the pointer is on it. The index is a number from MARK_CANDIDATES; the
 * answer is null if that control is gone, for example because it was drawn anew without its mark.
 * Transitions are ended here too, so that the values can be compared with the baseline.
 */
export function hoveredScript(index: number): string {
  return `(() => {
    ${MEASURE}
    const node = document.querySelector('[${MARK_ATTRIBUTE}="${index}"]')
    if (!node) return null
    ${END_TRANSITIONS}
    return measure(node)
  })()`
}
