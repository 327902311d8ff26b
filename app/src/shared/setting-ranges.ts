/** Which numbers the settings may hold, whether they come from a slider, a request or somebody else's file. */
import { LIMITS } from './limits.js'
import { isPlainObject } from './objects.js'

export interface NumberRange {
  min: number
  max: number
  /** Between the values of a slider. If it is missing or whole, only whole numbers are allowed. */
  step?: number
}

export const SETTING_RANGES = {
  'appearance.glassOpacity': { min: 0.15, max: 1, step: 0.01 },
  'appearance.blur': { min: 0, max: 40 },
  'appearance.radius': { min: 0, max: 26 },
  'appearance.grain': { min: 0, max: 0.12, step: 0.005 },
  'appearance.gradient.angle': { min: 0, max: 360 },
  'appearance.gradient.speed': { min: 4, max: 60 },
  'appearance.parallax': { min: 0, max: 1, step: 0.05 },
  'appearance.rotateMinutes': { min: 1, max: 120 },
  'appearance.vignette': { min: 0, max: 1, step: 0.05 },
  'appearance.zoom': { min: 0.8, max: 1.4, step: 0.1 },
  'appearance.wallpaperOpacity': { min: 0.05, max: 1, step: 0.01 },
  'minecraft.width': { min: 1, max: 16_384 },
  'minecraft.height': { min: 1, max: 16_384 },
  'java.minMemoryMb': { min: 512, max: 4096, step: 256 },
  'java.maxMemoryMb': { min: 1024, max: LIMITS.maxRamMb, step: 512 },
  'performance.frameRateCap': { min: 0, max: 144 },
  'performance.maxConcurrentDownloads': { min: 1, max: 24 },
  'downloads.retries': { min: 0, max: 10 },
  'advanced.gameLogBuffer': { min: 500, max: 20_000, step: 500 },
} as const satisfies Readonly<Record<string, NumberRange>>

export type RangedPath = keyof typeof SETTING_RANGES

const RANGES = new Map<string, NumberRange>(Object.entries(SETTING_RANGES))

export function isInRange(path: string, value: number): boolean {
  const { min, max, step = 1 } = RANGES.get(path) ?? { min: -Infinity, max: Infinity, step: 0.1 }
  return value >= min && value <= max && (!Number.isInteger(step) || Number.isInteger(value))
}

/** Leaves out the numbers that no setting may have. `parent` ends with a dot. */
export function withoutStrayNumbers(
  values: Readonly<Record<string, unknown>>,
  parent = '',
): Record<string, unknown> {
  const kept = Object.entries(values).filter(
    ([name, value]) => typeof value !== 'number' || isInRange(parent + name, value),
  )
  return Object.fromEntries(
    kept.map(([name, value]) => [
      name,
      isPlainObject(value) ? withoutStrayNumbers(value, `${parent}${name}.`) : value,
    ]),
  )
}
