/** Counts what the player plays: sessions, days in a row, and badges. */

import { uptime } from 'node:os'
import { BADGES } from '../../../shared/badges.js'
import type {
  BadgeRow,
  BadgeUpdate,
  OpenSession,
  PeakKey,
  PlaySession,
  Playtime,
  SessionEndReason,
  StatsEvent,
  StatsSources,
  StatsSummary,
  Streak,
} from '../../../shared/records/stats.js'
import { messageOf } from '../../util/errors.js'
import { Listeners } from '../../util/listeners.js'
import { logger } from '../../util/logger.js'
import { isPlainObject } from '../../util/objects.js'
import { JsonStore } from '../json-store.js'
import { paths } from '../paths.js'
import { badgeRows, type Facts, isEarned, isInSeason } from './badge-rows.js'
import { dayOf, daysBefore, daysInARow } from './days.js'

interface StatsFile {
  version: number
  /** In ms since the epoch, like all times here. */
  firstSeen: number
  launches: number
  lastLaunchAt: number
  totalPlaytimeMs: number
  bestStreak: number
  lateSessions: number
  earlySessions: number
  longSessions: number
  /** Play time by day. A day counts as 0 if the game was started but hardly played. */
  days: Record<string, number>
  /** By instance id. */
  instances: Record<string, Playtime>
  /** Oldest first. */
  sessions: PlaySession[]
  /**
   * The running game. `seenAt` is when it was last seen running, and `playedMs` how long it had run by then.
   * They are stored separately, because the clock may be changed in between.
   */
  open: { instanceId: string; startedAt: number; seenAt: number; playedMs: number } | null
  peaks: Record<PeakKey, number>
  /** When each badge was earned, by its id. */
  unlocked: Record<string, number>
  /** Ids of badges that no page has shown yet. */
  unseen: string[]
}

const DEFAULTS: StatsFile = {
  version: 1,
  firstSeen: 0,
  launches: 0,
  lastLaunchAt: 0,
  totalPlaytimeMs: 0,
  bestStreak: 0,
  lateSessions: 0,
  earlySessions: 0,
  longSessions: 0,
  days: {},
  instances: {},
  sessions: [],
  open: null,
  peaks: { mods: 0 },
  unlocked: {},
  unseen: [],
}

const DAY_MS = 86_400_000
/** Shorter sessions don't count. */
const MIN_SESSION_MS = 2000
const LONG_SESSION_MS = 4 * 3_600_000
/** If the launcher is killed, at most this much play time is lost. */
const NOTE_MS = 30_000
const SESSIONS_KEPT = 200
const SESSIONS_SHOWN = 20
const DAYS_SHOWN = 30

const log = logger.scope('stats')
const listeners = new Listeners<StatsEvent>('stats')
let store: JsonStore<StatsFile> | undefined
let sources: () => StatsSources = () => ({})
let sourcesFailed = false
let evaluating = false
let noting: NodeJS.Timeout | undefined
/** When the open session began, by a clock that can't be changed. Undefined if its game isn't running. */
let startedTick: number | undefined

export const on = listeners.add

export function init(): JsonStore<StatsFile> {
  if (store) return store
  const opened = new JsonStore<StatsFile>({
    file: paths.files.stats,
    defaults: DEFAULTS,
    // A damaged session would keep the first page from opening.
    clean: document => ({ ...document, sessions: document.sessions.filter(isSession) }),
    onCorrupt: (backup, error) =>
      log.warn('The statistics could not be read and were reset', { reason: error.message, backup }),
  })
  opened.load()
  store = opened
  if (!opened.data.firstSeen) opened.patch({ firstSeen: Date.now() })
  return opened
}

/** Sets where the numbers of other services come from. */
export function setSources(provider: () => StatsSources): true {
  sources = typeof provider === 'function' ? provider : () => ({})
  sourcesFailed = false
  return true
}

