import { el, icon } from './dom.js'
import * as tooltip from './tooltip.js'

export interface MenuItem {
  /** Lets the caller tell its items apart. */
  id?: string
  label?: string
  icon?: string | null | false
  /** `danger` for actions that remove something. */
  tone?: string
  disabled?: boolean
  /** For choice lists: whether this is the current choice. The focus starts there. */
  checked?: boolean
  /** A key name at the end of the row. */
  hint?: string
  onSelect?: () => unknown
  /** A thin line in place of an item. */
  separator?: boolean
  /** A small heading in place of an item. */
  header?: string
}

/** Entries may be switched off with a condition. */
export type MenuItems = readonly (MenuItem | null | undefined | false | '' | 0)[]

export interface MenuOptions {
  /** Window coordinates, not used when there is an anchor. */
  x?: number
  y?: number
  /** The element that the menu opens under. */
  anchor?: Element | null
  align?: 'start' | 'end'
  items: MenuItems
}

const EDGE = 8 // px that the menu keeps from every edge of the window
const ANCHOR_GAP = 6 // px

let layer: HTMLElement | null = null
let openedMenu: HTMLElement | null = null
/** The element that the open menu belongs to. Pressing it doesn't close the menu yet: the click that follows does. */
let openedUnder: Element | null = null
/** Where that element was when the menu opened. */
let openedAt: DOMRect | undefined
let returnFocus: HTMLElement | null = null

export function init(element?: HTMLElement | null): true {
  layer = element ?? document.getElementById('menuLayer')
  document.addEventListener('pointerdown', event => {
    if (!isInMenu(event.target) && !isInside(openedUnder, event.target)) close()
  })
  // Or the second half of a double click would close the menu that the first one has opened.
  document.addEventListener(
    'click',
    event => event.detail > 1 && isInside(openedUnder, event.target) && event.stopPropagation(),
    { capture: true },
  )
  document.addEventListener('keydown', event => {
    if (event.key !== 'Escape' || event.defaultPrevented || !openedMenu) return
    event.preventDefault()
    close()
  })
  // The menu is placed in window coordinates, so it closes when the player moves the page below it, or when the
  // element moves that it belongs to. Other lists may scroll by themselves, such as a log that grows.
  window.addEventListener('blur', close)
  window.addEventListener('resize', close)
  document.addEventListener('wheel', ({ target }) => !isInMenu(target) && close(), { passive: true })
  document.addEventListener('scroll', () => hasAnchorMoved() && close(), { capture: true, passive: true })
  return true
}

/** Opens a menu and closes any other. Returns null if the menu is empty, or was already open at its anchor. */
export function open(options: MenuOptions): HTMLElement | null {
  const isOpenHere = openedUnder !== null && openedUnder === options.anchor
  close()
  if (isOpenHere) return null
  const entries = options.items.filter(entry => !!entry)
  if (entries.length === 0) return null
  tooltip.hide()
  const menu = el('div', { class: 'menu', role: 'menu', onKeyDown: keepFocus }, entries.map(row))
  layer?.append(menu)
  for (const label of menu.querySelectorAll<HTMLElement>('.menu__label')) {
    if (label.scrollWidth > label.clientWidth) label.dataset.tip = label.textContent
  }
  position(menu, options)
  openedMenu = menu
  openedUnder = options.anchor ?? null
  openedAt = openedUnder?.getBoundingClientRect()
  openedUnder?.setAttribute('aria-expanded', 'true')
  returnFocus = document.activeElement instanceof HTMLElement ? document.activeElement : null
  requestAnimationFrame(() => {
    const chosen = menu.querySelector<HTMLElement>('[aria-checked="true"]')
    const first = menu.querySelector<HTMLElement>('.menu__item:not([aria-disabled="true"])')
    if (menu === openedMenu) (chosen ?? first)?.focus()
  })
  return menu
}

/** Answers a right-click with a menu at the pointer, instead of the browser's own. */
export function openAtEvent(event: MouseEvent, items: MenuItems): HTMLElement | null {
  event.preventDefault()
  event.stopPropagation()
  return open({ x: event.clientX, y: event.clientY, items })
}

