/** Helpers that the widgets share. */
import { uniqueId } from '../../core/dom.js'

/** Finds the control inside an element that a caller passes. */
const CONTROL = 'input, textarea, .switch, .select--trigger, .segmented'

let widths: ResizeObserver | null = null

/** Joins class names; those switched off by a condition are left out. */
export function classes(...names: readonly (string | false | null | undefined)[]): string {
  return names.filter(Boolean).join(' ').trim()
}

/** Text that ends in an ellipsis shows all of itself in a tip, but only while it is really cut off. */
export function tipWhenCut<E extends HTMLElement>(element: E): E {
  widths ??= new ResizeObserver(entries => {
    for (const { target } of entries) if (target instanceof HTMLElement) updateTip(target)
  })
  widths.observe(element)
  // The text may have changed while the box kept its size.
  element.addEventListener('pointerover', () => updateTip(element))
  return element
}

function updateTip(element: HTMLElement): void {
  if (element.scrollWidth > element.clientWidth) element.dataset.tip = element.textContent
  else delete element.dataset.tip
}

/** Makes the text beside a control its accessible name, unless it has one, and the notes its description. */
export function nameControl(
  element: HTMLElement,
  words: HTMLElement | null,
  notes: readonly (HTMLElement | null)[],
): void {
  const control = element.matches(CONTROL) ? element : element.querySelector<HTMLElement>(CONTROL)
  if (!control) return
  const described = notes.filter(note => note !== null)
  for (const note of described) note.id = uniqueId('note')
  if (described.length > 0) control.setAttribute('aria-describedby', described.map(({ id }) => id).join(' '))
  if (!words || control.hasAttribute('aria-label')) return
  words.id = uniqueId('label')
  control.id ||= uniqueId('control')
  // A list's own text is its value, which is part of the name.
  const value = control.matches('.select--trigger') ? ` ${control.id}` : ''
  control.setAttribute('aria-labelledby', words.id + value)
  if (words instanceof HTMLLabelElement && control instanceof HTMLInputElement) words.htmlFor = control.id
}
