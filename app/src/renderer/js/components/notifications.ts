/** Everything that has happened since the window opened, in a tray below the bell. */
import { openFor } from '../app/instances.js'
import { getApi, type NotificationInput, type NotificationItem, patch, store } from '../app/state.js'
import { arrange, el, formatRelative, setAgeingText } from '../core/dom.js'
import { act, kindIcon } from '../core/toast.js'
import { button, emptyState } from './widgets/index.js'

/**
 * What belongs to one opening of the tray. `open` creates it and `close` drops it, so the rows are
 * built afresh the next time.
 */
interface Tray {
  node: HTMLElement
  list: HTMLElement
  /** Rows by the id of their item. */
  rows: Map<string, HTMLElement>
  /** The bell. */
  anchor: HTMLElement
  listening: AbortController
}

/**
 * This many items stay in the store, while the tray lists only the first `SHOWN` of them.
 */
const KEPT = 100
const SHOWN = 40
const ANNOUNCEMENTS = 6
const ANNOUNCEMENT_ICON = 'snowflake'
const EDGE = 12 // px that the tray keeps from the side of the window
const GAP = 8 // px between the bell and the tray

let tray: Tray | null = null

/** Adds an item, unless there is one with its id. */
export function pushNotification(item: NotificationInput): void {
  keep(item, false)
}

/**
 * Puts an item at the front. One whose id is already stored is skipped rather than updated, so the
 * stored item keeps its text, time and read state.
 */
function keep(item: NotificationInput, read: boolean): void {
  const items = stored()
  if (!item.id || !item.title || items.some(({ id }) => id === item.id)) return
  const { kind = 'info', at = Date.now(), icon = 'info' } = item
  // With 100 items stored, a new one pushes out the last. The id of a dropped item is then free to
  // be added again.
  write([{ ...item, kind, at, icon, read }, ...items].slice(0, KEPT))
}

/** For an item that isn't true any more. */
export function withdrawNotification(id: string): void {
  write(stored().filter(item => item.id !== id))
}

export function markAllRead(): void {
  const items = stored()
  // Also true for an empty list, so nothing is patched without need. The patch below skips
  // `write`, because rows don't show whether an item is read and needn't be redrawn.
  if (items.every(({ read }) => read)) return
  patch({ notifications: items.map(item => ({ ...item, read: true })) })
}

export function clearAllNotifications(): void {
  write([])
}

export function isOpen(): boolean {
  return tray !== null
}

export function toggle(anchor: HTMLElement): void {
  if (tray) close()
  else open(anchor)
}

export function open(anchor: HTMLElement): void {
  // Must come before `tray` is replaced, or the listeners of an earlier tray could no longer be
  // aborted and its bell would stay marked as expanded.
  close()
  const list = el('div', { class: 'notification-tray__list' })
  const node = el(
    'div',
    { class: 'menu notification-tray', role: 'dialog', 'aria-label': 'Notifications', tabindex: -1 },
    [
      el('div', { class: 'notification-tray__head' }, [
        el('strong', { text: 'Notifications' }),
        el('span', { class: 'spacer' }),
        button({ label: 'Clear', tone: 'quiet', size: 'sm', onClick: clearAllNotifications }),
      ]),
      list,
    ],
  )
  tray = { node, list, rows: new Map(), anchor, listening: new AbortController() }
  // Needs `tray` to be set, since it returns at once without one.
  render()
  const bell = anchor.getBoundingClientRect()
  node.style.top = `${bell.bottom + GAP}px`
  // Measured from the right side of the window. At 1200 px wide, a bell that ends at 1150 gives
  // 50; one that ends at 1195 would give 5, so `EDGE` raises it to 12.
  node.style.right = `${Math.max(EDGE, window.innerWidth - bell.right)}px`
  document.getElementById('menuLayer')?.append(node)
  anchor.setAttribute('aria-expanded', 'true')
  // Only works once the node is in the document, and for a `div` only because of its `tabindex`.
  node.focus({ preventScroll: true })
  markAllRead()
  listen(tray)
  void fetchAnnouncements()
}

