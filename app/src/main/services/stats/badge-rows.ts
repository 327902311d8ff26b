/** The badge catalogue with the player's progress. */
import { BADGES } from '../../../shared/badges.js'
import type { Badge, BadgeRow, BadgeStat, SeasonState } from '../../../shared/records/stats.js'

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

export function isInSeason({ season }: Badge, time: number): boolean {
  return season !== undefined && time >= season.from && time <= season.to
}

function rowOf(badge: Badge, facts: Facts, unlocks: Unlocks, now: number): BadgeRow {
  const { id, icon, label, blurb, stat = null, goal = null, kind = null, unit = null } = badge
  const unlockedAt = unlocks.at[id] ?? null
  const season = badge.season ? { ...badge.season, state: seasonState(badge.season, now) } : null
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

function seasonState({ from, to }: { from: number; to: number }, now: number): SeasonState {
  if (now < from) return 'upcoming'
  return now > to ? 'expired' : 'active'
}
