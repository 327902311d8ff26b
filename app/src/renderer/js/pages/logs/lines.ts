import * as logbus from '../../app/logbus.js'
import { button, panel } from '../../components/widgets.js'
import { el, formatCount, setText } from '../../core/dom.js'
import { type LineFilter, type LineItem, type LogsPageState, MAX_RENDERED } from './state.js'

export interface LineView {
  readonly node: HTMLElement
  renderLines(): void
  /** Unless forced, only where the player hasn't scrolled away from it. */
  scrollToEnd(force?: boolean): void
  scrollToStart(): void
  /** Takes over what the game has written since. */
  showLive(): void
  destroy(): void
}

type Level = 'error' | 'warn' | 'debug' | 'info'

/** A line on show, and how far below the upper edge it begins, in px. */
interface ReadingPlace {
  item: LineItem
  offset: number
}

const ERROR = /error|fatal|exception|severe/i
const WARN = /warn/i
const DEBUG = /debug|trace/i
const ERROR_OR_WARN = /error|fatal|exception|severe|warn/i

const FILTERS: Readonly<Record<LineFilter, (text: string) => boolean>> = {
  all: () => true,
  errors: text => ERROR.test(text),
  warnings: text => WARN.test(text),
  other: text => !ERROR_OR_WARN.test(text),
}

const STAGGER = 12 // ms from one line to the next
const MAX_STAGGERED = 18
/** Closer to the end than this counts as there, in px. */
const END_REACH = 12

/** The lines of the open file, or of the running game, with filter and search applied. */
export function lineView(state: LogsPageState): LineView {
  /** The lines that have a row, in order. */
  let drawn: readonly LineItem[] = []
  let isAtEnd = true

  const title = el('h2')
  const count = el('span', { class: 'section__count' })
  const scroller = el('div', {
    class: 'log-lines',
    role: 'log',
    'aria-live': 'off',
    'aria-label': 'Log lines',
    tabindex: 0,
    onScroll: () => {
      isAtEnd = scroller.scrollTop + scroller.clientHeight >= scroller.scrollHeight - END_REACH
      if (isAtEnd && !state.active && state.lines.at(-1) !== logbus.recent(1)[0]) showLive()
    },
  })
  const clear = button({ label: 'Clear', tone: 'quiet', size: 'sm', onClick: clearLines })
  const node = panel({ plain: true, tight: true, className: 'logs__lines' })
  const head = el('div', { class: 'panel__head' }, [title, count, el('span', { class: 'spacer' }), clear])
  // In a narrower window lines take more room.
  const size = new ResizeObserver(() => scrollToEnd())
  size.observe(scroller)

  function renderLines(): void {
    if (!head.isConnected) node.append(head, scroller)
    const query = state.query.trim().toLowerCase()
    const passes = FILTERS[state.filter]
    const kept = state.lines.filter(
      ({ text }) => passes(text) && (query === '' || text.toLowerCase().includes(query)),
    )
    setText(title, state.live ? 'Live' : (state.active?.split(/[\\/]/).at(-1) ?? 'No file open'))
    setText(count, formatCount(kept.length, 'line'))

    const place = sticksToEnd() ? undefined : readingPlace()
    drawRows(kept.slice(-MAX_RENDERED))
    if (place && state.lines.includes(place.item)) returnTo(place)
    else if (state.following) scrollToEnd(true)
    else if (place) scrollToStart()
  }

  /** A game that writes thousands of lines a second leaves no time to draw all of them anew. */
  function drawRows(shown: readonly LineItem[]): void {
    const isStaggered = state.animateNext
    state.animateNext = false
    scroller.dataset.switching = String(isStaggered)
    const [first] = shown
    const start = first && !isStaggered ? drawn.indexOf(first) : -1
    const overlap = drawn.length - start
    const goesOn = start >= 0 && overlap <= shown.length && drawn.at(-1) === shown[overlap - 1]
    drawn = shown
    if (goesOn) {
      for (let gone = 0; gone < start; gone += 1) scroller.firstChild?.remove()
      scroller.append(...shown.slice(overlap).map(item => row(item)))
      return
    }
    scroller.replaceChildren(
      ...(shown.length > 0
        ? shown.map((item, index) => row(item, isStaggered ? index : undefined))
        : [el('p', { class: 'log-lines__none', text: whyEmpty(state) })]),
    )
  }

  function scrollToEnd(force = false): void {
    if (!force && !sticksToEnd()) return
    isAtEnd = true
    scroller.scrollTop = scroller.scrollHeight
  }

  function scrollToStart(): void {
    isAtEnd = false
    scroller.scrollTop = 0
  }

  function sticksToEnd(): boolean {
    return state.following && isAtEnd
  }

  function showLive(): void {
    const written = logbus.recent(Number.POSITIVE_INFINITY)
    state.lines =
      liveLines(written, sticksToEnd() ? undefined : readingPlace()?.item) ??
      (isAtEnd ? written.slice(0, MAX_RENDERED) : state.lines)
    renderLines()
  }

  function clearLines(): void {
    state.lines = []
    logbus.clear()
    renderLines()
  }

  function readingPlace(): ReadingPlace | undefined {
    const top = scroller.getBoundingClientRect().top
    const offsetOf = (index: number) => (scroller.children[index]?.getBoundingClientRect().top ?? top) - top
    let low = 0
    let high = drawn.length
    while (low < high) {
      const middle = (low + high) >> 1
      if (offsetOf(middle) < 0) low = middle + 1
      else high = middle
    }
    const item = drawn[low]
    return item && { item, offset: offsetOf(low) }
  }

  /** Where the line itself is left out now, the next one takes its place. */
  function returnTo({ item, offset }: ReadingPlace): void {
    const rest = new Set(state.lines.slice(state.lines.indexOf(item)))
    const index = drawn.findIndex(line => rest.has(line))
    const row = scroller.children[index < 0 ? drawn.length - 1 : index]
    if (!row) return
    scroller.scrollTop += row.getBoundingClientRect().top - scroller.getBoundingClientRect().top - offset
  }

  return { node, renderLines, scrollToEnd, scrollToStart, showLive, destroy: () => size.disconnect() }
}

/** The latest lines, or those after the one that the player reads. Undefined when that one is no longer kept. */
function liveLines(
  written: readonly logbus.LogBusLine[],
  read: LineItem | undefined,
): readonly LineItem[] | undefined {
  const latest = Math.max(0, written.length - MAX_RENDERED)
  if (!read || written.length === 0) return written.slice(latest)
  const index = written.findIndex(line => line === read)
  if (index < 0) return undefined
  const start = Math.min(index, latest)
  return written.slice(start, start + MAX_RENDERED)
}

function row({ text }: LineItem, index?: number): HTMLElement {
  const delay = index === undefined ? null : `${STAGGER * Math.min(index, MAX_STAGGERED)}ms`
  return el('div', { text, dataset: { level: lineLevel(text) }, style: { animationDelay: delay } })
}

function lineLevel(text: string): Level {
  if (ERROR.test(text)) return 'error'
  if (WARN.test(text)) return 'warn'
  return DEBUG.test(text) ? 'debug' : 'info'
}

function whyEmpty({ lines, live }: LogsPageState): string {
  if (lines.length > 0) return 'No line matches your search and filter.'
  return live ? 'The game hasn’t written anything yet.' : 'There is nothing in here.'
}
