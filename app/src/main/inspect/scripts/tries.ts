/** Types into a page's search fields and clicks its buttons, and checks whether anything changes. */
import { CLOSE_LAYERS, LIVE_PAGE } from './page.js'

/**
 * Buttons that leave the launcher, start something that takes long, or close the launcher. All others can be
 * tried.
 */
const NOT_TRIED =
  /\b(play|launch|start|stop|join|connect|install|download|update|updates|sign|restart|quit|folder|website|page|browser|report|export|send|scan)\b/i
const NONSENSE = 'qqxyzzy'

const DIALOG = '.modal:not([data-leaving])'

/** Controls are found by their kind and name, because a page may replace its elements after each click. */
const FIND_CONTROLS = `
  const nameOf = node => (node.getAttribute('aria-label') || node.placeholder || node.innerText || '').trim().replace(/\\s+/g, ' ').slice(0, 40)
  const CHOSEN = '[aria-current], [aria-pressed="true"], [role="radio"][aria-checked="true"], [role="tab"][aria-selected="true"]'
  const findControls = (place = '${LIVE_PAGE}') => {
    const found = new Map()
    for (const node of document.querySelectorAll(place + ' :is(button, input)')) {
      const name = nameOf(node)
      const isSearch = node.matches('input') && /search|find|filter/i.test(node.type + node.className + name)
      if (!isSearch && (!node.matches('button') || ${NOT_TRIED}.test(name) || node.matches(CHOSEN))) continue
      if (node.disabled || node.closest('[inert], [aria-disabled="true"]') || !node.checkVisibility({ visibilityProperty: true })) continue
      // One control of each kind is enough: "Edit this", "Edit that".
      const kind = [node.className, name.split(' ')[0]].join()
      if (!found.has(kind)) found.set(kind, { node, name, isSearch })
    }
    return found
  }`

/** Everything that is visible, except the text in fields and messages, which appear after anything. */
const LOOK = `
  // A busy computer rarely draws, so waiting for a time isn't enough.
  const drawn = () => new Promise(done => requestAnimationFrame(() => setTimeout(done, 40)))
  const PLACES = ['${LIVE_PAGE}', '#sidebar', '#titlebar', '.menu', '.modal', '.palette'].join()
  const look = () => [...document.querySelectorAll(PLACES)].map(place => place.innerText + [place, ...place.querySelectorAll('*')].map(
    node => [...node.attributes].filter(({ name }) => name !== 'style').map(({ value }) => value).join()
  ).join()).join()
  const whenStill = async () => {
    let last = look()
    for (let tries = 0; tries < 50; tries++) {
      await drawn()
      const next = look()
      if (next === last) break
      last = next
    }
    return last
  }
  const changesFrom = async before => {
    for (let tries = 0; tries < 40; tries++) {
      if (look() !== before) return true
      await drawn()
    }
    return false
  }`

export const LIST_KINDS = `(() => {
  ${FIND_CONTROLS}
  return [...findControls().keys()]
})()`

/** Null if there is no such control any more. */
export function tryScript(kind: string): string {
  return `(async () => {
    ${LOOK}
    await ${CLOSE_LAYERS}
    const before = await whenStill()
    ${FIND_CONTROLS}
    const control = findControls().get(${JSON.stringify(kind)})
    if (!control) return null
    const { node, name, isSearch } = control
    const type = text => {
      node.value = text
      node.dispatchEvent(new Event('input', { bubbles: true }))
    }
    node.focus()
    if (isSearch) type('${NONSENSE}')
    else node.click()
    const answered = await changesFrom(before)
    if (isSearch) type('')
    await whenStill()
    const lostFocus = []
    const noteFocus = (name, place = document.documentElement) => {
      const focused = document.activeElement
      if (!focused || focused === document.body || !place.contains(focused)) lostFocus.push(name)
    }
    const dialog = document.querySelector('${DIALOG}')
    if (dialog) {
      noteFocus(name, dialog)
      for (const inner of lostFocus.length > 0 ? [] : [...findControls('${DIALOG} .modal__body').keys()]) {
        // Some of them replace others, or open another dialog.
        const control = findControls('${DIALOG} .modal__body').get(inner)
        if (!control || control.isSearch) continue
        control.node.focus()
        control.node.click()
        await whenStill()
        noteFocus(name + ' → ' + control.name)
        // One is enough to look into the dialog.
        if (lostFocus.length > 0 || [...document.querySelectorAll('${DIALOG}')].at(-1) !== dialog) break
      }
    }
    await ${CLOSE_LAYERS}
    const stuck = document.querySelector('.modal')
    if (stuck) {
      for (const button of stuck.querySelectorAll('.modal__foot .btn')) button.click()
    }
    await whenStill()
    noteFocus(name)
    return { name, isSearch, answered, isStuck: stuck !== null, lostFocus }
  })()`
}
