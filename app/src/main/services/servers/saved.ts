/** The player's own list of servers and its file. */
import type { ServerEntry, ServerInput, ServerPatch } from '../../../shared/records/servers.js'
import {
  addressProblem,
  DEFAULT_PORT,
  isPort,
  parseAddress,
  type ServerAddress,
} from '../../../shared/server-address.js'
import { randomId, shortId } from '../../util/hash.js'
import { logger } from '../../util/logger.js'
import { isPlainObject } from '../../util/objects.js'
import { JsonStore } from '../json-store.js'
import { paths } from '../paths.js'

export interface ServersFile {
  /** In the order in which they were added. */
  list: ServerEntry[]
  /** Ids of the servers that were joined last, latest first. */
  recent: string[]
  version: number
}

export const MAX_TAGS = 4
const TAG_LENGTH = 18
const NAME_LENGTH = 60
const NOTE_LENGTH = 200
const MAX_RECENT = 12
const ID_LENGTH = 12

const log = logger.scope('servers')
let store: JsonStore<ServersFile> | undefined

export function init(): JsonStore<ServersFile> {
  const opened = new JsonStore<ServersFile>({
    file: paths.files.servers,
    defaults: { list: [], recent: [], version: 1 },
    clean: document => ({ ...document, list: document.list.flatMap(readEntry) }),
    onCorrupt: backup => log.warn(`The list of servers could not be read and was moved to ${backup}`),
  })
  opened.load()
  store = opened
  return opened
}

/** The list itself, not a copy: don't change it. */
export function entries(): readonly ServerEntry[] {
  return opened().data.list
}

export function find(id: string): ServerEntry | null {
  return entries().find(server => server.id === id) ?? null
}

/** The server that a player means by a text, whatever its form. */
export function findByAddress(text: string): ServerEntry | null {
  const { host, port } = parseAddress(text) ?? {}
  return entries().find(server => server.host === host && server.port === port) ?? null
}

export function require(id: string): ServerEntry {
  const server = find(id)
  if (!server) throw new Error('This server is no longer in your list.')
  return server
}

export function add(input: ServerInput | string): ServerEntry {
  const details: ServerInput = typeof input === 'string' ? { address: input } : input
  const { host, port } = readAddress(details)
  const known = entries().find(server => server.host === host && server.port === port)
  if (known) throw new Error(`${known.name} is already in your list.`)
  const server: ServerEntry = {
    id: shortId(`${host}:${port}:${randomId(4)}`, ID_LENGTH),
    name: clipped(details.name, NAME_LENGTH) || nameFor(host),
    host,
    port,
    note: clipped(details.note, NOTE_LENGTH),
    tags: cleanTags(details.tags),
    favourite: Boolean(details.favourite),
    addedAt: Date.now(),
    lastPlayed: 0,
  }
  opened().patch({ list: [...entries(), server] })
  return server
}

export function update(id: string, patch: ServerPatch): ServerEntry {
  const server = require(id)
  const changes: Partial<ServerEntry> = {}
  if (typeof patch.name === 'string') changes.name = clipped(patch.name, NAME_LENGTH) || server.name
  if (typeof patch.note === 'string') changes.note = clipped(patch.note, NOTE_LENGTH)
  if (patch.tags !== undefined) changes.tags = cleanTags(patch.tags)
  if (typeof patch.favourite === 'boolean') changes.favourite = patch.favourite
  if (typeof patch.address === 'string' && patch.address.trim() !== '') {
    const address = readAddress({ address: patch.address, port: patch.port })
    Object.assign(changes, address)
    // Without a name of its own, the server is called by its address.
    if ((changes.name ?? server.name) === nameFor(server.host)) changes.name = nameFor(address.host)
  }
  return replace({ ...server, ...changes })
}

export function remove(id: string): void {
  require(id)
  opened().patch({ list: entries().filter(server => server.id !== id) })
}

/** Call it when a game has started that joins this server, or with the earlier time if it never got there. */
export function touchRecent(id: string, lastPlayed = Date.now()): void {
  const list = entries().map(server => (server.id === id ? { ...server, lastPlayed } : server))
  const played = list.filter(server => server.lastPlayed > 0).sort((a, b) => b.lastPlayed - a.lastPlayed)
  opened().patch({ list, recent: played.slice(0, MAX_RECENT).map(server => server.id) })
}

/** Accepts a list, or one text with commas. */
export function cleanTags(tags: unknown): string[] {
  const clean = new Set<string>()
  for (const candidate of Array.isArray(tags) ? tags : String(tags ?? '').split(',')) {
    const tag = String(candidate ?? '')
      .trim()
      .toLowerCase()
      .replace(/^#+/, '')
      .replace(/[^a-z0-9 _-]+/g, '')
      .replace(/\s+/g, ' ')
      .slice(0, TAG_LENGTH)
      .trim()
    if (tag !== '') clean.add(tag)
    if (clean.size === MAX_TAGS) break
  }
  return [...clean]
}

/** Throws an error that tells the player what is wrong with the address. */
export function readAddress({ address, host, ip, hostname, port }: ServerInput): ServerAddress {
  const text = address ?? host ?? ip ?? hostname ?? ''
  const parsed = parseAddress(text)
  const problem = addressProblem(text)
  if (problem || !parsed?.host) throw new Error(problem ?? 'That isn’t a server address.')
  if (!Number(port)) return parsed
  if (!isPort(port)) throw new Error('A port is a number from 1 to 65535.')
  return { host: parsed.host, port: Number(port) }
}

function replace(server: ServerEntry): ServerEntry {
  opened().patch({ list: entries().map(other => (other.id === server.id ? server : other)) })
  return server
}

/** Checks every value, because the file may have been edited by hand. */
function readEntry(value: unknown): ServerEntry[] {
  if (!isPlainObject(value) || typeof value.id !== 'string' || typeof value.host !== 'string') return []
  const { id, host, port, name, note, tags, favourite, addedAt, lastPlayed } = value
  return [
    {
      id,
      name: clipped(name, NAME_LENGTH) || nameFor(host),
      host,
      port: isPort(port) ? Number(port) : DEFAULT_PORT,
      note: clipped(note, NOTE_LENGTH),
      tags: cleanTags(tags),
      favourite: favourite === true,
      addedAt: Number(addedAt) || 0,
      lastPlayed: Number(lastPlayed) || 0,
    },
  ]
}

/** Stands in for a name that the player hasn't given. Discord never shows it. */
function nameFor(host: string): string {
  return host.slice(0, NAME_LENGTH)
}

function clipped(value: unknown, length: number): string {
  return String(value ?? '').slice(0, length)
}

function opened(): JsonStore<ServersFile> {
  if (!store) throw new Error('The list of servers has not been opened yet.')
  return store
}
