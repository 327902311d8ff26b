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
import { addressOf, parseAddress, type ServerAddress } from '../../../shared/server-address.js'
import { Listeners } from '../../util/listeners.js'
import { logger } from '../../util/logger.js'
import { mapLimit } from '../../util/pool.js'
import * as instances from '../instances.js'
import { ping } from '../minecraft/servers/ping.js'
import * as settings from '../settings.js'
import * as saved from './saved.js'

export { SEED_DIRECTORY, search } from './directory.js'
export { add, cleanTags, find, findByAddress, MAX_TAGS, touchRecent } from './saved.js'

const PINGS_AT_ONCE = 6
/** How long to wait for the first ping before a new server is shown without it. */
const FIRST_PING_MS = 1500

const log = logger.scope('servers')
const listeners = new Listeners<ServerEvent>('servers')
const changes = new Listeners<void>('servers')
/** The latest ping results, by a saved server's id or by `host:port`. */
const answers = new Map<string, PingResult>()
/** Pings in progress, by `host:port`. A second request for the same address gets the same result. */
const pending = new Map<string, Promise<PingResult>>()

/** Subscribes to the result of every ping. */
export const on = listeners.add
/** Subscribes to changes in the list of servers. */
export const onChange = changes.add

export function init(): void {
  saved.init().on('change', () => changes.emit())
}

/** Counts the saved servers. */
export function counts(): { count: number; favourites: number } {
  const servers = saved.entries()
  return { count: servers.length, favourites: servers.filter(({ favourite }) => favourite).length }
}

// ---------------------------------------------------------------- the list

/** The saved servers with their latest ping results. */
export function list(): ServerView[] {
  return saved.entries().map(viewOf)
}

export function update(id: string, patch: ServerPatch): ServerView {
  const before = saved.require(id)
  const server = saved.update(id, patch)
  // The result belongs to the old address.
  if (server.host !== before.host || server.port !== before.port) {
    changeJoins(before, addressOf(server))
    answers.delete(id)
    listeners.emit({ type: 'server', serverId: id, server: viewOf(server) })
  }
  return viewOf(server)
}

export function remove(id: string): { removed: string } {
  const server = saved.require(id)
  saved.remove(id)
  changeJoins(server, '')
  answers.delete(id)
  return { removed: id }
}

/** Games that join a server at their start follow its new address; an empty one ends that. */
function changeJoins({ host, port }: ServerEntry, address: string): void {
  // The player may have typed the address in any form.
  const isMeant = (text: string) => {
    const typed = parseAddress(text)
    return typed?.host === host && typed.port === port
  }
  for (const { id, autoConnect } of instances.list())
    if (isMeant(autoConnect)) instances.update(id, { autoConnect: address })
  if (isMeant(settings.all().minecraft.autoConnect)) settings.patch({ minecraft: { autoConnect: address } })
}

/** Makes the selected instance join a server whenever it starts. */
export function quickConnect(id: string): QuickConnectResult {
  const { host, port } = saved.require(id)
  const instance = instances.selected()
  if (!instance) throw new Error('No instance is selected. Create one first.')
  const address = addressOf({ host, port })
  instances.update(instance.id, { autoConnect: address })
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

/** Like `pingOne`, but doesn't wait for a slow server. Its result follows as an event. */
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

/** Pings any address, saved or not. A text may have any form in which players type addresses. */
export async function pingAdHoc(target: string | { host: string; port?: number }): Promise<AdHocPing> {
  const { host, port } = saved.readAddress(typeof target === 'string' ? { address: target } : target)
  const key = keyOf({ host, port })
  const result = await ask({ host, port })
  answers.set(key, result)
  listeners.emit({ type: 'address', adHoc: key, server: { id: key, name: key, host, port, ping: result } })
  const exists = saved.entries().some(server => server.host === host && server.port === port)
  return { host, port, key, ping: result, exists }
}

/** Emits each result as it arrives, and all of them at the end. */
export async function pingAll(): Promise<ServerView[]> {
  // Servers that didn't answer last time may take long again, so they come last.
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

/** Stores a result, unless the server was removed or got another address meanwhile. */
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
