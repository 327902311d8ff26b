/** Sorts the saved servers into groups, one for each server, and counts them. Builds no elements. */
import type { PingResult, ServerView } from '../../../../shared/records/servers.js'
import { formatCount, groupBy } from '../../core/dom.js'

/**
 * Covers the fixed groups only. Tag groups have ids such as 'tag:pvp', which is why
 * `ServerGroup.id` is a plain string.
 */
export type GroupId = (typeof GROUP_ORDER)[number]

export interface ServerGroup {
  id: string
  label: string
  icon: string
  tone: string
  /** One line about the whole group. */
  hint: string
  servers: ServerView[]
  /**
   * Keyed by server id. These are the results the grouping used, so outdated ones are already
   * null.
   */
  pings: Record<string, PingResult | null>
  players: number
}

export interface ServerStats {
  saved: number
  /** Servers with a result, whatever it is. */
  pinged: number
  online: number
  /**
   * Counts servers without a valid result too, so `online` and `offline` always add up to `saved`.
   */
  offline: number
  players: number
  favourites: number
  /** In ms. Null if no server reported one. */
  avgLatency: number | null
  /**
   * Lists the tags that may form a group, even if their servers all went to another one.
   */
  tags: string[]
}

/**
 * Needn't hold every server: for a missing one, the ping in the server's own record is used.
 */
export type Pings = Readonly<Record<string, PingResult | null | undefined>> | null

interface Entry {
  server: ServerView
  ping: PingResult | null
  group: string
}

/**
 * Also the order in which the groups are returned. Tag groups follow after the last of these.
 */
export const GROUP_ORDER = ['favourites', 'busy', 'recent', 'quiet', 'offline'] as const
/**
 * Typed by `GroupId`, so a new id in `GROUP_ORDER` doesn't compile until it has an entry here.
 */
export const GROUP_META: Readonly<Record<GroupId, Pick<ServerGroup, 'label' | 'icon' | 'tone'>>> = {
  favourites: { label: 'Favourites', icon: 'star', tone: 'accent' },
  busy: { label: 'Players online', icon: 'flame', tone: 'ok' },
  recent: { label: 'Played recently', icon: 'clock', tone: 'none' },
  quiet: { label: 'Quiet', icon: 'moon', tone: 'none' },
  offline: { label: 'Not reached', icon: 'unlink', tone: 'none' },
}
/** Older results say nothing about a server any more. */
const PING_VALID_MS = 5 * 60_000
export const RECENT_WINDOW_MS = 14 * 24 * 60 * 60 * 1000
/** Prefix of a tag in the id of its group. */
const TAG_PREFIX = 'tag:'

/** Groups without servers are left out. If `tagOrder` is given, only its tags have groups; otherwise all tags do. */
export function categoriseServers(
  servers: readonly ServerView[] = [],
  pings: Pings = {},
  { now = Date.now(), tagOrder = [] }: { now?: number; tagOrder?: readonly string[] } = {},
): { groups: ServerGroup[]; stats: ServerStats } {
  // Tag groups follow the order of `tagOrder`, or else the order in which the tags first appear
  // among the servers.
  const tags = clean(tagOrder.length > 0 ? tagOrder : servers.flatMap(server => server.tags))
  const entries = servers.map((server): Entry => {
    // A result in `pings` goes before the one in the record, and null there counts as missing. The
    // age check comes last, so it applies to both.
    const ping = unlessOld(pings?.[server.id] ?? server.ping, now)
    return { server, ping, group: groupOf(server, ping, tags, now) }
  })
  const members = groupBy(entries, entry => entry.group)
  // Goes through the ids and not through the members, so the order of the groups doesn't depend on
  // the order of the servers. An id without members gives an empty array, which disappears.
  const groups = [...GROUP_ORDER, ...tags.map(tag => TAG_PREFIX + tag)].flatMap(id => {
    const found = members.get(id)
    return found ? [toGroup(id, found.sort(compare))] : []
  })

  const reachable = entries.filter(entry => isReachable(entry.ping))
  // Only online answers give a latency. For 40 and 85 the mean is 62.5, which is rounded to 63.
  const latencies = reachable.flatMap(({ ping }) => (ping?.online ? [ping.latencyMs] : []))
  return {
    groups,
    stats: {
      saved: entries.length,
      pinged: entries.filter(({ ping }) => ping).length,
      online: reachable.length,
      offline: entries.length - reachable.length,
      players: playersOf(entries),
      favourites: servers.filter(({ favourite }) => favourite).length,
      avgLatency: latencies.length > 0 ? Math.round(sum(latencies) / latencies.length) : null,
      tags,
    },
  }
}

