/** Answers the launcher with the examples from the page for the network's owners. */
import assert from 'node:assert/strict'
import { mkdtempSync, readFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import * as assistant from '#app/main/services/assistant/service.js'
import * as service from '#app/main/services/network-service/index.js'
import { readAnnouncements, readPolicy } from '#app/main/services/network-service/replies.js'
import * as settings from '#app/main/services/settings.js'
import { API } from '#app/shared/constants.js'
import { removeOnceClosed } from '../../remove.js'
import { startWorld } from '../../world/file-server.js'

const folder = mkdtempSync(join(tmpdir(), 'pelto-service-'))
const world = await startWorld()
settings.init(folder)

after(async () => {
  // Settings that still wait to be written need the folder, so they are flushed before it is
  // removed.
  await world.close()
  settings.get().flush()
  await removeOnceClosed(folder)
})

const page = readFileSync('docs/service.md', 'utf8')
const examples = new Map<string, unknown>()
// A match takes the method and path from a third-level heading and the text of the first json
// block below it. `[^#]*?` can't cross a `#`, so a heading without an example doesn't borrow the
// block of the next one. An example that isn't valid JSON throws here, before the test starts.
for (const [, route = '', answer = ''] of page.matchAll(/^### (\w+ \S+)\n[^#]*?```json\n(.+?)```/gms)) {
  examples.set(route, JSON.parse(answer))
}

test('the launcher understands every reply in the page for the network’s owners', async () => {
  for (const [route, body] of examples) {
    const [, path = ''] = route.split(' ')
    // The query is cut off, so `/v1/server-mods?mc=1.21.8&loader=fabric` is served as
    // `/v1/server-mods`. The method isn't passed on either.
    world.route(API.defaultBase + path.replace(/\?.*/, ''), { body })
  }
  const body = { launcherId: 'k3v9qz1m4x7p', discordId: '81384788765712384' }
  // The keys must equal the headings of the page, query included. A function gives something
  // truthy if the launcher found the example's own values in the reply, so changing an example in
  // the page can mean changing its check here.
  const answers: Record<string, () => Promise<unknown>> = {
    'GET /v1/releases/stable/linux-x64.json': async () =>
      (await service.newestRelease('stable', 'linux-x64'))?.signature === 'c2lnbmF0dXJl',
    'GET /v1/version-policy': async () => readPolicy(await service.news('versionPolicy')).latest === '1.2.0',
    'GET /v1/server-mods?mc=1.21.8&loader=fabric': async () => {
      const { mods } = await service.serverMods({ mc: '1.21.8', loader: 'fabric' }, false)
      const { current, releases } = mods['pelto-brand'] ?? {}
      // The chain ends in `undefined`, which counts as a failure, if the mod or its current
      // release is absent.
      return current?.sha256 && current.path && releases?.length === 1
    },
    'GET /v1/announcements': async () => readAnnouncements(await service.news('announcements'))[0]?.link,
    'GET /v1/servers/search?q=survival': async () =>
      (await service.searchServers('survival'))?.servers[0]?.host === 'play.example.com',
    'GET /v1/health': async () => (await service.health()).ok,
    'POST /v1/entitlements': async () => {
      const asked = { launcherId: body.launcherId, version: '1.0.0', platform: 'linux' }
      return (await service.isAdmin(asked)).reason === 'Not on the list.'
    },
    'POST /v1/reports/session': async () => {
      const report = { type: 'session', version: '1.0.0', timestamp: '', hostName: '', ...body } as const
      return (await service.sendReport('session', report)).installCount === 1520
    },
    'POST /discord/link': async () =>
      (await service.beginLink({ code: 'k3v9qz1m4x7p', launcherId: body.launcherId, mc: null })).expiresAt >
      0,
    'GET /discord/link/k3v9qz1m4x7p': async () =>
      (await service.linkStatus('k3v9qz1m4x7p')).user?.username === 'anna',
    'POST /discord/roles': async () => {
      const reply = await service.syncRoles({ ...body, badges: ['night-owl'], streak: 3 })
      return reply.ok && reply.roles.length === 2
    },
    'POST /discord/unlink': async () => (await service.endLink(body)) === undefined,
    'GET /ai/models': async () => (await assistant.models()).length === 1,
    'POST /ai/chat/completions': async () =>
      (await assistant.complete({ messages: [{ role: 'user', content: 'Where do mods go?' }] })).text !== '',
  }
  // Compared in both directions: an example without a check fails, and so does a check whose
  // example is gone from the page or wasn't matched by the pattern above.
  assert.deepEqual([...examples.keys()].sort(), Object.keys(answers).sort())
  // Any truthy result passes, such as the link of the first announcement. The route is the
  // message, so a failure names the reply that wasn't understood.
  for (const [route, isUnderstood] of Object.entries(answers)) assert.ok(await isUnderstood(), route)
})
