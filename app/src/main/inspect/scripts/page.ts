/** Small questions to the page that several phases ask. */
import type { PageId } from '../../../shared/records/shell.js'

/** A page on its way out stays in the document until it has faded. */
export const LIVE_PAGE = '.page:not([data-state="exiting"])'

const LANDED = `document.querySelector('${LIVE_PAGE}')?.dataset.page ?? null`

/** Opens a page as the navigation does, and answers which one is on show then. */
export function openPageScript(page: PageId): string {
  return `(async () => {
    const router = await import('/js/app/router.js')
    await Promise.race([router.go(${JSON.stringify(page)}), new Promise(done => setTimeout(done, 30_000))])
    return { landedPage: ${LANDED} }
  })()`
}

export const CONFIRM_PAGE = `(() => {
  const live = document.querySelectorAll('${LIVE_PAGE}')
  return { live: ${LANDED}, mounted: live.length, settled: live[0]?.dataset.settled === 'true' }
})()`

/** Brings every transition to its end: waiting for it takes longer than usual where the computer is busy. */
export const END_TRANSITIONS = `void (() => {
  // Only now do those begin that the last change asks for.
  getComputedStyle(document.body).opacity
  for (const animation of document.getAnimations()) {
    if (animation.effect?.getComputedTiming().endTime !== Infinity) animation.finish()
  }
})()`

/** Answers once the page has drawn what has changed, and nothing moves that ever stops. */
export const AT_REST = `(async () => {
  const isMoving = () => document.getAnimations().some(
    ({ playState, effect }) => playState === 'running' && effect?.getComputedTiming().endTime !== Infinity)
  const end = performance.now() + 6000
  do {
    await new Promise(requestAnimationFrame)
    await new Promise(requestAnimationFrame)
  } while (isMoving() && performance.now() < end)
})()`

/** Where the keyboard is. */
export const PRESS_ESCAPE = `void (document.activeElement ?? document.body).dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true, cancelable: true }))`

/** Closes whatever lies above the page. */
export const CLOSE_LAYERS = `(async () => {
  const isOpen = () => document.querySelector('.modal, .menu, .palette, .notification-tray')
  for (let tries = 0; tries < 4 && isOpen(); tries++) {
    ${PRESS_ESCAPE}
    for (let waited = 0; waited < 600 && isOpen(); waited += 30) await new Promise(done => setTimeout(done, 30))
  }
})()`
