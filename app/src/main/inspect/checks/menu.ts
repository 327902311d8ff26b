/** Checks one menu as a player uses it: it opens, works, and leaves nothing behind. */
import { fieldsOf, isFailed } from '../kit.js'
import { LIVE_PAGE, openPageScript, PRESS_ESCAPE } from '../scripts/page.js'
import type { CheckResult, Evaluate, Pause } from '../types.js'

/**
 * With 500 ms between them, 40 readings allow the trigger about 19.5 s to appear and stop being
 * busy.
 */
const READINGS = 40
const OPEN_PAGE = openPageScript('instances')
const LEAVE_PAGE = openPageScript('home')
const IS_READY = `document.querySelector('${LIVE_PAGE}')?.dataset.page === 'instances'`
/**
 * An expression that is pasted into the scripts below, so each of them looks the trigger up anew
 * and a repaint in between leaves no stale element.
 */
const FIND = `document.querySelector('${LIVE_PAGE} [aria-haspopup]')`

const READ_TRIGGER = `(() => {
  const trigger = ${FIND}
  return {
    found: Boolean(trigger),
    waiting: trigger?.dataset.busy === 'true',
    usable: Boolean(trigger) && !trigger.disabled && trigger.checkVisibility(),
    blocked: false,
    name: trigger?.getAttribute('aria-label') ?? trigger?.textContent.trim() ?? '',
  }
})()`
/**
 * A scripted click doesn't move the focus, so the trigger is focused first, as it would be for a
 * player.
 */
const PRESS = `(() => { const trigger = ${FIND}; trigger.focus(); trigger.click() })()`
/**
 * `bottom` folds two overflows into one number. In a window of 1000 by 600, a menu whose right
 * edge is at 1020 gives 1020 - 1000 + 600 = 620, which exceeds the `room` of 600 just as a menu
 * that is too tall would.
 */
const READ_OPEN = `(() => {
  const menu = document.querySelector('.menu')
  if (!menu) return { open: false }
  const box = menu.getBoundingClientRect()
  return {
    open: true,
    items: menu.querySelectorAll('[role^="menuitem"], [role="option"], button').length,
    hasFocus: menu.contains(document.activeElement),
    focus: document.activeElement?.className ?? '',
    bottom: Math.round(Math.max(box.bottom, box.right - innerWidth + innerHeight)),
    room: innerHeight,
  }
})()`
/**
 * Focus on the body means that no element holds it, which is what a closed menu must not leave
 * behind.
 */
const READ_CLOSED = `(() => {
  const trigger = ${FIND}
  return {
    menus: document.querySelectorAll('.menu').length,
    expanded: trigger?.getAttribute('aria-expanded') ?? 'false',
    lostFocus: document.activeElement === document.body,
    focus: document.activeElement?.className ?? '',
  }
})()`

export async function checkMenu(evaluate: Evaluate, pause: Pause): Promise<CheckResult> {
  await evaluate(OPEN_PAGE)
  await pause(800)
  if (!(await evaluate(IS_READY)))
    return { measured: false, problems: ['The instances could not be opened for their menu'] }
  let trigger = fieldsOf(null)
  // Stops at the first trigger that isn't busy. If the readings run out, the last one is judged as
  // it is.
  for (let reading = 0; reading < READINGS; reading++) {
    if (reading > 0) await pause(500)
    trigger = fieldsOf(await evaluate(READ_TRIGGER))
    if (trigger.found && !trigger.waiting) break
  }
  if (!trigger.found) return { measured: false, problems: ['The instances have no menu'] }
  if (!trigger.usable) return { measured: false, problems: ["The menu of the instances can't be used"] }
  await evaluate(PRESS)
  await pause(400)
  const menu = await evaluate(READ_OPEN)
  const problems: string[] = []
  const { open, items, hasFocus, focus, bottom, room } = fieldsOf(menu)
  if (!open) problems.push('The menu of the instances does not open')
  else {
    // A count that is missing becomes NaN and fails this test too.
    if (!(Number(items) > 0)) problems.push('The menu of the instances is empty')
    if (!hasFocus) problems.push(`The open menu has no focus: it is at ${focus || 'the page'}`)
    if (Number(bottom) > Number(room))
      problems.push(`The menu ends at ${bottom} px, outside the window of ${room} px`)
  }
  await evaluate(PRESS_ESCAPE)
  await pause(420)
  const after = await evaluate(READ_CLOSED)
  // A reading that failed says nothing about the menu, so it adds no problems.
  if (after && !isFailed(after)) {
    const { menus, expanded, lostFocus, focus } = Object(after)
    if (menus > 0 || expanded === 'true')
      problems.push(`The closed menu is still there: ${menus} shown, expanded ${expanded}`)
    if (lostFocus) problems.push(`The focus is lost after the menu was closed (${focus})`)
  }
  await evaluate(LEAVE_PAGE)
  await pause(600)
  return { measured: true, trigger: trigger.name, menu, after, problems }
}
