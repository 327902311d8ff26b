/*
 * Runs the scanner page. A dropped file, a chosen file or a request to scan again ends up in
 * `runScan`, which shows the new report in the card and then reloads the history. Progress takes
 * another way: it arrives through the store and moves the bar, even for a scan that this visit
 * didn't start. The functions in `mount` share the list, the report on show, the last choice and
 * the name of the running scan, so the order in which they set these matters.
 */
import type { ScanEvent, ScanHistoryItem, ScanReport } from '../../../../shared/records/scan.js'
import type { PageContext, PageView } from '../../app/context.js'
import { attempt } from '../../app/state.js'
import { button, pageHead, panel, progress } from '../../components/widgets/index.js'
import { el, esc, formatBytes, formatRelative, icon, setChildren, setText } from '../../core/dom.js'
import * as modal from '../../core/modal.js'
import { type ReportActions, reportActions } from './actions.js'
import { dropTarget } from './drop-target.js'
import { historyPart } from './history.js'
import { phaseLabel, toneOf, verdictLabel } from './labels.js'
import { forgetExplanation, openReport, reportBody } from './report.js'

/** This much of the bar is always full, so that it is recognisable as one. */
const LEAST_PERCENT = 4

/**
 * The helpers below are function declarations, so `dropTarget` and `historyPart` can be given them
 * before they appear in the text.
 */
