import { tell } from './link.js'

/** A press this close to the window's border resizes it. */
const EDGE_PX = 5
const CONTROLS = 'button, a, input, select, textarea, label, summary, [role=button], [contenteditable]'
const CURSORS: Record<string, string> = {
  n: 'ns-resize',
  s: 'ns-resize',
  e: 'ew-resize',
  w: 'ew-resize',
  ne: 'nesw-resize',
  sw: 'nesw-resize',
  nw: 'nwse-resize',
  se: 'nwse-resize',
}

/**
 * Replaces the missing frame of the window. Areas that the page marks with `app-region: drag` move it, its
 * edges resize it, and a double click on such an area maximises it.
 */
export function watchTitleBar(): void {
  const cover = edgeCover()
  let held: string | undefined
  let hovered = ''

  const press = (event: MouseEvent) => {
    if (event.button !== 0) return
    const edges = edgesAt(event)
    if (!edges && !isDragRegion(event)) return
    // Otherwise, the drag would also select or move things in the page.
    event.preventDefault()
    if (edges) event.stopImmediatePropagation()
    const isSecondPress = event.detail % 2 === 0
    if (!edges && isSecondPress) return report('double', '', event)
    held = edges
    report('start', edges, event)
  }

  // While a button is held, these events also arrive from outside the window.
  const move = (event: MouseEvent) => {
    if (held !== undefined) return report('move', held, event)
    const edges = event.buttons === 0 ? edgesAt(event) : ''
    if (edges === hovered) return
    hovered = edges
    cover(edges)
  }

  const leave = (event: MouseEvent) => {
    if (event.relatedTarget !== null || held !== undefined) return
    hovered = ''
    cover('')
  }

  const release = (event: MouseEvent) => {
    if (event.button !== 0 || held === undefined) return
    report('end', held, event)
    held = undefined
  }

  // With a system frame, the page itself handles double clicks on the title bar. Here, they have been handled
  // already.
  const swallow = (event: MouseEvent) => {
    if (isDragRegion(event)) event.stopImmediatePropagation()
  }

  addEventListener('dblclick', swallow, true)
  addEventListener('mousedown', press, true)
  addEventListener('mousemove', move, true)
  addEventListener('mouseup', release, true)
  addEventListener('mouseout', leave, true)
}

/**
 * A layer above everything while the pointer is at an edge. Otherwise, a scrollbar below would take the
 * press, and show its own pointer.
 */
function edgeCover(): (edges: string) => void {
  let element: HTMLElement | undefined
  return edges => {
    element?.remove()
    element = undefined
    if (!edges) return
    element = document.createElement('div')
    element.popover = 'manual'
    element.ariaHidden = 'true'
    element.style.cssText = `all: initial; position: fixed; inset: 0; cursor: ${CURSORS[edges]}`
    document.documentElement.append(element)
    element.showPopover()
  }
}

function report(phase: 'start' | 'move' | 'end' | 'double', edges: string, event: MouseEvent): void {
  tell({ type: 'grip', phase, edges, x: event.screenX, y: event.screenY })
}

function edgesAt({ clientX, clientY }: MouseEvent): string {
  if (outerWidth >= screen.availWidth && outerHeight >= screen.availHeight) return ''
  const vertical = clientY < EDGE_PX ? 'n' : clientY >= innerHeight - EDGE_PX ? 's' : ''
  const horizontal = clientX < EDGE_PX ? 'w' : clientX >= innerWidth - EDGE_PX ? 'e' : ''
  return vertical + horizontal
}

function isDragRegion(event: Event): boolean {
  for (const target of event.composedPath()) {
    if (!(target instanceof Element)) continue
    if (target.matches(CONTROLS)) return false
    const region = getComputedStyle(target).getPropertyValue('app-region')
    if (region === 'drag') return true
    if (region === 'no-drag') return false
  }
  return false
}
