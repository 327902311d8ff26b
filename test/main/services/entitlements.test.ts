/*
 * Points the app at a local server and compares what each check of the admin state returns with
 * the answer that the server was told to give. Settings must be set up and hold the server's
 * address before the first check, so this is done as the module loads. The tests share the
 * entitlements module and its last result, and therefore depend on their order. Cleaning up closes
 * the server and flushes the settings before their folder goes.
 */
import assert from 'node:assert/strict'
import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import * as entitlements from '#app/main/services/entitlements.js'
import * as settings from '#app/main/services/settings.js'
import { API } from '#app/shared/constants.js'
import { removeOnceClosed } from '../../remove.js'
import { until } from '../../until.js'
import { type Answer, startWorld } from '../../world/file-server.js'

const folder = mkdtempSync(join(tmpdir(), 'pelto-entitlements-'))
const world = await startWorld()
settings.init(folder)
// The two slashes at the end must not keep requests from reaching the server's routes.
settings.patch({ advanced: { apiBaseUrl: `${world.origin}//` } })

after(async () => {
  await world.close()
  settings.get().flush()
  await removeOnceClosed(folder)
})

test('only a clear yes from the service makes an admin, and a failed check changes nothing', async () => {
  const told: boolean[] = []
  entitlements.on(({ admin }) => told.push(admin))
  // Each case starts from the result of the one before. The answer without JSON therefore leaves
  // the yes of the third case in place, while a readable answer without a plain true takes it
  // away.
  const cases: [Answer, boolean, string][] = [
    [{ status: 500 }, false, 'failed'],
    [{ body: { admin: 'true' } }, false, 'service'],
    [{ body: { admin: true, reason: 'Welcome back.' } }, true, 'service'],
    [{ body: 'no JSON' }, true, 'failed'],
    [{ body: [] }, false, 'service'],
  ]
  for (const [answer, admin, source] of cases) {
    world.route(API.routes.entitlements, answer)
    const news = await entitlements.refresh()
    assert.deepEqual([news.admin, news.source, news.dev], [admin, source, false], JSON.stringify(answer))
    assert.notEqual(news.reason, '')
  }
  assert.deepEqual(
    told,
    cases.map(([, admin]) => admin),
  )
})

test('a developer can be an admin without the service', async () => {
  const asked = world.requests.length
  for (const [value, admin] of [
    ['1', true],
    ['yes', false],
  ] as const) {
    process.env.PELTO_ADMIN = value
    assert.equal((await entitlements.refresh()).admin, admin)
  }
  delete process.env.PELTO_ADMIN
  // Only 'yes' leads to a request, because '1' is decided without one.
  assert.equal(world.requests.length, asked + 1)
})

test('a late failure of an earlier check changes nothing', async () => {
  world.route(API.routes.entitlements, [{ status: 500, delayMs: 300 }, { body: { admin: true } }])
  const asked = world.requests.length
  const late = entitlements.refresh()
  // The slow answer must belong to the first check, so the second waits until that request has
  // arrived.
  await until(() => world.requests.length > asked)
  assert.equal((await entitlements.refresh()).admin, true)
  assert.deepEqual([(await late).admin, entitlements.snapshot().source], [true, 'service'])
})
