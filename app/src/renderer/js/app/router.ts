import * as contextMenu from '../core/contextmenu.js'
import { el } from '../core/dom.js'
import * as modal from '../core/modal.js'
import * as toast from '../core/toast.js'
import type {
  ActivePage,
  Context,
  NavigateOptions,
  PageDescriptor,
  PageId,
  PageParams,
  PageView,
} from './context.js'

const EXIT_TIME = 360 // ms that a page stays while it fades out
/** How long a page's entrance animation lasts, in ms. Anything redrawn later appears without it. */
const ENTRANCE_TIME = 700
/** How long a page may take to grow back to its old scroll position, in ms. */
const LIST_TIME = 3000
/** Class of the panels that appear together with their page. */
const RISING = 'page__panel--rising'
const HOME = 'home'
/** If the focus is in one of these, it stays there when another page opens. */
const KEEPS_FOCUS = '.page, .menu, [role="dialog"], [aria-current="page"]'
/** Prefix of the toast actions that open a page. The page's id follows it. */
const OPEN_PAGE = 'open:'

/** Pages in the order of the navigation. */
const registry = new Map<string, PageDescriptor>()
/**
 * Scroll position of each page when it was left. Its parameters are part of the key, since sections differ in
 * length.
 */
const scrollMemory = new Map<string, number>()
let container: HTMLElement | null = null
let context: Context | null = null
let active: ActivePage | null = null

/** Called once, when every page is registered. */
export function init(options: { container: HTMLElement | null; context: Context }) {
  container = options.container
  context = options.context
  return { go, back, current, setParams }
}

export function register(page: PageDescriptor): PageDescriptor {
  if (!page.id || typeof page.mount !== 'function') {
    throw new TypeError('A page needs an id and a function that builds it')
  }
  registry.set(page.id, page)
  return page
}

export function pages(): PageDescriptor[] {
  return [...registry.values()]
}

export function navPages(): PageDescriptor[] {
  return pages().filter(page => page.navHidden !== true)
}

/** Returns null if there is no such page, so any text can be passed. */
export function pageById(id: string): PageDescriptor | null {
  return registry.get(id) ?? null
}

/** The page that a toast's action opens; null when it does something else. */
export function pageOfAction(actionId = ''): PageDescriptor | null {
  return actionId.startsWith(OPEN_PAGE) ? pageById(actionId.slice(OPEN_PAGE.length)) : null
}

/**
 * Builds and shows a page, and closes the dialogs that would cover it. A newer call takes over immediately, even
 * while the page is still being built; the result is then null. If a page can't be built, Home opens instead.
 */
export async function go(
  id: PageId,
  params: PageParams = {},
  options: NavigateOptions = {},
): Promise<ActivePage | null> {
  if (!container || !context) throw new Error('There is no place for pages yet')
  const page = registry.get(id)
  if (!page) throw new Error(`There is no page "${id}"`)
  if (!options.keepDialogs) modal.dismissAll()
  return show(page, params, options, container, context)
}

/** There is no history: back always means home. */
export function back(): Promise<ActivePage | null> {
  return go(HOME, {}, { dir: 'back' })
}

/** Rebuilds the current page in place. */
export function reload(): Promise<ActivePage | null> | null {
  if (!active || !container || !context) return null
  return show(active.page, active.params, { dir: 'forward', keepScroll: true }, container, context)
}

export function current(): ActivePage | null {
  return active
}

export function currentId(): PageId | null {
  return active?.id ?? null
}

/**
 * Changes the parameters that the current page would be reloaded with, without rebuilding it. Returns null if
 * another page is open by now.
 */
export function setParams(
  id: PageId,
  params: PageParams = {},
  { replace = false }: { replace?: boolean } = {},
): PageParams | null {
  if (active?.id !== id) return null
  active.params = replace ? { ...params } : { ...active.params, ...params }
  return active.params
}

