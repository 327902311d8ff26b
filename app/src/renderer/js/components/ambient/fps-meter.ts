import { el } from '../../core/dom.js'

const INTERVAL = 500 // ms between two readings

export interface FpsMeter {
  readonly node: HTMLElement
  destroy(): void
}

/** How many frames a second the page draws, for developers. */
export function fpsMeter(): FpsMeter {
  const node = el('div', { class: 'fps-meter', text: '— fps', style: { top: '52px', right: '12px' } })
  let frames = 0
  let since = performance.now()
  let pending = requestAnimationFrame(count)
  document.body.append(node)

  function count(): void {
    pending = requestAnimationFrame(count)
    frames += 1
    const now = performance.now()
    if (now - since < INTERVAL) return
    node.textContent = `${Math.round((frames * 1000) / (now - since))} fps`
    frames = 0
    since = now
  }

  return {
    node,
    destroy() {
      cancelAnimationFrame(pending)
      node.remove()
    },
  }
}
