import { el, setChildren } from '../../core/dom.js'
import { lineLevel } from './levels.js'
import type { LineItem } from './state.js'

export interface LogRows {
  readonly node: HTMLElement
  /** Draws exactly these lines. What the player is reading stays in its place, or else the end does. */
  show(items: readonly LineItem[], options: RowOptions): void
  /** The first line on show; undefined while the view keeps to the end. */
  reading(): LineItem | undefined
  scrollToEnd(): void
  scrollToStart(): void
  destroy(): void
}

export interface RowOptions {
  /** All lines, also those that are left out now. */
  lines: readonly LineItem[]
  /** The game may be writing them right now. */
  isLive: boolean
  /** The rows appear one after the other. */
  switching: boolean
  /** Stands where there are no rows. */
  whyEmpty: string
}

export interface LogRowsOptions {
  isFollowing(): boolean
  /** The player has come to the last line. */
  onEnd(): void
}

/** Rows in one block. Only blocks near the view are laid out: that is what costs time. */
const BLOCK_SIZE = 50
const ROW_HEIGHT = 18 // px, more where a line wraps
/** With so many new lines at once the player sees no single one: all but the last wait until it is calmer. */
const FLOOD = 30
const CALM_TIME = 200 // ms
const STAGGER = 12 // ms from one row to the next
const MAX_STAGGERED = 18
/** Who comes so close to the end, in px, wants to be there: meanwhile it may have moved on. */
const END_REACH = 3 * ROW_HEIGHT
const UPWARDS: readonly string[] = ['ArrowUp', 'PageUp', 'Home']
/** How long a press of a key or a turn of the wheel moves the view, in ms. */
const MOVE_TIME = 250

/** A row for each line, quick enough for a game that writes thousands of them a second. */
export function logRows({ isFollowing, onEnd }: LogRowsOptions): LogRows {
  let drawn: readonly LineItem[] = []
  /** All that should be drawn, while only the end of it is. */
  let omitted: { items: readonly LineItem[]; options: RowOptions } | undefined
  let calm: ReturnType<typeof setTimeout> | undefined
  /** As many rows as fill the view. */
  let screenful = 0
  let isAtEnd = true
  let lastTop = 0
  /** Until then the player moves the view away from its end, and nothing else moves it. */
  let leavingUntil = 0

  const blocks = el('div')
  const node = el(
    'div',
    {
      class: 'log-lines',
      role: 'log',
      'aria-live': 'off',
      'aria-label': 'Log lines',
      tabindex: 0,
      onWheel: event => event.deltaY < 0 && leaveEnd(),
      onKeyDown: event => {
        if (UPWARDS.includes(event.key)) leaveEnd()
        // While it moves there, the end would move on.
        if (event.key === 'End') scrollToEnd()
      },
      // Text is being selected.
      onPointerMove: event => event.buttons > 0 && leaveEnd(),
      onScroll: () => {
        const { scrollTop, clientHeight, scrollHeight } = node
        const isDownwards = scrollTop > lastTop
        lastTop = scrollTop
        // Blocks that come near take their real height, which moves the end away from the view a little.
        const reach = isAtEnd && !isLeaving() ? clientHeight / 2 : isDownwards ? END_REACH : 0
        noteEnd(scrollHeight - scrollTop - clientHeight <= reach)
        if (isAtEnd) onEnd()
      },
    },
    blocks,
  )
  // After each layout, so that none is needed just to learn where the end is.
  const size = new ResizeObserver(() => {
    screenful = Math.ceil(node.clientHeight / ROW_HEIGHT)
    if (keepsToEnd()) scrollToEnd()
  })
  size.observe(node)
  size.observe(blocks)

  function show(items: readonly LineItem[], options: RowOptions): void {
    const last = drawn.at(-1)
    const fresh = last ? items.length - items.lastIndexOf(last) : items.length
    const isFlood = options.isLive && !options.switching && keepsToEnd() && (omitted || fresh > FLOOD)
    clearTimeout(calm)
    omitted = isFlood ? { items, options } : undefined
    if (omitted) calm = setTimeout(drawOmitted, CALM_TIME)
    const drawable = isFlood ? items.slice(-screenful) : items
    leaveRoom(items.length - drawable.length)
    draw(drawable, options)
  }

  /** For rows that are left out: the player can scroll there, which draws them. */
  function leaveRoom(rows: number): void {
    blocks.style.paddingTop = `${rows * ROW_HEIGHT}px`
  }

  function drawOmitted(): void {
    if (!omitted) return
    const { items, options } = omitted
    omitted = undefined
    const place = keepsToEnd() ? undefined : firstVisible()
    leaveRoom(0)
    draw(items, options, place)
  }

  function draw(
    items: readonly LineItem[],
    { lines, switching, whyEmpty }: RowOptions,
    place = keepsToEnd() ? undefined : firstVisible(),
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
    // Elsewhere the browser itself keeps what is on show in its place.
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

  function firstVisible(): { item: LineItem; offset: number } | undefined {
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

  /** Where the line itself is left out now, the next one takes its place. */
  function returnTo({ item, offset }: { item: LineItem; offset: number }, lines: readonly LineItem[]): void {
    const after = new Set(lines.slice(lines.indexOf(item)))
    const rows = blocks.querySelectorAll('.log-block > div')
    const row = rows[drawn.findIndex(line => after.has(line))] ?? rows[rows.length - 1]
    if (row) node.scrollTop += row.getBoundingClientRect().top - node.getBoundingClientRect().top - offset
  }

  return {
    node,
    show,
    reading: () => (keepsToEnd() ? undefined : firstVisible()?.item),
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
