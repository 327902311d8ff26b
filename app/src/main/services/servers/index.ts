/** The player's saved servers, their latest pings, and the search for new ones. */
import type {
  AdHocPing,
  PingResult,
  QuickConnectResult,
  ServerEntry,
  ServerEvent,
  ServerPatch,
  ServerView,
} from '../../../shared/records/servers.js'
import { addressOf, type ServerAddress } from '../../../shared/server-address.js'
import { Listeners } from '../../util/listeners.js'
import { logger } from '../../util/logger.js'
import { mapLimit } from '../../util/pool.js'
import * as instances from '../instances.js'
import { ping } from '../minecraft/servers/ping.js'
import * as saved from './saved.js'

export { SEED_DIRECTORY, search } from './directory.js'
export { add, cleanTags, find, MAX_TAGS, touchRecent } from './saved.js'

const PINGS_AT_ONCE = 6
/** A new server is shown this soon, whether it has answered or not. */
const FIRST_PING_MS = 1500

const log = logger.scope('servers')
const listeners = new Listeners<ServerEvent>('servers')
const changes = new Listeners<void>('servers')
/** The latest answers, by a saved server's id or by `host:port`. */
const answers = new Map<string, PingResult>()
/** Pings under way, by `host:port`: whoever asks meanwhile gets the same answer. */
const pending = new Map<string, Promise<PingResult>>()

/** Tells of every ping. */
export const on = listeners.add
/** Tells when servers were added, changed or removed. */
export const onChange = changes.add

export function init(): void {
  saved.init().on('change', () => changes.emit())
}

/** Of the saved ones. */
export function counts(): { count: number; favourites: number } {
  const servers = saved.entries()
  return { count: servers.length, favourites: servers.filter(({ favourite }) => favourite).length }
}

// ---------------------------------------------------------------- the list

/** Each with what is known of it. */
export function list(): ServerView[] {
  return saved.entries().map(viewOf)
}

export function update(id: string, patch: ServerPatch): ServerView {
  const before = saved.require(id)
  const server = saved.update(id, patch)
  // What another server answered says nothing about this one.
  if (server.host !== before.host || server.port !== before.port) {
    answers.delete(id)
    listeners.emit({ type: 'server', serverId: id, server: viewOf(server) })
  }
  return viewOf(server)
}

export function remove(id: string): { removed: string } {
  saved.remove(id)
  answers.delete(id)
  return { removed: id }
}

/** Lets the selected instance join a server from its next start on. */
export function quickConnect(id: string): QuickConnectResult {
  const { host, port } = saved.require(id)
  const instance = instances.selected()
  if (!instance) throw new Error('No instance is selected. Create one first.')
  const address = addressOf({ host, port })
  instances.update(instance.id, { autoConnect: address })
  saved.touchRecent(id)
  log.info(`${instance.name} joins ${address} at its next start`)
  return { address, server: viewOf(saved.require(id)), instanceId: instance.id }
}

// ---------------------------------------------------------------- pings

export async function pingOne(id: string): Promise<ServerView> {
  const server = saved.require(id)
  const result = await ask(server)
  keep(server, result)
  return { ...server, ping: result }
}

/** As `pingOne`, but a server that takes its time is told of later. */
export async function pingNew(server: ServerEntry): Promise<ServerView> {
  let timer: NodeJS.Timeout | undefined
  const late = new Promise<ServerView>(resolve => {
    timer = setTimeout(() => resolve({ ...server, ping: null }), FIRST_PING_MS)
  })
  try {
    return await Promise.race([pingOne(server.id), late])
  } catch {
    return { ...server, ping: null }
  } finally {
    clearTimeout(timer)
  }
}

/** Any address, saved or not. A text is read as the player types it. */
export async function pingAdHoc(target: string | { host: string; port?: number }): Promise<AdHocPing> {
  const { host, port } = saved.readAddress(typeof target === 'string' ? { address: target } : target)
  const key = keyOf({ host, port })
  const result = await ask({ host, port })
  answers.set(key, result)
  listeners.emit({ type: 'address', adHoc: key, server: { id: key, name: key, host, port, ping: result } })
  const exists = saved.entries().some(server => server.host === host && server.port === port)
  return { host, port, key, ping: result, exists }
}

/** Tells of each answer as it comes, and of all once the last one is there. */
export async function pingAll(): Promise<ServerView[]> {
  // Those that did not answer last time may take long again: the others don't wait behind them.
  const isDown = ({ id }: ServerEntry) => Number(answers.get(id)?.online === false)
  const order = saved.entries().toSorted((a, b) => isDown(a) - isDown(b))
  await mapLimit(order, PINGS_AT_ONCE, async server => keep(server, await ask(server)))
  const views = list()
  listeners.emit({ type: 'all', servers: views, at: Date.now() })
  return views
}

export function cachedPings(): Record<string, PingResult> {
  return Object.fromEntries(answers)
}

function ask(server: ServerAddress): Promise<PingResult> {
  const key = keyOf(server)
  const asked = pending.get(key) ?? ping(server).finally(() => pending.delete(key))
  pending.set(key, asked)
  return asked
}

/** Unless the player has removed the server meanwhile, or given it another address. */
function keep({ id, host, port }: ServerEntry, result: PingResult): void {
  const server = saved.find(id)
  if (server?.host !== host || server.port !== port) return
  answers.set(id, result)
  listeners.emit({ type: 'server', serverId: id, server: viewOf(server) })
}

function viewOf(server: ServerEntry): ServerView {
  return { ...server, ping: answers.get(server.id) ?? null }
}

function keyOf({ host, port }: ServerAddress): string {
  return `${host}:${port}`
}