export function mount(host: HTMLElement, context: PageContext): PageView {
  const { api, store, toast, getPathForFile } = context
  const actions: ReportActions = {
    ...reportActions(context),
    // The request may come from the report's dialog, which would cover the progress and the new
    // result on the page, so dialogs close first. `true` forces a new scan.
    scanAgain({ path }) {
      modal.closeAll()
      void runScan(path, true)
    },
  }
  // Null means that the list hasn't loaded yet, which the history shows differently from an empty
  // list.
  let scans: readonly ScanHistoryItem[] | null = null
  let current: ScanReport | null = null
  /** The report that the player has chosen last. An earlier one may only arrive now. */
  let wanted = ''
  /** Name of the file that this page is scanning, until the scan has ended. */
  let scanning: string | null = null

  // Listens on the whole page element if there is one around the host, so that a file dropped
  // beside the area still counts.
  const drop = dropTarget(host.closest('.page') ?? host, scanDropped, chooseFile)
  const working = scanProgress()
  const card = el('div', { class: 'scan-slot' })
  const history = historyPart({
    ...actions,
    open: openEntry,
    forget: forgetEntry,
    clear: clearHistory,
  })

  // showCurrent doesn't call this. Whoever changes `current` has to redraw the list afterwards,
  // directly or through loadHistory, or the wrong row stays marked.
  function showHistory(): void {
    history.show(scans, current?.id)
  }

  // A failed load is silent and counts as an empty list, so the page doesn't go on saying that it
  // is looking for scans.
  async function loadHistory(): Promise<void> {
    const reply = await attempt(api.scan.history(), { silent: true })
    scans = reply.ok ? reply.value.scans : []
    showHistory()
  }

  async function chooseFile(): Promise<void> {
    const choice = await attempt(api.scan.pick(), { title: 'Couldn’t choose a file' })
    // A reply without a path means that there is nothing to scan, so it ends here without a
    // message.
    if (choice.ok && 'path' in choice.value) await runScan(choice.value.path, false)
  }

  // Takes the first file and mentions the others only in a message. An empty drop does nothing. A
  // file for which no path is found can't be scanned, since the scan works with a path and not
  // with the dropped contents.
  function scanDropped([first, ...others]: readonly File[]): void {
    if (!first) return
    if (others.length > 0) toast.info('One file at a time', `Only ${esc(first.name)} is checked now.`)
    const path = getPathForFile(first)
    if (path) void runScan(path, false)
    else toast.error('The file can’t be found', 'Save it to a folder first, then drop it from there.')
  }

  async function runScan(path: string, force: boolean): Promise<void> {
    // Only one scan at a time: while one is running, another request is dropped without a message,
    // whichever button it came from.
    if (path === '' || scanning !== null) return
    // Concerns the report on show, even if another file is scanned next. It runs before `current`
    // is replaced, as its id is needed for the key.
    forgetExplanation(current)
    // Takes the last part after either kind of slash: "C:\mods\a.jar" becomes "a.jar". It is set
    // before the first await, so a second call can't slip past the check above, and `follow`
    // compares it with the name in each event.
    scanning = path.split(/[\\/]/).at(-1) ?? path
    drop.setBusy(true)
    working.show({ phase: 'start', percent: LEAST_PERCENT, name: scanning })
    const reply = await attempt(api.scan.run({ path, force }), { title: 'Couldn’t check the file' })
    // These three lines run for failed scans too. If `scanning` kept its name, no further scan
    // could start on this visit.
    scanning = null
    working.show(null)
    drop.setBusy(false)
    if (reply.ok) {
      showCurrent(reply.value.report)
      tellResult(reply.value.report)
    }
    await loadHistory()
  }

  // A score of 72 with the label "Risky" reads "72 of 100 · Risky", and without a score only the
  // label is left. For a bad file the warning with its name becomes the title, otherwise the
  // result does.
  function tellResult({ name, score, band, verdict }: ScanReport): void {
    const label = verdictLabel({ verdict, band })
    const result = score === null ? label : `${score} of 100 · ${label}`
    const tone = toneOf(band.tone)
    if (tone === 'bad') toast.error(`Don’t use ${name}`, result)
    else if (tone === 'warn') toast.warn(result, esc(name))
    else toast.success(result, esc(name))
  }

  function showCurrent(report: ScanReport | null): void {
    // Read before the old card is replaced, so that details which the player has unfolded stay
    // open in the next report. Without an old card it is undefined, and the details start folded.
    const unfolded = card.querySelector('details')?.open
    current = report
    setChildren(card, report && reportCard(report, unfolded))
    card.querySelector('.scan-summary')?.scrollIntoView({ block: 'nearest' })
  }

  function reportCard(report: ScanReport, unfolded?: boolean): HTMLElement {
    const { id, name, path, size, scannedAt, durationMs, band } = report
    const facts = [
      formatBytes(size),
      scannedAt ? formatRelative(scannedAt) : 'just now',
      secondsOf(durationMs),
    ]
    // The tabindex of -1 lets openEntry focus the card from code without making it a stop for the
    // Tab key.
    const attributes = { class: 'glass panel scan-report', tabindex: -1, 'aria-label': name }
    return el('section', { ...attributes, dataset: { tone: toneOf(band.tone) } }, [
      el('div', { class: 'panel__head' }, [
        el('div', {}, [
          el('h2', { text: name || 'A file without a name' }),
          el('p', { text: facts.filter(Boolean).join(' · ') }),
        ]),
        el('span', { class: 'spacer' }),
        button({
          label: 'Show in folder',
          icon: 'folder-open',
          size: 'sm',
          onClick: () => actions.showInFolder(id),
        }),
        button({ label: 'Open report', size: 'sm', onClick: () => openReport(report, actions) }),
        button({
          icon: 'refresh',
          size: 'sm',
          tip: 'Scan again',
          busy: true,
          // Hands the promise of the scan to the button, unlike actions.scanAgain, which returns
          // nothing.
          onClick: () => runScan(path, true),
        }),
      ]),
      reportBody(report, actions, { unfolded }),
    ])
  }

  async function openEntry({ id }: ScanHistoryItem): Promise<void> {
    // If the player opens A and then B, `wanted` is B. Should A's reply come last, it no longer
    // matches and is dropped, so it can't replace B.
    wanted = id
    const reply = await attempt(api.scan.detail({ id }), { title: 'Couldn’t open the report' })
    if (!reply.ok || wanted !== id) return
    if (reply.value.report) {
      showCurrent(reply.value.report)
      // Focus the report, since keyboard users may be far away from it in the list.
      card.querySelector<HTMLElement>('.scan-report')?.focus({ preventScroll: true })
      // The list still marks the row of the previous report until it is drawn again.
      showHistory()
    } else {
      // The list was older than the stored reports. Loading it again removes the row that led
      // nowhere.
      toast.warn('This report is gone', 'Scan the file again to get a new one.')
      await loadHistory()
    }
  }

  async function forgetEntry({ id, name }: ScanHistoryItem): Promise<void> {
    const reply = await attempt(api.scan.forget({ id }), { title: 'Couldn’t forget the report' })
    if (reply.ok) {
      // Empties the card only if it shows this very report. Another report stays open.
      if (current?.id === id) showCurrent(null)
      toast.info('Report forgotten', esc(name))
    }
    // Runs after a failure as well, so the list shows what is really stored.
    await loadHistory()
  }

  async function clearHistory(): Promise<void> {
    const isSure = await modal.confirm({
      name: 'clear-scans',
      title: 'Forget all earlier scans?',
      icon: 'trash',
      message: 'Only the reports go. The files stay where they are.',
      confirmLabel: 'Forget them',
      cancelLabel: 'Keep them',
    })
    if (!isSure) return
    const reply = await attempt(api.scan.clear(), { title: 'Couldn’t forget the reports' })
    // The card goes only once the reports are gone. After a failure it stays, and the list is
    // loaded again either way.
    if (reply.ok) showCurrent(null)
    await loadHistory()
  }

  host.append(
    pageHead({
      eyebrow: 'Safety',
      title: 'Scanner',
      blurb: 'Find out what a mod file does before the game runs it.',
      actions: [howItWorks()],
    }),
    drop.node,
    working.node,
    card,
    history.node,
  )
  // Draws the waiting text first, as `scans` is still null, and then asks for the list.
  showHistory()
  void loadHistory()

  // Events of this page's own scan move the bar, its last one included, and runScan clears it.
  // While that scan runs, events with other names are ignored. Without an own scan, a running one
  // is shown, and the end of one clears the bar and reloads the list, because no runScan of this
  // visit is waiting for it.
  const follow = (): void => {
    const event = store.state.scanProgress
    if (!event) return
    const isOver = event.phase === 'done' || event.phase === 'cached'
    // An earlier visit to this page may have started a scan that is still running.
    if (event.name === scanning || (scanning === null && !isOver)) working.show(event)
    else if (scanning === null) {
      working.show(null)
      void loadHistory()
    }
  }
  // Handles the event that is already in the store, so a running scan appears at once and not only
  // with its next step.
  follow()
  const stop = store.subscribe('scanProgress', follow)
  // Leaving the page only stops following the progress. It doesn't cancel a scan.
  return { destroy: stop }
}

