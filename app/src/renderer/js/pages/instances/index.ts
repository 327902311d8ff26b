/*
 * Mounts the instances page: a head with search and sorting, three tiles with totals, and the grid
 * of cards. `search` and `sort` live as long as the mounted page and feed `renderList`. Typing or
 * sorting redraws only the list, while a change in the store redraws the tiles as well.
 * `listContent` decides what stands below the tiles: the grid, or a message that there are no
 * instances or no matches.
 */
import type { InstanceView } from '../../../../shared/records/instances.js'
import type { PageContext, PageView } from '../../app/context.js'
import { ownThings } from '../../app/instances.js'
import { play } from '../../app/state.js'
import {
  button,
  dropdown,
  emptyState,
  longGrid,
  pageHead,
  searchField,
  statTile,
} from '../../components/widgets/index.js'
import { el, formatCount, formatHours, setChildren, setText } from '../../core/dom.js'
import { instanceCard } from './card.js'
import { SORTS, type Sort, visibleInstances } from './library.js'

/**
 * The caller has to call `destroy` when the page goes, or the store would keep redrawing it.
 */
export function mount(host: HTMLElement, context: PageContext): PageView {
  const { store, ui, params } = context
  let search = ''
  let sort: Sort = 'recent'

  const searching = searchField({
    placeholder: 'Search instances…',
    onInput: text => {
      search = text
      renderList()
    },
  })
  searching.dataset.tip = 'Names, versions, mod loaders and notes'
  const sorting = dropdown({
    value: sort,
    options: SORTS,
    onChange: value => {
      sort = value
      // The accessible name contains the chosen order, so it has to follow `sort`.
      nameSorting()
      renderList()
    },
  })
  sorting.dataset.probe = 'click'
  nameSorting()

  const tiles = el('div', { class: 'stats stats--three' })
  // One element for the whole life of the page: as a status region, it lets a screen reader
  // announce a new count when its text changes.
  const count = el('div', { class: 'inst-bar', role: 'status' })
  const grid = longGrid<InstanceView>({
    className: 'inst-grid',
    create: instance => instanceCard(instance, context),
  })
  const body = el('div', { class: 'inst-body' })
  host.append(
    pageHead({
      eyebrow: 'Library',
      title: 'Instances',
      blurb: `Each has ${ownThings()}.`,
      actions: [searching, sorting, createButton('New')],
    }),
    tiles,
    body,
  )

  function renderInstances(): void {
    renderTiles()
    renderList()
  }

  // Two instances that share a folder with 10 mods add 10 / 2 each, so the tile says 10 and not
  // 20. Rounding removes what is left of fractions such as 10 / 3.
  function renderTiles(): void {
    const { list } = store.state.instances
    const { running, instanceName } = play()
    const ready = list.filter(({ version }) => version).length
    const played = sum(list.map(({ playtimeMs }) => playtimeMs))
    // Instances that share a folder have the same mods.
    const mods = Math.round(sum(list.map(({ modCount, sharesWith }) => modCount / (sharesWith.length + 1))))
    setChildren(
      tiles,
      statTile({
        icon: 'cube',
        label: 'Instances',
        value: list.length,
        meta: list.length > 0 ? `${ready} with a game version` : 'Nothing here yet',
      }),
      statTile({
        icon: 'clock',
        label: 'Play time',
        value: played > 0 ? formatHours(played) : '—',
        meta: running ? `${instanceName || 'A game'} is running` : 'No game running',
      }),
      statTile({
        icon: 'package',
        label: 'Mods',
        value: mods,
        meta: mods > 0 ? 'In all instances together' : 'None installed yet',
      }),
    )
  }

  function renderList(): void {
    const content = listContent()
    // Elements that are already visible stay in the document, and keep the focus.
    if (content.some((node, index) => body.children[index] !== node)) setChildren(body, content)
  }

  // An empty library is tested before the search, so a search text can't turn "No instances yet"
  // into "Nothing found". The messages are built anew on each call, but the count and the grid are
  // reused, which is what lets `renderList` leave them in place.
  function listContent(): HTMLElement[] {
    const { list } = store.state.instances
    if (list.length === 0) return [nothingYet()]
    const visible = visibleInstances(list, search, sort)
    if (visible.length === 0) return [nothingFound()]

    // With a search, 3 matches among 12 read "3 of 12 instances". A search of spaces counts as
    // none.
    const found = search.trim() ? `${visible.length} of ` : ''
    setText(count, found + formatCount(list.length, 'instance'))
    grid.show(visible)
    return [count, grid.node]
  }

  function nothingYet(): HTMLElement {
    return el(
      'div',
      { class: 'glass' },
      emptyState({
        icon: 'cube',
        title: 'No instances yet',
        message: `An instance has ${ownThings()}. Make one and press Play.`,
        action: createButton('New instance', 'primary'),
      }),
    )
  }

  function nothingFound(): HTMLElement {
    const clear = () => {
      // Setting the value from code fires no input event, so `search` and the list have to be
      // brought up to date here.
      searching.input.value = ''
      search = ''
      renderList()
      // The pressed button has just left the document with the message, so the focus needs a new
      // place.
      searching.input.focus()
    }
    return el(
      'div',
      { class: 'glass' },
      emptyState({
        icon: 'search',
        title: `Nothing found for “${search.trim()}”`,
        message: 'Try part of a name, a version or a mod loader.',
        action: button({ label: 'Clear search', icon: 'close', onClick: clear }),
      }),
    )
  }

  // Both buttons get the same accessible name, also the one that shows only "New".
  function createButton(label: string, tone?: 'primary'): HTMLElement {
    const create = button({ label, icon: 'plus', tone, onClick: () => ui.instanceCreator() })
    create.setAttribute('aria-label', 'New instance')
    return create
  }

  function nameSorting(): void {
    const { label } = SORTS.find(({ value }) => value === sort) ?? SORTS[0]
    sorting.setAttribute('aria-label', `Sort by: ${label.toLowerCase()}`)
  }

  function revealSelected(): void {
    grid.reveal(store.state.instances.selectedId)
  }

  renderInstances()
  if (params.focus === 'selected') {
    // Clear the parameters now, since they are part of the key under which the scroll position is stored.
    context.router.setParams('instances', {}, { replace: true })
    // Waits for the next frame, when `mount` has returned.
    requestAnimationFrame(revealSelected)
  }
  // The length at the last change. It also follows deletions, so going from 5 to 4 and back to 5
  // reveals the new instance.
  let known = store.state.instances.list.length
  const unsubscribe = store.subscribe(['instances', 'play', 'settings.java'], () => {
    renderInstances()
    const { length } = store.state.instances.list
    // A new instance is selected, and comes last.
    if (length > known) revealSelected()
    known = length
  })
  return {
    destroy() {
      unsubscribe()
      grid.destroy()
    },
  }
}

/**
 * A missing number counts as 0, where adding it would turn the whole total into NaN.
 */
function sum(numbers: readonly number[]): number {
  return numbers.reduce((total, number) => total + (number || 0), 0)
}
