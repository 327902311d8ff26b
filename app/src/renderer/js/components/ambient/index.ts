/**
 * Animated weather behind the page, in layers that shift with the pointer. It moves while the window is in front. If
 * the processor has to draw it, that's only while the player is active. If the machine can't keep up, the page does
 * without it and without its blur.
 */
import { themeById } from '../../../../shared/themes.js'
import type { ComponentHandle } from '../../app/context.js'
import { isLowMemory, settings, store } from '../../app/state.js'
import { clamp, icon, rafThrottle } from '../../core/dom.js'
import { fpsMeter } from './fps-meter.js'
import { frameAfter, framePause, isSoftwareDrawn, wasSoftwareDrawn } from './graphics.js'
import { framesAreCalm, overloadDetector, reliefTimer } from './overload.js'
import { advance, budget, draw, type Particle, spawn } from './particles.js'

export interface AmbientHandle extends ComponentHandle {
  /** Applies the current settings. */
  refresh(): void
  icon: typeof icon
}

const REST_AFTER = 10_000 // ms without moving the pointer or pressing a key
const LONGEST_WAIT = 1500 // ms until the page knows whether there is a graphics card
const SETTLE_TIME = 1200 // ms from full speed to standstill, and back
const LONGEST_STEP = 48 // ms
const SCROLL_PAUSE = 150 // ms after the last scrolling, which needs all the time of a frame
const MAX_PIXEL_RATIO = 2
/**
 * The elements that shift. If the values were set on the root, every movement of the pointer would restyle the
 * whole page.
 */
const LAYERED = '.ambient, .hero__banner'
const PARALLAX_RANGE = 26 // px from one edge of the window to the other, at full strength

