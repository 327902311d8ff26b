/*
 * Runs the Discord link service against a local HTTP server that stands in for the remote one,
 * with its settings in a temporary folder. The tests steer the server through shared variables
 * such as `linkStatus` and `isMember`, and follow the outcome through `events` and
 * `discord.status()`. Those variables, the event list and the link itself carry over from one test
 * to the next, so the tests depend on their order. Setup finishes only once the server answers a
 * health request.
 */
import assert from 'node:assert/strict'
import { mkdtempSync } from 'node:fs'
import { createServer } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import * as accounts from '#app/main/services/accounts/index.js'
import * as discord from '#app/main/services/discord.js'
import * as settings from '#app/main/services/settings.js'
import * as stats from '#app/main/services/stats/index.js'
import * as telemetry from '#app/main/services/telemetry/index.js'
import { API, APP } from '#app/shared/constants.js'
import type { LinkEvent } from '#app/shared/records/discord.js'
import { removeOnceClosed } from '../../remove.js'
import { until } from '../../until.js'

const folder = mkdtempSync(join(tmpdir(), 'pelto-discord-'))
/** What the service replies when it is asked about the link; null if it fails. */
let linkStatus: object | Promise<object> | null = { status: 'waiting' }
let code = ''
let statusAsked = 0
/** Whether the player has joined the Discord server. */
let isMember = true
const service = createServer(async (request, response) => {
  const pieces: Buffer[] = []
  for await (const piece of request) pieces.push(piece)
  // A request without a body gives empty text, which `JSON.parse` would throw on, so it's read as
  // `{}`.
  const body = JSON.parse(String(Buffer.concat(pieces)) || '{}')
  // Built anew for each request, so the key with `code` matches the code of the latest link.
  const answers: Record<string, () => object | Promise<object> | null> = {
    'POST /discord/link': () => {
      code = body.code
      return { url: 'https://example.org/link' }
    },
    [`GET /discord/link/${code}`]: () => {
      statusAsked += 1
      return linkStatus
    },
    'POST /discord/roles': () =>
      isMember
        ? { ok: true, granted: body.badges, revoked: [], roles: body.badges }
        : { ok: false, reason: 'not-a-member' },
    'POST /discord/unlink': () => ({}),
    [`GET ${API.routes.health}`]: () => ({}),
  }
  // A promise in `linkStatus` holds the reply back until it resolves. Null, like an unknown route,
  // becomes a 404.
  const answer = await answers[`${request.method} ${request.url}`]?.()
  response.writeHead(answer ? 200 : 404).end(JSON.stringify(answer ?? {}))
})
// Port 0 lets the system pick a free port, which `address()` can only tell once the server is
// listening.
await new Promise<void>(resolve => service.listen(0, '127.0.0.1', resolve))
const address = service.address()
settings.init(folder)
accounts.init()
stats.init()
discord.init()
const apiBaseUrl = `http://127.0.0.1:${typeof address === 'object' && address?.port}`
settings.patch({ advanced: { apiBaseUrl } })
// On a busy computer, the first answer takes longest, and could come too late.
await until(async () => (await telemetry.health()).reachable)
const events: LinkEvent[] = []
discord.on(event => events.push(event))
after(async () => {
  discord.shutdown()
  service.close()
  await removeOnceClosed(folder)
})

test('an account is linked on the page that opens, gets its roles, and is forgotten again', async () => {
  APP.discordAppId = ''
  await assert.rejects(
    discord.link(() => {}),
    /isn’t connected to Discord/,
  )
  settings.patch({ advanced: { discordClientId: '1' } })
  // Ten mods earn the badge that comes back below as the role `mods-10`, since the server grants
  // whatever badges it's sent.
  stats.recordPeak('mods', 10)
  stats.evaluate()
  const opened: string[] = []
  const started = await discord.link(address => opened.push(address))
  assert.deepEqual([started.isOpen, opened, code.length], [true, ['https://example.org/link'], 12])
  assert.equal((await discord.link(() => {})).started, false)
  // A request that fails doesn't end the link.
  linkStatus = null
  // Waits until a request has really met the failure; changing the reply sooner could skip that
  // case.
  await until(() => statusAsked > 0)
  linkStatus = { status: 'linked', user: { id: '5', username: 'anna' } }
  await until(() => events.some(({ type }) => type === 'roles'))
  const { linked, pending } = discord.status()
  assert.deepEqual([linked?.username, linked?.roles, pending], ['anna', ['mods-10'], null])
  isMember = false
  const left = await discord.syncRoles(discord.earned())
  assert(!left.ok && left.reason === 'not-a-member')
  assert.deepEqual(discord.status().linked?.roles, ['mods-10'])
  // The query makes this a different module to Node, so it starts with fresh state and must get
  // the link from what was saved.
  const next: typeof discord = await import(`${import.meta.resolve('#app/main/services/discord.js')}?next`)
  next.init()
  assert.equal(next.status().linked?.username, 'anna', 'also after a restart')
  isMember = true
  // Not awaited yet, so that `unlink` runs while the request is under way. Its reply must neither
  // restore the link nor add a second `roles` event.
  const late = discord.syncRoles(discord.earned())
  discord.unlink()
  await late
  assert.equal(discord.status().linked, null)
  assert.deepEqual(
    events.map(event => ('status' in event ? event.status : event.type)),
    ['started', 'linked', 'roles', 'unlinked'],
  )
  const refused = await discord.syncRoles(discord.earned())
  assert(!refused.ok && refused.reason === 'not-linked')
})

test("if the service doesn't respond, the player is told, and can start another link", async t => {
  settings.patch({ advanced: { apiBaseUrl: 'http://127.0.0.1:9' } })
  await assert.rejects(
    discord.link(() => {}),
    /Try again later/,
  )
  assert.equal(discord.status().pending, null)
  settings.patch({ advanced: { apiBaseUrl } })
  // This computer has no browser, so the player opens the page elsewhere.
  await discord.link(() => Promise.reject(new Error('No program')))
  // The items are evaluated in order, so `isOpen` is read before `cancel` clears the pending link.
  assert.deepEqual([discord.status().pending?.isOpen, discord.cancel().pending], [false, null])
  assert.equal(Object(events.at(-1)).status, 'cancelled')

  // The player has closed the page.
  await discord.link(() => {})
  // Only `Date` is mocked: the clock jumps ahead by ten minutes and one second, while real timers
  // keep running.
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() + 601_000 })
  await until(() => Object(events.at(-1)).status === 'expired')
  assert.equal(discord.status().pending, null)
})

test("a late reply to a cancelled link doesn't affect the next one", async () => {
  const linked = (id: string) => ({ status: 'linked', user: { id, username: id } })
  let answerLate = (_: object) => {}
  linkStatus = new Promise(resolve => {
    answerLate = resolve
  })
  // Earlier tests have already raised the count, so only a rise from here proves that this link
  // was asked about.
  const asked = statusAsked
  await discord.link(() => {})
  await until(() => statusAsked > asked)
  discord.cancel()
  linkStatus = linked('ben')
  await discord.link(() => {})
  // Releases the reply to the first link while the second is waiting.
  answerLate(linked('anna'))
  // Anna's link in the first test had the id `5`, so an `anna` here could only come from the late
  // reply.
  const linkedIds = () => events.flatMap(event => ('user' in event && event.user ? [event.user.id] : []))
  await until(() => linkedIds().includes('ben'))
  assert.deepEqual([linkedIds().includes('anna'), discord.status().linked?.id], [false, 'ben'])
})
