import { networkInterfaces } from 'node:os'
import { setTimeout as sleep } from 'node:timers/promises'
import { system } from '../../platform/index.js'
import { MODRINTH, MOJANG } from '../../shared/constants.js'
import type { NetStatus } from '../../shared/records/network.js'
import { messageOf } from '../util/errors.js'
import { dropConnections, HttpError, hasArrivedSince, sleep as pause, request } from '../util/http/index.js'
import { Listeners } from '../util/listeners.js'
import { logger } from '../util/logger.js'
import * as settings from './settings.js'

/** The first address that a launch needs. */
export const PROBE_URL = MOJANG.versionManifest
/** Asked if the first address doesn't answer soon: only then is the computer offline, and not just that server. */
export const OTHER_PROBE_URL = MODRINTH.api
const OTHER_AFTER_MS = 2_000
/** Time between probes while the network is up. */
export const POLL_MS = 45_000
const OFFLINE_POLL_MS = 5_000
/** How long a probe waits for an answer: at least this long, and longer if earlier answers were slow. */
const PROBE_MS = 4_000
const SLOW_PROBE_MS = 15_000
const USUAL_DELAYS = 4
const FIRST_PROBE_MS = 1_500
/** How often to look whether the computer's own addresses have changed. */
const LOOK_MS = 5_000
const METERED_LOOK_MS = 10_000
/** After this time without data, a lost address is taken for the one that was in use. */
const SETTLE_MS = 3_000

const log = logger.scope('network')
const listeners = new Listeners<NetStatus>('network')
let current: NetStatus = { online: true, checkedAt: 0, since: Date.now(), latencyMs: null }
let running: Promise<NetStatus> | undefined
let timer: NodeJS.Timeout | undefined
let watch: NodeJS.Timeout | undefined
let addresses = ownAddresses()
let stopped = false
let patience = SLOW_PROBE_MS

/** Begins to watch the network. */
export function init(): NetStatus {
  stopped = false
  schedule(FIRST_PROBE_MS)
  clearInterval(watch)
  watch = setInterval(lookForChange, LOOK_MS).unref()
  return status()
}

export function shutdown(): void {
  stopped = true
  clearTimeout(timer)
  clearInterval(watch)
}

/** Call it after sleep, or in another network: connections from before no longer work. */
export function reconnect(): Promise<NetStatus> {
  dropConnections()
  return check()
}

/** Subscribes to every change between online and offline. */
export const on = listeners.add

export function status(): NetStatus {
  return { ...current }
}

/** Probes now, or waits for the probe in progress. Never rejects. */
export async function check(): Promise<NetStatus> {
  running ??= probe().finally(() => {
    running = undefined
  })
  return { ...(await running) }
}

/** Waits as long as the connection is metered, if the player wants no large downloads then. */
export async function untilUnmetered(tell: (label: string) => void, signal?: AbortSignal): Promise<void> {
  while (settings.all().downloads.pauseOnMetered && (await system.isMetered())) {
    tell('Waiting for a connection that isn’t metered')
    await pause(METERED_LOOK_MS, signal)
  }
}

async function probe(): Promise<NetStatus> {
  const start = performance.now()
  const answer = isReachable()
  const inTime = await Promise.race([answer, sleep(patience, undefined, { ref: false })])
  if (inTime !== undefined) return note(inTime || hasArrivedSince(start), inTime ? start : undefined)
  void answer.then(isLate => isLate && note(true, start))
  // On a line that a download fills, the answer can take very long.
  return note(hasArrivedSince(start))
}

/** `start` is the time of the question, if there was an answer. */
function note(online: boolean, start?: number): NetStatus {
  const checkedAt = Date.now()
  const latencyMs = start === undefined ? null : Math.round(performance.now() - start)
  if (latencyMs !== null) patience = Math.min(Math.max(latencyMs * USUAL_DELAYS, PROBE_MS), SLOW_PROBE_MS)
  const changed = online !== current.online
  current = { online, checkedAt, since: changed ? checkedAt : current.since, latencyMs }
  if (changed) {
    log.info(online ? 'The network is back' : 'The network is down')
    listeners.emit(current)
  }
  return current
}

async function isReachable(): Promise<boolean> {
  const first = answers(PROBE_URL)
  if (await Promise.race([first, sleep(OTHER_AFTER_MS, false, { ref: false })])) return true
  const other = answers(OTHER_PROBE_URL)
  return (await Promise.race([first, other])) || (await first) || other
}

/** Whatever the server says, it can be reached. */
async function answers(address: string): Promise<boolean> {
  try {
    const reply = await request(address, { method: 'HEAD', timeout: SLOW_PROBE_MS, retries: 0 })
    // The reply is empty, but unless it is read, its connection stays open.
    await reply.text()
    return true
  } catch (error) {
    if (error instanceof HttpError && error.status) return true
    // Logs only the first failures of many, or an evening offline would push everything else out of the log.
    if (current.online) log.warn('The network probe got no answer', { reason: messageOf(error) })
    return false
  }
}

/** Finds out whether the computer has joined or left a network. The system doesn't report that. */
function lookForChange(): void {
  const before = addresses
  addresses = ownAddresses()
  if (before.some(address => !addresses.includes(address))) {
    const lostAt = performance.now()
    // It may have been that of a VPN or a container, while downloads go on over another.
    setTimeout(() => void (hasArrivedSince(lostAt) ? check() : reconnect()), SETTLE_MS).unref()
  } else if (addresses.length > before.length) void check()
}

function ownAddresses(): string[] {
  return Object.values(networkInterfaces()).flatMap(list => list?.map(({ address }) => address) ?? [])
}

function schedule(delay: number): void {
  clearTimeout(timer)
  if (stopped) return
  timer = setTimeout(async () => {
    const { online } = await check()
    schedule(online ? POLL_MS : OFFLINE_POLL_MS)
  }, delay).unref()
}
