/** Writes local dates such as 2026-12-31, which can be sorted and compared as text. */

export function dayOf(time: number): string {
  const date = new Date(time)
  const two = (value: number) => String(value).padStart(2, '0')
  return `${date.getFullYear()}-${two(date.getMonth() + 1)}-${two(date.getDate())}`
}

/** Counts by the calendar, because a day has 23 or 25 hours when the clocks change. */
export function daysBefore(day: string, count: number): string {
  const [year = 0, month = 1, date = 1] = day.split('-').map(Number)
  return dayOf(new Date(year, month - 1, date - count, 12).getTime())
}

/** The number of days in a row with a game, up to today. Today may still be without one. */
export function daysInARow(played: ReadonlySet<string>, today: string): number {
  let day = played.has(today) ? today : daysBefore(today, 1)
  let count = 0
  while (played.has(day)) {
    count += 1
    day = daysBefore(day, 1)
  }
  return count
}
