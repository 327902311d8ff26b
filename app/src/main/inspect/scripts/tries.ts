/** Types into a page's search fields and clicks its buttons, and checks whether anything changes. */
import { CLOSE_LAYERS, LIVE_PAGE } from './page.js'

/**
 * Buttons that leave the launcher, start something that takes long, close the launcher, or cover it with the setup.
 * All others can be tried.
 */
const NOT_TRIED =
  /\b(play|launch|start|stop|join|connect|install|download|update|updates|sign|restart|quit|folder|website|page|browser|report|export|send|scan|setup)\b/i
/**
 * Typed into a search field as a text that a list will hardly contain, so a working filter has to
 * change what is visible. The typed text itself can't pass for an answer, because setting the
 * value changes neither the attributes nor the inner text that look() compares. After the check
 * the field is emptied again with the same input event, so the list isn't left filtered for what
 * follows. The word is put between single quotes in the script, so it must not contain a quote or
 * a backslash.
 */
const NONSENSE = 'qqxyzzy'

/**
 * A dialog that is on its way out still stands in the document, and without the exclusion it would
 * be measured and searched like an open one. This has to stay a single selector without a comma:
 * the script appends " .modal__body" to it, and findControls appends its own part after that,
 * which would then apply to the last alternative alone. It is also placed between single quotes,
 * so it can't contain any.
 */
const DIALOG = '.modal:not([data-leaving])'
/** Switches that show what is stored. Others only belong to the page. */
const KEPT_SWITCH = ':is(.setting, .mod-card) [role="switch"]'

/** Controls are found by their kind and name, because a page may replace its elements after each click. */
const FIND_CONTROLS = `
  const labelOf = node => document.getElementById(node.getAttribute('aria-labelledby')?.split(' ')[0])?.textContent
  const nameOf = node => (node.getAttribute('aria-label') || labelOf(node) || node.placeholder || node.innerText || '').trim().replace(/\\s+/g, ' ').slice(0, 40)
  const CHOSEN = '[aria-current], [aria-pressed="true"], [role="radio"][aria-checked="true"], [role="tab"][aria-selected="true"]'
  const findControls = (place = '${LIVE_PAGE}') => {
    const found = new Map()
    for (const node of document.querySelectorAll(place + ' :is(button, input, [role="button"])')) {
      const name = nameOf(node)
      const isSearch = node.matches('input') && /search|find|filter/i.test(node.type + node.className + name)
      if (!isSearch && (node.matches('input') || ${NOT_TRIED}.test(name) || node.matches(CHOSEN))) continue
      if (node.disabled || node.closest('[inert], [aria-disabled="true"]') || !node.checkVisibility({ visibilityProperty: true })) continue
      // One control of each kind is enough: "Edit this", "Edit that".
      const kind = [node.className, name.split(' ')[0]].join()
      const how = isSearch ? 'typing into' : node.matches('button') ? 'a click on' : 'Enter on'
      // Of the buttons with a menu, the last one in a row is the nearest to the edge of the window.
      const isBetter = found.has(kind) && node.matches('[aria-haspopup]') &&
        node.getBoundingClientRect().right > found.get(kind).node.getBoundingClientRect().right
      if (!found.has(kind) || isBetter) found.set(kind, { node, name, how })
    }
    return found
  }`

/**
 * Everything that is visible, except the text in fields and messages, which appear after anything. What a choice does
 * to its own mark doesn't count either, so that part can be left out.
 */
const LOOK = `
  // A busy computer rarely draws, so waiting for a time isn't enough.
  const drawn = () => new Promise(done => requestAnimationFrame(() => setTimeout(done, 40)))
  const PLACES = ['${LIVE_PAGE}', '#sidebar', '#titlebar', '.menu', '.modal', '.palette'].join()
  let leftOut = null
  const look = () => [...document.querySelectorAll(PLACES)].map(place => place.innerText + [place, ...place.querySelectorAll('*')].map(
    node => leftOut?.contains(node) ? '' : [...node.attributes].filter(({ name }) => name !== 'style').map(({ value }) => value).join()
  ).join()).join()
  // The end of the page's entrance would be taken for an answer.
  const endEntrance = () => {
    for (const page of document.querySelectorAll('${LIVE_PAGE}')) page.dataset.state = 'shown'
    for (const panel of document.querySelectorAll('.page__panel--rising')) panel.classList.remove('page__panel--rising')
  }
  const whenStill = async (looks = 1) => {
    endEntrance()
    let last = look()
    for (let tries = 0, same = 0; tries < 50 && same < looks; tries++) {
      await drawn()
      const next = look()
      same = next === last ? same + 1 : 0
      last = next
    }
  }
  const changesFrom = async before => {
    for (let tries = 0; tries < 40; tries++) {
      if (look() !== before) return true
      await drawn()
    }
    return false
  }`

/** Resolves once the page has drawn everything that it shows at first, and asked for it. */
export const WHEN_STILL = `(async () => {
  ${LOOK}
  await whenStill(5)
})()`

/**
 * A key joins the class names and the first word of the name with a comma: two buttons of the
 * class btn called "Edit this" and "Edit that" both give "btn,Edit". The first one is kept, and a
 * later one replaces it only if it has a menu and reaches further right. Just the keys are
 * returned, since elements can't leave the page, and tryScript looks each of them up again in a
 * fresh search. Both must therefore share FIND_CONTROLS. A control whose class or first word has
 * changed in between isn't found, and its try gives null.
 */
export const LIST_KINDS = `(() => {
  ${FIND_CONTROLS}
  return [...findControls().keys()]
})()`

