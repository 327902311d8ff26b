import type { InstanceView } from '../../../../shared/records/instances.js'
import type { PageContext } from '../../app/context.js'
import { modsText, selectInstance, versionText } from '../../app/instances.js'
import { store } from '../../app/state.js'
import { button, instanceTile, panel, tipWhenCut } from '../../components/widgets.js'
import { el, formatHours, setAttributes, setText } from '../../core/dom.js'
import type { Region } from './region.js'

interface Tile {
  readonly node: HTMLButtonElement
  update(instance: InstanceView, isSelected: boolean): void
}

/** Every instance as a tile: a press makes it the one that Play starts. */
export function instanceSwitcher({ ui }: PageContext): Region {
  const { instanceCreator } = ui
  const list = el('div', { class: 'switcher' })
  const tiles = new Map<string, Tile>()
  const node = panel({
    title: 'Instances',
    blurb: 'Choose what Play starts',
    actions: [
      instanceCreator && button({ label: 'New', icon: 'plus', size: 'sm', onClick: () => instanceCreator() }),
    ],
    body: list,
  })

  function render(): void {
    const { list: instances, selectedId } = store.state.instances
    for (const [id, { node }] of tiles) {
      if (instances.some(instance => instance.id === id)) continue
      node.remove()
      tiles.delete(id)
    }
    for (const [index, instance] of instances.entries()) {
      const tile = tiles.get(instance.id) ?? createTile(instance, edit)
      tiles.set(instance.id, tile)
      tile.update(instance, instance.id === selectedId)
      // Moving an element that is in its place already would take the focus from it.
      const there = list.children[index]
      if (there !== tile.node) list.insertBefore(tile.node, there ?? null)
    }
  }

  function edit(instance: InstanceView): void {
    void ui.instanceManager?.(instance)
  }

  return { node, watches: ['instances'], render }
}

function createTile(first: InstanceView, onEdit: (instance: InstanceView) => void): Tile {
  const mark = instanceTile('switcher__mark')
  const name = tipWhenCut(el('span', { class: 'switcher__name' }))
  const version = tipWhenCut(el('span'))
  const mods = el('span')
  const played = el('span')
  let shown = first
  const node = el(
    'button',
    {
      type: 'button',
      class: 'switcher__tile inst-tile',
      onClick: () => selectInstance(shown),
      onContextMenu: event => {
        event.preventDefault()
        onEdit(shown)
      },
    },
    [mark.node, name, el('span', { class: 'switcher__facts' }, [version, mods, played])],
  )

  function update(instance: InstanceView, isSelected: boolean): void {
    shown = instance
    mark.show(instance)
    setAttributes(node, { 'data-active': String(isSelected), 'aria-pressed': String(isSelected) })
    setText(name, instance.name)
    setText(version, versionText(instance))
    setText(mods, modsText(instance))
    setText(played, instance.playtimeMs > 0 ? formatHours(instance.playtimeMs) : 'Not played yet')
  }

  return { node, update }
}