/** Closes the menu and returns the focus to where it was. */
export function close(): void {
  if (!openedMenu) return
  openedMenu.remove()
  openedMenu = null
  openedUnder?.setAttribute('aria-expanded', 'false')
  openedUnder = null
  const target = returnFocus
  returnFocus = null
  if (target?.isConnected) target.focus({ preventScroll: true })
}

export function isOpen(): boolean {
  return openedMenu !== null
}

/**
 * Opens a menu on every right-click on the element. If `items` is a function, it is called each time; if there are
 * no items, the event reaches the enclosing elements. Returns a function that removes the menu.
 */
export function attach<E extends HTMLElement>(
  element: E,
  items: MenuItems | ((element: E, event: MouseEvent) => MenuItems | null | undefined),
): () => void {
  const answer = (event: MouseEvent): void => {
    const entries = typeof items === 'function' ? items(element, event) : items
    if (entries && entries.length > 0) openAtEvent(event, entries)
  }
  element.addEventListener('contextmenu', answer)
  return () => element.removeEventListener('contextmenu', answer)
}

/** Keeps arrow keys and Tab inside the menu. After the last item, the browser would move the focus out of the page. */
function keepFocus(event: KeyboardEvent): void {
  const isBack = event.key === 'ArrowUp' || (event.key === 'Tab' && event.shiftKey)
  if (!isBack && event.key !== 'ArrowDown' && event.key !== 'Tab') return
  event.preventDefault()
  const items = [...(openedMenu?.querySelectorAll<HTMLElement>('.menu__item') ?? [])]
  const at = items.findIndex(item => item.matches(':focus'))
  items.at((at + (isBack ? -1 : 1)) % items.length)?.focus()
}

function hasAnchorMoved(): boolean {
  if (!openedUnder || !openedAt) return false
  const { top, left } = openedUnder.getBoundingClientRect()
  return top !== openedAt.top || left !== openedAt.left
}

function isInMenu(target: EventTarget | null): boolean {
  return isInside(openedMenu, target)
}

function isInside(element: Element | null, target: EventTarget | null): boolean {
  return target instanceof Node && element !== null && element.contains(target)
}

function row(item: MenuItem): HTMLElement {
  if (item.separator) return el('div', { class: 'menu__sep', role: 'separator' })
  if (item.header) return el('div', { class: 'menu__head', text: item.header })
  return el(
    'button',
    {
      type: 'button',
      class: 'menu__item',
      role: item.checked === undefined ? 'menuitem' : 'menuitemradio',
      'aria-checked': item.checked === undefined ? null : String(item.checked),
      dataset: { tone: item.tone || 'plain' },
      'aria-disabled': item.disabled ? 'true' : null,
      onClick: ({ detail: clicksInARow }) => {
        // The second half of a double click on the button that has opened the menu isn't meant for an item.
        if (item.disabled || clicksInARow > 1) return
        close()
        item.onSelect?.()
      },
    },
    [
      item.icon ? icon(item.icon) : null,
      el('span', { class: 'menu__label', text: item.label ?? '' }),
      item.hint ? el('kbd', { class: 'kbd', text: item.hint }) : null,
    ],
  )
}

function position(menu: HTMLElement, { x = 0, y = 0, anchor, align }: MenuOptions): void {
  // The menu is scaled while it appears, so its bounding box is still too small.
  const { offsetWidth: width, offsetHeight: height } = menu
  let left = x
  let top = y
  if (anchor) {
    const box = anchor.getBoundingClientRect()
    left = align === 'end' ? box.right - width : box.left
    top = box.bottom + ANCHOR_GAP
  }
  left = Math.max(EDGE, Math.min(left, window.innerWidth - width - EDGE))
  top = Math.max(EDGE, Math.min(top, window.innerHeight - height - EDGE))
  menu.style.left = `${Math.round(left)}px`
  menu.style.top = `${Math.round(top)}px`
  menu.style.setProperty('--origin', align === 'end' ? 'top right' : 'top left')
}