/** Begins a session when the game has started. */
export function startSession(instanceId: string): OpenSession {
  if (data().open) endSession('signal')
  const now = Date.now()
  const hour = new Date(now).getHours()
  const today = dayOf(now)
  const before = streak().current
  const { launches, lateSessions, earlySessions, days, instances, unlocked } = data()
  startedTick = performance.now()
  opened().patch({
    open: { instanceId, startedAt: now, seenAt: now, playedMs: 0 },
    launches: launches + 1,
    lastLaunchAt: now,
    lateSessions: lateSessions + Number(hour < 4),
    earlySessions: earlySessions + Number(hour >= 4 && hour < 7),
    days: { [today]: days[today] ?? 0 },
    instances: { [instanceId]: { ...playtimeOf(instances, instanceId), lastPlayed: now } },
  })
  const seasonal = BADGES.filter(badge => isInSeason(badge, now) && !unlocked[badge.id])
  unlock(seasonal.map(({ id }) => id))
  noting ??= setInterval(noteSession, NOTE_MS).unref()
  listeners.emit({ type: 'session-start', at: now, instanceId })
  const grown = streak()
  if (grown.current > before) listeners.emit({ type: 'streak', streak: grown, increased: true })
  return { instanceId, startedAt: now, runningMs: 0 }
}

/** Continues the session of a game that an earlier launcher has started. */
export function continueSession(): void {
  const { open } = data()
  if (!open) return
  // The game wasn't observed meanwhile, but it can't have run for longer than the computer.
  const unseenMs = Math.min(Math.max(0, Date.now() - open.seenAt), uptime() * 1000)
  startedTick = performance.now() - playedMs() - unseenMs
  noteSession()
  noting ??= setInterval(noteSession, NOTE_MS).unref()
}

/** Ends the open session and counts it; null if there is none. */
export function endSession(reason: SessionEndReason): PlaySession | null {
  const { open } = data()
  if (!open) return null
  const { instanceId, startedAt } = open
  // If the launcher was killed, the session ends when its game was last seen.
  const endedAt = noting ? Date.now() : open.seenAt
  const ms = playedMs()
  clearInterval(noting)
  noting = undefined
  startedTick = undefined
  const session: PlaySession = { instanceId, startedAt, endedAt, ms, reason }
  if (ms < MIN_SESSION_MS) opened().patch({ open: null })
  else count(session)
  const badges = ms < MIN_SESSION_MS ? { list: badgeList(), newly: [] } : evaluate()
  listeners.emit({ type: 'session-end', session, badges })
  return session
}

export function summary(): StatsSummary {
  evaluate()
  const { firstSeen, launches, lastLaunchAt, totalPlaytimeMs, days, instances, sessions, open } = data()
  const now = Date.now()
  const today = dayOf(now)
  const week = daysBefore(today, 6)
  return {
    firstSeen,
    daysSinceInstall: daysSince(firstSeen),
    launches,
    lastLaunchAt,
    totalPlaytimeMs,
    todayMs: days[today] ?? 0,
    weekMs: Object.entries(days).reduce(
      (sum, [day, ms]) => (day >= week && day <= today ? sum + ms : sum),
      0,
    ),
    streak: streak(),
    recentDays: Object.entries(days)
      .map(([day, ms]) => ({ day, ms }))
      .sort((one, other) => (one.day < other.day ? -1 : 1))
      .slice(-DAYS_SHOWN),
    sessions: sessions.slice(-SESSIONS_SHOWN).reverse(),
    instances: Object.entries(instances).map(([instanceId, playtime]) => ({ instanceId, ...playtime })),
    session: open && {
      instanceId: open.instanceId,
      startedAt: open.startedAt,
      runningMs: playedMs(),
    },
    badges: badgeList(),
    version: data().version,
    instanceId: null,
  }
}

export function badgeList(): BadgeRow[] {
  const { unlocked, unseen } = data()
  return badgeRows(facts(), { at: unlocked, unseen }, Date.now())
}

/**
 * Unlocks every badge whose goal has been reached. Some are earned by time alone, so the launcher's first summary may
 * already bring one.
 */
export function evaluate(): BadgeUpdate {
  // A listener may ask for the summary, which calls this function again.
  if (evaluating) return { list: badgeList(), newly: [] }
  evaluating = true
  try {
    const now = facts()
    const { current } = streak()
    if (current > data().bestStreak) opened().patch({ bestStreak: current })
    return unlock(
      BADGES.filter(badge => !data().unlocked[badge.id] && isEarned(badge, now)).map(({ id }) => id),
    )
  } finally {
    evaluating = false
  }
}

/** The badges earned since the last call. */
export function takeUnlocks(): BadgeRow[] {
  const { unseen } = data()
  if (unseen.length === 0) return []
  const rows = badgeList().filter(({ id }) => unseen.includes(id))
  opened().patch({ unseen: [] })
  return rows
}

