import { el } from './dom.js'

const SHOW_DELAY = 420 // ms that the pointer rests on an element before its tip shows
const HIDE_DELAY = 90 // ms that a tip stays after the pointer has left
const OFFSET = 10 // px between the element and its tip
const EDGE = 6 // px between the tip and the edges of the window

type Timer = ReturnType<typeof setTimeout>

let layer: HTMLElement | null = null
let node: HTMLElement | null = null
/** The element whose tip is visible. */
let shownFor: HTMLElement | null = null
/** The element under the pointer. Its tip is visible, about to appear, or was dismissed. */
let current: HTMLElement | null = null
let byTab = false
let showTimer: Timer | undefined
let hideTimer: Timer | undefined

/**
 * Shows the tips of all elements with `data-tip`, for pointer and keyboard. `data-tip-title`, `data-tip-detail` and
 * `data-tip-kbd` add a bold line, a quiet one and a key name. Inside an element with `data-tip-side="right"`, tips
 * appear to the right, where they don't cover neighbouring elements.
 */
export function init(element?: HTMLElement | null): true {
  layer = element ?? document.getElementById('tooltipLayer')
  document.addEventListener('pointerover', onPointerOver, { passive: true })
  document.addEventListener('pointerout', onPointerOut, { passive: true })
  document.addEventListener('pointerdown', hide, { passive: true })
  document.addEventListener('focusin', onFocusIn)
  document.addEventListener('focusout', hide)
  document.addEventListener('keydown', event => {
    byTab = event.key === 'Tab'
    if (event.key === 'Escape' && !event.defaultPrevented) hide()
  })
  window.addEventListener('blur', hide)
  return true
}

/** Hides the tip immediately, or cancels the one that is about to appear. */
export function hide(): void {
  clearTimeout(showTimer)
  clearTimeout(hideTimer)
  node?.remove()
  node = null
  shownFor = null
}

function onPointerOver(event: PointerEvent): void {
  // An element that was redrawn under the pointer never reports that the pointer has left.
  if (shownFor && !shownFor.isConnected) hide()
  const found = owner(event.target)
  if (!found || found === current) return
  current = found
  clearTimeout(hideTimer)
  clearTimeout(showTimer)
  if (found !== shownFor) showTimer = setTimeout(() => showFor(found), SHOW_DELAY)
}

function onPointerOut(event: PointerEvent): void {
  const left = owner(event.target)
  if (!left || left === owner(event.relatedTarget)) return
  current = null
  clearTimeout(showTimer)
  hideTimer = setTimeout(hide, HIDE_DELAY)
}

function onFocusIn({ target }: FocusEvent): void {
  // Focus that returns from a menu or a dialog shouldn't show a tip.
  if (!byTab || !(target instanceof HTMLElement) || !target.dataset.tip) return
  clearTimeout(showTimer)
  clearTimeout(hideTimer)
  if (target !== shownFor) showTimer = setTimeout(() => showFor(target), SHOW_DELAY)
}

function owner(target: EventTarget | null): HTMLElement | null {
  return target instanceof Element ? target.closest<HTMLElement>('[data-tip]') : null
}

function showFor(element: HTMLElement): void {
  const { tip, tipTitle, tipDetail, tipKbd } = element.dataset
  if (!tip || !element.isConnected) return
  hide()
  const title = tipTitle || (tipDetail ? tip : '')
  node = el('div', { class: 'tooltip', role: 'tooltip' }, [
    title ? el('div', { class: 'tooltip__title', text: title }) : tip,
    title && tipDetail ? el('div', { class: 'tooltip__body', text: tipDetail }) : null,
    tipKbd ? el('kbd', { class: 'kbd', text: tipKbd }) : null,
  ])
  shownFor = element
  layer?.append(node)
  position(element, node)
}

function position(element: HTMLElement, tip: HTMLElement): void {
  const box = element.getBoundingClientRect()
  const { offsetWidth: width, offsetHeight: height } = tip
  if (element.closest<HTMLElement>('[data-tip-side]')?.dataset.tipSide === 'right') {
    const middle = box.top + box.height / 2 - height / 2
    const top = Math.max(EDGE, Math.min(middle, window.innerHeight - height - EDGE))
    tip.style.top = `${Math.round(top)}px`
    tip.style.left = `${Math.round(box.right + OFFSET)}px`
    tip.dataset.side = 'right'
    return
  }
  const above = box.top - height - OFFSET
  const fits = above >= EDGE
  const centred = box.left + box.width / 2 - width / 2
  const left = Math.max(EDGE, Math.min(centred, window.innerWidth - width - EDGE))
  tip.style.top = `${Math.round(fits ? above : box.bottom + OFFSET)}px`
  tip.style.left = `${Math.round(left)}px`
  tip.dataset.side = fits ? 'top' : 'bottom'
}
