/** Servers that the player may want to know: found by the launcher's own service, else in a table of our own. */
import { API } from '../../../shared/constants.js'
import type { DirectoryEntry, ServerSearchResult } from '../../../shared/records/servers.js'
import { DEFAULT_PORT, isPort, sanitiseHost } from '../../../shared/server-address.js'
import { messageOf } from '../../util/errors.js'
import { requestJson } from '../../util/http/index.js'
import { logger } from '../../util/logger.js'
import { isPlainObject } from '../../util/objects.js'
import { FEATURED } from '../minecraft/servers/servers-dat.js'
import * as settings from '../settings.js'
import { serviceAddress } from '../telemetry/service-address.js'

const QUERY_LENGTH = 64
const MAX_ROWS = 60
const SEARCH_LIMIT_MS = 4000
const TEXT_LENGTH = 60

const log = logger.scope('servers')

/** The network's own servers. Their names can't resolve until its owners set the real ones. */
export const SEED_DIRECTORY: readonly DirectoryEntry[] = [
  row(FEATURED.name, FEATURED.ip, ['survival', 'friends'], { featured: true, players: 0 }),
  row('Pelto Creative', 'creative.pelto.invalid', ['creative', 'building'], { featured: true }),
  row('Pelto Minigames', 'games.pelto.invalid', ['minigames'], { featured: true }),
  row('Pelto Hardcore', 'hardcore.pelto.invalid', ['hardcore']),
  row('Pelto Redstone', 'redstone.pelto.invalid', ['redstone']),
  row('Pelto Skyblock', 'skyblock.pelto.invalid', ['skyblock']),
  row('Pelto Vanilla', 'vanilla.pelto.invalid', ['survival']),
  row('Pelto Lobby', 'lobby.pelto.invalid', ['minigames']),
]

/** Never fails: without the service the launcher's own table answers. */
export async function search(query: unknown = ''): Promise<ServerSearchResult> {
  const text = String(query ?? '')
    .trim()
    .slice(0, QUERY_LENGTH)
  if (settings.all().developer.mockApi !== true) {
    try {
      const found = read(await ask(text))
      if (found) return found
    } catch (error) {
      // The address in the message holds what the player typed.
      log.warn(`The server search did not answer: ${messageOf(error).replace(/\?\S*/g, '')}`)
    }
  }
  const wanted = text.toLowerCase()
  const servers = SEED_DIRECTORY.filter(({ name, host, tags }) =>
    [name.toLowerCase(), host, ...tags].some(words => words.includes(wanted)),
  )
  return { source: 'builtin', servers, total: servers.length }
}

function ask(text: string): Promise<unknown> {
  const address = `${serviceAddress(API.routes.serverSearch)}?q=${encodeURIComponent(text)}`
  return requestJson(address, { timeout: SEARCH_LIMIT_MS, retries: 0 })
}

function read(reply: unknown): ServerSearchResult | undefined {
  if (!isPlainObject(reply) || !Array.isArray(reply.servers)) return undefined
  const { servers, total } = reply
  return {
    source: 'backend',
    servers: servers.slice(0, MAX_ROWS).flatMap(readRow),
    total: typeof total === 'number' ? total : servers.length,
  }
}

/** Rows without a name or a host are left out: nothing could be done with them. */
function readRow(value: unknown): DirectoryEntry[] {
  if (!isPlainObject(value) || typeof value.name !== 'string') return []
  const { name, port, tags, players, featured } = value
  const host = sanitiseHost(value.host)
  if (host === '' || name.trim() === '') return []
  const words = Array.isArray(tags) ? tags.filter(tag => typeof tag === 'string') : []
  return [
    {
      name: name.slice(0, TEXT_LENGTH),
      host,
      port: isPort(port) ? Number(port) : DEFAULT_PORT,
      tags: words.map(tag => tag.slice(0, TEXT_LENGTH)),
      ...(typeof players === 'number' && { players }),
      ...(featured === true && { featured }),
    },
  ]
}

function row(
  name: string,
  host: string,
  tags: string[],
  extra: Pick<DirectoryEntry, 'players' | 'featured'> = {},
): DirectoryEntry {
  return { name, host, port: DEFAULT_PORT, tags, ...extra }
}