/** Deletes everything except the first day. A running game continues to be counted. */
export function reset(): StatsSummary {
  const { firstSeen, open } = data()
  opened().replace({ firstSeen, open })
  listeners.emit({ type: 'reset' })
  return summary()
}

/** Stores a value if it is the highest so far. */
export function recordPeak(key: PeakKey, value: number): number {
  const peak = data().peaks[key]
  if (!(value > peak)) return peak
  opened().patch({ peaks: { [key]: value } })
  return value
}

export function playtimeFor(id: string): Playtime {
  return playtimeOf(data().instances, id)
}

function opened(): JsonStore<StatsFile> {
  if (!store) throw new Error('The statistics are not open yet.')
  return store
}

function data(): StatsFile {
  return opened().data
}

function isSession(value: unknown): boolean {
  if (!isPlainObject(value)) return false
  return typeof value.instanceId === 'string' && Number.isFinite(value.startedAt) && Number.isFinite(value.ms)
}

function count(session: PlaySession): void {
  const { instanceId, startedAt, ms } = session
  const { totalPlaytimeMs, longSessions, days, instances, sessions } = data()
  const day = dayOf(startedAt)
  const { playtimeMs, launches, lastPlayed } = playtimeOf(instances, instanceId)
  opened().patch({
    open: null,
    totalPlaytimeMs: totalPlaytimeMs + ms,
    longSessions: longSessions + Number(ms >= LONG_SESSION_MS),
    days: { [day]: (days[day] ?? 0) + ms },
    instances: { [instanceId]: { playtimeMs: playtimeMs + ms, launches: launches + 1, lastPlayed } },
    sessions: [...sessions, session].slice(-SESSIONS_KEPT),
  })
}

/** Saves how long the open session has lasted, in case that the launcher ends before its game. */
export function noteSession(): void {
  if (data().open) opened().patch({ open: { seenAt: Date.now(), playedMs: playedMs() } })
}

/** Play time of the open session. */
function playedMs(): number {
  return Math.round(
    startedTick === undefined ? Number(data().open?.playedMs) || 0 : performance.now() - startedTick,
  )
}

function unlock(ids: readonly string[]): BadgeUpdate {
  if (ids.length === 0) return { list: badgeList(), newly: [] }
  const now = Date.now()
  opened().patch({
    unlocked: Object.fromEntries(ids.map(id => [id, now])),
    unseen: [...data().unseen, ...ids],
  })
  const list = badgeList()
  const newly = list.filter(({ id }) => ids.includes(id))
  for (const badge of newly) listeners.emit({ type: 'badge', badge, all: list })
  return { list, newly }
}

function facts(): Facts {
  const {
    totalPlaytimeMs,
    bestStreak,
    firstSeen,
    launches,
    lateSessions,
    earlySessions,
    longSessions,
    peaks,
  } = data()
  const { instances = 0, servers = 0, scans = 0, mods = 0 } = counts()
  return {
    totalPlaytimeMs,
    bestStreak: Math.max(bestStreak, streak().current),
    daysSinceInstall: daysSince(firstSeen),
    launches,
    instances,
    mods: Math.max(mods, peaks.mods),
    servers,
    scans,
    lateSessions,
    earlySessions,
    longSessions,
  }
}

function counts(): StatsSources {
  try {
    return sources()
  } catch (error) {
    if (!sourcesFailed) log.warn(`Some counts are missing from the statistics: ${messageOf(error)}`)
    sourcesFailed = true
    return {}
  }
}

function streak(): Streak {
  const today = dayOf(Date.now())
  // Days in the future come from a clock that was wrong.
  const played = Object.keys(data().days).filter(day => day <= today)
  const current = daysInARow(new Set(played), today)
  return { current, best: Math.max(data().bestStreak, current), lastDay: played.sort().at(-1) ?? null }
}

function daysSince(time: number): number {
  return Math.max(0, Math.floor((Date.now() - time) / DAY_MS))
}

function playtimeOf(instances: StatsFile['instances'], id: string): Playtime {
  const known = Object.hasOwn(instances, id) ? instances[id] : undefined
  return known ?? { playtimeMs: 0, launches: 0, lastPlayed: 0 }
}
