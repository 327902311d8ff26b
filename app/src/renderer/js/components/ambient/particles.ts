/** What drifts behind the window: snow, leaves or motes of light. Lengths in CSS pixels, times in ms. */

import type { Theme } from '../../../../shared/themes.js'
import { clamp } from '../../core/dom.js'

export type ParticleKind = Theme['particles']

export interface Particle {
  x: number
  y: number
  /** Radius. */
  r: number
  /** Pixels per second. */
  vx: number
  vy: number
  /** Angles in radians, for tilt, sway and glow. */
  spin: number
  sway: number
  phase: number
  alpha: number
  /** In degrees. */
  hue: number
}

export interface Sky {
  width: number
  height: number
}

const QUALITY_BUDGET: Readonly<Record<string, number>> = { high: 96, medium: 54, low: 22 }
/** Red, green and blue of snow and motes. */
const COLOURS: Readonly<Record<Theme['kind'], string>> = { dark: '226 236 250', light: '92 116 152' }
const FLAKE_ALPHA = 0.42
const MARGIN_BELOW = 24
const MARGIN_BESIDE = 40

/** How many particles a window of this width gets. Unknown qualities get none. */
export function budget(quality: unknown, width: number): number {
  return Math.round((QUALITY_BUDGET[String(quality)] ?? 0) * clamp(width / 1200, 0.6, 1.4))
}

/** Creates a particle just above the sky, or anywhere in it. */
export function spawn(kind: ParticleKind, { width, height }: Sky, anywhere = false): Particle {
  const common = {
    x: Math.random() * width,
    y: anywhere ? Math.random() * height : -20,
    spin: between(-0.3, 0.3),
    sway: kind === 'motes' ? 0 : between(0, 2 * Math.PI),
    phase: 0,
    alpha: 1,
    hue: 0,
  }
  if (kind === 'motes') {
    return {
      ...common,
      r: between(0.5, 1.8),
      vy: between(1, 4),
      vx: between(-1, 1),
      phase: between(0, 2 * Math.PI),
      alpha: between(0.25, 0.85),
    }
  }
  if (kind === 'leaves') {
    return {
      ...common,
      r: between(2.2, 4.8),
      vy: between(14, 40),
      vx: between(-14, 14),
      hue: between(18, 44),
    }
  }
  return { ...common, r: between(0.9, 3.3), vy: between(12, 46), vx: between(-10, 10) }
}

/** Moves all particles. Those that leave the sky start again above it. */
export function advance(particles: Particle[], kind: ParticleKind, sky: Sky, elapsed: number): void {
  particles.forEach((particle, index) => {
    particle.sway += 0.0012 * elapsed
    particle.x += (particle.vx * elapsed) / 1000 + 0.021 * elapsed * Math.sin(particle.sway)
    particle.y += (particle.vy * elapsed) / 1000
    particle.phase += 0.004 * elapsed
    const { x, y } = particle
    if (y > sky.height + MARGIN_BELOW || x < -MARGIN_BESIDE || x > sky.width + MARGIN_BESIDE) {
      particles[index] = spawn(kind, sky)
    }
  })
}

export function draw(
  canvas: CanvasRenderingContext2D,
  particles: readonly Particle[],
  kind: ParticleKind,
  tone: Theme['kind'],
): void {
  canvas.fillStyle = `rgb(${COLOURS[tone]})`
  if (kind === 'flakes') {
    // They all have the same colour, so one path draws them together.
    canvas.globalAlpha = FLAKE_ALPHA
    canvas.beginPath()
    for (const { x, y, r } of particles) {
      canvas.moveTo(x + r, y)
      canvas.arc(x, y, r, 0, 2 * Math.PI)
    }
    canvas.fill()
    return
  }
  for (const { x, y, r, spin, phase, alpha, hue } of particles) {
    canvas.beginPath()
    if (kind === 'leaves') {
      canvas.globalAlpha = 0.7
      canvas.fillStyle = `hsl(${hue} 72% 52%)`
      canvas.ellipse(x, y, r, r * 0.55, spin, 0, 2 * Math.PI)
    } else {
      canvas.globalAlpha = alpha * (0.65 + 0.35 * Math.sin(phase))
      canvas.arc(x, y, r, 0, 2 * Math.PI)
    }
    canvas.fill()
  }
}

function between(low: number, high: number): number {
  return low + Math.random() * (high - low)
}
