/** Short page scripts that several phases use. */
import type { PageId } from '../../../shared/records/shell.js'

/** The page that is open. One that is being closed stays in the document until it has faded out. */
export const LIVE_PAGE = '.page:not([data-state="exiting"])'

const LANDED = `document.querySelector('${LIVE_PAGE}')?.dataset.page ?? null`

/** Opens a page as the navigation does, and returns the one that is open afterwards. */
export function openPageScript(page: PageId): string {
  return `(async () => {
    const { router } = await import('/page.js')
    await Promise.race([router.go(${JSON.stringify(page)}), new Promise(done => setTimeout(done, 30_000))])
    return { landedPage: ${LANDED} }
  })()`
}

export const CONFIRM_PAGE = `(() => {
  const live = document.querySelectorAll('${LIVE_PAGE}')
  return { live: ${LANDED}, mounted: live.length, settled: live[0]?.dataset.settled === 'true' }
})()`

/** Finishes all transitions, because waiting for them takes long on a busy computer. */
export const END_TRANSITIONS = `void (() => {
  // Reading a style starts the transitions that the last change causes.
  getComputedStyle(document.body).opacity
  for (const animation of document.getAnimations()) {
    if (animation.effect?.getComputedTiming().endTime !== Infinity) animation.finish()
  }
})()`

/** Resolves once the page has drawn all changes, and only animations that last are still running. */
export const AT_REST = `(async () => {
  // What takes longer tells of time, such as that of a message.
  const isMoving = () => document.getAnimations().some(
    ({ playState, effect }) => playState === 'running' && effect?.getComputedTiming().endTime < 2000)
  const end = performance.now() + 6000
  do {
    await new Promise(requestAnimationFrame)
    await new Promise(requestAnimationFrame)
  } while (isMoving() && performance.now() < end)
})()`

/** Sent to the element with the keyboard focus. */
export const PRESS_ESCAPE = `void (document.activeElement ?? document.body).dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true, cancelable: true }))`

/** Closes everything that is above the page. */
export const CLOSE_LAYERS = `(async () => {
  const isOpen = () => document.querySelector('.modal, .menu, .palette, .notification-tray')
  for (let tries = 0; tries < 4 && isOpen(); tries++) {
    ${PRESS_ESCAPE}
    for (let waited = 0; waited < 600 && isOpen(); waited += 30) await new Promise(done => setTimeout(done, 30))
  }
})()`
