/**
 * The sidebar updates on every change in the launcher, often while the pointer is on it. So it keeps its
 * elements and writes only what differs; otherwise a click could miss a button that is just being replaced.
 */
import { el, icon, setAttributes } from '../../core/dom.js'

export interface NavItem {
  readonly node: HTMLButtonElement
  update(state: { collapsed: boolean; current?: boolean; note?: string | null }): void
}

export interface NavItemOptions {
  label: string
  icon: string
  onOpen: () => unknown
  /** Builds the note's element from the text passed to `update`. */
  drawNote?: (text: string) => HTMLElement
}

/** A navigation row with a short note at its end. Its label is also its name when only the icon is visible. */
export function navItem({ label, icon: picture, onOpen, drawNote = plainNote }: NavItemOptions): NavItem {
  const meta = el('span', { class: 'nav__meta' })
  const node = el('button', { type: 'button', class: 'nav', onClick: onOpen }, [
    icon(picture),
    el('span', { class: 'nav__label', text: label }),
  ])
  return {
    node,
    update({ collapsed, current = false, note = null }) {
      setAttributes(node, {
        'aria-current': current ? 'page' : null,
        'aria-label': note ? `${label}, ${note}` : label,
        'data-tip': collapsed ? label : null,
      })
      if (note === null) meta.remove()
      else {
        if (meta.textContent !== note) meta.replaceChildren(drawNote(note))
        if (!meta.isConnected) node.append(meta)
      }
    },
  }
}

/** Lets the keyboard press an element that contains other controls, and so can't be a button. */
export function pressable<E extends HTMLElement>(node: E, onPress: () => unknown): E {
  node.tabIndex = 0
  node.setAttribute('role', 'button')
  node.addEventListener('click', onPress)
  node.addEventListener('keydown', event => {
    if (event.target !== node || event.repeat || (event.key !== 'Enter' && event.key !== ' ')) return
    event.preventDefault()
    onPress()
  })
  return node
}

function plainNote(text: string): HTMLElement {
  return el('span', { text })
}
