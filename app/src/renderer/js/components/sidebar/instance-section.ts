/*
 * Builds the sidebar block for the instance that Play starts. Two alternatives, a card and a "New
 * instance" button, are created once, and render() keeps one of them attached. It asks
 * playInstance() for the instance and passes it to fill(), which writes into the existing
 * elements. Nothing here subscribes to the store, so whoever places the node has to call render()
 * after a change. The menu reads the store for itself, at each opening.
 */
import type { InstanceView } from '../../../../shared/records/instances.js'
import type { Context } from '../../app/context.js'
import { modsText, selectInstance, versionText } from '../../app/instances.js'
import { playInstance, store } from '../../app/state.js'
import * as menu from '../../core/contextmenu.js'
import { capitalize, el, formatRelative, icon, setAttributes, setText } from '../../core/dom.js'
import { instanceTile, tipWhenCut } from '../widgets/index.js'
import { pressable } from './parts.js'

/** Shows the instance that Play starts, and lets the player switch to another. */
export function instanceSection({ go, ui }: Context) {
  const name = tipWhenCut(el('div', { class: 'instance-card__name' }))
  const version = tipWhenCut(el('span'))
  const loader = el('span')
  const mods = el('span')
  const running = el('div', { class: 'instance-card__running' })
  const body = el('div', { class: 'instance-card__body' }, [
    name,
    el('div', { class: 'instance-card__meta' }, [version, loader, mods]),
  ])
  const tile = instanceTile('instance-card__icon')
  const switcher = el(
    'button',
    {
      type: 'button',
      class: 'btn btn--quiet btn--sm',
      'aria-label': 'Switch instance',
      'aria-haspopup': 'menu',
      'data-tip': 'Switch instance',
      onClick: event => {
        // The switcher sits inside the card. Without this, its click would bubble up to the card's
        // press handler and also go to the Instances page.
        event.stopPropagation()
        menu.open({ anchor: switcher, align: 'end', items: entries() })
      },
    },
    icon('chevron-down'),
  )
  const card = pressable(el('div', { class: 'instance-card' }, [tile.node, body, switcher]), () =>
    go('instances', { focus: 'selected' }, { keepScroll: false }),
  )
  card.addEventListener('contextmenu', event => menu.openAtEvent(event, entries()))

  const create = el(
    'button',
    {
      type: 'button',
      class: 'sidebar__full',
      'aria-label': 'New instance',
      'data-tip': 'New instance',
      'data-tip-detail': 'Choose a game version, and Play starts it.',
      onClick: () => ui.instanceCreator(),
    },
    [icon('plus'), el('span', { text: 'New instance' })],
  )
  const node = el(
    'div',
    { class: 'sidebar__section' },
    el('div', { class: 'sidebar__label' }, el('span', { text: 'Selected instance' })),
  )

  // The node starts with only its heading, so the first call is what attaches the card or the
  // button.
  function render(): void {
    const instance = playInstance()
    // The creator can be absent. Without an instance there is then nothing to offer, and the
    // heading hides too.
    node.hidden = !instance && !ui.instanceCreator
    const [shown, other] = instance ? [card, create] : [create, card]
    other.remove()
    // Appending only a detached element leaves the visible one untouched, so it keeps its focus
    // and a click in progress still lands.
    if (!shown.isConnected) node.append(shown)
    if (instance) fill(instance)
  }

  function fill(instance: InstanceView): void {
    const { collapsed } = store.state.shell
    setAttributes(card, {
      'aria-label': instance.name,
      'data-tip': collapsed ? instance.name : null,
      'data-tip-detail': collapsed ? `${versionText(instance)} · ${modsText(instance)}` : null,
    })
    setText(name, instance.name)
    setText(version, versionText(instance))
    setText(loader, capitalize(instance.loader?.type))
    loader.hidden = !instance.loader?.type
    setText(mods, modsText(instance))
    tile.show(instance)
    const { play } = store.state
    // The running instance can be another one than the card shows; then the line is removed. The
    // relative time is worked out here and doesn't tick, so it ages until the next render().
    if (play.running && play.instanceId === instance.id) {
      setText(running, play.startedAt ? `Started ${formatRelative(play.startedAt)}` : 'Starting…')
      if (!running.isConnected) body.append(running)
    } else running.remove()
  }

  function entries(): menu.MenuItems {
    const { list, selectedId } = store.state.instances
    return [
      { header: 'Switch instance' },
      ...list.map(instance => ({
        id: instance.id,
        label: instance.id === selectedId ? `● ${instance.name}` : instance.name,
        icon: 'cube',
        hint: instance.version && versionText(instance),
        onSelect: () => selectInstance(instance),
      })),
      { separator: true },
      { id: 'instances', label: 'All instances', icon: 'grid', onSelect: () => go('instances') },
      {
        id: 'new',
        label: 'New instance…',
        icon: 'plus',
        onSelect: () => ui.instanceCreator(),
      },
      {
        id: 'manage',
        label: 'Edit this instance…',
        icon: 'sliders',
        // Looks the instance up at the click, not when the menu was built. If there is none by
        // then, nothing happens.
        onSelect: () => {
          const instance = playInstance()
          if (instance) ui.instanceManager(instance)
        },
      },
    ]
  }

  return { node, render }
}
