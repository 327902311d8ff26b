/** Finds servers that the player may like: through the launcher's own service, or in a built-in list. */
import type { DirectoryEntry, ServerSearchResult } from '../../../shared/records/servers.js'
import { DEFAULT_PORT, parseAddress } from '../../../shared/server-address.js'
import { messageOf } from '../../util/errors.js'
import { logger } from '../../util/logger.js'
import { FEATURED } from '../minecraft/servers/servers-dat.js'
import { searchServers } from '../network-service/index.js'
import * as settings from '../settings.js'

const QUERY_LENGTH = 64

const log = logger.scope('servers')

/** The network's own servers. The names are placeholders until its owners set the real ones. */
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

/** Never rejects: without the service, the built-in list is searched. */
export async function search(query: unknown = ''): Promise<ServerSearchResult> {
  const text = String(query ?? '')
    .trim()
    .slice(0, QUERY_LENGTH)
  if (settings.all().developer.mockApi !== true) {
    try {
      const found = await searchServers(text)
      if (found) return found
    } catch (error) {
      // The address in the message contains what the player typed.
      log.warn(`The server search did not answer: ${messageOf(error).replace(/\?\S*/g, '')}`)
    }
  }
  const wanted = text.toLowerCase()
  const servers = SEED_DIRECTORY.filter(({ name, host, tags }) =>
    [name.toLowerCase(), host, ...tags].some(words => words.includes(wanted)),
  )
  return { source: 'builtin', servers, total: servers.length }
}

function row(
  name: string,
  address: string,
  tags: string[],
  extra: Pick<DirectoryEntry, 'players' | 'featured'> = {},
): DirectoryEntry {
  return { name, host: address, port: DEFAULT_PORT, ...parseAddress(address), tags, ...extra }
}
