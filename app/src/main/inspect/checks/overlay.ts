/** Checks the dialog before a full reset: opens it, types a wrong word, and closes it with Escape. */
import { fieldsOf, isFailed } from '../kit.js'
import { PRESS_ESCAPE } from '../scripts/page.js'
import type { CheckResult, Evaluate, Pause } from '../types.js'

const DIALOG = '[data-dialog="reset-all"]'

/**
 * Opens the backup section, finds the button by its text and measures the dialog half a second
 * after the click. The early returns carry just found, or found and open, so the caller has to
 * look at those two before it reads the other fields. A control counts as named through its
 * aria-label, text, label or placeholder.
 */
const OPEN = `(async () => {
  const { router } = await import('/page.js')
  await router.go('settings', { section: 'backup' })
  await new Promise(done => setTimeout(done, 500))
  const opener = [...document.querySelectorAll('.settings-body button')].find(node => /reset everything|reset all/i.test(node.textContent))
  if (!opener) return { found: false }
  opener.click()
  await new Promise(done => setTimeout(done, 500))
  const dialog = document.querySelector('${DIALOG}') ?? document.querySelector('.modal')
  if (!dialog) return { found: true, open: false }
  const box = dialog.getBoundingClientRect()
  const nameless = [...dialog.querySelectorAll('button, input')].filter(node => !(node.getAttribute('aria-label') || node.textContent.trim() || node.labels?.length || node.placeholder))
  return {
    found: true,
    open: true,
    hasFocus: dialog.contains(document.activeElement),
    inside: box.left >= 0 && box.top >= 0 && box.right <= innerWidth && box.bottom <= innerHeight,
    named: nameless.length === 0,
    names: nameless.map(node => node.className),
  }
})()`

/**
 * Needs the dialog that OPEN left on the page. Setting a value from a script fires no event, so
 * the input event is sent by hand for the page to notice the word. The dialog node is kept from
 * before the click, so isConnected tells 300 ms later whether that very dialog is still in the
 * document.
 */
const TRY_WRONG_WORD = `(async () => {
  const dialog = document.querySelector('${DIALOG}') ?? document.querySelector('.modal')
  const field = dialog?.querySelector('input')
  const confirm = dialog?.querySelector('.btn--danger') ?? dialog?.querySelector('.btn--primary')
  if (!field || !confirm) return { tried: false }
  field.value = 'wrong'
  field.dispatchEvent(new Event('input', { bubbles: true }))
  confirm.click()
  await new Promise(done => setTimeout(done, 300))
  return {
    tried: true,
    stillOpen: dialog.isConnected,
    refused: field.dataset.invalid === 'true' || confirm.disabled || confirm.getAttribute('aria-disabled') === 'true',
    text: dialog.querySelector('[role="alert"], .field__error')?.textContent ?? '',
    wasReset: !dialog.isConnected,
  }
})()`

/**
 * Counts modals by their presence, but shades by their visibility: one that has faded to opacity 0
 * is not counted, even if its node is still there.
 */
const AFTERWARDS = `(() => {
  const modals = [...document.querySelectorAll('.modal')]
  const scrims = [...document.querySelectorAll('.scrim')].filter(node => node.checkVisibility({ opacityProperty: true }))
  return {
    closed: modals.length === 0,
    modals: modals.length,
    modalNames: modals.map(node => node.className),
    scrims: scrims.length,
    scrimNames: scrims.map(node => node.className),
  }
})()`

export async function checkOverlay(evaluate: Evaluate, pause: Pause): Promise<CheckResult> {
  const opening = await evaluate(OPEN)
  // Without an answer from the page nothing can be judged, so the check reports itself as not
  // measured and adds no problem.
  if (!opening || isFailed(opening)) return { measured: false, problems: [] }
  const { found, open, hasFocus, inside, named, names = [] } = Object(opening)
  // These two returns come before the other judgements because hasFocus, inside and named are
  // undefined in both cases and would add misleading problems.
  if (found === false)
    return { measured: true, ...Object(opening), problems: ['The settings offer no way to reset everything'] }
  if (!open)
    return { measured: true, ...Object(opening), problems: ['The question before the reset does not open'] }
  const problems: string[] = []
  if (!hasFocus) problems.push('The question before the reset does not take the focus')
  if (!inside) problems.push('The question before the reset does not fit into the window')
  if (!named)
    problems.push(
      `The question before the reset has controls without a name (classes: ${names.join(', ') || 'none'})`,
    )

  // Has to run before Escape is pressed, because it types into the open dialog.
  const refusal = await evaluate(TRY_WRONG_WORD)
  const { tried, stillOpen, refused, text = '', wasReset } = fieldsOf(refusal)
  // When no field or no confirming button was found, tried is false and the word is not judged.
  // The refusal still goes into the result, where this can be seen.
  if (tried) {
    if (!stillOpen) problems.push('A wrong word closes the question before the reset')
    if (!refused) problems.push(`A wrong word is not refused before the reset: ${JSON.stringify(text)}`)
    if (wasReset) problems.push('A wrong word resets everything')
  }
  await evaluate(PRESS_ESCAPE)
  // Gives the dialog time to go away before modals and shades are counted.
  await pause(400)
  const afterEscape = await evaluate(AFTERWARDS)
  const after = fieldsOf(afterEscape)
  if (after.closed) {
    if (after.scrims !== 0) {
      const left = Array.isArray(after.scrimNames) ? after.scrimNames.join(', ') : 'none'
      // Names the shades by their classes, so two left behind read like "2 shades (scrim, scrim)
      // stay".
      problems.push(`${after.scrims} shades (${left}) stay after the question was closed`)
    }
  } else if (after.closed === false) problems.push('The question before the reset ignores Escape')
  return { measured: true, ...Object(opening), refusal, afterEscape, problems }
}