/** Shows the progress of the running scan. Takes no space without one. */
function scanProgress() {
  const label = el('strong')
  const name = el('span', { class: 'job__percent' })
  const bar = progress({ label: '' })
  const block = panel({
    tight: true,
    body: [
      el('div', { class: 'job__head' }, [icon('search'), label, el('span', { class: 'spacer' }), name]),
      bar,
    ],
  })
  const node = el('div', { class: 'scan-slot' })

  // The slot stays in the page and the panel is put in or taken out, so the same elements serve
  // every scan.
  function show(event: Pick<ScanEvent, 'phase' | 'percent' | 'name'> | null): void {
    if (!event) {
      node.replaceChildren()
      return
    }
    setText(label, phaseLabel(event.phase))
    setText(name, event.name)
    // The bar takes a share from 0 to 1: 50 percent becomes 0.5, and anything below the minimum of
    // 4 becomes 0.04.
    bar.setValue(Math.max(LEAST_PERCENT, event.percent) / 100)
    if (!block.isConnected) node.append(block)
  }

  return { node, show }
}

/**
 * Cuts to tenths without rounding up: 1290 ms gives 12, then "1.2s". Anything shorter than a
 * second reads "1s", and 0 gives an empty text, which the list of facts leaves out.
 */
function secondsOf(ms: number): string {
  return ms > 0 ? `${Math.max(1, Math.floor(ms / 100) / 10)}s` : ''
}

/**
 * The body of the dialog is built on each click, so every opening gets its own elements.
 */
function howItWorks(): HTMLElement {
  const paragraphs = [
    'It opens the file like a book and reads every class in it. It never runs any of them.',
    'Dozens of checks look for stolen sign-ins, hidden addresses, disguised programs and other tricks. Each adds points, and the sum is the risk: 0 is good, 100 is certain malware.',
    'A low number is a good sign, not a promise. Take mods from places you know.',
  ]
  const node = button({
    label: 'How it works',
    icon: 'info',
    tone: 'quiet',
    size: 'sm',
    onClick: () =>
      modal.open({
        name: 'scan-help',
        title: 'How the scanner works',
        icon: 'shield',
        body: el(
          'div',
          { class: 'grid' },
          paragraphs.map(text => el('p', { text })),
        ),
        cancelLabel: false,
        confirmLabel: 'Close',
      }),
  })
  node.dataset.probe = 'click'
  return node
}
