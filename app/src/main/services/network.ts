import { networkInterfaces } from 'node:os'
import { MOJANG } from '../../shared/constants.js'
import type { NetStatus } from '../../shared/records/network.js'
import { messageOf } from '../util/errors.js'
import { dropConnections, HttpError, request } from '../util/http/index.js'
import { Listeners } from '../util/listeners.js'
import { logger } from '../util/logger.js'

/** The first address a launch needs: when it answers, in whatever way, the game's files can be had. */
export const PROBE_URL = MOJANG.versionManifest
/** Between probes while the network is up. */
export const POLL_MS = 45_000
const OFFLINE_POLL_MS = 5_000
const PROBE_MS = 4_000
const FIRST_PROBE_MS = 1_500
/** Between two looks at the computer's own addresses. */
const LOOK_MS = 5_000

const log = logger.scope('network')
const listeners = new Listeners<NetStatus>('network')
let current: NetStatus = { online: true, checkedAt: 0, since: Date.now(), latencyMs: null }
let running: Promise<NetStatus> | undefined
let timer: NodeJS.Timeout | undefined
let watch: NodeJS.Timeout | undefined
let addresses = ownAddresses()
let stopped = false

/** Starts to watch the network. */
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

/** After a sleep, or in another network: no connection from before works any more. */
export function reconnect(): Promise<NetStatus> {
  dropConnections()
  return check()
}

/** Tells of every change between online and offline. */
export const on = listeners.add

export function status(): NetStatus {
  return { ...current }
}

/** Probes now, or joins the probe under way. Never fails. */
export async function check(): Promise<NetStatus> {
  running ??= probe().finally(() => {
    running = undefined
  })
  return { ...(await running) }
}

async function probe(): Promise<NetStatus> {
  const start = Date.now()
  const online = await isReachable()
  const checkedAt = Date.now()
  const latencyMs = online ? checkedAt - start : null
  const changed = online !== current.online
  current = { online, checkedAt, since: changed ? checkedAt : current.since, latencyMs }
  if (changed) {
    log.info(online ? 'The network is back' : 'The network is gone')
    listeners.emit(current)
  }
  return current
}

async function isReachable(): Promise<boolean> {
  try {
    const reply = await request(PROBE_URL, { method: 'HEAD', timeout: PROBE_MS, retries: 0 })
    // There is nothing in it, but an unread reply keeps its connection open.
    await reply.text()
    return true
  } catch (error) {
    if (error instanceof HttpError && error.status) return true
    // Only the first of many, or an evening without a network would push everything else out of the log.
    if (current.online) log.warn('The network probe got no answer', { reason: messageOf(error) })
    return false
  }
}

/** The system doesn't tell when the computer joins or leaves a network. */
function lookForChange(): void {
  const before = addresses
  addresses = ownAddresses()
  if (before.some(address => !addresses.includes(address))) void reconnect()
  else if (addresses.length > before.length) void check()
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