export function mount(): AmbientHandle {
  const root = document.documentElement
  const ambient = document.getElementById('ambient')
  const found = document.getElementById('ambientParticles')
  const canvas = found instanceof HTMLCanvasElement ? found : null
  const modalLayer = document.getElementById('modalLayer')
  const stillness = matchMedia('(prefers-reduced-motion: reduce)')
  const sky = { width: 0, height: 0 }
  const meter = showsMeter() ? fpsMeter() : null
  let context: CanvasRenderingContext2D | null = null
  let particles: Particle[] = []
  let theme = themeById(settings('appearance.theme'))
  let isMoving = false
  let cancelFrame = () => {}
  let lastFrame = 0
  let pause = 0 // ms between a frame and the wait for the next
  let lastActivity = performance.now()
  let lastScroll = 0
  let pace = 1 // share of the full speed

  // ---- whether anything moves

  function isWanted(): boolean {
    return (
      settings('appearance.animatedBackground') === true &&
      !isLowMemory() &&
      settings('appearance.motion') === 'full' &&
      !stillness.matches &&
      !isWeak() &&
      budget(settings('performance.animationQuality'), sky.width) > 0
    )
  }

  /**
   * True if the window isn't visible or a layer covers the page. Without a graphics card, also while the player is
   * inactive.
   */
  function isResting(now: number): boolean {
    const isCovered = Boolean(modalLayer?.childElementCount)
    return isCovered || !document.hasFocus() || (isSoftware && now - lastActivity > REST_AFTER)
  }

  function isWeak(): boolean {
    return root.dataset.graphics === 'weak'
  }

  function showGraphics(state: 'weak' | 'software' | 'fine'): void {
    root.dataset.graphics = state
    refresh()
  }

  const feelStrain = overloadDetector(() => {
    showGraphics('weak')
    relief.begin()
  })
  const relief = reliefTimer(framesAreCalm, () => showGraphics(isSoftware ? 'software' : 'fine'))
  let isSoftware = wasSoftwareDrawn()
  if (isSoftware) root.dataset.graphics = 'software'
  // Asking takes a while, and the first page is more important. But a computer that draws slowly is never idle.
  const asking = requestIdleCallback(
    async () => {
      isSoftware = await isSoftwareDrawn()
      if (!isWeak() && !listening.signal.aborted) showGraphics(isSoftware ? 'software' : 'fine')
    },
    { timeout: LONGEST_WAIT },
  )

  function start(): void {
    if (isMoving) return
    isMoving = true
    lastFrame = 0
    awaitFrame()
    if (ambient) ambient.dataset.moving = 'true'
  }

  function awaitFrame(): void {
    pause = framePause()
    cancelFrame = frameAfter(pause, step)
  }

  function rest(): void {
    isMoving = false
    cancelFrame()
    if (ambient) ambient.dataset.moving = 'false'
  }

  function stop(): void {
    rest()
    context?.clearRect(0, 0, sky.width, sky.height)
  }

  function step(now: number): void {
    const passed = lastFrame === 0 ? 0 : now - lastFrame
    const elapsed = Math.min(LONGEST_STEP + pause, passed)
    lastFrame = now
    feelStrain(Math.max(0, passed - pause))
    // The weather may have stopped with this frame.
    if (!isMoving) return
    awaitFrame()
    if (now - lastScroll < SCROLL_PAUSE) return
    const resting = isResting(now)
    pace = clamp(pace + ((resting ? -1 : 1) * elapsed) / SETTLE_TIME, 0, 1)
    if (resting && pace === 0) {
      rest()
      return
    }
    advance(particles, theme.particles, sky, elapsed * pace)
    paint()
  }

  function paint(): void {
    if (!context) return
    context.clearRect(0, 0, sky.width, sky.height)
    draw(context, particles, theme.particles, theme.kind)
  }

  /** The player is active again. */
  function wake(): void {
    lastActivity = performance.now()
    if (!isMoving && !document.hidden && isWanted() && !isResting(lastActivity)) start()
  }

  // ---- what it consists of

  function rebalance(): void {
    const target = isWanted() ? budget(settings('performance.animationQuality'), sky.width) : 0
    particles.length = Math.min(particles.length, target)
    while (particles.length < target) particles.push(spawn(theme.particles, sky, true))
  }

  function resize(): void {
    if (!canvas) return
    sky.width = window.innerWidth
    sky.height = window.innerHeight
    const ratio = Math.min(MAX_PIXEL_RATIO, window.devicePixelRatio || 1)
    canvas.width = Math.max(1, Math.round(sky.width * ratio))
    canvas.height = Math.max(1, Math.round(sky.height * ratio))
    context = canvas.getContext('2d')
    context?.setTransform(ratio, 0, 0, ratio, 0, 0)
    rebalance()
    paint()
  }

  function refresh(): void {
    const next = themeById(settings('appearance.theme'))
    if (next.particles !== theme.particles) particles = []
    theme = next
    const wanted = isWanted()
    root.dataset.ambient = wanted ? 'on' : 'off'
    rebalance()
    if (wanted && !document.hidden) {
      paint()
      wake()
    } else stop()
    if (meter) meter.node.hidden = !showsMeter()
  }

  // ---- depth

  const shift = rafThrottle((x: number, y: number) => {
    for (const { style } of document.querySelectorAll<HTMLElement>(LAYERED)) {
      style.setProperty('--px', `${x.toFixed(2)}px`)
      style.setProperty('--py', `${y.toFixed(2)}px`)
    }
  })

  function follow({ clientX, clientY }: PointerEvent): void {
    const strength = Number(settings('appearance.parallax'))
    if (!strength || isWeak() || isSoftware) return
    if (settings('appearance.animatedBackground') !== true) return
    const reach = strength * PARALLAX_RANGE
    shift((clientX / window.innerWidth - 0.5) * reach, (clientY / window.innerHeight - 0.5) * reach)
  }

  const listening = new AbortController()
  const passive = { signal: listening.signal, passive: true }
  window.addEventListener('pointermove', follow, passive)
  for (const sign of ['pointermove', 'pointerdown', 'keydown', 'wheel', 'focus'] as const) {
    window.addEventListener(sign, wake, passive)
  }
  window.addEventListener('resize', resize, passive)
  document.addEventListener(
    'scroll',
    () => {
      lastScroll = performance.now()
    },
    { ...passive, capture: true },
  )
  document.addEventListener('visibilitychange', () => (document.hidden ? stop() : refresh()), passive)
  stillness.addEventListener('change', refresh, passive)
  const unsubscribe = store.subscribe(
    ['settings.appearance', 'settings.performance', 'settings.developer'],
    refresh,
  )
  resize()
  refresh()
  return {
    refresh,
    icon,
    destroy() {
      stop()
      relief.stop()
      cancelIdleCallback(asking)
      unsubscribe()
      listening.abort()
      meter?.destroy()
    },
  }
}

function showsMeter(): boolean {
  return settings('developer.enabled') === true && settings('developer.showFpsMeter') === true
}
