/** Unit of a badge's goal: `time` is ms of play, `days` is days, and `count` is in `unit`. */
export type BadgeKind = 'time' | 'days' | 'count'

/** The values that badges are earned by. */
export type BadgeStat =
  | 'totalPlaytimeMs'
  | 'bestStreak'
  | 'daysSinceInstall'
  | 'launches'
  | 'instances'
  | 'mods'
  | 'servers'
  | 'scans'
  | 'lateSessions'
  | 'earlySessions'
  | 'longSessions'

/** A badge in the catalogue. Seasonal and hidden badges have no kind, goal or unit. */
export interface Badge {
  id: string
  /** Name in the icon sprite. */
  icon: string
  label: string
  blurb: string
  stat?: BadgeStat
  goal?: number
  kind?: BadgeKind
  /** Singular. */
  unit?: string
  hidden?: boolean
  season?: { first: MonthDay; last: MonthDay }
}

export type SeasonState = 'upcoming' | 'active' | 'expired'

export type BadgeState = 'unlocked' | 'locked' | 'secret' | SeasonState

/** A day of every year. January is 1. */
export type MonthDay = readonly [month: number, day: number]

export type BadgeTone = BadgeKind | 'seasonal' | 'secret'

/** A badge with the player's progress. */
export interface BadgeRow {
  id: string
  icon: string
  label: string
  blurb: string
  stat: BadgeStat | null
  goal: number | null
  kind: BadgeKind | null
  unit: string | null
  /** Empty without a unit. */
  unitPlural: string
  tone: BadgeTone
  state: BadgeState
  /** Milliseconds since the epoch. */
  unlockedAt: number | null
  value: number | null
  /** 0 to 1. */
  progress: number
  remaining: number | null
  season: { from: number; to: number; state: SeasonState } | null
  /** The page has been notified of the unlock. */
  seen: boolean
  share: null
}

export interface BadgeUpdate {
  list: BadgeRow[]
  newly: BadgeRow[]
}

export interface BadgesReply {
  badges: BadgeRow[]
  /** Badges earned since the last request. */
  unlocks: BadgeRow[]
}

/** Days are local dates, such as 2026-12-31. */
export interface Streak {
  /** Days in a row. */
  current: number
  best: number
  lastDay: string | null
}

export type SessionEndReason = 'exited' | 'signal'

/** A completed play session. */
export interface PlaySession {
  instanceId: string
  startedAt: number
  endedAt: number
  ms: number
  reason: SessionEndReason
}

export interface OpenSession {
  instanceId: string
  startedAt: number
  runningMs: number
}

export interface Playtime {
  playtimeMs: number
  launches: number
  /** Milliseconds since the epoch, 0 for never. */
  lastPlayed: number
}

/** Times are in ms since the epoch, unless their name says otherwise. */
export interface StatsSummary {
  firstSeen: number
  daysSinceInstall: number
  launches: number
  /** 0 before the first launch. */
  lastLaunchAt: number
  totalPlaytimeMs: number
  todayMs: number
  weekMs: number
  streak: Streak
  /** Oldest first, at most 30. */
  recentDays: { day: string; ms: number }[]
  /** Newest first, at most 20. */
  sessions: PlaySession[]
  instances: (Playtime & { instanceId: string })[]
  session: OpenSession | null
  badges: BadgeRow[]
  version: number
  instanceId: null
}

export type StatsEvent =
  | { type: 'session-start'; at: number; instanceId: string }
  | { type: 'session-end'; session: PlaySession; badges: BadgeUpdate }
  | { type: 'streak'; streak: Streak; increased: true }
  /** Emitted once for each earned badge. `all` is the whole catalogue. */
  | { type: 'badge'; badge: BadgeRow; all: BadgeRow[] }
  | { type: 'reset' }

/** Numbers that the statistics get from other services. */
export interface StatsSources {
  instances?: number
  servers?: number
  scans?: number
  mods?: number
}

/** Values of which only the highest so far is kept. */
export type PeakKey = 'mods'
