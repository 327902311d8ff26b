import { messageOf } from './util.js'

/** Page modules take the formatters and small helpers from here as well. */
export * from './format.js'
export * from './util.js'

/** Possible children of an element. Undefined, null and false are left out. */
export type Child = Node | string | number | boolean | null | undefined

type Listener<E> = ((event: E) => unknown) | false | null | undefined

/** Events with more than one word in their name, as callers write them. */
interface CamelCaseEvents {
  animationEnd: AnimationEvent
  contextMenu: PointerEvent
  dblClick: MouseEvent
  dragEnd: DragEvent
  dragEnter: DragEvent
  dragLeave: DragEvent
  dragOver: DragEvent
  dragStart: DragEvent
  focusIn: FocusEvent
  focusOut: FocusEvent
  keyDown: KeyboardEvent
  keyUp: KeyboardEvent
  pointerCancel: PointerEvent
  pointerDown: PointerEvent
  pointerEnter: PointerEvent
  pointerLeave: PointerEvent
  pointerMove: PointerEvent
  pointerUp: PointerEvent
  transitionEnd: TransitionEvent
}

type Listeners = {
  [K in keyof HTMLElementEventMap as `on${Capitalize<K>}`]?: Listener<HTMLElementEventMap[K]>
} & {
  [K in keyof CamelCaseEvents as `on${Capitalize<K>}`]?: Listener<CamelCaseEvents[K]>
}

export type Props = Listeners & {
  class?: string | false | null | undefined
  /** Never parsed as markup. */
  text?: string | number | false | null | undefined
  /** Markup: every outside text in it goes through `esc` first. */
  html?: string | false | null | undefined
  dataset?: Readonly<Record<string, string | number | boolean | null | undefined>> | false | null | undefined
  style?: string | Readonly<Record<string, string | number | null | undefined>> | false | null | undefined
  /** Everything else becomes an attribute. */
  [attribute: string]: unknown
}

const SVG = 'http://www.w3.org/2000/svg'
const SPRITE_ADDRESS = 'app://assets/svg/sprite.svg'
const SPRITE_ID = 'iconSprite'
const SPRITE_TIMEOUT = 8000 // ms

const ENTITIES: Readonly<Record<string, string>> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&#39;',
}

const CONTROLS = 'button, input, textarea, [tabindex="0"]'
/** These can have the focus themselves. */
const WHOLE = '.page, .modal'

/** Finished icons by name and extra classes. Callers only get copies. */
const TEMPLATES = new Map<string, SVGSVGElement>()

// ---------------------------------------------------------------- elements

/**
 * Builds an element. A prop that is absent, null or false is skipped, so props and children can be
 * switched off with a condition. Outside text goes in through `text`, attributes or children.
 */
export function el<K extends keyof HTMLElementTagNameMap>(
  tag: K,
  props?: Props,
  children?: Child | readonly Child[],
): HTMLElementTagNameMap[K]
export function el(tag: string, props?: Props, children?: Child | readonly Child[]): HTMLElement
export function el(tag: string, props: Props = {}, children: Child | readonly Child[] = []): HTMLElement {
  const node = document.createElement(tag)
  for (const [key, value] of Object.entries(props)) {
    if (value !== undefined && value !== null && value !== false) setProp(node, key, value)
  }
  node.append(...present(isList(children) ? children : [children]))
  return node
}

function setProp(node: HTMLElement, key: string, value: unknown): void {
  if (key === 'class') node.className = String(value)
  else if (key === 'text') node.textContent = String(value)
  else if (key === 'html') node.innerHTML = String(value)
  else if (key === 'dataset' && isRecord(value)) {
    for (const [name, entry] of Object.entries(value)) {
      if (entry !== undefined && entry !== null) node.dataset[name] = String(entry)
    }
  } else if (key === 'style' && isRecord(value)) {
    for (const [name, entry] of Object.entries(value)) {
      if (entry !== undefined && entry !== null) node.style.setProperty(hyphenated(name), String(entry))
    }
  } else if (key.startsWith('on') && isListener(value)) {
    node.addEventListener(key.slice(2).toLowerCase(), value)
  } else node.setAttribute(key, String(value))
}

/** Returns the first element of the markup, which has to start with one. */
export function html(markup: string): HTMLElement {
  const template = document.createElement('template')
  template.innerHTML = markup.trim()
  const first = template.content.firstElementChild
  if (!(first instanceof HTMLElement)) throw new TypeError('The markup holds no element')
  return first
}

