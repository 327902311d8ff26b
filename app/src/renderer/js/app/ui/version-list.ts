import type { VersionEntry } from '../../../../shared/records/versions.js'
import { chip, el, icon } from '../../components/widgets/index.js'
import { arrange, capitalize } from '../../core/dom.js'
import { oneStop } from '../../core/one-stop.js'

export interface VersionListState {
  entries: readonly VersionEntry[]
  /** Ids of the installed versions. */
  installed: ReadonlySet<string>
  chosen: string | null
  /** Text for an empty list. */
  empty: string
}

export interface VersionList {
  node: HTMLElement
  /** Draws what has changed. Scrolling and focus stay where they are. */
  show(state: VersionListState): void
  /** Scrolls to the chosen version, or else to the first one. */
  reveal(): void
  /** Focuses the version that Tab would reach. */
  focus(): void
}

const DRAWN = 200

/** Lists versions in rows, up to the limit. The arrow keys move between them; Tab stops only once. */
export function versionList(onPick: (id: string) => void, limit = DRAWN): VersionList {
  /** Rows are kept, so filtering only rearranges them. */
  const rows = new Map<string, HTMLButtonElement>()
  const check = icon('check')
  let drawn: HTMLButtonElement[] = []
  const rest = el('p', { class: 'version-list__note' })
  const node = el('div', {
    class: 'version-list',
    role: 'group',
    'aria-label': 'Versions',
  })
  const stop = oneStop(node)

  function rowOf({ id, type }: VersionEntry): HTMLButtonElement {
    const known = rows.get(id)
    if (known) return known
    const row = el(
      'button',
      { type: 'button', class: 'version-row', dataset: { kind: type }, onClick: () => onPick(id) },
      [el('span', { text: id }), el('span', { text: capitalize(type.replace('_', ' ')) })],
    )
    rows.set(id, row)
    return row
  }

  function mark(row: HTMLElement, isInstalled: boolean, isChosen: boolean): void {
    row.setAttribute('aria-pressed', String(isChosen))
    const flag = row.querySelector('.chip')
    if (!isInstalled) flag?.remove()
    else if (!flag) row.children[1]?.after(chip('Installed', 'ok'))
    if (isChosen) row.append(check)
  }

  return {
    node,
    show({ entries, installed, chosen, empty }) {
      const focused = document.activeElement
      check.remove()
      const next = entries.slice(0, limit).map(entry => {
        const row = rowOf(entry)
        mark(row, installed.has(entry.id), entry.id === chosen)
        return row
      })
      const more = entries.length - next.length
      rest.textContent = next.length > 0 ? `${more} older ones aren’t shown. Search to find them.` : empty
      if (next.length !== drawn.length || next.some((row, at) => row !== drawn[at])) {
        drawn = next
        stop.set(drawn, drawn.find(row => row === focused) ?? pressed())
      }
      const { scrollTop } = node
      arrange(node, more > 0 || drawn.length === 0 ? [...drawn, rest] : drawn)
      node.scrollTop = scrollTop
    },
    reveal() {
      const row = pressed()
      node.scrollTop = row ? row.offsetTop - (node.clientHeight - row.offsetHeight) / 2 : 0
    },
    focus() {
      stop.current()?.focus()
    },
  }

  function pressed(): HTMLButtonElement | undefined {
    return drawn.find(row => row.getAttribute('aria-pressed') === 'true')
  }
}