async function show(
  page: PageDescriptor,
  params: PageParams,
  options: NavigateOptions,
  stack: HTMLElement,
  shared: Context,
): Promise<ActivePage | null> {
  // An open menu may belong to something on the old page.
  contextMenu.close()
  const isOther = active?.id !== page.id
  if (active) leave(active, options.dir ?? direction(active.id, page.id))
  const host = el('div', { class: 'page__inner' })
  const node = el(
    'section',
    { class: 'page', tabindex: -1, 'aria-label': page.title, dataset: { page: page.id, state: 'entering' } },
    host,
  )
  stack.append(node)
  const shown: ActivePage = { id: page.id, page, node, view: null, params }
  active = shown
  shared.ui.onPageChanged(page.id)
  try {
    const view: PageView | undefined = await page.mount(host, { ...shared, page: page.id, params })
    shown.view = view ?? {}
  } catch (error) {
    if (active !== shown) {
      console.error(`The page "${page.id}" failed after it was left`, error)
      return null
    }
    if (page.id === HOME) throw error
    return goHomeInstead(page, error, stack, shared)
  }
  if (active !== shown) {
    // The page was left before its view existed, so the view is closed here.
    end(shown)
    return null
  }
  const panels = [...host.children]
  for (const panel of panels) panel.classList.add(RISING)
  const offset = options.keepScroll === false ? 0 : (scrollMemory.get(contentOf(shown)) ?? 0)
  if (offset > 0) scrollBack(node, host, offset)
  requestAnimationFrame(() => {
    node.dataset.settled = 'true'
    // After the frame, because the browser lays out the page before it gives it the focus.
    setTimeout(() => {
      // Scroll keys work right away, and screen readers say which page has opened.
      const focused = document.activeElement
      const isFree = !focused || focused === document.body || (isOther && !focused.closest(KEEPS_FOCUS))
      if (isFree && active === shown) node.focus({ preventScroll: true })
    })
  })
  setTimeout(() => {
    if (node.dataset.state === 'entering') node.dataset.state = 'shown'
    for (const panel of panels) panel.classList.remove(RISING)
  }, ENTRANCE_TIME)
  return shown
}

/** Opens Home if a page is broken. Otherwise the launcher would start on the broken page every time. */
function goHomeInstead(
  page: PageDescriptor,
  error: unknown,
  stack: HTMLElement,
  shared: Context,
): Promise<ActivePage | null> {
  console.error(`The page "${page.id}" could not be built`, error)
  const home = registry.get(HOME)
  if (!home) throw error
  toast.error(`Couldn’t open ${page.label}`, 'Something on that page is broken, so here is Home instead.')
  return show(home, {}, { dir: 'back' }, stack, shared)
}

/**
 * Restores the scroll position. Lists only arrive once the back end has answered, so this tries again whenever the
 * page grows, until the player scrolls.
 */
function scrollBack(node: HTMLElement, host: HTMLElement, offset: number): void {
  const isThere = () => {
    node.scrollTop = offset
    return node.scrollTop > offset - 1
  }
  if (isThere()) return
  const growth = new ResizeObserver(() => isThere() && stop())
  const stop = () => growth.disconnect()
  growth.observe(host)
  for (const sign of ['wheel', 'pointerdown', 'keydown']) node.addEventListener(sign, stop, { once: true })
  setTimeout(stop, LIST_TIME)
}

function leave(page: ActivePage, dir: 'forward' | 'back'): void {
  const { node, view } = page
  if (view) scrollMemory.set(contentOf(page), node.scrollTop)
  // Without `inert`, for which the browser would restyle the whole page while the next one is about to appear.
  const focused = document.activeElement
  if (focused instanceof HTMLElement && node.contains(focused)) focused.blur()
  end(page)
  node.dataset.state = 'exiting'
  if (dir === 'back') node.dataset.dir = 'back'
  setTimeout(() => node.remove(), EXIT_TIME)
}

function contentOf({ id, params }: ActivePage): string {
  return `${id} ${JSON.stringify(params)}`
}

function end({ id, view }: ActivePage): void {
  try {
    view?.destroy?.()
  } catch (error) {
    console.error(`The page "${id}" did not end cleanly`, error)
  }
}

function direction(from: PageId, to: PageId): 'forward' | 'back' {
  const order = [...registry.keys()]
  return order.indexOf(to) >= order.indexOf(from) ? 'forward' : 'back'
}
