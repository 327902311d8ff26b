import { arrange, el, keepFocus, setAttributes, whenReleased } from '../../core/dom.js'
import { classes } from './parts.js'

/** The elements of one item. They stay, and `update` writes what has changed. */
export interface GridItem<T> {
  readonly node: HTMLElement
  update(item: T): void
}

export interface LongGrid<T> {
  readonly node: HTMLElement
  /** Shows exactly these items, in this order. */
  show(items: readonly T[]): void
  /** Scrolls to an item, if it is among them. */
  reveal(id: string | null): void
  destroy(): void
}

export interface LongGridOptions<T> {
  /** The class that lays out the items. */
  className: string
  create(item: T): GridItem<T>
}

interface Group<T> {
  readonly node: HTMLElement
  items: readonly T[]
  isNear: boolean
}

/** Fills whole rows in grids of one to six columns. */
const GROUP_SIZE = 60
const REACH = '800px' // how far out of sight items are ready
/** Number of items that a list shows immediately. */
const FIRST_SIGHT = 12
/** Time for building items in one frame. Their layout takes twice as long. */
const SLICE_MS = 2

/**
 * For lists that may be long. Items are built and updated in groups as the player comes near them, a few in each
 * frame. Groups that haven't been visible yet are as high as the first one.
 */
export function longGrid<T extends { readonly id: string }>(options: LongGridOptions<T>): LongGrid<T> {
  const node = el('div', { class: 'long-grid' })
  const groups: Group<T>[] = []
  const built = new Map<string, GridItem<T>>()
  /** Groups near the view that still lack items. */
  const growing = new Set<Group<T>>()
  let frame = 0

  const nearness = new IntersectionObserver(
    entries => {
      for (const { target, isIntersecting } of entries) {
        const group = groups.find(group => group.node === target)
        if (!group) continue
        group.isNear = isIntersecting
        if (isIntersecting) growLater(group)
        else growing.delete(group)
      }
    },
    { scrollMargin: REACH },
  )
  const height = new ResizeObserver(([entry]) => {
    const pixels = entry?.contentRect.height ?? 0
    if (pixels > 0 && groups.length > 1 && !groups[0]?.node.dataset.growing)
      node.style.setProperty('--group-height', `${pixels}px`)
  })

  function addGroup(): Group<T> {
    const group: Group<T> = {
      node: el('div', { class: classes(options.className) }),
      items: [],
      isNear: false,
    }
    if (groups.length === 0) height.observe(group.node)
    groups.push(group)
    node.append(group.node)
    nearness.observe(group.node)
    return group
  }

  /** Updates the group, and builds as many of its missing items as allowed. */
  function fill(group: Group<T>, mayBuild: (count: number) => boolean): void {
    const nodes: HTMLElement[] = []
    let count = 0
    for (const item of group.items) {
      const known = built.get(item.id)
      if (known) known.update(item)
      else if (!mayBuild(count)) continue
      const part = known ?? options.create(item)
      if (!known) {
        built.set(item.id, part)
        count += 1
      }
      nodes.push(part.node)
    }
    arrange(group.node, nodes)
    const isWhole = nodes.length === group.items.length
    setAttributes(group.node, { 'data-growing': isWhole ? null : 'true' })
    if (isWhole) growing.delete(group)
    else growLater(group)
  }

  function growLater(group: Group<T>): void {
    growing.add(group)
    // Show what is ready in the next frame. With more items, that frame would be late.
    frame ||= requestAnimationFrame(() => {
      frame = requestAnimationFrame(grow)
    })
  }

  function grow(): void {
    frame = requestAnimationFrame(grow)
    const end = performance.now() + SLICE_MS
    for (const group of growing) {
      fill(group, () => performance.now() < end)
      if (performance.now() >= end) return
    }
    if (growing.size > 0) return
    cancelAnimationFrame(frame)
    frame = 0
  }

  function show(items: readonly T[]): void {
    const ids = new Set(items.map(({ id }) => id))
    for (const [id, { node }] of built) {
      if (ids.has(id)) continue
      node.remove()
      built.delete(id)
    }
    const count = Math.ceil(items.length / GROUP_SIZE)
    for (const group of groups.splice(count)) {
      growing.delete(group)
      nearness.unobserve(group.node)
      height.unobserve(group.node)
      group.node.remove()
    }
    for (let index = 0; index < count; index += 1) {
      const group = groups[index] ?? addGroup()
      const before = group.items
      group.items = items.slice(index * GROUP_SIZE, (index + 1) * GROUP_SIZE)
      group.node.style.setProperty('--share', String(group.items.length / GROUP_SIZE))
      if (index === 0 || group.isNear) fill(group, built => index === 0 && built < FIRST_SIGHT)
      else if (
        before.length !== group.items.length ||
        before.some(({ id }, at) => id !== group.items[at]?.id)
      ) {
        group.node.replaceChildren()
      }
    }
  }

  return {
    node,
    show: items => whenReleased(node, () => keepFocus(node, () => show(items))),
    reveal(id) {
      const group = groups.find(({ items }) => items.some(item => item.id === id))
      if (!group) return
      fill(group, () => true)
      built.get(id ?? '')?.node.scrollIntoView({ block: 'nearest' })
    },
    destroy() {
      nearness.disconnect()
      height.disconnect()
      cancelAnimationFrame(frame)
    },
  }
}
