/** Enter in a line of text of the dialog's body confirms the dialog, as in any form. */
export function confirmOnEnter<E extends HTMLElement>(body: E): E {
  body.addEventListener('keydown', event => {
    if (event.key !== 'Enter' || event.repeat || event.isComposing) return
    if (!(event.target instanceof Element) || !event.target.matches('input.input')) return
    event.preventDefault()
    body.closest('.modal')?.querySelector<HTMLElement>('.modal__foot > .btn:last-child')?.click()
  })
  return body
}
