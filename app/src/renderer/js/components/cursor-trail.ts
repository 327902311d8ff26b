/** Sparkles that follow the pointer, sink and go out. */
import { themeById } from '../../../shared/themes.js'
import type { ComponentHandle } from '../app/context.js'
import { isLowMemory, settings, store } from '../app/state.js'
import { el } from '../core/dom.js'
import { frameAfter, framePause } from './ambient/graphics.js'

interface Particle {
  /** Remaining time in ms, or 0 if there is no sparkle. */
  life: number
  x: number
  y: number
  /** Pixels a second. */
  vx: number
  vy: number
  size: number
  spin: number
}

interface Box {
  left: number
  top: number
  right: number
  bottom: number
}

const POOL = 34
const LIFE_MS = 620
/** Only one new sparkle appears in this time, however fast the pointer moves. */
const EMIT_INTERVAL = 26 // ms
const MAX_RATIO = 2
/** How far a sparkle can reach from its centre, in px. */
const REACH = 8
/**
 * Distance between the sparkles and the edge of the canvas, in px. The canvas only moves when the sparkles leave
 * it.
 */
const ROOM = 72
/** After a pause, the sparkles continue from where they were. */
const MAX_STEP = 50 // ms
const COLOURS = { dark: '226 236 250', light: '74 104 150' }
const PATHS = [
  'settings.appearance.cursorTrail',
  'settings.appearance.cursor',
  'settings.appearance.motion',
  'settings.performance.lowMemoryMode',
]

export function mount(): ComponentHandle {
  const canvas = el('canvas', { class: 'cursor-trail', 'aria-hidden': 'true', dataset: { running: false } })
  document.body.append(canvas)
  const pen = canvas.getContext('2d')
  if (!pen) {
    canvas.remove()
    throw new Error('This window can’t draw')
  }
  const particles: Particle[] = Array.from({ length: POOL }, () => ({
    life: 0,
    x: 0,
    y: 0,
    vx: 0,
    vy: 0,
    size: 1,
    spin: 0,
  }))
  let next = 0
  /** Null while nothing moves. */
  let cancelFrame: (() => void) | null = null
  let pause = 0
  let lastEmission = 0
  let lastFrame = 0
  /** Position of the canvas. */
  let field: Box = { left: 0, top: 0, right: 0, bottom: 0 }

  function emit({ clientX, clientY }: PointerEvent): void {
    const now = performance.now()
    if (now - lastEmission < EMIT_INTERVAL || !isWanted()) return
    lastEmission = now
    const particle = particles[next]
    next = (next + 1) % POOL
    if (!particle) return
    particle.life = LIFE_MS
    particle.x = clientX + (Math.random() - 0.5) * 8
    particle.y = clientY + (Math.random() - 0.5) * 8
    particle.vx = (Math.random() - 0.5) * 26
    particle.vy = 12 + Math.random() * 26
    particle.size = 1.1 + Math.random() * 1.7
    particle.spin = Math.random() * Math.PI
    if (cancelFrame) return
    canvas.dataset.running = 'true'
    lastFrame = 0
    awaitFrame()
  }

  function awaitFrame(): void {
    pause = framePause()
    cancelFrame = frameAfter(pause, draw)
  }

  function draw(time: number): void {
    if (!pen) return
    const step = lastFrame === 0 ? 0 : Math.min(time - lastFrame, pause + MAX_STEP)
    lastFrame = time
    const live = particles.filter(({ life }) => life > 0)
    for (const particle of live) {
      particle.life -= step
      particle.x += (particle.vx * step) / 1000
      particle.y += (particle.vy * step) / 1000
      particle.spin += step * 0.002
    }
    cover(live)
    const colour = COLOURS[themeById(settings('appearance.theme')).kind]
    for (const particle of live) {
      const opacity = Math.max(0, 0.65 * (particle.life / LIFE_MS))
      pen.strokeStyle = `rgb(${colour} / ${opacity.toFixed(3)})`
      const dx = Math.cos(particle.spin) * 2 * particle.size
      const dy = Math.sin(particle.spin) * 2 * particle.size
      pen.beginPath()
      pen.moveTo(particle.x - dx, particle.y - dy)
      pen.lineTo(particle.x + dx, particle.y + dy)
      pen.moveTo(particle.x + dy, particle.y - dx)
      pen.lineTo(particle.x - dy, particle.y + dx)
      pen.stroke()
    }
    if (live.length > 0) awaitFrame()
    else {
      cancelFrame = null
      canvas.dataset.running = 'false'
    }
  }

  /**
   * Clears the canvas and moves it to the sparkles. Without a graphics card, every frame draws again everything
   * below the canvas, so it is only as large as needed.
   */
  function cover(live: readonly Particle[]): void {
    const needed = boxOf(live, REACH)
    if (isInside(needed, field)) {
      pen?.clearRect(field.left, field.top, field.right - field.left, field.bottom - field.top)
      return
    }
    field = boxOf(live, ROOM)
    const { left, top } = field
    const [width, height] = [field.right - left, field.bottom - top]
    const ratio = Math.min(window.devicePixelRatio || 1, MAX_RATIO)
    canvas.width = width * ratio
    canvas.height = height * ratio
    Object.assign(canvas.style, {
      translate: `${left}px ${top}px`,
      width: `${width}px`,
      height: `${height}px`,
    })
    pen?.setTransform(ratio, 0, 0, ratio, -left * ratio, -top * ratio)
  }

  window.addEventListener('pointermove', emit, { passive: true })
  const stop = store.subscribe(PATHS, () => {
    if (isWanted()) return
    for (const particle of particles) particle.life = 0
  })
  return {
    destroy() {
      window.removeEventListener('pointermove', emit)
      stop()
      cancelFrame?.()
      canvas.remove()
    },
  }
}

function boxOf(particles: readonly Particle[], room: number): Box {
  const [across, down] = [particles.map(({ x }) => x), particles.map(({ y }) => y)]
  return {
    left: Math.floor(Math.min(...across) - room),
    top: Math.floor(Math.min(...down) - room),
    right: Math.ceil(Math.max(...across) + room),
    bottom: Math.ceil(Math.max(...down) + room),
  }
}

function isInside(inner: Box, outer: Box): boolean {
  return (
    inner.left >= outer.left &&
    inner.top >= outer.top &&
    inner.right <= outer.right &&
    inner.bottom <= outer.bottom
  )
}

function isWanted(): boolean {
  return (
    settings('appearance.cursorTrail') === true &&
    settings('appearance.cursor') === 'snow' &&
    settings('appearance.motion') !== 'off' &&
    !isLowMemory()
  )
}
