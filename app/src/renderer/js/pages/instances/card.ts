/*
 * Builds the card for one game instance and the menu behind its "more" button. The elements are
 * made once; `update` then keeps the newest record in `instance`, rewrites the texts and
 * attributes, and ends with `showGame` for what depends on the running game. The handlers read
 * `instance` when they fire, so they act on the record of the last update. Selection and game
 * state come from the shared store, so a card needs an update after a store change too, even if
 * its own record is the same.
 */
import type { InstanceView } from '../../../../shared/records/instances.js'
import type { PageContext } from '../../app/context.js'
import { memoryOf, modsText, selectInstance } from '../../app/instances.js'
import { attempt, play, store } from '../../app/state.js'
import { button, instanceTile, moreButton, setLabel, tipWhenCut } from '../../components/widgets/index.js'
import type { MenuItems } from '../../core/contextmenu.js'
import {
  capitalize,
  el,
  formatHours,
  formatNumber,
  formatRelative,
  icon,
  setAgeingText,
  setAttributes,
  setText,
} from '../../core/dom.js'

export interface InstanceCard {
  readonly node: HTMLElement
  /** Writes only what has changed. The elements stay, so the focus and the button under the pointer stay too. */
  update(instance: InstanceView): void
}

/**
 * Shown for a play time or a launch count that is missing or zero.
 */
const UNKNOWN = '—'

/** One instance, with everything that can be done to it. */
export function instanceCard(first: InstanceView, context: PageContext): InstanceCard {
  const { ui } = context
  let instance = first

  const mark = instanceTile('inst-card__mark', el('span', { class: 'inst-card__selected' }, icon('check')))
  const name = tipWhenCut(el('h3'))
  const about = el('span')
  const subline = tipWhenCut(el('p', {}, about))
  const version = tipWhenCut(el('span', { class: 'chip chip--accent' }))
  const line = tipWhenCut(el('span', { class: 'inst-card__line' }))
  const lastPlayed = el('dd')
  const playtime = el('dd')
  const launches = el('dd')

  const playButton = button({
    label: 'Play',
    icon: 'play',
    size: 'sm',
    // Stays the same when `showGame` turns the label into Stop, so `togglePlay` gets the call in
    // both cases.
    onClick: () => ui.togglePlay({ instance }),
  })
  // Takes the place of the Play button while another instance's game runs: `showGame` hides one of
  // the two.
  const held = el('span', { class: 'inst-card__held', dataset: { tip: 'One game at a time' } }, [
    icon('lock'),
    el('span', { text: 'Another game is running' }),
  ])
  const edit = button({
    label: 'Edit',
    icon: 'sliders',
    size: 'sm',
    tone: 'quiet',
    tone2: 'inst-card__edit',
    onClick: () => ui.instanceManager(instance),
  })
  // Passed as a function, so that the entries are built from the record that is current at that
  // moment.
  const more = moreButton(() => entries(instance, context))
  const actions = el('div', { class: 'inst-card__actions' }, [playButton, held, edit, more])

  const node = el(
    'article',
    {
      class: 'inst-card',
      role: 'button',
      tabindex: 0,
      onClick: event => {
        // Clicks on the buttons bubble up to the card. Without this test, pressing Edit would also
        // select the instance.
        if (event.target instanceof Node && !actions.contains(event.target)) selectInstance(instance)
      },
      onKeyDown: event => {
        // Key presses bubble too: Enter on an inner button belongs to that button, so only keys
        // pressed on the card itself count.
        if (event.target !== node || (event.key !== 'Enter' && event.key !== ' ')) return
        // Space would scroll the page. This comes before the test for repeats, since a held key
        // would scroll as well.
        event.preventDefault()
        if (!event.repeat) selectInstance(instance)
      },
    },
    [
      el('div', { class: 'inst-card__top' }, [mark.node, el('div', {}, [name, subline])]),
      el('div', { class: 'inst-card__facts' }, [version, line]),
      el('dl', { class: 'inst-card__usage' }, [
        el('div', {}, [el('dt', { text: 'Last played' }), lastPlayed]),
        el('div', {}, [el('dt', { text: 'Play time' }), playtime]),
        el('div', {}, [el('dt', { text: 'Launches' }), launches]),
      ]),
      actions,
    ],
  )
  // The store state at the last update. It starts undefined because `instance` already equals
  // `first`: without that difference the first `update` would return early and leave the card
  // empty.
  let seen: typeof store.state | undefined

  function update(next: InstanceView): void {
    // Searching and sorting don't change a card.
    if (next === instance && seen === store.state) return
    // Has to come first, since `factsOf`, `showGame` and the text for the last launch all use the
    // new record.
    instance = next
    seen = store.state
    const isSelected = instance.id === store.state.instances.selectedId
    setAttributes(node, {
      'data-active': String(isSelected),
      'aria-pressed': String(isSelected),
      'aria-label': `Select ${instance.name}`,
    })
    mark.show(instance)
    setText(name, instance.name)
    const { note, gameDir = '' } = instance
    setText(about, note || endOfPath(gameDir))
    // The full path is only a tip for the shortened folder. A note gets none.
    setAttributes(about, { 'data-shows': note ? 'note' : 'folder', 'data-tip': note ? null : gameDir })

    setText(version, `MC ${instance.version}`)
    // The chip would have nothing but "MC" to say. `factsOf` puts "No version" in the line next to
    // it instead.
    version.hidden = !instance.version
    setText(line, factsOf(instance))
    line.classList.toggle('inst-card__line--warn', !instance.version)
    setAgeingText(lastPlayed, () => (instance.lastPlayed ? formatRelative(instance.lastPlayed) : 'Never'))
    setText(playtime, instance.playtimeMs ? formatHours(instance.playtimeMs) : UNKNOWN)
    setText(launches, instance.launchCount ? String(instance.launchCount) : UNKNOWN)
    // The visible buttons look alike on every card, so their accessible names include the
    // instance.
    setAttributes(more, { 'aria-label': `More for ${instance.name}` })
    setAttributes(edit, { 'aria-label': `Edit ${instance.name}` })
    showGame()
  }

  /** Only one game can run at a time: this one, or one that this one has to wait for. */
  function showGame(): void {
    const { running, instanceId, instanceName, state } = play()
    // While instance A runs, the card of A is "running" and the card of B is "held". With no game
    // running, both are "idle".
    const isHere = running && instanceId === instance.id
    const isHeld = running && !isHere
    node.dataset.state = isHere ? 'running' : isHeld ? 'held' : 'idle'
    held.hidden = !isHeld
    held.dataset.tipDetail = `${instanceName || 'Another instance'} is running. Stop it to play this one.`
    playButton.hidden = isHeld
    // Busy covers the time before the game runs, and only on the card of the instance that is
    // being prepared.
    playButton.dataset.busy = String(!running && state === 'preparing' && instanceId === instance.id)
    const label = isHere ? 'Stop' : 'Play'
    setAttributes(playButton, { 'aria-label': `${label} ${instance.name}` })
    playButton.classList.toggle('btn--danger', isHere)
    // The page has one primary button: the one for the instance that Play starts everywhere else too.
    playButton.classList.toggle('btn--primary', !isHere && instance.id === store.state.instances.selectedId)
    // The icon changes together with the label, so an equal label means there is nothing left to
    // do. Anything that must be written on each call belongs above this line.
    if (playButton.textContent === label) return
    setLabel(playButton, label)
    playButton.querySelector('svg')?.replaceWith(icon(isHere ? 'stop' : 'play'))
  }

  update(first)
  return { node, update }
}

