import { formatCount } from '../../core/format.js'

/** Length of each unit in minutes, largest first. */
const UNITS = [
  { size: 24 * 60, short: 'd', name: 'day' },
  { size: 60, short: 'h', name: 'hour' },
  { size: 1, short: 'm', name: 'minute' },
] as const

/**
 * Formats how far away a time is, given in ms since the epoch: `in 5 minutes`, or compact `5m`. Past and future
 * look the same, so the caller has to know which it is.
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
