/*
 * Tests what the launcher exchanges with its service: reports, news and health. A local HTTP
 * server plays the service, notes each request in `received` and replies from `answers`. report()
 * puts a report in a queue, and flush() tries to send it and tells what is left. Privacy settings
 * and answers stay as a test leaves them, so the tests depend on their order.
 */
import assert from 'node:assert/strict'
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { homedir, hostname, tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import * as accounts from '#app/main/services/accounts/index.js'
import * as instances from '#app/main/services/instances.js'
import * as servers from '#app/main/services/servers/index.js'
import * as settings from '#app/main/services/settings.js'
import * as stats from '#app/main/services/stats/index.js'
import * as telemetry from '#app/main/services/telemetry/index.js'
import type * as installation from '#app/main/services/telemetry/installation.js'
import { looksLikeCredential } from '#app/main/services/telemetry/reports.js'
import { logger } from '#app/main/util/logger.js'
import { APP } from '#app/shared/constants.js'
import { REPORT_KINDS } from '#app/shared/records/telemetry.js'
import { removeOnceClosed } from '../../remove.js'
import { until } from '../../until.js'

const folder = mkdtempSync(join(tmpdir(), 'pelto-telemetry-'))
const received: { path: string; body: Record<string, unknown> }[] = []
/** Status and body by path. All other requests are accepted without a body. */
const answers = new Map<string, [status: number, body: string]>()
const service = createServer(async (request, response) => {
  const pieces: Buffer[] = []
  // The pieces are joined before they are decoded, so a character that is split between two of
  // them stays whole.
  for await (const piece of request) pieces.push(piece)
  const text = String(Buffer.concat(pieces))
  received.push({ path: request.url ?? '', body: text ? JSON.parse(text) : {} })
  const [status, body] = answers.get(request.url ?? '') ?? [204, '']
  response.writeHead(status).end(body)
})
// Port 0 lets the system choose a free one. It is known only once the server listens, so the
// settings below have to wait for it.
await new Promise<void>(resolve => service.listen(0, '127.0.0.1', resolve))
const address = service.address()
settings.init(folder)
accounts.init()
instances.init()
servers.init()
stats.init()
settings.patch({
  advanced: { apiBaseUrl: `http://127.0.0.1:${typeof address === 'object' && address?.port}/` },
})
answers.set('/v1/health', [200, '{}'])
// On a busy computer, the first answer takes longest, and could come too late.
await until(async () => (await telemetry.health()).reachable)
// The health checks are forgotten, so the first test can show that building a report sends
// nothing.
received.length = 0
after(async () => {
  service.close()
  await removeOnceClosed(folder)
})

test('every kind of report can be read before it is sent, and contains no account without permission', () => {
  for (const kind of REPORT_KINDS) {
    const payload = telemetry.buildPayload(kind)
    assert.equal(payload.type, kind)
    assert(!('uuid' in payload), kind)
  }
  // Nobody is signed in here. Once the player withholds the account, the report says only that,
  // and no longer whether there is one.
  assert.equal(telemetry.buildPayload('session').identity, 'no-account')
  settings.patch({ privacy: { anonymiseHostName: true, identifyAccount: false } })
  assert.equal(telemetry.buildPayload('session').identity, 'withheld')
  assert.doesNotMatch(telemetry.buildPayload('session').hostName, new RegExp(hostname()))
  assert.equal(received.length, 0)
})

test('a crash report has mods and log lines only if the player shares them, and never names or keys', () => {
  // A function, because the report has to be built again after the settings have changed.
  const crash = () => telemetry.buildPayload('crash', { modCount: 1, modFiles: ['lamp.jar'] })
  // The first line has a key and a path in the home folder, the second only the path. From a
  // shared log the key must be gone, and the path must be cut to “worlds”.
  logger.log('info', 'test', `Opened ${join(homedir(), 'worlds')} with Bearer ${'a'.repeat(30)}`)
  logger.log('info', 'test', `Opened ${join(homedir(), 'worlds')}`)
  // Object() turns a missing `game` into an empty object, so the check for `modFiles` doesn't
  // throw.
  assert(!('launcherLog' in crash()) && !('modFiles' in Object(crash().game)))
  settings.patch({ privacy: { shareModList: true, shareLauncherLogs: true } })
  const { game, launcherLog } = crash()
  assert.deepEqual(Object(game).modFiles, ['lamp.jar'])
  const lines = Array.isArray(launcherLog) ? launcherLog : []
  assert.match(String(lines.at(-1)), /Opened worlds$/)
  assert.doesNotMatch(lines.join(), /Bearer|aaa/)
})

test('each report is sent once, to the address for its kind', async () => {
  // The answer to a report is used as well: its number of installations shows up in context().
  answers.set('/v1/reports/session', [200, '{"installCount": 12, "country": "FI"}'])
  assert('queued' in telemetry.report('session'))
  assert.deepEqual(await telemetry.flush(), { drained: true, pending: 0 })
  assert.deepEqual(
    received.map(({ path, body }) => [path, body.launcherId]),
    [['/v1/reports/session', telemetry.launcherId()]],
  )
  assert.equal(telemetry.context().installCount, 12)
  // The query loads a second copy of the module, which has to find the id by itself instead of
  // sharing it in memory.
  const next: typeof installation = await import(
    `${import.meta.resolve('#app/main/services/telemetry/installation.js')}?next`
  )
  assert.equal(next.launcherId(), telemetry.launcherId(), 'the next start is the same installation')
})

test('reports that are switched off, or seem to contain a key, are never sent', async () => {
  received.length = 0
  // report() answers at once, with `queued` if the report was accepted and with `sent` if it will
  // not go out.
  const refused = (kind: 'crash' | 'badge', data: object) => 'sent' in telemetry.report(kind, data)
  assert(refused('crash', { cause: 'Authorization: Bearer abc' }))
  assert(refused('badge', { badge: 'eyJhbGciOiJIUzI1.eyJzdWIiOiIxMjM0' }))
  settings.patch({ privacy: { crashReports: false } })
  assert(refused('crash', { title: 'Out of memory' }))
  // objection() gives the reason for a kind that is switched off, and undefined for one that may
  // be sent. Crash reports have their own switch, so badges are still allowed here.
  assert.deepEqual(
    [telemetry.objection('crash'), telemetry.objection('badge')],
    ['Crash reports are switched off.', undefined],
  )
  settings.patch({ privacy: { telemetry: 'off' } })
  assert(refused('badge', { badge: 'launches-1' }))
  // Even an explicit flush finds nothing to send, so the refused reports never reached the queue.
  await telemetry.flush()
  assert.deepEqual(received, [])
  // The following tests need both switches on again.
  settings.patch({ privacy: { telemetry: 'on', crashReports: true } })
})

test('a computer or a mod may be called like a key', () => {
  // Names of computers and mods may begin with “sk-”, as some keys do. If they counted, a crash
  // report from such a computer could never be sent.
  const named = {
    ...telemetry.buildPayload('crash'),
    hostName: 'sk-thinkpad',
    game: { modFiles: ['sk-lanterns.jar'] },
  }
  assert.equal(looksLikeCredential(named), false)
})

test('a report that has to wait is tried again by itself, without what was switched off since', async t => {
  received.length = 0
  answers.set('/v1/reports/crash', [500, ''])
  settings.patch({ privacy: { anonymiseHostName: false, shareModList: true, shareLauncherLogs: true } })
  // With a fake setTimeout the next attempt happens at the tick below instead of after a real
  // wait.
  t.mock.timers.enable({ apis: ['setTimeout'] })
  telemetry.report('crash', { title: 'Out of memory', modFiles: ['lamp.jar'] })
  assert.deepEqual(await telemetry.flush(), { drained: false, pending: 1 })
  // With the player's permission the real name is sent, without the ending “.local”.
  assert.equal(received[0]?.body.hostName, hostname().replace(/\.local$/, ''))

  // The settings change while the report waits. The second attempt must follow the new ones,
  // although the report was made under the old.
  settings.patch({ privacy: { anonymiseHostName: true, shareModList: false, shareLauncherLogs: false } })
  answers.delete('/v1/reports/crash')
  // The service accepts crash reports again, and a minute is enough for the next attempt to be
  // due. The flush then waits until it is done.
  t.mock.timers.tick(60_000)
  assert.deepEqual(await telemetry.flush(), { drained: true, pending: 0 })
  const { hostName, title, game, launcherLog } = received[1]?.body ?? {}
  assert.match(String(hostName), /^host-/)
  assert.deepEqual([title, Object(game).modFiles, launcherLog], ['Out of memory', undefined, undefined])
})

test('a report that waits is never sent once such reports are switched off', async () => {
  received.length = 0
  answers.set('/v1/reports/crash', [500, ''])
  telemetry.report('crash', { title: 'Out of memory' })
  assert.deepEqual(await telemetry.flush(), { drained: false, pending: 1 })
  settings.patch({ privacy: { crashReports: false } })
  // Nothing is pending because the report was dropped, not delivered: `received` still has only
  // the first attempt.
  assert.deepEqual(await telemetry.flush(), { drained: true, pending: 0 })
  assert.equal(received.length, 1)
  settings.patch({ privacy: { crashReports: true } })
})

test('a report is dropped if the service refuses it three times', async () => {
  received.length = 0
  answers.set('/v1/reports/badge', [500, ''])
  telemetry.report('badge', { badge: 'launches-1' })
  assert.deepEqual(await telemetry.flush(), { drained: false, pending: 1 })
  assert.deepEqual(await telemetry.flush(), { drained: false, pending: 1 })
  // The third failure empties the queue, so `drained` doesn't mean that the service has accepted
  // anything.
  assert.deepEqual(await telemetry.flush(), { drained: true, pending: 0 })
  assert.equal(received.length, 3)
})

test('the latest news is kept for when the service does not answer', async () => {
  // There is no entry for this path yet, so the reply is 204 without a body. That counts as
  // offline, and the launcher takes its own version for the latest.
  const offline = await telemetry.announcements()
  assert.deepEqual([offline.announcements, offline.offline], [[], true])
  assert.equal((await telemetry.versionPolicy()).latest, APP.version)

  answers.set('/v1/announcements', [
    200,
    '{"announcements": [{"id": "a", "title": "Snow", "at": 5}, {"id": 7}]}',
  ])
  // The argument true asks the service even if there is a recent copy. The second item has no
  // title and is left out.
  const { announcements } = await telemetry.announcements(true)
  assert.deepEqual(
    announcements.map(({ title }) => title),
    ['Snow'],
  )
  answers.set('/v1/announcements', [503, ''])
  const kept = await telemetry.announcements(true)
  // The service fails now, so the kept copy is returned and marked as stale.
  assert.deepEqual([kept.announcements.length, kept.stale], [1, true])

  // A plain list without the object around it is accepted, too.
  answers.set('/v1/announcements', [200, '[{"id": "b", "title": "Sun", "at": 6}]'])
  const titles = async () => (await telemetry.announcements()).announcements.map(({ title }) => title)
  assert.deepEqual(await titles(), ['Snow'], 'the service isn’t asked at each visit')
  const file = join(folder, 'cache', 'announcements.json')
  const { fetchedAt, content } = JSON.parse(readFileSync(file, 'utf8'))
  // The copy is made ten minutes older in its file. That is enough for the next visit to ask the
  // service again and get the new title.
  writeFileSync(file, JSON.stringify({ fetchedAt: fetchedAt - 600_000, content }))
  assert.deepEqual(await titles(), ['Sun'])
  answers.set('/v1/health', [200, '{"ok": false}'])
  // Any proper answer is enough to be reachable here, even one that says “ok” is false.
  assert.equal((await telemetry.health()).reachable, true)
})