/**
 * The entries keep the record they were built with, so a menu has to be built anew after an
 * update.
 */
function entries(instance: InstanceView, { api, go, ui }: PageContext): MenuItems {
  return [
    { id: 'select', label: 'Select', icon: 'check', onSelect: () => selectInstance(instance) },
    {
      id: 'edit',
      label: 'Edit…',
      icon: 'sliders',
      onSelect: () => ui.instanceManager(instance),
    },
    {
      id: 'version',
      label: 'Change version…',
      icon: 'download',
      onSelect: () => ui.versionPicker({ instance }),
    },
    {
      id: 'check',
      label: 'Check game files…',
      icon: 'badge-check',
      onSelect: () => ui.checkFiles(instance),
    },
    {
      id: 'mods',
      label: 'Mods',
      icon: 'package',
      // The mods page shows the selected instance, so select this one first.
      onSelect: async () => (await selectInstance(instance)) && go('mods'),
    },
    { separator: true },
    {
      id: 'folder',
      label: 'Open game folder',
      icon: 'folder-open',
      onSelect: () =>
        attempt(api.app.openPath({ target: instance.gameDir ?? '' }), { title: 'Couldn’t open the folder' }),
    },
    {
      id: 'delete',
      label: 'Delete…',
      icon: 'trash',
      tone: 'danger',
      onSelect: () => ui.instanceDelete(instance),
    },
  ]
}

/**
 * Empty parts are dropped along with their separator. A loader of type "fabric" with version
 * "0.16.0" comes out as "Fabric 0.16.0", and no loader as "Vanilla".
 */
function factsOf(instance: InstanceView): string {
  return [
    instance.version ? null : 'No version',
    capitalize(loaderLabel(instance) ?? 'vanilla'),
    modsText(instance),
    `${formatNumber(memoryOf(instance))} MB${instance.memory ? '' : ' (default)'}`,
  ]
    .filter(Boolean)
    .join(' · ')
}

/** The three innermost folders. The path to them is the same for every instance. */
function endOfPath(path: string): string {
  // Matches three times a separator and a name, at the end. "/home/a/games/pack" gives
  // "…/a/games/pack". A path that is exactly three folders long, has fewer, or ends in a separator
  // is returned whole.
  const end = /(?:[\\/][^\\/]+){3}$/.exec(path)?.[0]
  return end && end !== path ? `…${end}` : path
}

/** Null for the game without a mod loader. */
function loaderLabel({ loader }: InstanceView): string | null {
  // A loader without a version gives its type alone.
  return loader?.type ? [loader.type, loader.version].filter(Boolean).join(' ') : null
}
