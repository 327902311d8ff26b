/** Finds what a page does with its texts, at any width: which are cut off, covered, or too small to read. */
import { END_TRANSITIONS, LIVE_PAGE } from './page.js'

/** The beginning of a page script. It leaves the page in `page`, and every text on show in `texts`. */
export const FIND_TEXTS = `
  // What is still fading in would be too faint to read.
  ${END_TRANSITIONS}
  const page = document.querySelector('${LIVE_PAGE}') ?? document.body
  const nameOf = node => '.' + (node.getAttribute('class') || node.tagName.toLowerCase()).trim().split(/\\s+/).join('.')
  const shows = node => {
    const { width, height } = node.getBoundingClientRect()
    return width > 0 && height > 0 && node.checkVisibility({ opacityProperty: true, visibilityProperty: true })
  }

  const texts = []
  for (const root of [page, document.getElementById('sidebar'), document.getElementById('titlebar')]) {
    if (!root) continue
    const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT)
    for (let node = walker.nextNode(); node && texts.length < 2500; node = walker.nextNode()) {
      const parent = node.parentElement
      const text = node.data.trim().replace(/\\s+/g, ' ')
      if (!text || !shows(parent) || parent.closest('.sr-only, svg, option')) continue
      const range = document.createRange()
      range.selectNodeContents(node)
      texts.push({ parent, text: text.slice(0, 80), whole: text, box: range.getBoundingClientRect() })
    }
  }

  // The opacities of all elements around a text multiply.
  const opacityAround = node => {
    let opacity = 1
    for (let part = node; part; part = part.parentElement) opacity *= Number(getComputedStyle(part).opacity)
    return opacity
  }`

