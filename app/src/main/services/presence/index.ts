/** Shows the player's activity in Discord on this computer, if they want that. */
import type { GamePresence, PresenceContext, PresenceStatus } from '../../../shared/records/discord.js'
import { messageOf } from '../../util/errors.js'
import { Listeners } from '../../util/listeners.js'
import { logger } from '../../util/logger.js'
import * as discord from '../discord.js'
import * as instances from '../instances.js'
import * as settings from '../settings.js'
import { gameActivity, pageActivity } from './activities.js'
import { Connection, endpoints } from './connection.js'

const HEARTBEAT_MS = 15_000
/**
 * How many attempts to connect are skipped at most after failures. Players don't start Discord every few
 * seconds.
 */
const MAX_SKIPPED = 8
const CLOSE_MS = 500

const log = logger.scope('presence')
const listeners = new Listeners<PresenceStatus>('presence')
let connection: Connection | undefined
let connecting: Promise<void> | undefined
/**
 * Tells how the last finished attempt went. It stays true when a connection closes, until a new
 * attempt fails on all endpoints.
 */
let hasDiscord = false
let heartbeat: NodeJS.Timeout | undefined
let failures = 0
let skipped = 0
let page: { id: string; context: PresenceContext } | undefined
let game: GamePresence | undefined
/**
 * What `wanted` returned at the last successful send; null without a connection.
 */
let showing: string | null = null

export const on = listeners.add

export function init(): { status: PresenceStatus } {
  // Repeated calls keep the one timer. It must be set before connecting, since `connect` drops a
  // new connection if there is no heartbeat.
  heartbeat ??= setInterval(beat, HEARTBEAT_MS).unref()
  void open()
  return { status: status() }
}

export function status(): PresenceStatus {
  return {
    enabled: isOn(),
    configured: discord.clientId() !== '',
    connected: connection !== undefined,
    connecting: connecting !== undefined,
    hasDiscord,
    showing,
    wanted: wanted(),
  }
}

/** While a game is running, the page is only remembered. */
export function setPage(id: string, context: PresenceContext = {}): PresenceStatus {
  // Remembered even while the feature is off or Discord is away; `connect` shows it later.
  page = { id, context }
  if (isOn()) show()
  return status()
}

/** Call it when the window has closed. */
export function leavePage(): void {
  page = undefined
  if (isOn()) show()
}

export function setGame(next: GamePresence | { running: false }): PresenceStatus {
  game = 'running' in next ? undefined : next
  if (isOn()) show()
  return status()
}

/** Call it when the setting or the application id has changed. */
export function reconfigure(): PresenceStatus {
  failures = 0
  skipped = 0
  // `disconnect` clears the connection before its first wait, so the status returned below already
  // reports none. `open` must come after it, as it does nothing while a connection exists.
  void disconnect().then(open)
  return status()
}

export async function shutdown(): Promise<void> {
  // Clearing the heartbeat also makes `connect` close a connection that is still being opened.
  clearInterval(heartbeat)
  heartbeat = undefined
  await disconnect()
}

/** The automatic check of a build must not show up on Discord. */
function isOn(): boolean {
  return (
    settings.all().general.discordRichPresence && discord.clientId() !== '' && process.env.PELTO_SMOKE !== '1'
  )
}

function wanted(): string | null {
  if (game) return 'game'
  return page ? `page:${page.id}` : null
}

/**
 * Pings, or tries to connect with growing pauses. After 1 failure one beat is skipped and the next
 * attempt comes after 30 seconds; from 8 failures on, eight are skipped, which makes 135 seconds.
 */
function beat(): void {
  if (connection) connection.ping()
  else if (skipped < Math.min(failures, MAX_SKIPPED)) skipped += 1
  else {
    skipped = 0
    void open()
  }
}

function open(): Promise<void> {
  if (!isOn() || connection) return Promise.resolve()
  // Callers share one attempt. `connecting` is cleared before the status is emitted, so listeners
  // see the final state.
  connecting ??= connect().finally(() => {
    connecting = undefined
    listeners.emit(status())
  })
  return connecting
}

async function connect(): Promise<void> {
  const clientId = discord.clientId()
  for (const endpoint of endpoints()) {
    const opened = await Connection.open(endpoint, clientId)
    // Nobody listening, a refusal and a timeout all lead to the next endpoint.
    if (!opened) continue
    hasDiscord = true
    // The feature may have been switched off, or the id changed, while connecting.
    if (!isOn() || !heartbeat || discord.clientId() !== clientId) {
      await opened.close()
      return
    }
    failures = 0
    connection = opened
    opened.onClose = () => {
      // `disconnect` clears the variable first, so a deliberate close ends here, and a late close
      // can't remove a newer connection.
      if (connection !== opened) return
      connection = undefined
      showing = null
      listeners.emit(status())
    }
    log.info('Connected with Discord')
    show()
    return
  }
  hasDiscord = false
  failures += 1
}

function show(): void {
  if (!connection) return
  const next = wanted()
  try {
    if (game) connection.setActivity(gameActivity(game))
    else connection.setActivity(page ? pageActivity(page.id, { ...known(), ...page.context }) : null)
    // Reached only if nothing was thrown, so a failed send leaves the former value.
    showing = next
  } catch (error) {
    log.warn(`The activity could not be sent to Discord: ${messageOf(error)}`)
  }
}

/**
 * Defaults from the selected instance; the page's own context overrides them in `show`.
 */
function known(): PresenceContext {
  const selected = instances.selected()
  return {
    modCount: selected?.modCount ?? 0,
    ...(selected?.version && { version: selected.version }),
  }
}

async function disconnect(): Promise<void> {
  const last = connection
  connection = undefined
  showing = null
  if (!last) return
  last.setActivity(null)
  // Waits for the last message to go out, but no longer than 500 ms, so a socket that hangs can't
  // hold up `shutdown`.
  await Promise.race([last.close(), new Promise(resolve => setTimeout(resolve, CLOSE_MS).unref())])
}