export function close(): void {
  if (!tray) return
  const { node, anchor, listening } = tray
  tray = null
  listening.abort()
  // Has to be asked before the node is removed, because removal takes the focus away. The bell
  // gets it back only if it was inside the tray, so a click elsewhere keeps the focus it sets.
  const hadFocus = node.contains(document.activeElement)
  node.remove()
  anchor.setAttribute('aria-expanded', 'false')
  if (hadFocus) anchor.focus({ preventScroll: true })
}

function listen({ node, anchor, listening: { signal } }: Tray): void {
  // Listens in the capture phase, so a handler further down that stops the event can't keep the
  // tray open.
  document.addEventListener(
    'pointerdown',
    ({ target }) => {
      // A click on the bell closes the tray anyway.
      if (target instanceof Node && !node.contains(target) && !anchor.contains(target)) close()
    },
    { signal, capture: true },
  )
  document.addEventListener(
    'keydown',
    event => {
      // An Escape that another handler has used already is left alone, and this one is marked as
      // used in turn.
      if (event.key !== 'Escape' || event.defaultPrevented) return
      event.preventDefault()
      close()
    },
    { signal },
  )
  window.addEventListener('resize', close, { signal })
}

/**
 * Adds the server's latest news. The player sees them right away, so they count as read. A reply that arrives after
 * the tray has closed is ignored.
 */
async function fetchAnnouncements(): Promise<void> {
  const reply = await getApi()
    ?.telemetry.announcements({ force: false })
    .catch(() => null)
  // A missing API or a failed request ends here too, as neither gives an array. A tray that was
  // reopened in the meantime still takes the reply.
  if (!tray || !Array.isArray(reply?.announcements)) return
  for (const { id, title, message, at } of reply.announcements.slice(0, ANNOUNCEMENTS)) {
    // The prefix keeps these ids apart from those of other items. As it is the same each time,
    // `keep` skips news that an earlier opening has stored.
    if (id) keep({ id: `announcement:${id}`, icon: ANNOUNCEMENT_ICON, title, message, at }, true)
  }
}

function stored(): readonly NotificationItem[] {
  return store.state.notifications ?? []
}

/**
 * Patches first, since `render` reads the list back from the store.
 */
function write(notifications: NotificationItem[]): void {
  patch({ notifications })
  render()
}

function render(): void {
  if (!tray) return
  const { list, rows } = tray
  const nodes = stored()
    .slice(0, SHOWN)
    .map(item => {
      // Reusing the element keeps its focus when the list changes around it. A row can't go stale,
      // because a stored item changes only in its read state.
      const node = rows.get(item.id) ?? row(item)
      rows.set(item.id, node)
      return node
    })
  arrange(
    list,
    nodes.length > 0 ? nodes : [emptyState({ icon: 'bell', message: 'Nothing has happened yet.' })],
  )
}

function row({
  kind,
  title,
  message,
  at,
  icon: picture,
  page,
  action,
  instance,
  params,
}: NotificationItem): HTMLElement {
  const age = el('small')
  setAgeingText(age, () => formatRelative(at))
  const content = [
    kindIcon(kind, picture),
    el('div', { class: 'notification-tray__text' }, [
      el('strong', { text: title }),
      message ? el('div', { text: message }) : null,
      age,
    ]),
  ]
  // Without a page or an action there is nothing to open, so the row isn't a button.
  if (!page && !action) return el('div', { class: 'setting', dataset: { kind } }, content)
  const open = (): void => {
    // Closing first hands the focus back to the bell before the action or the page can take it. If
    // an item has both, the action wins.
    close()
    if (action) act(action)
    else if (page) openFor(instance, page, params).catch(console.error)
  }
  return el('button', { type: 'button', class: 'setting', dataset: { kind }, onClick: open }, content)
}