/** Finds the texts, too, and leaves lists that are named after what is wrong with them. */
export const READ_TEXTS = `
  ${FIND_TEXTS}

  const opacityOf = node => {
    const { color } = getComputedStyle(node)
    const [, alpha = 1] = /^rgba\\(.*, ([\\d.]+)\\)$|\\/ ([\\d.]+)\\)$/.exec(color)?.filter(Boolean) ?? []
    return Number(alpha) * opacityAround(node)
  }
  const faint = texts
    .filter(({ parent }) => !parent.closest(':disabled, [aria-disabled="true"], [aria-hidden="true"]'))
    .map(({ parent, text }) => ({ element: nameOf(parent), percent: Math.round(100 * opacityOf(parent)), text }))
    .filter(({ percent }) => percent < 40)

  const clipOf = (node, box) => {
    const { left, top } = node.getBoundingClientRect()
    const [x, y] = [left + node.clientLeft, top + node.clientTop]
    return {
      width: Math.min(box.right, x + node.clientWidth) - Math.max(box.left, x),
      height: Math.min(box.bottom, y + node.clientHeight) - Math.max(box.top, y),
    }
  }
  // An element that scrolls cuts nothing off, and neither do the elements around it.
  const frameThatCuts = (node, box, share) => {
    for (let frame = node; frame && frame !== document.body; frame = frame.parentElement) {
      const { overflowX, overflowY, contentVisibility } = getComputedStyle(frame)
      if (/auto|scroll/.test(overflowX + overflowY)) return null
      // What isn't laid out while it is out of sight is cut off at its edges, too.
      const isLaidOut = contentVisibility === 'auto' && node.checkVisibility({ contentVisibilityAuto: true })
      if (overflowX === 'visible' && overflowY === 'visible' && !isLaidOut) continue
      const { width, height } = clipOf(frame, box)
      // A row that doesn't fit may be hidden completely.
      if (height <= 0) return null
      if (width < box.width - 1.5 || height < box.height * share) return frame
    }
    return null
  }
  const cutOff = []
  const shortened = []
  let shortenedCount = 0
  for (const { parent, text, whole, box } of texts) {
    // Lines are higher than their letters.
    const frame = frameThatCuts(parent, box, 0.6)
    if (!frame) continue
    const { width, height } = clipOf(frame, box)
    const { textOverflow, webkitLineClamp } = getComputedStyle(frame)
    const isExcerpt = webkitLineClamp !== 'none'
    if (textOverflow === 'ellipsis' || isExcerpt) {
      shortenedCount += 1
      // Some tooltips are only made when the pointer is over the element.
      frame.dispatchEvent(new PointerEvent('pointerover'))
      const tip = parent.closest('[data-tip], [title]')
      const told = tip && (tip.dataset.tip ?? '') + (tip.dataset.tipDetail ?? '') + tip.title
      if (!isExcerpt && !told?.includes(whole.slice(0, 20))) {
        shortened.push({ element: nameOf(parent), fraction: width / box.width, text })
      }
    } else if (width < box.width - 1.5) {
      cutOff.push({ element: nameOf(parent), visible: Math.max(0, Math.round(width)), needed: Math.round(box.width), text })
    } else {
      cutOff.push({ element: nameOf(parent), visible: Math.round(height), needed: Math.round(box.height), text })
    }
  }

  // A text may cover another one, as long as nothing shows through.
  const isCovered = (one, other, x, y) => {
    const layers = document.elementsFromPoint(x, y)
    const [upper, lower] = [layers.indexOf(one), layers.indexOf(other)].sort((a, b) => a - b)
    return upper < 0 || layers.slice(upper, lower).some(node => {
      const { backgroundColor, backgroundImage } = getComputedStyle(node)
      return backgroundImage.startsWith('url') || /^rgb\\(/.test(backgroundColor)
    })
  }
  const overlapping = []
  const inSight = texts.filter(({ parent, box }) => page.contains(parent) && box.bottom > 0 && box.top < innerHeight).slice(0, 400)
  for (const [place, one] of inSight.entries()) {
    for (const other of inSight.slice(place + 1)) {
      const width = Math.min(one.box.right, other.box.right) - Math.max(one.box.left, other.box.left)
      const height = Math.min(one.box.bottom, other.box.bottom) - Math.max(one.box.top, other.box.top)
      if (width < 4 || height < 4 || one.parent === other.parent) continue
      if (width * height < 0.3 * Math.min(one.box.width * one.box.height, other.box.width * other.box.height)) continue
      const x = Math.max(one.box.left, other.box.left) + width / 2
      const y = Math.max(one.box.top, other.box.top) + height / 2
      if (isCovered(one.parent, other.parent, x, y)) continue
      overlapping.push({ element: nameOf(one.parent), detail: nameOf(other.parent), text: one.text })
    }
  }

  const buttons = [...page.querySelectorAll('button')].filter(shows).map(node => {
    const name = (node.getAttribute('aria-label') || node.textContent.trim()).slice(0, 40)
    return { node, name, box: node.getBoundingClientRect() }
  })
  const cutButtons = buttons.flatMap(({ node, name, box }) => {
    const frame = frameThatCuts(node.parentElement, box, 0.9)
    if (!frame) return []
    const { width, height } = clipOf(frame, box)
    return [{ name, percent: Math.max(0, Math.round(100 * (width * height) / (box.width * box.height))) }]
  })
  const piled = buttons.flatMap((one, place) => buttons.slice(place + 1).filter(other => {
    const [left, right] = [Math.max(one.box.left, other.box.left), Math.min(one.box.right, other.box.right)]
    const [top, bottom] = [Math.max(one.box.top, other.box.top), Math.min(one.box.bottom, other.box.bottom)]
    if (right - left < 4 || bottom - top < 4) return false
    const layers = document.elementsFromPoint((left + right) / 2, (top + bottom) / 2)
    return layers.includes(one.node) && layers.includes(other.node)
  }).map(other => ({ name: one.name, other: other.name })))

  const inner = page.querySelector('.page__inner') ?? page
  const parts = [...inner.children].filter(shows).map(node => node.getBoundingClientRect())
  const { paddingLeft, paddingRight } = getComputedStyle(inner)
  const used = Math.max(...parts.map(box => box.right)) - Math.min(...parts.map(box => box.left))
  const ratioChecks = [{
    value: parts.length === 0 ? null : Math.round(used),
    reference: Math.round(page.clientWidth - parseFloat(paddingLeft) - parseFloat(paddingRight)),
  }]`
