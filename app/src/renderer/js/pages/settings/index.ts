/*
 * Runs the settings page: a list of sections beside a body that shows either the open section or
 * the results of a search. `openId`, `query` and `jump` hold what is shown, and `redrawNav` and
 * `redrawSection` draw from them, so handlers change these first and redraw afterwards. A
 * non-empty query wins over the open section, which stays remembered underneath. Changes in the
 * store update controls in place where possible, and redraw only when something visible differs.
 * `destroy` ends the subscriptions and the search index.
 */
import type { PageContext, PageView } from '../../app/context.js'
import { pageHead, searchField } from '../../components/widgets/index.js'
import { el, icon, keepPlace } from '../../core/dom.js'
import { setOpenPage } from './open-page.js'
import { results } from './results.js'
import { sectionHeader, updateControls } from './rows.js'
import { matchingEntries, queryGroups } from './search.js'
import {
  buildSearchIndex,
  type ListedSection,
  rowTitle,
  type SearchIndex,
  type SettingsSearchEntry,
} from './search-index.js'
import { SECTION_BUILDERS } from './sections.js'

/**
 * The section for a page opened without one, and the fallback when an id has no builder or no
 * section is listed.
 */
const FIRST_SECTION = 'general'
/** These sections aren't part of the settings document, and can't be reset. */
const PAGE_SECTIONS: readonly ListedSection[] = [
  { id: 'backup', label: 'Backup and reset', icon: 'folder' },
  { id: 'shortcuts', label: 'Shortcuts', icon: 'key' },
]
/** Marks search results in `data-section` of the body; the query follows it. */
const SEARCH = 'search'
const ENTRANCE_TIME = 600 // ms
/**
 * Also limits how long a jump waits for a row that isn't drawn yet.
 */
const FLASH_TIME = 1800 // ms

