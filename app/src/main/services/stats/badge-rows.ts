/** The badge catalogue with the player's progress. */
import { BADGES } from '../../../shared/badges.js'
import type { Badge, BadgeRow, BadgeStat } from '../../../shared/records/stats.js'

export type Facts = Readonly<Record<BadgeStat, number>>

export interface Unlocks {
  /** When each badge was earned, by its id. */
  at: Readonly<Record<string, number>>
  /** Ids of badges that no page has shown yet. */
  unseen: readonly string[]
}

export function badgeRows(facts: Facts, unlocks: Unlocks, now: number): BadgeRow[] {
  return BADGES.map(badge => rowOf(badge, facts, unlocks, now))
}

/** Seasonal badges are earned by starting the game in their season, not by any counts. */
export function isEarned({ stat, goal, season }: Badge, facts: Facts): boolean {
  if (season || !stat) return false
  return goal === undefined ? facts[stat] > 0 : facts[stat] >= goal
}

export function isInSeason(badge: Badge, time: number): boolean {
  return seasonOf(badge, time)?.state === 'active'
}

function rowOf(badge: Badge, facts: Facts, unlocks: Unlocks, now: number): BadgeRow {
  const { id, icon, label, blurb, stat = null, goal = null, kind = null, unit = null } = badge
  const unlockedAt = unlocks.at[id] ?? null
  const season = seasonOf(badge, now)
  const value = stat && facts[stat]
  return {
    id,
    icon,
    label,
    blurb,
    stat,
    goal,
    kind,
    unit,
    unitPlural: unit ? `${unit}s` : '',
    tone: season ? 'seasonal' : badge.hidden ? 'secret' : (kind ?? 'count'),
    state: unlockedAt ? 'unlocked' : badge.hidden ? 'secret' : (season?.state ?? 'locked'),
    unlockedAt,
    value,
    progress: goal === null ? Number(unlockedAt !== null) : Math.min(1, Math.max(0, (value ?? 0) / goal)),
    remaining: goal === null ? null : Math.max(0, goal - (value ?? 0)),
    season,
    seen: unlockedAt !== null && !unlocks.unseen.includes(id),
    share: null,
  }
}

/** The season of a badge in the year of the given time. */
function seasonOf({ season }: Badge, now: number): BadgeRow['season'] {
  if (!season) return null
  const { first, last } = season
  const year = new Date(now).getFullYear()
  const from = new Date(year, first[0] - 1, first[1]).getTime()
  const to = new Date(year, last[0] - 1, last[1] + 1).getTime() - 1
  return { from, to, state: now < from ? 'upcoming' : now > to ? 'expired' : 'active' }
}
