/*
 * Turns the shared state into the visible list of lines and keeps a moving window over what the
 * running game writes. Drawing and scrolling belong to the rows, which report the line being read
 * and call back at the end. showLive() moves the window as lines arrive, and catchUp() moves it on
 * once the reader gets to its end. Lines are compared as objects and not by text, since a log may
 * repeat the same text.
 */
import * as logbus from '../../app/logbus.js'
import { button, panel } from '../../components/widgets/index.js'
import { el, formatCount, setText } from '../../core/dom.js'
import { FILTERS } from './levels.js'
import { titleOf } from './names.js'
import { logRows } from './rows.js'
import { type LineItem, type LogsPageState, MAX_RENDERED } from './state.js'

export interface LineView {
  readonly node: HTMLElement
  renderLines(): void
  scrollToEnd(): void
  scrollToStart(): void
  /** Shows what the game has written since. */
  showLive(): void
  focus(): void
  destroy(): void
}

/** The lines of the open file or the running game, after filter and search. */
export function lineView(state: LogsPageState): LineView {
  /** True if there are newer lines than those shown. */
  let isBehind = false
  /** Filter and search when the lines were drawn last. */
  let choice = ''
  const rows = logRows({ isFollowing: () => state.following, onEnd: catchUp })
  const title = el('h2')
  const count = el('span', { class: 'section__count' })
  const clear = button({ label: 'Clear', tone: 'quiet', size: 'sm', onClick: clearLines })
  const head = el('div', { class: 'panel__head' }, [title, count, el('span', { class: 'spacer' }), clear])
  const node = panel({ plain: true, tight: true, className: 'logs__lines' })

  function renderLines(): void {
    if (!head.isConnected) node.append(head, rows.node)
    const query = state.query.trim().toLowerCase()
    const passes = FILTERS[state.filter]
    const { lines, animateNext: switching } = state
    // Compares the query as it is applied, so an added space or a capital letter doesn't count as
    // another choice.
    const isOtherChoice = choice !== `${state.filter} ${query}`
    choice = `${state.filter} ${query}`
    const kept = lines.filter(({ text }) => passes(text) && (!query || text.toLowerCase().includes(query)))
    state.animateNext = false
    const file = state.files.find(({ path }) => path === state.active)
    setText(title, state.live ? 'Live' : file ? titleOf(file) : 'No file open')
    setText(count, formatCount(kept.length, 'line'))
    rows.show(kept.slice(-MAX_RENDERED), {
      lines,
      isLive: state.active === null,
      isOtherChoice,
      switching,
      whyEmpty: whyEmpty(state),
    })
  }

  function showLive(): void {
    const written: readonly LineItem[] = logbus.recent(Number.POSITIVE_INFINITY)
    const lines = linesFrom(rows.reading(), written)
    // If the line being read has been dropped, `lines` is undefined and this becomes true. The old
    // lines then stay on screen until catchUp() replaces them.
    isBehind = lines?.at(-1) !== written.at(-1)
    if (!lines) return
    state.lines = lines
    renderLines()
  }

  /** While the player was reading further up, there may have been no room for newer lines. */
  function catchUp(): void {
    if (!isBehind || state.active !== null) return
    const written: readonly LineItem[] = logbus.recent(Number.POSITIVE_INFINITY)
    // Without the line being read, go on from the oldest lines still held and not from the newest,
    // so the reader skips as little as possible.
    state.lines = linesFrom(rows.reading(), written) ?? written.slice(0, MAX_RENDERED)
    isBehind = state.lines.at(-1) !== written.at(-1)
    renderLines()
  }

  function clearLines(): void {
    state.lines = []
    state.blank = 'cleared'
    // Without this, the next showLive() would bring the cleared lines back.
    logbus.clear()
    renderLines()
  }

  const { scrollToEnd, scrollToStart, destroy } = rows
  const focus = () => rows.node.focus({ preventScroll: true })
  return { node, renderLines, scrollToEnd, scrollToStart, showLive, focus, destroy }
}

/** The latest lines, or the lines from the one that the player is reading. Undefined if that one has been dropped. */
function linesFrom(
  read: LineItem | undefined,
  written: readonly LineItem[],
): readonly LineItem[] | undefined {
  // With 2000 lines and a window of 1500, `latest` is 500. A reader at 300 gets 300 to 1799 and is
  // behind; one at 700 gets 500 to 1999, which includes the end.
  const latest = Math.max(0, written.length - MAX_RENDERED)
  if (!read || written.length === 0) return written.slice(latest)
  const index = written.indexOf(read)
  if (index < 0) return undefined
  const start = Math.min(index, latest)
  return written.slice(start, start + MAX_RENDERED)
}

/**
 * The order matters: lines that exist but aren't drawn must have been filtered out, and a known
 * reason in `blank` goes before the guesses from `live` and `active`.
 */
function whyEmpty({ lines, active, live, blank }: LogsPageState): string {
  if (lines.length > 0) return 'No line matches your search and filter.'
  if (blank === 'unreadable') return 'This file can’t be read. It may be damaged, or gone.'
  if (blank === 'cleared') {
    return live ? 'Cleared. New lines appear here.' : 'Cleared. The file still has its lines: open it again.'
  }
  if (live) return 'The game hasn’t written anything yet.'
  return active === null ? 'Lines appear here once a game runs or a file is open.' : 'This file is empty.'
}
