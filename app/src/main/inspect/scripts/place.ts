/** Finds out whether a page loses the player's place, when news arrive or the player comes back. */
import type { PageId } from '../../../shared/records/shell.js'
import { LIVE_PAGE } from './page.js'

/** Less can't be told from rounding. */
const TOLERANCE = 2
/**
 * In px, and used twice: an element counts only if it overflows by more than this, and it is then
 * scrolled this far, but not into the last 10 px. An overflow of 300 gives 60, one of 65 gives 55,
 * so the place is never the top, which a reset would also give.
 */
const SCROLLED = 60

/** Returns what was scrolled before and isn't any more. */
export function placeScript(page: PageId): string {
  // Has to differ from `page`, or the page would never be left. Places are compared by class
  // names, not by nodes, so an element that was built anew still counts if it is back within the
  // tolerance. The original `instances` and `mods` are put back before anything is compared. The
  // return is polled for up to 30 times 100 ms, because a page may restore its place late. When
  // `measured` is 0, nothing could scroll, and empty lists prove nothing.
  const elsewhere: PageId = page === 'profile' ? 'home' : 'profile'
  return `(async () => {
    const { router, store } = await import('/page.js')
    const frames = async () => {
      for (let frame = 0; frame < 3; frame++) await new Promise(requestAnimationFrame)
    }
    const nameOf = node => '.' + (node.getAttribute('class') ?? '').trim().split(/\\s+/).join('.')
    const live = () => document.querySelector('${LIVE_PAGE}')
    const scrolling = () => [live(), ...live().querySelectorAll('*')].filter(node =>
      node.scrollHeight > node.clientHeight + ${SCROLLED} && /auto|scroll/.test(getComputedStyle(node).overflowY))
    const scroll = () => scrolling().map(node => {
      // Far enough from the end, where some lists follow what is added.
      node.scrollTop = Math.min(${SCROLLED}, node.scrollHeight - node.clientHeight - 10)
      return { name: nameOf(node), top: node.scrollTop }
    })
    const lostOf = places => places.filter(({ name, top }) =>
      !scrolling().some(node => nameOf(node) === name && Math.abs(node.scrollTop - top) <= ${TOLERANCE})).map(({ name }) => name)

    const before = scroll()
    await frames()
    // Everything that the page shows is told again, and some of it has changed.
    const { instances, mods } = store.state
    const list = instances.list.map(instance => ({ ...instance, modCount: instance.modCount + 1 }))
    store.replace({ ...store.state, instances: { ...instances, list }, mods: { ...mods, files: mods.files + 1 } })
    await frames()
    store.replace({ ...store.state, instances, mods })
    await frames()
    const afterNews = lostOf(before)

    // Lists inside the page may start at their end again.
    const left = scroll().filter(({ name }) => name === nameOf(live()))
    const { params } = router.current()
    await router.go('${elsewhere}')
    await frames()
    await router.go('${page}', params)
    let onReturn = lostOf(left)
    for (let tries = 0; tries < 30 && onReturn.length > 0; tries++) {
      await new Promise(done => setTimeout(done, 100))
      onReturn = lostOf(left)
    }
    live().scrollTop = 0
    return { measured: before.length, afterNews, onReturn }
  })()`
}
