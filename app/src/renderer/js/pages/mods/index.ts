/*
 * Builds the mods page: installation progress, a summary, the tools, and a region that holds
 * either the list or a message in its place. The mod list object owns the data and calls render
 * when it changes, while the toolbar shares the object with search, filter and view that
 * renderList reads. Store subscriptions bring in news about progress, instances, the running game
 * and the folder. The page is drawn before its first read, from the last visit's list if that
 * belongs to the same instance, and destroy ends the subscriptions and keeps the list for the next
 * visit.
 */
import type { PageContext, PageView } from '../../app/context.js'
import { sharersOf } from '../../app/instances.js'
import { attempt, instance } from '../../app/state.js'
import {
  button,
  emptyState,
  iconButton,
  type LongGrid,
  longGrid,
  pageHead,
  panel,
  progress,
  setLabel,
  skeletonRows,
} from '../../components/widgets/index.js'
import {
  el,
  formatBytes,
  formatCount,
  icon,
  percent,
  redraw,
  setAttributes,
  setChildren,
  setText,
} from '../../core/dom.js'
import { openModBrowser } from './browser.js'
import { modCard } from './card.js'
import { revealFolder } from './files.js'
import { type InstalledMod, installedMods } from './installed.js'
import { isVisible, type View } from './library.js'
import { type Look, toolbar } from './toolbar.js'

/** How long a page that already shows its mods may wait before it reads their folder, in ms. */
const LATEST_LOOK = 500

