/** Page scripts for the visit of a page. */
import type { PageId } from '../../../shared/records/shell.js'
import { CLOSE_LAYERS, END_TRANSITIONS, LIVE_PAGE } from './page.js'

/** Reads what the keyboard and the pointer find on the open page. */
export const PAGE_AUDIT = `(() => {
  const page = document.querySelector('${LIVE_PAGE}') ?? document.body
  const nameOf = node => node.getAttribute('aria-label') || node.textContent.trim().slice(0, 40) || node.className
  const focusable = [...page.querySelectorAll('button, a[href], input, select, textarea, [tabindex="0"]')]
  const hidden = focusable.filter(node => {
    if (node.disabled || node.closest('[inert], [hidden]') || !node.checkVisibility({ visibilityProperty: true })) return false
    const { width, height } = node.getBoundingClientRect()
    return width < 2 || height < 2
  })
  const dead = [...document.querySelectorAll('svg use')].filter(node => {
    const address = node.getAttribute('href') ?? ''
    return address.startsWith('#') && !document.getElementById(address.slice(1))
  })

  // What doesn't fit may wrap out of sight as a whole.
  const isWrappedAway = node => {
    const { top, bottom } = node.getBoundingClientRect()
    for (let frame = node.parentElement; frame && frame !== page; frame = frame.parentElement) {
      const box = frame.getBoundingClientRect()
      if (getComputedStyle(frame).overflowY !== 'visible' && (top >= box.bottom || bottom <= box.top)) return true
    }
    return false
  }
  const places = new Map([page, ...page.querySelectorAll('*')].map(node => [node, node.scrollTop]))
  const covered = focusable.filter(node => node.checkVisibility({ visibilityProperty: true })).flatMap(node => {
    // Only what is in the middle of the window can't be covered by anything that floats at its edges.
    const find = () => {
      const { left, top, width, height } = node.getBoundingClientRect()
      // A message goes by itself.
      return document.elementsFromPoint(left + width / 2, top + height / 2).find(other => !other.closest('.toast'))
    }
    if (getComputedStyle(node).pointerEvents === 'none' || node.contains(find())) return []
    node.scrollIntoView({ block: 'center', behavior: 'instant' })
    const front = find()
    return !front || node.contains(front) || isWrappedAway(node) || node.labels?.[0]?.contains(front) ? [] : [nameOf(node) + ' by .' + front.getAttribute('class')]
  })
  // Even what only cuts off its content has been scrolled.
  for (const [node, top] of places) if (node.scrollTop !== top) node.scrollTop = top

  const before = document.activeElement
  const kinds = new Map([...focusable, ...document.querySelectorAll('#sidebar button, #titlebar button')].map(node => [node.className, node]))
  const lookOf = node => {
    ${END_TRANSITIONS}
    const { outlineStyle, outlineColor, boxShadow, borderColor, backgroundColor } = getComputedStyle(node)
    return [outlineStyle, outlineColor, boxShadow, borderColor, backgroundColor].join()
  }
  const unmarked = [...kinds.values()].filter(node => {
    // The knob of a slider shows it, and can't be read.
    if (node.matches('[type="range"]')) return false
    before?.blur()
    const look = lookOf(node)
    node.focus({ preventScroll: true })
    const isSame = node.matches(':focus-visible') && lookOf(node) === look
    node.blur()
    return isSame
  })
  before?.focus({ preventScroll: true })

  return {
    hidden: hidden.map(nameOf),
    dead: dead.map(node => node.getAttribute('href')),
    covered,
    unmarked: unmarked.map(nameOf),
    jumping: focusable.filter(({ tabIndex }) => tabIndex > 0).map(nameOf),
    isFixed: page.scrollHeight > page.clientHeight + 1 && !/auto|scroll/.test(getComputedStyle(page).overflowY),
  }
})()`

/**
 * Clicks the marked controls, checks whether anything changed, and undoes that if possible. Does nothing if
 * another page is open.
 */
export function pressScript(page: PageId): string {
  // The quotes that JSON.stringify adds serve as those of the attribute selector. The status is
  // "elsewhere" if another page is open, "none" without visible marked controls, and otherwise
  // "tried". At most three are clicked: with five marked ones, the summary says 5 targets and 3
  // tried. A control that an earlier click has removed or disabled is listed with worked null,
  // which differs from false, a click without effect. The look is stored once it is still, or
  // after 8 rounds of 60 ms, and a change then has 15 rounds, about 900 ms, to appear. Layers are
  // closed before the next control gets its turn.
  return `(async () => {
    const wait = ms => new Promise(done => setTimeout(done, ms))
    const page = document.querySelector('${LIVE_PAGE}[data-page=${JSON.stringify(page)}]')
    if (!page) return { tried: [], summary: null, status: 'elsewhere' }
    const look = () => {
      const marks = [...document.querySelectorAll('.page *, .menu, .modal, .palette, .toast')].map(node =>
        [node.className, ...['aria-pressed', 'aria-checked', 'aria-expanded'].map(name => node.getAttribute(name))].join())
      return marks.join() + document.body.innerText
    }
    const whenStill = async () => {
      let last = look()
      for (let tries = 0; tries < 8; tries++) {
        await wait(60)
        const next = look()
        if (next === last) break
        last = next
      }
      return last
    }
    const targets = [...page.querySelectorAll('[data-probe="click"]')].filter(node => node.checkVisibility())
    const tried = []
    for (const target of targets.slice(0, 3)) {
      const label = (target.getAttribute('aria-label') || target.textContent || '').trim().replace(/\\s+/g, ' ').slice(0, 40)
      if (!target.isConnected || target.disabled) {
        tried.push({ label, worked: null, landed: page.dataset.page })
        continue
      }
      const before = await whenStill()
      target.click()
      let worked = false
      for (let tries = 0; tries < 15 && !worked; tries++) {
        await wait(60)
        worked = look() !== before
      }
      await wait(300)
      await ${CLOSE_LAYERS}
      tried.push({ label, worked, landed: document.querySelector('${LIVE_PAGE}')?.dataset.page ?? null })
    }
    return { tried, summary: { targets: targets.length, tried: tried.length }, status: targets.length === 0 ? 'none' : 'tried' }
  })()`
}

/** Shows the mods as a list. */
export const LIST_VIEW = `document.querySelector('.page [aria-label="List"]')?.click()`

/** Measures how long it takes to open every page once. */
export const TIME_PAGES = `(async () => {
  const { router } = await import('/page.js')
  const steps = []
  const began = performance.now()
  for (const page of ['home', 'instances', 'mods', 'servers', 'scanner', 'logs', 'settings', 'profile']) {
    const at = performance.now()
    await Promise.race([router.go(page), new Promise(done => setTimeout(done, 30_000))])
    await new Promise(done => requestAnimationFrame(() => setTimeout(done)))
    steps.push({ page, ms: Math.round(performance.now() - at) })
  }
  return { skipped: false, steps, duration: Math.round(performance.now() - began) }
})()`

/**
 * Gives the labels in the order of the sidebar, not the ids that the router takes, so they can't
 * be passed to router.go as they are. The text content also includes labels that styles hide.
 * Without a sidebar the list is empty and nothing throws.
 */
export const LIST_PAGES = `[...document.querySelectorAll('#sidebar .nav')].map(node => node.textContent.trim())`
