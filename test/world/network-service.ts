/** The server network's own service, with all its routes but the releases. No two of its answers are alike. */
import { API } from '#app/shared/constants.js'
import type { World } from './file-server.js'

export interface NetworkService {
  /** How the player answers on the page that links a Discord account. */
  link: { status: string; user?: object }
}

/**
 * Registers the routes and returns the state behind them. Only the reply about the link can change
 * later, through `link`; the others are fixed here.
 */
export function playNetworkService(world: World): NetworkService {
  const service: NetworkService = { link: { status: 'waiting' } }
  const route = (path: string, body: unknown) => world.route(API.defaultBase + path, { body })
  route('/v1/reports/*', { installCount: 4711, country: 'FI' })
  route(API.routes.health, { ok: true, players: 31 })
  route(API.routes.entitlements, { admin: false, reason: 'Not on the list.' })
  route(API.routes.versionPolicy, {
    latest: '9.4.0',
    minimum: '0.0.3',
    message: 'New worlds need version 9.',
  })
  // The second announcement has just a title and a time, so readers must cope without an id, a
  // message, a link or a kind.
  route(API.routes.announcements, {
    announcements: [
      {
        id: 'market',
        at: Date.parse('2026-06-18T09:00:00Z'),
        title: 'The summer market is open',
        message: 'Next to the spawn, until the end of July.',
        link: 'https://example.com/market',
        kind: 'event',
      },
      { title: 'A short night', at: Date.parse('2026-06-02T21:30:00Z') },
    ],
  })
  // The total is larger than the list, as if there were more results to fetch. The second server
  // lacks a port and a number of players.
  route(API.routes.serverSearch, {
    total: 12,
    servers: [
      {
        name: 'Ruska Survival',
        host: 'ruska.example.com',
        port: 25577,
        tags: ['survival', 'calm'],
        players: 12,
      },
      { name: 'Kaamos', host: 'kaamos.example.org', tags: ['pvp'], featured: true },
    ],
  })
  route('/discord/link', { url: 'https://example.com/link' })
  // A function, so that each request reads `link` anew. With a fixed body, a test that assigns
  // another object to `link` would still get the first one.
  world.route(`${API.defaultBase}/discord/link/*`, () => ({ body: service.link }))
  route('/discord/roles', {
    ok: true,
    granted: ['Neighbour'],
    revoked: ['Guest'],
    roles: ['Neighbour', 'Player'],
  })
  route('/discord/unlink', {})
  // Prices are strings, and `'0'` for both parts goes with the ids that end in `:free`. The third
  // model has a price, so a filter for free models has something to drop.
  const price = { prompt: '0', completion: '0' }
  route('/ai/models', {
    data: [
      { id: 'any/small:free', name: 'Small', context_length: 8000, pricing: price },
      { id: 'any/large:free', name: 'Large', context_length: 64_000, pricing: price },
      { id: 'any/paid', name: 'Paid', context_length: 32_000, pricing: { prompt: '1', completion: '2' } },
    ],
  })
  // The model is one of the free ones in the list above. Of the 223 tokens, 210 belong to the
  // prompt, which leaves 13 for the reply.
  route('/ai/chat/completions', {
    model: 'any/large:free',
    choices: [{ message: { content: 'Give the game more memory.' } }],
    usage: { prompt_tokens: 210, total_tokens: 223 },
  })
  return service
}