/** Makes any value safe in markup, as text or inside a quoted attribute. */
export function esc(value: unknown): string {
  return asText(value).replace(/[&<>"']/g, found => ENTITIES[found] ?? found)
}

export function capitalize(value: unknown): string {
  const text = asText(value)
  return text.charAt(0).toUpperCase() + text.slice(1)
}

/** Changes that wait until the mouse button is released, by the element that they affect. */
const held = new Map<Element, () => void>()
let isWaiting = false

/**
 * Changes an element's content: right away, or after the release if the mouse button is down in it. A click only
 * counts if press and release hit the same element, so nothing may move away from under the pointer. If several
 * changes are waiting, only the last one is made.
 */
export function whenReleased(parent: Element, change: () => void): void {
  held.delete(parent)
  if (parent.matches(':active')) {
    held.set(parent, change)
    waitForRelease()
  } else change()
}

function waitForRelease(): void {
  if (isWaiting) return
  isWaiting = true
  requestAnimationFrame(release)
}

function release(): void {
  isWaiting = false
  for (const [parent, change] of held) {
    if (parent.matches(':active')) continue
    held.delete(parent)
    change()
  }
  if (held.size > 0) waitForRelease()
}

/** Replaces the node's content by exactly these children. */
export function setChildren<N extends Element>(
  node: N,
  ...children: readonly (Child | readonly Child[])[]
): N {
  whenReleased(node, () => node.replaceChildren(...present(children.flat())))
  return node
}

/**
 * Makes exactly these elements the parent's children. Those already there aren't touched, and as few as possible
 * are moved, since moving an element makes the browser style it and lay it out again. The focus stays where it is.
 */
export function arrange(parent: Element, nodes: readonly Element[]): void {
  whenReleased(parent, () => keepFocus(parent, () => place(parent, nodes)))
}

function place(parent: Element, nodes: readonly Element[]): void {
  const places = new Map(nodes.map((node, index) => [node, index]))
  for (const child of [...parent.children]) if (!places.has(child)) child.remove()
  const staying = longestInOrder([...parent.children], places)
  let next: Element | null = null
  for (const node of nodes.toReversed()) {
    if (!staying.has(node)) parent.insertBefore(node, next)
    next = node
  }
}

/** Finds the most elements that are already in the right order, whatever is between them. */
function longestInOrder(
  elements: readonly Element[],
  places: ReadonlyMap<Element, number>,
): ReadonlySet<Element> {
  const placeOf = (element: Element) => places.get(element) ?? 0
  /** For each length, the last element of the row that ends earliest. */
  const ends: Element[] = []
  const previous = new Map<Element, Element | undefined>()
  for (const element of elements) {
    const length = ends.findLastIndex(end => placeOf(end) < placeOf(element)) + 1
    previous.set(element, ends[length - 1])
    ends[length] = element
  }
  const row = new Set<Element>()
  for (let element = ends.at(-1); element; element = previous.get(element)) row.add(element)
  return row
}

/** Changes an element's content. The focus returns to the element that had it, or to the one that has replaced it. */
export function keepFocus(parent: Element, change: () => void): void {
  const focused = document.activeElement
  const heir = parent.contains(focused) ? heirOf(focused, parent) : null
  change()
  const next = heir?.()
  if (next !== document.activeElement) next?.focus({ preventScroll: true })
}

/**
 * Returns a function that finds a control again. If the control is gone or hidden, it finds the next one, or else the
 * one before.
 */
export function heirOf(control: Element | null, parent: Element): () => HTMLElement | undefined {
  const controls = () => [...parent.querySelectorAll(CONTROLS)]
  const place = control ? controls().indexOf(control) : -1
  return () => {
    const now = place < 0 ? [] : controls()
    return [control, ...now.slice(place), ...now.slice(0, place).reverse()].find(canTakeFocus)
  }
}

function canTakeFocus(element: Element | null | undefined): element is HTMLElement {
  return (
    element instanceof HTMLElement &&
    element.checkVisibility({ visibilityProperty: true }) &&
    !element.matches(':disabled') &&
    !element.closest('[data-leaving], [data-state="exiting"]')
  )
}

/**
 * Whatever makes the focused control vanish, the next one gets the focus, and without any, the page or the dialog.
 * Otherwise people with a keyboard or a screen reader would lose their place.
 */
export function handFocusOn(): void {
  document.addEventListener('focusout', ({ target, relatedTarget }) => {
    if (relatedTarget || !(target instanceof HTMLElement)) return
    const heirs = placesAround(target).map(place => ({ place, heir: heirOf(target, place) }))
    // What replaces the control may be drawn later in this frame, or take the focus itself.
    requestAnimationFrame(() => {
      if (document.activeElement !== document.body || canTakeFocus(target)) return
      const nearest = heirs.find(({ place, heir }) => place.isConnected && heir())
      const next = nearest?.heir() ?? [...document.querySelectorAll(WHOLE)].findLast(canTakeFocus)
      next?.focus({ preventScroll: true })
    })
  })
}

/** All that is around a control, from the inside out, up to its page or dialog. */
function placesAround(control: Element): Element[] {
  const places: Element[] = []
  for (let place = control.parentElement; place && place !== document.body; place = place.parentElement) {
    places.push(place)
    if (place.matches(WHOLE)) break
  }
  return places
}

/** Rebuilds the node's content. If a control in it had the focus, the one in its place gets it. */
export function redraw<N extends Element>(node: N, ...children: readonly (Child | readonly Child[])[]): N {
  whenReleased(node, () => keepFocus(node, () => setChildren(node, ...children)))
  return node
}

/** Rebuilds the content, and restores the focus and the caret. */
export function keepPlace(parent: HTMLElement, draw: () => void): void {
  whenReleased(parent, () => {
    const focused = document.activeElement
    const caret = isText(focused) ? focused.selectionStart : null
    keepFocus(parent, draw)
    const next = document.activeElement
    if (caret !== null && next !== focused && isText(next)) next.setSelectionRange(caret, caret)
  })
}

/** Writes the text only if it differs. */
export function setText(node: Element, text: string): void {
  if (node.textContent !== text) node.textContent = text
}

const MINUTE = 60_000
const ageing = new WeakMap<Element, () => string>()
let areAgeing = false

/** For texts such as "5 minutes ago", which stay correct while they are visible. */
export function setAgeingText(node: HTMLElement, text: () => string): void {
  setText(node, text())
  ageing.set(node, text)
  node.dataset.ages = ''
  if (areAgeing) return
  areAgeing = true
  setInterval(() => {
    for (const old of document.querySelectorAll('[data-ages]')) setText(old, ageing.get(old)?.() ?? '')
  }, MINUTE)
}

/** Writes the attributes that differ. Null removes one. */
export function setAttributes(node: Element, attributes: Readonly<Record<string, string | null>>): void {
  for (const [name, value] of Object.entries(attributes)) {
    if (value === null) node.removeAttribute(name)
    else if (node.getAttribute(name) !== value) node.setAttribute(name, value)
  }
}

// ---------------------------------------------------------------- icons

/** An icon from the sprite, in the colour of the text around it. `extra` adds classes. */
export function icon(name: string, extra = ''): SVGSVGElement {
  const key = `${name}|${extra}`
  let template = TEMPLATES.get(key)
  if (!template) {
    template = document.createElementNS(SVG, 'svg')
    template.setAttribute('class', `ic ${extra}`.trim())
    template.setAttribute('aria-hidden', 'true')
    const use = document.createElementNS(SVG, 'use')
    use.setAttribute('href', `#i-${name}`)
    template.append(use)
    TEMPLATES.set(key, template)
  }
  return copyOf(template)
}

/** The same icon as markup. `extra` isn't escaped, so only pass fixed class names. */
export function iconMarkup(name: string, extra = ''): string {
  return `<svg class="${`ic ${extra}`.trim()}" aria-hidden="true"><use href="#i-${esc(name)}"></use></svg>`
}

/** Adds the icon sprite to the document, so that every `use` finds its drawing. */
export async function installIcons(): Promise<void> {
  if (document.getElementById(SPRITE_ID)) return
  const markup = await fetchSprite()
  if (!/<svg/i.test(markup)) throw new Error('The icon file holds no drawings')
  document.body.prepend(
    el('div', {
      id: SPRITE_ID,
      'aria-hidden': 'true',
      style: { display: 'none' },
      html: markup.replace(/<\?xml[^>]*\?>/i, ''),
    }),
  )
}

async function fetchSprite(): Promise<string> {
  const abort = new AbortController()
  const timer = setTimeout(() => abort.abort(new Error('no answer in time')), SPRITE_TIMEOUT)
  try {
    const reply = await fetch(SPRITE_ADDRESS, { signal: abort.signal })
    if (!reply.ok) throw new Error(`status ${reply.status}`)
    return await reply.text()
  } catch (error) {
    throw new Error(`The icons could not be loaded: ${messageOf(error, 'no reason given')}`)
  } finally {
    clearTimeout(timer)
  }
}

// ---------------------------------------------------------------- helpers

/** `cloneNode` with the type it really has. */
function copyOf<N extends Node>(node: N): N
function copyOf(node: Node): Node {
  return node.cloneNode(true)
}

function present(children: readonly Child[]): (Node | string)[] {
  return children
    .filter(child => child !== undefined && child !== null && child !== false)
    .map(child => (child instanceof Node ? child : String(child)))
}

function hyphenated(property: string): string {
  return property.startsWith('--')
    ? property
    : property.replace(/[A-Z]/g, letter => `-${letter.toLowerCase()}`)
}

function asText(value: unknown): string {
  return value === undefined || value === null ? '' : String(value)
}

function isList(value: Child | readonly Child[]): value is readonly Child[] {
  return Array.isArray(value)
}

function isText(element: Element | null): element is HTMLInputElement | HTMLTextAreaElement {
  return (
    element instanceof HTMLTextAreaElement || (element instanceof HTMLInputElement && element.type === 'text')
  )
}

function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null
}

function isListener(value: unknown): value is (event: Event) => unknown {
  return typeof value === 'function'
}