/** Null if there is no result, or only an old one. */
export function unlessOld(ping: PingResult | null | undefined, now = Date.now()): PingResult | null {
  // A result exactly five minutes old still counts. The negated test also keeps one without a
  // usable `checkedAt`, since a comparison with NaN is false.
  return ping && !(now - ping.checkedAt > PING_VALID_MS) ? ping : null
}

export function isReachable(ping: PingResult | null | undefined): boolean {
  // Any result counts as reachable unless its `online` is exactly false; no result never does.
  return Boolean(ping) && ping?.online !== false
}

export function playerCount(ping: PingResult | null | undefined): number {
  const count = Number(ping?.players?.online)
  return Number.isFinite(count) ? count : 0
}

/**
 * The first rule that fits wins, so each server is in exactly one group. A favourite tagged 'pvp'
 * with ten players on it appears under 'favourites' only.
 */
function groupOf(server: ServerView, ping: PingResult | null, tags: readonly string[], now: number): string {
  if (server.favourite) return 'favourites'
  // The server's own order decides: with the tags b, a and groups for a and b, it goes to b.
  const tag = clean(server.tags).find(own => tags.includes(own))
  if (tag !== undefined) return TAG_PREFIX + tag
  if (isReachable(ping) && playerCount(ping) > 0) return 'busy'
  if (server.lastPlayed && now - server.lastPlayed < RECENT_WINDOW_MS) return 'recent'
  return isReachable(ping) ? 'quiet' : 'offline'
}

/** The fullest server first, then the one that was played last. */
function compare(a: Entry, b: Entry): number {
  // Each further comparison counts only if the one before gives 0, so the name decides between
  // servers with equal players and dates.
  return (
    playerCount(b.ping) - playerCount(a.ping) ||
    (b.server.lastPlayed || 0) - (a.server.lastPlayed || 0) ||
    a.server.name.localeCompare(b.server.name)
  )
}

function toGroup(id: string, entries: readonly Entry[]): ServerGroup {
  // The prefix keeps a tag called 'busy' apart from the fixed group, since its id is 'tag:busy'.
  const fixed = GROUP_ORDER.find(known => known === id)
  const meta = fixed
    ? GROUP_META[fixed]
    : { label: `#${id.slice(TAG_PREFIX.length)}`, icon: 'filter', tone: 'none' }
  return {
    id,
    ...meta,
    hint: hintFor(id, entries),
    servers: entries.map(({ server }) => server),
    pings: Object.fromEntries(entries.map(({ server, ping }) => [server.id, ping])),
    players: playersOf(entries),
  }
}

function hintFor(id: string, entries: readonly Entry[]): string {
  const servers = formatCount(entries.length, 'server')
  const reachable = entries.filter(({ ping }) => isReachable(ping)).length
  switch (id) {
    case 'favourites':
      return `${servers}, ${entries.some(({ ping }) => ping) ? `${reachable} online` : 'not pinged yet'}`
    case 'busy':
      return `${formatCount(playersOf(entries), 'player')} on ${servers}`
    case 'recent':
      // Reachable servers with players were already taken by 'busy', so the ones left here are
      // empty.
      return reachable > 0 ? 'Nobody online right now' : whileUnreached(entries)
    case 'quiet':
      return 'Online, nobody playing'
    case 'offline':
      return whileUnreached(entries)
    default:
      return `${servers} tagged #${id.slice(TAG_PREFIX.length)}`
  }
}

function whileUnreached(entries: readonly Entry[]): string {
  return entries.some(({ ping }) => ping) ? 'Ping them to try again' : 'Ping them to see who is on'
}

function clean(tags: readonly string[] | undefined): string[] {
  // Trims before removing duplicates, so ' pvp', 'pvp' and a blank tag leave just 'pvp'. The first
  // occurrence sets the place.
  return [...new Set((tags ?? []).map(tag => String(tag ?? '').trim()).filter(Boolean))]
}

function playersOf(entries: readonly Entry[]): number {
  return sum(entries.map(({ ping }) => playerCount(ping)))
}

function sum(numbers: readonly number[]): number {
  return numbers.reduce((total, number) => total + number, 0)
}
