/*
 * Lists the instances as tiles in a grid that creates and updates them. The region's `render`
 * hands the current list to the grid, and each tile writes the instance's facts into elements that
 * it keeps. A click changes the selection, a right click opens the instance manager.
 */
import type { InstanceView } from '../../../../shared/records/instances.js'
import type { PageContext } from '../../app/context.js'
import { modsText, ownThings, selectInstance, versionText } from '../../app/instances.js'
import { store } from '../../app/state.js'
import {
  button,
  type GridItem,
  instanceTile,
  longGrid,
  panel,
  tipWhenCut,
} from '../../components/widgets/index.js'
import { el, formatHours, setAttributes, setText } from '../../core/dom.js'
import type { Region } from '../region.js'

/** Shows every instance as a tile. Clicking one selects it, so that Play starts it. */
export function instanceSwitcher({ ui }: PageContext): Region {
  const list = longGrid<InstanceView>({
    className: 'switcher',
    create: instance => createTile(instance, edit),
  })
  /** For players who only have their first instance and may not know what others are for. */
  const hint = el('p', { class: 'note' })
  const node = panel({
    title: 'Instances',
    blurb: 'Choose what Play starts',
    actions: [button({ label: 'New', icon: 'plus', size: 'sm', onClick: () => ui.instanceCreator() })],
    body: [list.node, hint],
  })

  function edit(instance: InstanceView): void {
    void ui.instanceManager(instance)
  }

  return {
    node,
    watches: ['instances', 'settings.minecraft'],
    render: () => {
      const instances = store.state.instances.list
      list.show(instances)
      // Visible with no instance or just one, hidden from the second on.
      hint.hidden = instances.length > 1
      setText(hint, `Each one has ${ownThings()}.`)
    },
    destroy: list.destroy,
  }
}

function createTile(first: InstanceView, onEdit: (instance: InstanceView) => void): GridItem<InstanceView> {
  const mark = instanceTile('switcher__mark')
  const name = tipWhenCut(el('span', { class: 'switcher__name' }))
  const version = tipWhenCut(el('span'))
  const mods = el('span')
  const played = el('span')
  // The instance that the tile shows now. The handlers below are attached once and read this
  // variable when they run, so they act on the latest data and not on `first`.
  let shown = first
  const node = el(
    'button',
    {
      type: 'button',
      class: 'switcher__tile inst-tile',
      onClick: () => selectInstance(shown),
      onContextMenu: event => {
        // Keeps the browser's own context menu from opening.
        event.preventDefault()
        onEdit(shown)
      },
    },
    [mark.node, name, el('span', { class: 'switcher__facts' }, [version, mods, played])],
  )

  function update(instance: InstanceView): void {
    // The selection is kept in the store and not in the instance, so both the old and the new tile
    // need an update when it changes, even if their instances are the same.
    const isSelected = instance.id === store.state.instances.selectedId
    shown = instance
    mark.show(instance)
    setAttributes(node, { 'data-active': String(isSelected), 'aria-pressed': String(isSelected) })
    setText(name, instance.name)
    setText(version, versionText(instance))
    setText(mods, modsText(instance))
    setText(played, instance.playtimeMs > 0 ? formatHours(instance.playtimeMs) : 'New')
  }

  // The elements above are created empty, so the tile is filled before it is handed out.
  update(first)
  return { node, update }
}
