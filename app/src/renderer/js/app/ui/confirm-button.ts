/** The buttons below a dialog's body, `Cancel` before `Save`. The body has to be on show. */
function footButtons(body: HTMLElement): HTMLElement[] {
  return [...(body.closest('.modal')?.querySelectorAll<HTMLElement>('.modal__foot > .btn') ?? [])]
}

/** Enter in a line of text confirms the dialog, as in any form. */
export function confirmOnEnter<E extends HTMLElement>(body: E): E {
  body.addEventListener('keydown', event => {
    if (event.key !== 'Enter' || event.repeat || event.isComposing) return
    if (!(event.target instanceof Element) || !event.target.matches('input.input')) return
    event.preventDefault()
    footButtons(body).at(-1)?.click()
  })
  return body
}

/** For what can't be undone: a reflex press of Enter leaves everything as it is. */
export function focusCancel(body: HTMLElement): void {
  footButtons(body)[0]?.focus()
}