export function mount(host: HTMLElement, context: PageContext): PageView {
  const { store, params, router } = context
  // Parameters of the page can have other types, so anything but a string counts as missing.
  let openId = typeof params.section === 'string' ? params.section : FIRST_SECTION
  let isOpen = true
  let query = ''
  // Built when first needed and then kept until the page closes.
  let index: SearchIndex | null = null
  /** Title of the setting that the player is looking for. */
  let jump = typeof params.setting === 'string' ? params.setting : null
  // What was last drawn, as text that can be compared. The subscriptions below use it to pass over
  // changes that nobody would see.
  let seenSections = visibleSections()
  let seenInstances = instanceChoice()

  const searching = searchField({ placeholder: 'Search settings…', onInput: setQuery })
  searching.classList.add('settings-search')
  const nav = el('nav', { class: 'settings-nav glass', 'aria-label': 'Sections' })
  const body = el('div', { class: 'settings-body' })
  const head = pageHead({
    eyebrow: 'PeltoLauncher',
    title: 'Settings',
    blurb: 'Changes apply right away. No need to save.',
  })
  head.append(searching)
  host.append(head, el('div', { class: 'settings-layout' }, [nav, body]))

  // ---------------------------------------------------------------- sections

  function listedSections(): ListedSection[] {
    return [...store.state.sections, ...PAGE_SECTIONS]
  }

  function redrawNav(): void {
    // `null` means that no search is running, which differs from a search without matches.
    const matches = query === '' ? null : searchMatches()
    const entry = ({ id, label, icon: picture }: ListedSection) => {
      const count = matches?.filter(({ section }) => section === id).length ?? 0
      return el(
        'button',
        {
          type: 'button',
          class: 'settings-nav__item',
          'aria-current': id === openId ? 'true' : null,
          dataset: {
            section: id,
            matches: matches && count > 0,
            // Diagnostic runs may press this entry, since it does no harm.
            probe: id === (openId === 'appearance' ? FIRST_SECTION : 'appearance') ? 'click' : null,
          },
          // During a search, the body shows results, so even the entry of the open section has to
          // do something. `openSection` would ignore it, and `leaveSearch` doesn't.
          onClick: () => (query === '' ? openSection(id) : leaveSearch(id)),
        },
        [
          picture ? icon(picture) : null,
          el('span', { text: label }),
          count > 0 && el('span', { class: 'spacer' }),
          count > 0 && el('span', { class: 'pill', text: count }),
        ],
      )
    }
    keepPlace(nav, () =>
      nav.replaceChildren(
        ...store.state.sections.map(entry),
        el('div', { class: 'divider' }),
        ...PAGE_SECTIONS.map(entry),
      ),
    )
  }

  function openSection(id: string): void {
    if (id !== openId) showSection(id)
  }

  function showSection(id: string): void {
    // Has to come before `openId` changes, or the comparison would find no difference and the
    // route would keep the old section.
    if (id !== openId) router.setParams('settings', { section: id })
    openId = id
    redrawNav()
    redrawSection()
    // The list of sections stays visible while scrolling. If the player has scrolled down, show the next section
    // from its start.
    const hidden = nav.getBoundingClientRect().top - body.getBoundingClientRect().top
    // `hidden` is how far the body's top has moved above the list. With the list at 80 and the
    // body at -320, it is 400, and the page scrolls back up by 400. At 0 or below, the start is
    // already in view.
    if (hidden > 0) host.closest('.page')?.scrollBy(0, -hidden)
  }

  /** Also works for the section that was open before the search. */
  function leaveSearch(id: string): void {
    query = ''
    searching.input.value = ''
    showSection(id)
  }

  function redrawSection(): void {
    // Results take the place of the section here, and `jump` is left alone until a section is
    // really drawn.
    if (query !== '') {
      renderResults()
      return
    }
    const section = store.state.sections.find(({ id }) => id === openId)
    const build = SECTION_BUILDERS[openId] ?? SECTION_BUILDERS[FIRST_SECTION]
    // Results put their own mark in `data-section`, so returning from a search counts as new even
    // for the same section. A new section plays its entrance, while a redraw of the same one goes
    // through `keepPlace`.
    const isNew = body.dataset.section !== openId
    const nodes = [...(section ? sectionHeader(section) : []), ...(build ? [build()] : [])]
    if (isNew) {
      body.dataset.section = openId
      body.dataset.entering = 'true'
      setTimeout(() => delete body.dataset.entering, ENTRANCE_TIME)
      body.replaceChildren(...nodes)
    } else keepPlace(body, () => body.replaceChildren(...nodes))
    // Used once and then cleared, so that later redraws don't flash the row again.
    if (jump) flashWhenThere(jump)
    jump = null
  }

  /** Some sections only draw their rows once the back end has answered. */
  function flashWhenThere(title: string): void {
    const find = () =>
      [...body.querySelectorAll<HTMLElement>('.setting')].find(row => rowTitle(row) === title)
    const row = find()
    if (row) {
      flash(row)
      return
    }
    // Stops at the first of three events: the row appears, another section or a search takes over
    // the body, or the time runs out.
    const observer = new MutationObserver(() => {
      const late = find()
      if (late) flash(late)
      if (late || body.dataset.section !== openId) observer.disconnect()
    })
    observer.observe(body, { childList: true, subtree: true })
    setTimeout(() => observer.disconnect(), FLASH_TIME)
  }

  // ---------------------------------------------------------------- search

  function setQuery(text: string): void {
    query = text
    // The list comes along because its numbers of matches depend on the query.
    redrawNav()
    redrawSection()
  }

  function search(text: string): void {
    // Setting the value by script fires no input event, so `setQuery` has to be called by hand.
    searching.input.value = text
    searching.input.focus()
    setQuery(text)
  }

  function searchMatches(): SettingsSearchEntry[] {
    const groups = queryGroups(query)
    // A query can be non-empty and still give no groups to look for. It then matches nothing, and
    // the index isn't built for it.
    if (groups.length === 0) return []
    return matchingEntries(searchIndex().entries(), groups)
  }

  function searchIndex(): SearchIndex {
    // The callback repeats the current query, so results on screen can take in what the index
    // learns later. Without a query, it does nothing.
    index ??= buildSearchIndex(listedSections(), () => query !== '' && setQuery(query))
    return index
  }

  function renderResults(): void {
    body.dataset.section = `${SEARCH}:${query}`
    const nodes = results({
      query,
      matches: searchMatches(),
      terms: queryGroups(query).flat(),
      sections: listedSections(),
      search,
      openSection: leaveSearch,
      jumpTo: jumpToSetting,
    })
    keepPlace(body, () => body.replaceChildren(...nodes))
  }

  function jumpToSetting(entry: SettingsSearchEntry): void {
    // Set before leaving the search, because `leaveSearch` draws the section at once and that
    // drawing uses up `jump`.
    jump = entry.title
    leaveSearch(entry.section)
  }

  // The player is about to type, and the first letter shouldn't have to wait.
  searching.input.addEventListener('focus', () => requestIdleCallback(() => isOpen && searchIndex()))
  searching.input.addEventListener('keydown', event => {
    if (query === '') return
    if (event.key === 'Escape') {
      event.preventDefault()
      // This puts the focus into the search field, so the page can only take it afterwards.
      search('')
      // Scroll keys and shortcuts work again.
      host.closest<HTMLElement>('.page')?.focus({ preventScroll: true })
    } else if (event.key === 'Enter') {
      // Enter takes the first match. Without one, the key keeps its usual effect.
      const [first] = searchMatches()
      if (!first) return
      event.preventDefault()
      jumpToSetting(first)
    }
  })

  // ---------------------------------------------------------------- what changes meanwhile

  function visibleSections(): string {
    const { entitlements, sections } = store.state
    return `${entitlements.admin === true}:${sections.map(({ id }) => id).join(',')}`
  }

  /** What the game and Java sections show of the instances. Other changes must not disturb a player who is typing there. */
  function instanceChoice(): string {
    const { list, selectedId } = store.state.instances
    return JSON.stringify([
      selectedId,
      list.map(({ id, name, version, gameDir, autoConnect }) => [id, name, version, gameDir, autoConnect]),
    ])
  }

  function followSections(): void {
    // The section ids are compared in order, as in “true:general,java”, so a changed order counts
    // too. If the open section is gone, the first listed one opens instead.
    const now = visibleSections()
    if (now === seenSections) return
    seenSections = now
    const isListed = listedSections().some(({ id }) => id === openId)
    if (isListed) {
      redrawNav()
      redrawSection()
    } else showSection(store.state.sections[0]?.id ?? FIRST_SECTION)
  }

  // Comes before the first drawing, because sections ask for `pageContext()` while they are being
  // built.
  const forgetPage = setOpenPage({ context, redrawSection })
  redrawNav()
  redrawSection()
  // A failure is ignored, and the page goes on with the sections it has. A change reaches
  // `followSections` through the store.
  context.api.entitlements.refresh().catch(() => {})
  const stops = [
    store.subscribe('settings', () => updateControls(body)),
    store.subscribe('accounts', () => openId === 'accounts' && redrawSection()),
    store.subscribe(['instances.list', 'instances.selectedId'], () => {
      const now = instanceChoice()
      if (now === seenInstances) return
      seenInstances = now
      if (openId === 'minecraft' || openId === 'java') redrawSection()
    }),
    store.subscribe(['entitlements', 'sections'], followSections),
  ]
  return {
    destroy() {
      isOpen = false
      for (const stop of stops) stop()
      forgetPage()
      index?.destroy()
    },
  }
}

function flash(row: HTMLElement): void {
  // Movement needs both the system and the launcher to allow it. A missing `data-motion` counts as
  // no movement.
  const isStill =
    matchMedia('(prefers-reduced-motion: reduce)').matches ||
    document.documentElement.dataset.motion !== 'full'
  row.dataset.flash = 'true'
  row.scrollIntoView({ block: 'center', behavior: isStill ? 'instant' : 'smooth' })
  // Makes a plain row focusable by script without adding it to the Tab order. `preventScroll`
  // below keeps the focus from disturbing the scrolling that has just begun.
  row.tabIndex = -1
  row.focus({ preventScroll: true })
  setTimeout(() => delete row.dataset.flash, FLASH_TIME)
}
