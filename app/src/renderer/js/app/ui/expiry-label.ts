import { formatCount } from '../../core/format.js'

/** In minutes, the largest first. */
const UNITS = [
  { size: 24 * 60, short: 'd', name: 'day' },
  { size: 60, short: 'h', name: 'hour' },
  { size: 1, short: 'm', name: 'minute' },
] as const

/**
 * How far away a moment is, in ms since the epoch: `in 5 minutes`, or compact `5m`. It doesn't tell the past
 * from the future: whoever shows it knows which one it is.
 */
export function expiryLabel(time: unknown, compact = false): string {
  const moment = Number(time)
  if (!moment) return compact ? '—' : 'at no set time'
  const seconds = Math.abs(Math.trunc((moment - Date.now()) / 1000))
  if (seconds < 90) return compact ? 'now' : 'in a moment'
  const minutes = Math.floor(seconds / 60)
  const { size, short, name } = UNITS.find(unit => minutes >= unit.size) ?? UNITS[2]
  const count = Math.floor(minutes / size)
  return compact ? `${count}${short}` : `in ${formatCount(count, name)}`
}
