/*
 * Draws one badge from its stats record. The record's state decides the wording first; any state
 * without a sentence of its own falls through to wording made from the numbers. badgeDistance()
 * gives the short text, which is both the visible hint and part of the accessible name, while
 * badgeExact() fills the tooltip. The colours are computed from the id within the range of the
 * badge's tone, so a badge keeps its hue without storing one.
 */
import type { BadgeRow, BadgeTone } from '../../../../shared/records/stats.js'
import {
  capitalize,
  clamp,
  el,
  formatDate,
  formatDuration,
  formatHours,
  formatNumber,
  formatRelative,
  icon,
} from '../../core/dom.js'

/** Range of hues for each family, in degrees. Every badge has its own place in it. */
const BADGE_TONES: Readonly<Record<BadgeTone, readonly [lowest: number, highest: number]>> = {
  time: [200, 236],
  days: [22, 48],
  count: [262, 306],
  seasonal: [168, 196],
  secret: [42, 62],
}
/**
 * Also supplies the hues for a tone that the table doesn't know.
 */
const DEFAULT_TONE: BadgeTone = 'count'
/**
 * Degrees between a tile's two colours.
 */
const HUE_STEP = 28

/** One badge. It is lit if it's earned or can be earned now, and otherwise shows how much is missing. */
export function badgeTile(row: BadgeRow): HTMLElement {
  const { id, label, blurb, unlockedAt, goal, progress } = row
  const { hue, hue2 } = hueOf(row)
  const distance = badgeDistance(row)
  return el(
    'div',
    {
      class: 'badge-tile',
      tabindex: 0,
      role: 'group',
      'aria-label': `${label}, ${distance}`,
      style: { '--badge-hue': hue, '--badge-hue-2': hue2 },
      dataset: {
        badge: id,
        state: row.state ?? (unlockedAt ? 'unlocked' : 'locked'),
        tone: row.tone ?? DEFAULT_TONE,
        tip: blurb,
        tipTitle: label,
        tipDetail: badgeExact(row),
      },
    },
    [
      el('span', { class: 'badge-tile__glyph' }, row.icon ? icon(row.icon) : '•'),
      el('span', { class: 'badge-tile__label', text: label }),
      !unlockedAt && goal
        ? el(
            'span',
            { class: 'badge-tile__bar', 'aria-hidden': 'true' },
            el('span', { style: { width: wholePercent(progress) } }),
          )
        : null,
      el('span', { class: 'badge-tile__hint', text: distance }),
    ],
  )
}

/** In a few words: when it was earned, or what is missing. */
export function badgeDistance({ state, unlockedAt, remaining, ...row }: BadgeRow): string {
  switch (state) {
    case 'unlocked':
      return unlockedAt ? `Earned ${formatRelative(unlockedAt)}` : 'Earned'
    case 'secret':
      return 'Hidden'
    case 'active':
      return 'Active now'
    case 'upcoming':
      return `Opens ${monthDay(row.season?.from)}`
    case 'expired':
      return 'Season closed'
  }
  // Without a number to count down, the description stands in.
  if (remaining === null || remaining === undefined) return row.blurb
  // Has to come before the wording by kind, which would otherwise say that 0 or fewer are to go.
  if (remaining <= 0) return 'Nothing more to do'
  if (row.kind === 'time') return `${formatDuration(remaining)} to go`
  if (row.kind === 'days') return remaining === 1 ? '1 day to go' : `${formatNumber(remaining)} days to go`
  return `${formatNumber(remaining)} more ${capitalize(remaining === 1 ? row.unit : row.unitPlural)}`
}

/** All details, for the tooltip. */
function badgeExact({ state, blurb, goal, value, progress, ...row }: BadgeRow): string {
  switch (state) {
    case 'unlocked':
      return blurb
    case 'secret':
      return 'How to earn this one is a secret.'
    case 'active':
      return `${blurb}. Play now to earn it.`
    case 'upcoming':
      return `${blurb}, from ${monthDay(row.season?.from)}`
    case 'expired':
      return `${blurb}. That season is over.`
  }
  // The percentage comes from `progress`, not from value and goal. A count badge with value 5,
  // goal 20 and progress 0.25 reads "5 of 20", its plural unit, then "25%".
  if (goal === null || goal === undefined) return blurb
  const [reached, wanted] =
    row.kind === 'time'
      ? [formatHours(value ?? 0), formatHours(goal)]
      : [formatNumber(value ?? 0), `${formatNumber(goal)} ${goal === 1 ? row.unit : row.unitPlural}`]
  return `${blurb}: ${reached} of ${wanted}, ${wholePercent(progress)}`
}

/** Never 100 % before the goal is reached. */
function wholePercent(progress: number | undefined): string {
  // Rounding down turns 0.999 into 99%, where ordinary rounding would give 100%. Progress above 1
  // stays at 100%.
  return `${Math.floor(clamp(progress, 0, 1) * 100)}%`
}

/**
 * Hashes the id to 0–996 and scales that to the tone's range. For id "ab" and tone "time": 97,
 * then (97 × 31 + 98) % 997 = 114, so the hue is 200 + 114 / 997 × 36, rounded to 204, and hue2 is
 * 232. An empty id gets the lowest hue.
 */
function hueOf({ id, tone }: BadgeRow): { hue: number; hue2: number } {
  const [lowest, highest] = BADGE_TONES[tone] ?? BADGE_TONES[DEFAULT_TONE]
  let hash = 0
  for (const character of id ?? '') hash = (hash * 31 + character.charCodeAt(0)) % 997
  const hue = Math.round(lowest + (hash / 997) * (highest - lowest))
  // The highest sum today is 306 + 28 = 334; the modulo matters once a range comes closer to 360.
  return { hue, hue2: (hue + HUE_STEP) % 360 }
}

/**
 * Leaves out the year and the time of day.
 */
function monthDay(time: number | undefined): string {
  return formatDate(time, { year: false, month: 'long', hour: undefined, minute: undefined })
}
