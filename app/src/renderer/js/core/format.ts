/**
 * Turns raw sizes, durations, counts and timestamps into the short texts a page shows, and
 * computes bounded shares. Durations for text and clock go through `wholeSeconds`, and points in
 * time through `momentOf`, so those two decide how unusable input is treated. Nothing is stored
 * between calls, but relative times depend on the current clock and dates on the system's locale
 * and time zone.
 */
const KB = 1024
const BYTE_UNITS = ['B', 'KB', 'MB', 'GB', 'TB'] as const

const SECOND = 1000 // ms
const MINUTE = 60 * SECOND
const HOUR = 60 * MINUTE
const DAY = 24 * HOUR

/**
 * Must stay sorted from longest to shortest, because `formatRelative` takes the first unit that
 * fits. Months and years have fixed lengths, so 45 days count as 1 month.
 */
const UNITS: readonly (readonly [string, number])[] = [
  ['year', 365 * DAY],
  ['month', 30 * DAY],
  ['week', 7 * DAY],
  ['day', DAY],
  ['hour', HOUR],
  ['minute', MINUTE],
]

const UNKNOWN = '—'
const NAMED = 4

export type DateOptions = Omit<Intl.DateTimeFormatOptions, 'year'> & {
  year?: Intl.DateTimeFormatOptions['year'] | false
}

/** 412.6 MB. */
export function formatBytes(bytes: unknown, decimals = 1): string {
  let size = Number(bytes)
  if (!Number.isFinite(size) || size <= 0) return '0 B'
  let unit = 0
  // Stops at the last unit, so larger sizes stay in TB. 1536 bytes are divided once and give "1.5
  // KB".
  while (size >= KB && unit < BYTE_UNITS.length - 1) {
    size /= KB
    unit += 1
  }
  return `${size.toFixed(unit === 0 ? 0 : decimals)} ${BYTE_UNITS[unit]}`
}

/** Formats memory given in MB: 6 GB, 4.5 GB, 512 MB. */
export function formatMemory(mb: number): string {
  // A decimal appears only from 1 GB up and off a whole GB: 4608 MB gives "4.5 GB", 6144 MB "6
  // GB".
  return formatBytes(mb * KB * KB, mb < KB || mb % KB === 0 ? 0 : 1)
}

/** 45s, 12m, 1h 30m, 4d 4h. */
export function formatDuration(ms: number): string {
  const seconds = wholeSeconds(ms)
  if (seconds < 60) return `${seconds}s`
  const minutes = Math.floor(seconds / 60)
  if (minutes < 60) return `${minutes}m`
  const hours = Math.floor(minutes / 60)
  // From 100 hours on, days replace minutes: exactly 100 hours become "4d 4h".
  if (hours < 100) return minutes % 60 === 0 ? `${hours}h` : `${hours}h ${minutes % 60}m`
  return `${Math.floor(hours / 24)}d ${hours % 24}h`
}

/** Time played: 30m, 1.5h, 128h. */
export function formatHours(ms: number): string {
  const played = Number.isFinite(ms) ? Math.max(0, ms) : 0
  const hours = played / HOUR
  if (hours < 1) return `${Math.floor(played / MINUTE)}m`
  return hours < 10 ? `${hours.toFixed(1)}h` : `${Math.floor(hours)}h`
}

/** 9999, 12.3k, 1.3M. */
export function formatNumber(value: unknown): string {
  const number = Number(value)
  if (!Number.isFinite(number)) return '0'
  // The size only picks the unit; the sign survives, so -12345 gives "-12.3k".
  const size = Math.abs(number)
  if (size >= 1_000_000) return `${(number / 1_000_000).toFixed(1)}M`
  if (size >= 10_000) return `${(number / 1000).toFixed(1)}k`
  return String(number)
}

/** 1 mod, 2 mods. */
export function formatCount(count: number, noun: string, nouns = `${noun}s`): string {
  return `${formatNumber(count)} ${count === 1 ? noun : nouns}`
}

/** The first names of a long list. */
export function formatSome(names: readonly string[], most = NAMED): string {
  const more = names.length - most
  return names.slice(0, most).join(', ') + (more > 0 ? ` and ${more} more` : '')
}

/** 2 hours ago, in 3 days. */
export function formatRelative(time: number | string | null | undefined): string {
  const at = momentOf(time)
  if (at === null) return 'never'
  const difference = at - Date.now()
  const distance = Math.abs(difference)
  // Under a minute no unit fits, and the empty list leaves both names undefined. 90 minutes find
  // `hour` and are rounded down to 1.
  const [unit, length] = UNITS.find(([, length]) => length <= distance) ?? []
  if (!unit || !length) return difference < 0 ? 'just now' : 'in a moment'
  const phrase = formatCount(Math.floor(distance / length), unit)
  return difference < 0 ? `${phrase} ago` : `in ${phrase}`
}

/** Day and time of day in the player's own format. `year: false` leaves the year out. */
export function formatDate(time: number | string | null | undefined, options: DateOptions = {}): string {
  const at = momentOf(time)
  if (at === null) return UNKNOWN
  // The default replaces only an undefined year, so `false` gets through and drops the field.
  const { year = 'numeric', ...rest } = options
  try {
    return new Date(at).toLocaleString(undefined, {
      day: 'numeric',
      month: 'short',
      hour: '2-digit',
      minute: '2-digit',
      ...(year === false ? {} : { year }),
      ...rest,
    })
  } catch {
    // Reached when the options are rejected, for example an unknown time zone.
    return UNKNOWN
  }
}

/** 01:05, 1:02:03. */
export function formatClock(ms: number): string {
  const total = wholeSeconds(ms)
  const hours = Math.floor(total / 3600)
  const minutes = twoDigits(Math.floor((total % 3600) / 60))
  const seconds = twoDigits(total % 60)
  return hours > 0 ? `${hours}:${minutes}:${seconds}` : `${minutes}:${seconds}`
}

/** The share that is done, from 0 to 1. */
export function percent(part: unknown, total: unknown): number {
  // A total of zero, null or NaN gives 0 without dividing.
  return total ? clamp(Number(part) / Number(total), 0, 1) : 0
}

/** The value within its bounds, or the lower bound if it isn't a number. */
export function clamp(value: unknown, low: number, high: number): number {
  const number = Number(value)
  // Infinity counts as no number too, so it gives `low`, not `high`.
  return Number.isFinite(number) ? Math.min(Math.max(number, low), high) : low
}

function wholeSeconds(ms: number): number {
  return Number.isFinite(ms) ? Math.max(0, Math.floor(ms / SECOND)) : 0
}

function twoDigits(value: number): string {
  return String(value).padStart(2, '0')
}

function momentOf(time: number | string | null | undefined): number | null {
  // Zero and an empty string count as no time, just like null.
  const at = time ? new Date(time).getTime() : Number.NaN
  return Number.isNaN(at) ? null : at
}
