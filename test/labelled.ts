/**
 * A function of the page, as text: finds a button or menu item by its label, as players do, once it can be pressed. If
 * several have the same label, the last one counts, since dialogs and menus come after the page below them.
 */
export const LABELLED = `(label, within) =>
  [...document.querySelectorAll(within)]
    .flatMap(part => [...part.querySelectorAll('button')])
    .findLast(button =>
      !button.closest('[data-leaving], [data-state="exiting"], [inert]') && !button.matches('[data-busy="true"], :disabled') &&
      (button.ariaLabel ?? button.innerText).split('\\n').some(line => line.trim() === label))`
