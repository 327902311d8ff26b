import { store } from '../app/state.js'
import { esc } from '../core/dom.js'
import * as toast from '../core/toast.js'

export interface NetGateOptions {
  /** Names the action, as the start of a sentence. */
  label?: string
  /** The tip while there is no connection. */
  tip?: string
}

const GATED = 'data-needs-net'
const DEFAULT_LABEL = 'This'
const DEFAULT_TIP = 'No internet connection'

/** Gated controls that the page still uses, each with its tip for when there is no connection. */
const gated = new Map<WeakRef<HTMLElement>, string>()
let installed = false

/** Until the first status arrives the page counts as connected. */
export function online(): boolean {
  return store.get('net.online') !== false
}

/**
 * Blocks a control while there is no internet connection, and says why. It still reacts to the pointer;
 * otherwise neither its tip nor the reason could appear.
 */
export function netGate<E extends HTMLElement>(
  element: E,
  { label = DEFAULT_LABEL, tip = DEFAULT_TIP }: NetGateOptions = {},
): E {
  install()
  element.setAttribute(GATED, '')
  element.dataset.netLabel = label
  gated.set(new WeakRef(element), tip)
  update(element, tip)
  return element
}

function install(): void {
  if (installed) return
  installed = true
  window.addEventListener('click', refuse, { capture: true })
  window.addEventListener('keydown', refuse, { capture: true })
  // One subscription serves all controls, since pages often rebuild their buttons.
  store.subscribe('net.online', () => {
    for (const [reference, tip] of gated) {
      const element = reference.deref()
      if (element) update(element, tip)
      else gated.delete(reference)
    }
  })
}

function refuse(event: MouseEvent | KeyboardEvent): void {
  if (event instanceof KeyboardEvent && event.key !== 'Enter' && event.key !== ' ') return
  const control = event.target instanceof Element ? event.target.closest<HTMLElement>(`[${GATED}]`) : null
  if (!control || online()) return
  event.preventDefault()
  event.stopImmediatePropagation()
  // Holding a key down counts as one press.
  if (event instanceof KeyboardEvent && event.repeat) return
  toast.warn('No internet connection', esc(explain(control.dataset.netLabel || DEFAULT_LABEL)))
}

function update(element: HTMLElement, tip: string): void {
  const offline = !online()
  const wasOffline = element.dataset.offline === 'true'
  element.dataset.offline = String(offline)
  if (offline === wasOffline) return
  // Set the control's own tip and state aside while offline.
  for (const name of ['data-tip', 'data-tip-detail', 'aria-disabled']) {
    if (offline) move(element, name, `data-own-${name}`)
    else move(element, `data-own-${name}`, name)
  }
  if (!offline) return
  element.dataset.tip = tip
  element.dataset.tipDetail = explain(element.dataset.netLabel || DEFAULT_LABEL)
  element.setAttribute('aria-disabled', 'true')
}

/** Renames an attribute. If it is missing, the attribute with the new name is removed too. */
function move(element: HTMLElement, from: string, to: string): void {
  const value = element.getAttribute(from)
  element.removeAttribute(from)
  if (value === null) element.removeAttribute(to)
  else element.setAttribute(to, value)
}

function explain(label: string): string {
  return `${label} needs an internet connection.`
}