/** Tries a control, or an item of the menu that it opens. Null if there is no such control any more. */
export function tryScript(kind: string, item?: string): string {
  // Layers are closed and the page is still before its look is stored, or that closing would count
  // as an answer. An answer is a different look, a copied text, or focus that moved to something
  // other than the control, its opener or the body. The replaced writeText is a property of the
  // clipboard object itself, so deleting it uncovers the inherited method. Size, Tab key and focus
  // inside a dialog are read before the layers are closed, and what is still there afterwards is
  // stuck. The switch comes last, because isForgotten opens the page again. Both arguments pass
  // through JSON.stringify, which keeps quotes in names intact.
  return `(async () => {
    const { router } = await import('/page.js')
    ${LOOK}
    await ${CLOSE_LAYERS}
    await whenStill()
    ${FIND_CONTROLS}
    const control = findControls().get(${JSON.stringify(kind)})
    if (!control) return null
    let { node, name, how } = control
    const opener = node
    const isSearch = how === 'typing into'
    leftOut = node.closest('.segmented')
    const choice = leftOut?.getAttribute('aria-label') ?? null
    const before = look()
    const items = () => [...document.querySelectorAll('.menu .menu__item:not([aria-disabled="true"])')]
    const item = ${JSON.stringify(item ?? null)}
    if (item) {
      opener.focus()
      opener.click()
      await whenStill()
      node = items().find(node => nameOf(node) === item)
      if (!node) return null
      name += ' → ' + item
    }
    const press = () => {
      if (how === 'a click on') node.click()
      else node.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true }))
    }
    const type = text => {
      node.value = text
      node.dispatchEvent(new Event('input', { bubbles: true }))
    }
    // Nothing shows that a text was copied, or that the player has to fill in a field first.
    let hasCopied = false
    navigator.clipboard.writeText = async () => { hasCopied = true }
    const movesFocus = () => ![node, opener, document.body].includes(document.activeElement)
    node.focus()
    if (isSearch) type('${NONSENSE}')
    else press()
    const answered = await changesFrom(before) || hasCopied || movesFocus()
    delete navigator.clipboard.writeText
    if (isSearch) type('')
    await whenStill()
    // What needs a dialog first does no harm by itself.
    const dialogs = items().map(nameOf).filter(name => name.endsWith('…') && !${NOT_TRIED}.test(name))
    const lostFocus = []
    const tooLarge = [...document.querySelectorAll('${DIALOG}, .menu')].some(node => {
      const { offsetLeft, offsetTop, offsetWidth, offsetHeight } = node
      // Only a part of a dialog scrolls. What hangs out of the whole can't be reached.
      return Math.min(offsetLeft, offsetTop) < 0 || offsetLeft + offsetWidth > innerWidth || offsetTop + offsetHeight > innerHeight ||
        (node.matches('.modal') && node.scrollHeight > node.clientHeight + 2)
    })
    const noteFocus = (name, place = document.documentElement) => {
      const focused = document.activeElement
      if (!focused || focused === document.body || !place.contains(focused)) lostFocus.push(name)
    }
    const dialog = document.querySelector('${DIALOG}')
    // Inside a dialog, only the last control may send the focus back to the first one.
    const stops = [...(dialog?.querySelectorAll('a[href], button, input, select, textarea, [tabindex]') ?? [])].filter(
      stop => stop.tabIndex >= 0 && !stop.disabled && !stop.closest('[inert]') && stop.checkVisibility({ visibilityProperty: true }))
    const focused = document.activeElement
    const isTrapped = stops.slice(0, -1).some(stop => {
      stop.focus({ preventScroll: true })
      return document.activeElement === stop && !stop.dispatchEvent(new KeyboardEvent('keydown', { key: 'Tab', bubbles: true, cancelable: true }))
    })
    focused?.focus({ preventScroll: true })
    if (dialog) {
      noteFocus(name, dialog)
      for (const inner of lostFocus.length > 0 ? [] : [...findControls('${DIALOG} .modal__body').keys()]) {
        // Some of them replace others, or open another dialog.
        const control = findControls('${DIALOG} .modal__body').get(inner)
        if (!control || control.how === 'typing into') continue
        control.node.focus()
        control.node.click()
        await whenStill()
        noteFocus(name + ' → ' + control.name)
        // One is enough to look into the dialog.
        if (lostFocus.length > 0 || [...document.querySelectorAll('${DIALOG}')].at(-1) !== dialog) break
      }
    }
    await ${CLOSE_LAYERS}
    const stuck = [...document.querySelectorAll('.modal')]
    // Its first button closes a dialog without any harm.
    for (const dialog of stuck) dialog.querySelector('.modal__head .btn, .modal__foot > .spacer ~ .btn')?.click()
    await whenStill()
    noteFocus(name)
    const forgets = node.matches('${KEPT_SWITCH}') && await isForgotten(node, name)
    return { name, how, choice, answered, isStuck: stuck.length > 0, isTrapped, tooLarge, forgets, lostFocus, dialogs }

    // Whether the switch shows something else once the page has been opened again.
    async function isForgotten(node, name) {
      const shown = node.getAttribute('aria-checked')
      const { id, params } = router.current()
      await router.go(id, params)
      const isSame = () => [...document.querySelectorAll('${LIVE_PAGE} [role="switch"]')].some(
        other => nameOf(other) === name && other.getAttribute('aria-checked') === shown)
      for (let tries = 0; tries < 50 && !isSame(); tries++) await drawn()
      return !isSame()
    }
  })()`
}
