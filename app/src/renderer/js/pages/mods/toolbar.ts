/*
 * Builds the row of controls for the list of mods: search, filter, layout, refresh, folder and
 * menu. The controls write into the caller's `look` object and then call `changed`, so the caller
 * has to read `look` again to draw the list. The filter control is replaced whenever its options
 * or its value must change from outside, while the other elements stay for the life of the
 * toolbar.
 */
import type { PageContext } from '../../app/context.js'
import {
  iconButton,
  moreButton,
  type Segmented,
  searchField,
  segmented,
} from '../../components/widgets/index.js'
import type { MenuItems } from '../../core/contextmenu.js'
import { el } from '../../core/dom.js'
import { revealFolder } from './files.js'
import type { InstalledMods } from './installed.js'
import type { Filter, View } from './library.js'

/** What the player is searching for, and how the list is laid out. */
export interface Look {
  search: string
  filter: Filter
  view: View
}

export interface Toolbar {
  readonly node: HTMLElement
  /** Shows the filter for flagged mods only if there are any. */
  update(): void
  /** Shows every mod again. */
  reset(): void
}

export function toolbar(
  look: Look,
  mods: InstalledMods,
  context: PageContext,
  { changed, browse }: { changed: () => void; browse: () => void },
): Toolbar {
  const searching = searchField({
    placeholder: 'Search mods…',
    onInput: text => {
      look.search = text
      changed()
    },
  })
  searching.input.dataset.tip = 'Names, mod ids, files and authors'

  let filters: Segmented | null = null
  // Whether the present filter control has a Flagged option. `update` compares this with the mods
  // to see whether a rebuild is due.
  let offersFlagged = false
  const layouts = segmented<View>({
    label: 'Layout',
    iconOnly: true,
    value: look.view,
    options: [
      { value: 'grid', label: 'Tiles', icon: 'grid' },
      { value: 'list', label: 'List', icon: 'list' },
    ],
    onChange: view => {
      look.view = view
      changed()
    },
  })
  layouts.querySelector('[aria-label="List"]')?.setAttribute('data-probe', 'click')

  const openFolder = () => revealFolder(context)
  const refresh = iconButton('refresh', { size: 'regular', tip: 'Refresh', onClick: mods.load })
  const node = el('div', { class: 'row toolbar mods__toolbar' }, [
    searching,
    el('span', { class: 'spacer' }),
    layouts,
    refresh,
    iconButton('folder-open', { size: 'regular', tip: 'Open mods folder', onClick: openFolder }),
    moreButton(entries, 'regular'),
  ])

  // Reads `look.filter` for the selected option, so set that before calling. The first control
  // goes in before the layout switch, and later ones take the place of the old one.
  function buildFilters(): void {
    const next = segmented<Filter>({
      label: 'Show',
      value: look.filter,
      options: [
        { value: 'all', label: 'All' },
        { value: 'enabled', label: 'On' },
        { value: 'disabled', label: 'Off' },
        ...(offersFlagged ? [{ value: 'flagged', label: 'Flagged' } as const] : []),
      ],
      onChange: filter => {
        look.filter = filter
        changed()
      },
    })
    if (filters) filters.replaceWith(next)
    else layouts.before(next)
    filters = next
  }

  function update(): void {
    const hasFlagged = (mods.stats?.flagged ?? 0) > 0
    if (hasFlagged === offersFlagged) return
    offersFlagged = hasFlagged
    // A filter whose option disappears would leave an empty list with nothing selected. `changed`
    // isn't called here, so call `update` before filtering the list.
    if (!hasFlagged && look.filter === 'flagged') look.filter = 'all'
    buildFilters()
  }

  function entries(): MenuItems {
    return [
      { header: 'More mods' },
      { label: 'Find mods…', icon: 'search', onSelect: browse },
      { label: 'Open mods folder', icon: 'folder-open', onSelect: openFolder },
      { separator: true },
      { header: 'This list' },
      { label: 'Refresh', icon: 'refresh', hint: 'F5', onSelect: mods.load },
      { separator: true },
      { header: 'All at once' },
      { label: 'Switch all on…', icon: 'eye', onSelect: () => mods.setAllEnabled(true) },
      { label: 'Switch all off…', icon: 'eye-off', onSelect: () => mods.setAllEnabled(false) },
    ]
  }

  // Has to come after `node` is built: `before` does nothing on an element without a parent.
  buildFilters()
  return {
    node,
    update,
    reset() {
      look.search = ''
      look.filter = 'all'
      // Setting the value from code fires no input event, so `look.search` is cleared separately
      // and `changed` runs just once.
      searching.input.value = ''
      buildFilters()
      changed()
      searching.input.focus()
    },
  }
}
