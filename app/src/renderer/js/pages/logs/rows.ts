import { el, setChildren } from '../../core/dom.js'
import { lineLevel } from './levels.js'
import type { LineItem } from './state.js'

export interface LogRows {
  readonly node: HTMLElement
  /** Shows exactly these lines. Keeps the line that the player is reading in place, or else stays at the end. */
  show(items: readonly LineItem[], options: RowOptions): void
  /** The first visible line, or undefined while the view follows the end. */
  reading(): LineItem | undefined
  scrollToEnd(): void
  scrollToStart(): void
  destroy(): void
}

export interface RowOptions {
  /** All lines, including those that search or filter hide. */
  lines: readonly LineItem[]
  /** The game may still be writing these lines. */
  isLive: boolean
  /** The player has changed search or filter. */
  isOtherChoice: boolean
  /** Let the rows appear one after the other. */
  switching: boolean
  /** Text for an empty view. */
  whyEmpty: string
}

export interface LogRowsOptions {
  isFollowing(): boolean
  /** Called when the player reaches the last line. */
  onEnd(): void
}

/** Number of rows in a block. Only blocks near the view are laid out, since layout is what takes time. */
const BLOCK_SIZE = 50
const ROW_HEIGHT = 18 // px, more where a line wraps
/**
 * If more new lines than this arrive at the same time, nobody can read them: only the last ones are drawn until it
 * gets calmer.
 */
const FLOOD = 30
const CALM_TIME = 200 // ms
const STAGGER = 12 // ms from one row to the next
const MAX_STAGGERED = 18
/** A player who scrolls this close to the end, in px, wants to reach it. It may have moved on meanwhile. */
const END_REACH = 3 * ROW_HEIGHT
const UPWARDS: readonly string[] = ['ArrowUp', 'PageUp', 'Home']
/** How long a key press or a turn of the wheel moves the view, in ms. */
const MOVE_TIME = 250

/** A line, and how far below the view's top it is, in px. */
interface Place {
  item: LineItem
  offset: number
}

