import { arrange, el } from '../../core/dom.js'
import { classes } from './parts.js'

/** What stands for one item. Its elements stay, and `update` writes what has changed. */
export interface GridItem<T> {
  readonly node: HTMLElement
  update(item: T): void
}

export interface LongGrid<T> {
  readonly node: HTMLElement
  /** Shows exactly these, in this order. */
  show(items: readonly T[]): void
  destroy(): void
}

export interface LongGridOptions<T> {
  /** A class that lays out the items. */
  className: string
  create(item: T): GridItem<T>
}

interface Group<T> {
  readonly node: HTMLElement
  items: readonly T[]
  isNear: boolean
}

/** Full rows in grids of one to six columns. */
const GROUP_SIZE = 60
const REACH = '800px' // how far out of sight items are ready

/**
 * For lists that may be long: items are built, and brought up to date, in groups as the player comes near them. Groups
 * that nobody has seen yet are as high as the first.
 */
export function longGrid<T extends { readonly id: string }>(options: LongGridOptions<T>): LongGrid<T> {
  const node = el('div', { class: 'long-grid' })
  const groups: Group<T>[] = []
  const built = new Map<string, GridItem<T>>()

  const nearness = new IntersectionObserver(
    entries => {
      for (const { target, isIntersecting } of entries) {
        const group = groups.find(group => group.node === target)
        if (!group) continue
        group.isNear = isIntersecting
        if (isIntersecting) fill(group)
      }
    },
    { scrollMargin: REACH },
  )
  const height = new ResizeObserver(([entry]) => {
    const pixels = entry?.contentRect.height ?? 0
    if (pixels > 0 && groups.length > 1) node.style.setProperty('--group-height', `${pixels}px`)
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

  function fill({ node, items }: Group<T>): void {
    const nodes = items.map(item => {
      const known = built.get(item.id)
      const part = known ?? options.create(item)
      if (known) known.update(item)
      else built.set(item.id, part)
      return part.node
    })
    arrange(node, nodes)
  }

  function show(items: readonly T[]): void {
    const ids = new Set(items.map(({ id }) => id))
    for (const [id, { node }] of built) {
      if (ids.has(id)) continue
      node.remove()
      built.delete(id)
    }
    const count = Math.ceil(items.length / GROUP_SIZE)
    for (const { node } of groups.splice(count)) {
      nearness.unobserve(node)
      height.unobserve(node)
      node.remove()
    }
    for (let index = 0; index < count; index += 1) {
      const group = groups[index] ?? addGroup()
      const before = group.items
      group.items = items.slice(index * GROUP_SIZE, (index + 1) * GROUP_SIZE)
      group.node.style.setProperty('--share', String(group.items.length / GROUP_SIZE))
      if (index === 0 || group.isNear) fill(group)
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
    show,
    destroy() {
      nearness.disconnect()
      height.disconnect()
    },
  }
}