export function mount(host: HTMLElement, context: PageContext): PageView {
  const { api, store, ui, go, params } = context
  const look: Look = { search: '', filter: 'all', view: 'grid' }
  // `render` uses `tools` and elements that are declared further down. That works because
  // installedMods only stores the callback here; calling it during set-up would fail.
  const mods = installedMods(context, render)
  const browse = (search = '') =>
    openModBrowser(context, { search, installed: mods.load, flagged: ui.flagSummary })
  // A change in the toolbar redraws only the list, since the summary doesn't depend on search,
  // filter or view.
  const tools = toolbar(look, mods, context, { changed: renderList, browse: () => void browse() })

  const instanceButton = button({
    label: 'No instance',
    icon: 'cube',
    size: 'sm',
    tone2: 'mods__instance',
    tip: 'Edit this instance',
    // The instance is looked up at the press, so the button opens the one selected then. Without
    // an instance a press does nothing.
    onClick: () => {
      const selected = instance()
      if (selected) return ui.instanceManager(selected)
    },
  })
  /** Server mods that are switched off stay in the folder until the next start. */
  let areServerModsOff = false
  const installing = el('div', { class: 'mods__installing' })
  const total = el('strong')
  const serverMods = el('span', {
    dataset: { tip: 'They belong to Pelto SMP. You’ll find them in the settings.' },
  })
  const shared = el('span')
  const summary = el('p', { class: 'mods__summary', role: 'status' }, [total, serverMods, shared])
  const region = el('div', { class: 'mods__list' })
  // The grid outlives messages such as “No mod matches”, so its cards can be used again when the
  // list returns. It is null until there is a first mod to show.
  let grid: (LongGrid<InstalledMod> & { readonly view: View }) | null = null

  host.append(
    pageHead({
      eyebrow: 'This instance',
      title: 'Mods',
      blurb: 'These load the next time you press Play.',
      actions: [
        instanceButton,
        iconButton('folder-open', {
          tone: 'plain',
          tip: 'Open mods folder',
          onClick: () => revealFolder(context),
        }),
        button({ label: 'Find mods', icon: 'search', size: 'sm', tone: 'primary', onClick: () => browse() }),
      ],
    }),
    installing,
    summary,
    tools.node,
    region,
  )

  function render(): void {
    renderSummary()
    tools.update()
    renderList()
  }

  // The three parts read as one sentence, so the second and third bring their own leading space or
  // full stop. Before the first reply there are no counts and the first two stay empty; the hint
  // about shared mods can already appear.
  function renderSummary(): void {
    const { stats } = mods
    const managed = stats?.managedCount ?? 0
    const sharers = sharersOf(instance())
    // Only what changes is written, because screen readers read it out.
    setText(total, stats ? `${formatCount(stats.count, 'mod')} · ${formatBytes(stats.bytes, 0)}` : '')
    // The wording depends on the last status that readServerMods got, which is why that function
    // draws the summary again.
    const fate = areServerModsOff ? 'removes when you next play' : 'looks after'
    setText(
      serverMods,
      managed > 0 ? ` and ${formatCount(managed, 'server mod')} that the launcher ${fate}` : '',
    )
    setText(
      shared,
      sharers ? `. The same mods as in ${sharers}: what you change here counts there, too.` : '',
    )
  }

  function renderList(): void {
    region.dataset.view = look.view
    const content = listContent()
    // The grid and the skeletons come back as the same element and stay in place, while each
    // message is a new element and replaces the old one.
    if (region.firstElementChild !== content) redraw(region, content)
  }

  // The order of the checks matters. A failure hides a list that was read earlier, a null list
  // means that no reply has come yet, and an empty list means an empty folder. Only then is the
  // list filtered, so “No mod matches” appears only if there are mods to filter.
  function listContent(): HTMLElement {
    const { list, failure } = mods
    if (failure !== null) return cannotList(failure)
    // Skeletons that are already shown are used again, so that a render during the first read
    // doesn't rebuild them.
    if (!list) return region.querySelector<HTMLElement>('.skeletons') ?? skeletonRows(6, 160)
    if (list.length === 0) return nothingYet()
    const visible = list.filter(({ mod }) => isVisible(mod, look.filter, look.search))
    if (visible.length === 0) return nothingFound()
    const shown = gridFor(look.view)
    shown.show(visible)
    return shown.node
  }

  // A card's layout is fixed when it is made, so another view needs a new grid, and the old one is
  // destroyed first. With the same view the existing grid is returned and only gets new entries.
  function gridFor(view: View): LongGrid<InstalledMod> {
    if (grid?.view === view) return grid
    grid?.destroy()
    const next = longGrid<InstalledMod>({
      className: view === 'grid' ? 'mods__tiles' : 'mods__rows',
      create: entry => modCard(entry, view, mods, context),
    })
    grid = { ...next, view }
    return grid
  }

  function nothingYet(): HTMLElement {
    return emptyState({
      icon: 'package',
      title: 'No mods yet',
      message: 'Find some in the catalogue, or drop .jar files anywhere on this window.',
      action: button({ label: 'Find mods', icon: 'search', onClick: () => browse() }),
      secondary: button({
        label: 'Open mods folder',
        icon: 'folder-open',
        tone: 'ghost',
        onClick: () => revealFolder(context),
      }),
    })
  }

  function nothingFound(): HTMLElement {
    return emptyState({
      icon: 'filter',
      title: 'No mod matches',
      message: 'Try another word, or look at all of them.',
      action: button({ label: 'Show all mods', onClick: tools.reset }),
    })
  }

  function cannotList(reason: string): HTMLElement {
    return emptyState({
      icon: 'alert',
      title: 'Couldn’t list your mods',
      message: reason,
      action: button({
        label: 'Open settings',
        icon: 'sliders',
        onClick: () => go('settings', { section: 'minecraft' }),
      }),
    })
  }

  // If the status can't be read, the last known value stays and nothing is redrawn.
  async function readServerMods(): Promise<void> {
    const status = await attempt(api.brand.status(), { silent: true })
    if (!status.ok) return
    areServerModsOff = status.value.mods.disabled
    renderSummary()
  }

  // The summary is drawn too, because the instances that share these mods depend on the selected
  // one.
  function renderInstance(): void {
    const name = instance()?.name
    setLabel(instanceButton, name ?? 'No instance')
    // The button may cut off a long name.
    setAttributes(instanceButton, { 'data-tip-detail': name ?? null })
    renderSummary()
  }

  function renderInstalling(): void {
    const { modProgress } = store.state
    if (!modProgress) {
      setChildren(installing)
      return
    }
    // `total` is the number of bytes expected here and hides the summary's element of the same
    // name. If it is missing or zero, the amount ends in “/?” and the bar is indeterminate; a
    // missing `written` counts as 0.
    const { name, written, total } = modProgress
    const amount = `${formatBytes(written ?? 0)}/${total ? formatBytes(total) : '?'}`
    setChildren(
      installing,
      panel({
        tight: true,
        body: [
          el('div', { class: 'job__head' }, [
            icon('download'),
            el('strong', { text: name ? `Installing ${name}` : 'Installing mods' }),
            el('span', { class: 'spacer' }),
            el('span', { class: 'job__percent', text: amount }),
          ]),
          progress({ striped: true, value: percent(written, total), indeterminate: !total }),
        ],
      }),
    )
  }

  renderInstance()
  renderInstalling()
  render()
  // If nothing is known to have changed since the last visit, its list is drawn first.
  const isCurrent = mods.stats !== null && mods.stats.files === store.state.mods.files
  // Equal file counts don't prove equal content, so the folder is read in both cases and only the
  // moment differs. With 12 files then and now, the read waits for an idle moment, at most 500 ms;
  // with 12 then and 13 now, or no earlier list, it starts at once.
  if (isCurrent) requestIdleCallback(() => void mods.load(), { timeout: LATEST_LOOK })
  else void mods.load()
  void readServerMods()
  if (typeof params.find === 'string') {
    // Clear the parameters now, so that rebuilding the page doesn't open the catalogue again.
    context.router.setParams('mods', {}, { replace: true })
    void browse(params.find)
  }
  // Each subscription returns the function that ends it, and destroy calls them all.
  const stops = [
    store.subscribe('modProgress', renderInstalling),
    store.subscribe('instances', renderInstance),
    // A crash can switch the server mods off.
    store.subscribe('play.running', readServerMods),
    store.subscribe('mods', mods.follow),
  ]
  // The subscriptions end first, so no store change reaches a page that is being taken down. An
  // idle read that comes due afterwards sends no request, because the mod list stops reading once
  // it is destroyed.
  return {
    destroy() {
      for (const stop of stops) stop()
      mods.destroy()
      grid?.destroy()
    },
  }
}
