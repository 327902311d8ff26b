/*
 * Draws the list of earlier scans and sends each choice on a row back to the page. The list isn't
 * kept here: the page passes all of it to `show`, which replaces every row, and each new row holds
 * on to its own scan for its click and its menu. Because rows are replaced, `show` also has to
 * carry the keyboard focus over from the old rows to the new ones.
 */
import { SCAN_HISTORY_LIMIT, type ScanHistoryItem } from '../../../../shared/records/scan.js'
import { button, panel, tipWhenCut } from '../../components/widgets/index.js'
import * as contextMenu from '../../core/contextmenu.js'
import { capitalize, el, formatCount, formatRelative, icon, setChildren } from '../../core/dom.js'
import type { ReportActions } from './actions.js'
import { isOutdated, toneOf, verdictLabel } from './labels.js'

/**
 * The node stays the same for as long as the page lives. `show` only exchanges what is inside it.
 */
export interface HistoryPart {
  readonly node: HTMLElement
  /** Null until the list has loaded. */
  show(scans: readonly ScanHistoryItem[] | null, currentId?: string): void
}

/**
 * These three change the list or the report on show, which belong to the page, so the page
 * supplies them.
 */
export interface HistoryActions extends ReportActions {
  open(scan: ScanHistoryItem): void
  forget(scan: ScanHistoryItem): void
  clear(): void
}

/** Lists the reports of earlier scans, newest first. */
export function historyPart(actions: HistoryActions): HistoryPart {
  const clear = button({
    label: 'Clear…',
    icon: 'trash',
    tone: 'quiet',
    size: 'sm',
    onClick: actions.clear,
  })
  const list = el('div', { class: 'entries' })
  const node = panel({
    title: 'Earlier scans',
    blurb: `The last ${SCAN_HISTORY_LIMIT} reports stay here. Right-click one for more.`,
    actions: [clear],
    body: list,
  })

  // A scan without a score shows a dash, which keeps it apart from a real score of 0. The id in
  // the dataset is what focusAgain looks for later.
  function row(scan: ScanHistoryItem, isCurrent: boolean): HTMLElement {
    const { id, name, score, band, findingCount } = scan
    const node = el(
      'button',
      {
        type: 'button',
        class: 'entry scan-row',
        'aria-current': isCurrent ? 'true' : null,
        dataset: { id, name, tone: toneOf(band.tone), active: isCurrent },
        onClick: () => actions.open(scan),
      },
      [
        el('span', { class: 'entry__mark', text: score ?? '—' }),
        el('span', { class: 'entry__body' }, [
          tipWhenCut(el('span', { class: 'entry__title', text: name || 'A file without a name' })),
          tipWhenCut(el('span', { class: 'entry__meta', text: factsOf(scan) })),
        ]),
        el('span', {
          class: 'entry__end',
          text: findingCount > 0 ? formatCount(findingCount, 'finding') : 'No findings',
        }),
      ],
    )
    // The menu is attached to this one element, so every row that `show` builds needs its own.
    contextMenu.attach(node, [
      { label: 'Open', icon: 'shield', onSelect: () => actions.open(scan) },
      { label: 'Scan again', icon: 'refresh', onSelect: () => actions.scanAgain(scan) },
      { label: 'Show in folder', icon: 'folder-open', onSelect: () => actions.showInFolder(id) },
      { label: 'Copy report', icon: 'copy', onSelect: () => actions.copy(id) },
      { separator: true },
      { label: 'Forget', icon: 'trash', tone: 'danger', onSelect: () => actions.forget(scan) },
    ])
    return node
  }

  function show(scans: readonly ScanHistoryItem[] | null, currentId?: string): void {
    // Hides the button both while the list is loading and when it is empty, since null and a
    // length of 0 both end up as true.
    clear.hidden = !scans?.length
    // Focus and position have to be read before setChildren runs: a removed row loses its focus,
    // and its index is gone with it.
    const focused = list.querySelector<HTMLElement>('.scan-row:focus')
    const place = focused ? [...list.children].indexOf(focused) : 0
    if (!scans) setChildren(list, el('p', { class: 'entry', text: 'Looking for earlier scans…' }))
    else if (scans.length === 0) setChildren(list, nothingYet())
    else setChildren(list, ...scans.map(scan => row(scan, scan.id === currentId)))
    // Only when a row had the focus before. Otherwise a reload would pull it away from wherever
    // the player is.
    if (focused) focusAgain(focused.dataset.id, place)
  }

  /** Focuses the row of the same report, or else the row that has taken its place. */
  function focusAgain(id: string | undefined, place: number): void {
    // If the third of three rows was forgotten, its id is gone and rows[2] doesn't exist, so the
    // new last row gets the focus. If the first was forgotten, rows[0] is the former second. An
    // empty list has no row to focus, and nothing happens.
    const rows = [...list.querySelectorAll<HTMLElement>('.scan-row')]
    const row = rows.find(({ dataset }) => dataset.id === id) ?? rows[place] ?? rows.at(-1)
    row?.focus({ preventScroll: true })
  }

  return { node, show }
}

/**
 * Parts that don't apply turn into false or an empty value and are filtered out before joining, so
 * no separator is left without a neighbour.
 */
function factsOf(scan: ScanHistoryItem): string {
  const { scannedAt, confidence, cached, familyCount, error } = scan
  return [
    verdictLabel(scan),
    formatRelative(scannedAt),
    confidence && `${capitalize(confidence)} confidence`,
    cached && 'Checked before',
    isOutdated(scan) && 'By another version',
    familyCount > 0 && `${formatCount(familyCount, 'kind')} of malware`,
    error,
  ]
    .filter(Boolean)
    .join(' · ')
}

/**
 * Lacks the class `scan-row`, so focusAgain never takes it for a report.
 */
function nothingYet(): HTMLElement {
  return el('div', { class: 'entry' }, [
    icon('shield'),
    el('span', { class: 'entry__body' }, [
      el('strong', { class: 'entry__title', text: 'Nothing scanned yet' }),
      el('span', { class: 'entry__meta', text: 'Start with the newest file in your downloads folder.' }),
    ]),
  ])
}
