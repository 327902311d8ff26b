/** Sparkles that follow the pointer, sink and go out. */
import type { ComponentHandle } from '../app/context.js'
import { isLowMemory, settings, store } from '../app/state.js'
import { el } from '../core/dom.js'
import { frameAfter, framePause } from './ambient/graphics.js'

interface Sparkle {
  readonly node: HTMLElement
  /** Remaining time in ms, or 0 if it isn't visible. */
  life: number
  x: number
  y: number
  /** Pixels a second. */
  vx: number
  vy: number
  spin: number
}

const POOL = 34
const LIFE_MS = 620
/** Only one new sparkle appears in this time, however fast the pointer moves. */
const EMIT_INTERVAL = 26 // ms
/** After a pause, the sparkles continue from where they were. */
const MAX_STEP = 50 // ms
const BRIGHTEST = 0.585 // opacity
const PATHS = [
  'settings.appearance.cursorTrail',
  'settings.appearance.cursor',
  'settings.appearance.motion',
  'settings.performance.lowMemoryMode',
]

/**
 * Each sparkle is an element that only moves and fades. Drawing them on a canvas takes several times as long without a
 * graphics card, because everything between them is then copied and blended in every frame.
 */
export function mount(): ComponentHandle {
  const sparkles = Array.from({ length: POOL }, (): Sparkle => {
    const side = `${(4.4 + Math.random() * 6.8).toFixed(1)}px`
    const node = el('i', { style: { width: side, height: side } })
    return { node, life: 0, x: 0, y: 0, vx: 0, vy: 0, spin: 0 }
  })
  const trail = el(
    'div',
    { class: 'cursor-trail', 'aria-hidden': 'true', dataset: { running: false } },
    sparkles.map(({ node }) => node),
  )
  document.body.append(trail)
  let next = 0
  /** Null while nothing moves. */
  let cancelFrame: (() => void) | null = null
  let pause = 0
  let lastEmission = 0
  let lastFrame = 0

  function emit({ clientX, clientY }: PointerEvent): void {
    const now = performance.now()
    if (now - lastEmission < EMIT_INTERVAL || !isWanted()) return
    lastEmission = now
    const sparkle = sparkles[next]
    next = (next + 1) % POOL
    if (!sparkle) return
    sparkle.life = LIFE_MS
    sparkle.x = clientX + (Math.random() - 0.5) * 8
    sparkle.y = clientY + (Math.random() - 0.5) * 8
    sparkle.vx = (Math.random() - 0.5) * 26
    sparkle.vy = 12 + Math.random() * 26
    sparkle.spin = Math.random() * Math.PI
    if (cancelFrame) return
    trail.dataset.running = 'true'
    lastFrame = 0
    awaitFrame()
  }

  function awaitFrame(): void {
    pause = framePause()
    cancelFrame = frameAfter(pause, draw)
  }

  function draw(time: number): void {
    const step = lastFrame === 0 ? 0 : Math.min(time - lastFrame, pause + MAX_STEP)
    lastFrame = time
    let isMoving = false
    for (const sparkle of sparkles) {
      if (sparkle.life === 0) continue
      isMoving = true
      sparkle.life = Math.max(0, sparkle.life - step)
      sparkle.x += (sparkle.vx * step) / 1000
      sparkle.y += (sparkle.vy * step) / 1000
      sparkle.spin += step * 0.002
      const { style } = sparkle.node
      style.opacity = (BRIGHTEST * (sparkle.life / LIFE_MS)).toFixed(3)
      style.transform = `translate(${sparkle.x.toFixed(1)}px, ${sparkle.y.toFixed(1)}px) rotate(${sparkle.spin.toFixed(2)}rad)`
    }
    if (isMoving) awaitFrame()
    else {
      cancelFrame = null
      trail.dataset.running = 'false'
    }
  }

  window.addEventListener('pointermove', emit, { passive: true })
  const stop = store.subscribe(PATHS, () => {
    if (isWanted()) return
    for (const sparkle of sparkles) sparkle.life = Math.min(sparkle.life, 1)
  })
  return {
    destroy() {
      window.removeEventListener('pointermove', emit)
      stop()
      cancelFrame?.()
      trail.remove()
    },
  }
}

function isWanted(): boolean {
  return (
    settings('appearance.cursorTrail') === true &&
    settings('appearance.cursor') === 'snow' &&
    settings('appearance.motion') !== 'off' &&
    !isLowMemory()
  )
}