/** Draws one row for each line, fast enough for a game that writes thousands of them per second. */
export function logRows({ isFollowing, onEnd }: LogRowsOptions): LogRows {
  let drawn: readonly LineItem[] = []
  /** Everything that should be drawn, while only its end is. */
  let omitted: { items: readonly LineItem[]; options: RowOptions } | undefined
  let calm: ReturnType<typeof setTimeout> | undefined
  /** Number of rows that fill the view. */
  let screenful = 0
  let isAtEnd = true
  let lastTop = 0
  /** Until this time the player is scrolling away from the end, so the view must not jump back. */
  let leavingUntil = 0
  /**
   * Where the player was reading before searching or filtering, until they move the view. A short list shows its end,
   * although nobody wanted to go there.
   */
  let before: Place | undefined
  const forgetBefore = () => {
    before = undefined
  }

  const blocks = el('div')
  const node = el(
    'div',
    {
      class: 'log-lines',
      role: 'log',
      'aria-live': 'off',
      'aria-label': 'Log lines',
      tabindex: 0,
      onPointerDown: forgetBefore,
      onWheel: event => {
        forgetBefore()
        if (event.deltaY < 0) leaveEnd()
      },
      onKeyDown: event => {
        forgetBefore()
        if (UPWARDS.includes(event.key)) leaveEnd()
        // Jump there immediately: during a smooth scroll, new lines would move the end away.
        if (event.key === 'End') scrollToEnd()
      },
      // The player is selecting text.
      onPointerMove: event => event.buttons > 0 && leaveEnd(),
      onScroll: () => {
        const { scrollTop, clientHeight, scrollHeight } = node
        const isDownwards = scrollTop > lastTop
        lastTop = scrollTop
        // Blocks take their real height when they come near, which moves the end away a little.
        const reach = isAtEnd && !isLeaving() ? clientHeight / 2 : isDownwards ? END_REACH : 0
        noteEnd(scrollHeight - scrollTop - clientHeight <= reach)
        if (isAtEnd) onEnd()
      },
    },
    blocks,
  )
  // Runs after each layout, so that finding the end needs no extra one.
  const size = new ResizeObserver(() => {
    screenful = Math.ceil(node.clientHeight / ROW_HEIGHT)
    if (keepsToEnd()) scrollToEnd()
  })
  size.observe(node)
  size.observe(blocks)

  function show(items: readonly LineItem[], options: RowOptions): void {
    const last = drawn.at(-1)
    const fresh = last ? items.length - items.lastIndexOf(last) : items.length
    const isFlood = options.isLive && !options.isOtherChoice && keepsToEnd() && (omitted || fresh > FLOOD)
    clearTimeout(calm)
    omitted = isFlood ? { items, options } : undefined
    if (omitted) calm = setTimeout(drawOmitted, CALM_TIME)
    const drawable = isFlood ? items.slice(-screenful) : items
    leaveRoom(items.length - drawable.length)
    const place = reading()
    if (options.isOtherChoice && !(before && options.lines.includes(before.item))) before = place
    draw(drawable, options, options.isOtherChoice ? before : place)
  }

  /** Leaves space for rows that aren't drawn yet. Scrolling there draws them. */
  function leaveRoom(rows: number): void {
    blocks.style.paddingTop = `${rows * ROW_HEIGHT}px`
  }

  function drawOmitted(): void {
    if (!omitted) return
    const { items, options } = omitted
    omitted = undefined
    const place = reading()
    leaveRoom(0)
    draw(items, options, place)
  }

  function draw(
    items: readonly LineItem[],
    { lines, switching, whyEmpty }: RowOptions,
    place: Place | undefined,
  ): void {
    const gone = items[0] && !switching ? drawn.indexOf(items[0]) : -1
    const kept = drawn.length - gone
    const goesOn = gone >= 0 && drawn.at(-1) === items[kept - 1]
    drawn = items
    node.dataset.switching = String(switching)
    if (goesOn) {
      removeFirst(gone)
      append(items.slice(kept))
      if (place) returnTo(place, lines)
      return
    }
    setChildren(blocks, items.length === 0 && el('p', { text: whyEmpty }))
    append(items, switching)
    if (place && lines.includes(place.item)) returnTo(place, lines)
    else if (place && isFollowing()) scrollToEnd()
    else if (place) scrollToStart()
  }

  function removeFirst(count: number): void {
    let left = count
    while (left > 0 && blocks.firstElementChild) {
      const block = blocks.firstElementChild
      const rows = [...block.children].slice(0, left)
      left -= rows.length
      if (rows.length === block.childElementCount) block.remove()
      else for (const row of rows) row.remove()
    }
  }

  function append(items: readonly LineItem[], switching = false): void {
    let before = drawn.at(-items.length - 1)
    let block = blocks.lastElementChild
    for (const [index, item] of items.entries()) {
      if (!block || block.childElementCount >= BLOCK_SIZE) {
        block = el('div', { class: 'log-block' })
        blocks.append(block)
      }
      const row = rowOf(item, before)
      if (switching) row.style.animationDelay = `${STAGGER * Math.min(index, MAX_STAGGERED)}ms`
      block.append(row)
      before = item
    }
  }

  function scrollToEnd(): void {
    leavingUntil = 0
    noteEnd(true)
    node.scrollTop = node.scrollHeight
  }

  function scrollToStart(): void {
    noteEnd(false)
    node.scrollTop = 0
  }

  function noteEnd(atEnd: boolean): void {
    isAtEnd = atEnd
    if (!atEnd) drawOmitted()
    // Away from the end, the browser itself keeps the visible lines in place.
    node.dataset.end = String(atEnd && isFollowing())
  }

  function keepsToEnd(): boolean {
    return isFollowing() && isAtEnd && !isLeaving()
  }

  function leaveEnd(): void {
    leavingUntil = performance.now() + MOVE_TIME
    drawOmitted()
  }

  function isLeaving(): boolean {
    return performance.now() < leavingUntil
  }

  /** Undefined while the view follows the end. */
  function reading(): Place | undefined {
    return keepsToEnd() ? undefined : firstVisible()
  }

  function firstVisible(): Place | undefined {
    const { top } = node.getBoundingClientRect()
    const isBelowTop = (part: Element) => part.getBoundingClientRect().bottom > top
    let index = 0
    for (const block of blocks.children) {
      const row = isBelowTop(block) ? [...block.children].findIndex(isBelowTop) : -1
      const item = drawn[index + row]
      if (row >= 0 && item)
        return { item, offset: (block.children[row]?.getBoundingClientRect().top ?? top) - top }
      index += block.childElementCount
    }
    return undefined
  }

  /** If the line is hidden now, the next visible one takes its place. */
  function returnTo({ item, offset }: Place, lines: readonly LineItem[]): void {
    const after = new Set(lines.slice(lines.indexOf(item)))
    const rows = blocks.querySelectorAll('.log-block > div')
    const row = rows[drawn.findIndex(line => after.has(line))] ?? rows[rows.length - 1]
    if (row) node.scrollTop += row.getBoundingClientRect().top - node.getBoundingClientRect().top - offset
  }

  return {
    node,
    show,
    reading: () => reading()?.item,
    scrollToEnd,
    scrollToStart,
    destroy() {
      clearTimeout(calm)
      size.disconnect()
    },
  }
}

function rowOf({ text }: LineItem, before: LineItem | undefined): HTMLElement {
  const level = lineLevel(text)
  const begins = level === 'error' && before && lineLevel(before.text) !== 'error'
  return el('div', { text, dataset: { level, begins: begins || null } })
}
