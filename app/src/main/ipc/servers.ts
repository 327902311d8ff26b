import * as servers from '../services/servers/index.js'
import { define } from './registry.js'

define('servers:list', () => ({ servers: servers.list(), directory: [...servers.SEED_DIRECTORY] }))

define('servers:add', async ({ payload = {} }) => {
  const server = await servers.pingNew(servers.add(payload))
  return { server, list: servers.list() }
})

define('servers:update', ({ id, patch = {} }) => ({
  server: servers.update(id, patch),
  list: servers.list(),
}))

define('servers:remove', ({ id }) => ({ ...servers.remove(id), list: servers.list() }))

define('servers:ping', async ({ id, target }) =>
  id ? { server: await servers.pingOne(id) } : { adHoc: await servers.pingAdHoc(target ?? '') },
)

define('servers:pingAll', async () => ({ servers: await servers.pingAll(), at: Date.now() }))

define('servers:search', ({ query }) => servers.search(query))

define('servers:quickConnect', ({ id }) => servers.quickConnect(id))
