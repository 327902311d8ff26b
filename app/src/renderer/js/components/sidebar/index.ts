import type { ComponentHandle, Context, PageId } from '../../app/context.js'
import { type ClientState, setSetting, store } from '../../app/state.js'
import * as menu from '../../core/contextmenu.js'
import { el, icon } from '../../core/dom.js'
import { footer } from './footer.js'
import { instanceSection } from './instance-section.js'
import { navItem } from './parts.js'

interface NavRow {
  id: PageId
  label: string
  icon: string
  /** The note at the row's end; null for none. */
  meta: (state: ClientState) => string | null
  drawMeta?: (text: string) => HTMLElement
}

const NAV: readonly NavRow[] = [
  {
    id: 'home',
    label: 'Home',
    icon: 'home',
    meta: ({ stats }) => countFrom(2, stats.streak?.current),
    drawMeta: streakMeta,
  },
  {
    id: 'instances',
    label: 'Instances',
    icon: 'cube',
    meta: ({ instances }) => countFrom(2, instances.list.length),
  },
  { id: 'mods', label: 'Mods', icon: 'package', meta: ({ mods }) => countFrom(1, mods.count) },
  { id: 'servers', label: 'Servers', icon: 'server', meta: ({ servers }) => countFrom(1, servers.count) },
  {
    id: 'scanner',
    label: 'Scanner',
    icon: 'shield',
    meta: ({ scanProgress: scan }) =>
      scan && scan.phase !== 'done' && scan.phase !== 'cached' ? 'Scanning' : null,
  },
  { id: 'logs', label: 'Logs', icon: 'scroll', meta: ({ play }) => (play.running ? 'Live' : null) },
]

/** Everything in the store that the sidebar shows. */
const PATHS = [
  'shell',
  'instances',
  'accounts',
  'play',
  'stats',
  'mods',
  'servers',
  'scanProgress',
  'discord',
]

export function mount(container: HTMLElement, given: Context): ComponentHandle {
  const context = { ...given, go: withFocus(given.go) }
  const { go } = context
  const toggle = el('button', {
    type: 'button',
    class: 'sidebar__collapse',
    'aria-label': 'Narrow or widen the sidebar',
    'data-tip': 'Narrow or widen',
    onClick: event => {
      event.stopPropagation()
      setSetting('appearance.sidebarCompact', !store.state.shell.collapsed, { immediate: true })
    },
  })
  const rows = NAV.map(row => {
    const item = navItem({ ...row, onOpen: () => go(row.id), drawNote: row.drawMeta })
    item.node.addEventListener('contextmenu', event => menu.openAtEvent(event, waysFrom(row, go)))
    return { row, item }
  })
  const profile = navItem({ label: 'Profile', icon: 'user', onOpen: () => go('profile') })
  const instance = instanceSection(context)
  const bottom = footer(context)
  const marker = el('div', { class: 'nav__marker', 'aria-hidden': 'true' })
  let placed = false

  container.dataset.tipSide = 'right'
  container.append(
    el('div', { class: 'sidebar__label' }, [el('span', { text: 'Pelto SMP' }), toggle]),
    el('div', { class: 'sidebar__section' }, [...rows.map(({ item }) => item.node), profile.node]),
    instance.node,
    el('div', { class: 'sidebar__spacer' }),
    bottom.node,
    marker,
  )

  function render(): void {
    const { state } = store
    const { collapsed, page } = state.shell
    for (const { row, item } of rows) {
      item.update({ collapsed, current: page === row.id, note: row.meta(state) })
    }
    profile.update({ collapsed, current: page === 'profile' })
    if (toggle.dataset.collapsed !== String(collapsed)) {
      toggle.dataset.collapsed = String(collapsed)
      toggle.replaceChildren(icon(collapsed ? 'chevron-right' : 'chevron-left'))
    }
    instance.render()
    bottom.render()
    // After the frame, because the browser would have to lay out the new page twice to know the position earlier.
    setTimeout(placeMarker)
  }

  /** Slides the marker to the current page. The first time, it appears there without moving. */
  function placeMarker(): void {
    const item = container.querySelector('[aria-current="page"]')
    marker.dataset.visible = String(item !== null)
    if (!item) return
    const box = item.getBoundingClientRect()
    const top = box.top - container.getBoundingClientRect().top - container.clientTop + container.scrollTop
    if (!placed) marker.dataset.instant = 'true'
    marker.style.transform = `translateY(${top + (box.height - marker.offsetHeight) / 2}px)`
    if (placed) return
    placed = true
    void marker.offsetHeight // applies the position before the transition is back on
    marker.dataset.instant = 'false'
  }

  render()
  const unsubscribe = store.subscribe(PATHS, render)
  const listening = new AbortController()
  window.addEventListener('resize', placeMarker, listening)
  // When the player comes back from the game, "Started 5 minutes ago" is out of date.
  window.addEventListener('focus', instance.render, listening)
  return {
    destroy() {
      unsubscribe()
      listening.abort()
    },
  }
}

/** Lets the new page take the focus, so that keys scroll it and Tab continues inside it. */
function withFocus(go: Context['go']): Context['go'] {
  return (...way) => {
    if (document.activeElement instanceof HTMLElement) document.activeElement.blur()
    return go(...way)
  }
}

function waysFrom(here: NavRow, go: Context['go']): menu.MenuItems {
  const way = ({ id, label, icon }: NavRow, prefix = '') => ({
    id,
    label: prefix + label,
    icon,
    onSelect: () => go(id),
  })
  return [way(here, 'Open '), { header: 'Go to' }, ...NAV.filter(row => row !== here).map(row => way(row))]
}

function countFrom(least: number, count = 0): string | null {
  return count >= least ? String(count) : null
}

/** Shows how many days in a row the player has played. */
function streakMeta(text: string): HTMLElement {
  return el('span', { class: 'nav__streak' }, [icon('flame'), text])
}
