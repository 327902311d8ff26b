import type { InstanceView } from '../../../../shared/records/instances.js'
import type { PageContext } from '../../app/context.js'
import { attempt, store } from '../../app/state.js'
import { button, instanceMark, panel, tipWhenCut } from '../../components/widgets.js'
import { el, esc, formatHours, setAttributes, setText } from '../../core/dom.js'
import * as toast from '../../core/toast.js'
import type { Region } from './region.js'

interface Tile {
  readonly node: HTMLButtonElement
  update(instance: InstanceView, isSelected: boolean): void
}

/** Every instance as a tile: a press makes it the one that Play starts. */
export function instanceSwitcher({ api, ui }: PageContext): Region {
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
      const tile = tiles.get(instance.id) ?? createTile(() => select(instance.id), edit)
      tiles.set(instance.id, tile)
      tile.update(instance, instance.id === selectedId)
      // Moving an element that is in its place already would take the focus from it.
      const there = list.children[index]
      if (there !== tile.node) list.insertBefore(tile.node, there ?? null)
    }
  }

  async function select(id: string): Promise<void> {
    const { list: instances, selectedId } = store.state.instances
    if (id === selectedId) return
    const { ok } = await attempt(api.instances.select({ id }), { title: 'The instance wasn’t switched' })
    const name = instances.find(instance => instance.id === id)?.name
    if (ok) toast.info('Playing next', esc(name))
  }

  function edit(instance: InstanceView): void {
    void ui.instanceManager?.(instance)
  }

  return { node, watches: ['instances'], render }
}

function createTile(onSelect: () => unknown, onEdit: (instance: InstanceView) => void): Tile {
  const mark = el('span', { class: 'switcher__mark tile' })
  const name = tipWhenCut(el('span', { class: 'switcher__name' }))
  const version = tipWhenCut(el('span'))
  const mods = el('span')
  const played = el('span')
  let shown: InstanceView | undefined
  const node = el(
    'button',
    {
      type: 'button',
      class: 'switcher__tile inst-tile',
      onClick: onSelect,
      onContextMenu: event => {
        event.preventDefault()
        if (shown) onEdit(shown)
      },
    },
    [mark, name, el('span', { class: 'switcher__facts' }, [version, mods, played])],
  )

  function update(instance: InstanceView, isSelected: boolean): void {
    const { modCount = 0, playtimeMs } = instance
    if (shown?.icon !== instance.icon) mark.replaceChildren(instanceMark(instance))
    shown = instance
    mark.style.setProperty('--tile', instance.iconColor || instance.color || 'var(--accent)')
    setAttributes(node, { 'data-active': String(isSelected), 'aria-pressed': String(isSelected) })
    setText(name, instance.name)
    setText(version, instance.version ? `MC ${instance.version}` : 'No version yet')
    setText(mods, `${modCount} mod${modCount === 1 ? '' : 's'}`)
    setText(played, playtimeMs > 0 ? formatHours(playtimeMs) : 'Not played yet')
  }

  return { node, update }
}
