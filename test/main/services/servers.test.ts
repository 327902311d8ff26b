/*
 * Exercises the saved server list: adding, editing, pinging, joining and searching, with fake game
 * servers and a fake web service in place of real ones. The services are opened once on a
 * temporary folder and shared by the tests. What the servers service reports is collected in
 * `events`, which is emptied before each test, and the fake games are collected in `games`. After
 * each test the list is emptied and the games are closed, so each test can rely on an empty list.
 */
import assert from 'node:assert/strict'
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, afterEach, beforeEach, test } from 'node:test'
import * as instances from '#app/main/services/instances.js'
import { paths } from '#app/main/services/paths.js'
import { SEED_DIRECTORY } from '#app/main/services/servers/directory.js'
import * as servers from '#app/main/services/servers/index.js'
import * as settings from '#app/main/services/settings.js'
import { saveAll } from '#app/main/services/store-file.js'
import type { ServerEvent } from '#app/shared/records/servers.js'
import { removeOnceClosed } from '../../remove.js'
import { until } from '../../until.js'
import { startWorld } from '../../world/file-server.js'
import { type GameServer, startGameServer } from '../../world/game-server.js'

const folder = mkdtempSync(join(tmpdir(), 'pelto-servers-'))
// The settings come first: they are the only service that is given the folder, and the other two
// are opened without one.
settings.init(folder)
instances.init()
servers.init()
const world = await startWorld()
const games: GameServer[] = []
const events: ServerEvent[] = []
servers.on(event => events.push(event))

const start = async (answer?: GameServer['answer']) => {
  const game = await startGameServer(answer)
  games.push(game)
  return game
}

beforeEach(() => {
  events.length = 0
})
afterEach(async () => {
  for (const { id } of servers.list()) servers.remove(id)
  // splice(0) empties the array while handing over its content, so a game isn't closed again after
  // a later test. One test closes a game itself, so close() has to bear a second call.
  for (const game of games.splice(0)) await game.close()
})
after(async () => {
  // The stores are saved while their folder still exists; removing it comes last.
  saveAll()
  await world.close()
  await removeOnceClosed(folder)
})

test("a server is saved once, with the player's notes, and is kept after a restart", () => {
  const told: object[] = []
  const stop = servers.onChange(() => told.push(servers.counts()))
  // The address is trimmed, put in lower case and split at its port, and the name is cut from 80
  // to 60 characters. Of the tags, “##” leaves nothing, “SUR vival” repeats the first one, and d
  // and e exceed the limit of four.
  const added = servers.add({
    address: ' Play.Example:4000 ',
    name: 'n'.repeat(80),
    tags: '#Sur  vival, survival!, ##, SUR vival, b, c, d, e',
  })
  assert.deepEqual(
    [added.host, added.port, added.name.length, added.tags],
    ['play.example', 4000, 60, ['sur vival', 'survival', 'b', 'c']],
  )
  // Host and port together identify a server. The port given as text still counts as 4000, so this
  // is a duplicate, while the same host without a port gets 25565 and is a server of its own.
  assert.throws(() => servers.add({ host: 'play.example', port: '4000' }), /already in your list\.$/)
  assert.equal(servers.add('play.example').port, 25565)
  assert.throws(() => servers.add({ address: 'https://play.example' }), /“https:/)
  assert.throws(() => servers.add({ host: 'other.example', port: 70_000 }), /1 to 65535/)

  // An empty name keeps the old one, but null clears the tags. The brackets only separate an IPv6
  // host from its port: “[::1]:70” becomes “::1” and 70.
  const changed = servers.update(added.id, { name: '', tags: null, favourite: true, address: '[::1]:70' })
  assert.deepEqual(
    [changed.name, changed.tags, changed.favourite, changed.host, changed.port],
    [added.name, [], true, '::1', 70],
  )
  // A blank address counts as no change, so the host is still “::1” afterwards.
  const noted = servers.update(added.id, { name: 'Friends', note: 'Mondays', tags: 'build', address: ' ' })
  const again = servers.update(added.id, { favourite: true })
  assert.deepEqual(again, noted, 'what isn’t changed stays')
  assert.deepEqual([again.name, again.note, again.tags, again.host], ['Friends', 'Mondays', ['build'], '::1'])
  assert.throws(() => servers.update(added.id, { address: 'two words' }), /can’t have spaces/)
  // A server without a name must not keep an old address in its place, where Discord would show it.
  const unnamed = servers.add('192.168.178.20')
  assert.equal(servers.update(unnamed.id, { address: '192.168.178.21' }).name, '192.168.178.21')
  servers.remove(unnamed.id)
  assert.throws(() => servers.update('?', {}), /no longer in your list/)
  // Two servers remain: the first one, now a favourite, and the one on the default port. The
  // unnamed one is gone again.
  assert.deepEqual(told.at(-1), { count: 2, favourites: 1 })
  stop()

  saveAll()
  const before = servers.list()
  const { list, ...others } = JSON.parse(readFileSync(paths.files.servers, 'utf8'))
  // One entry isn't an object, one has no id and one has no host. Reading the file again must skip
  // these three and keep the others in their order.
  const unusable = ['', { host: 'a.example' }, { id: 'b' }]
  writeFileSync(paths.files.servers, JSON.stringify({ ...others, list: [...unusable, ...list] }))
  servers.init()
  assert.deepEqual(servers.list(), before)
})

test('every result is reported as it arrives, and dead servers delay no others', async () => {
  const dead = await start({ behaves: 'silent' })
  for (let number = 0; number < 5; number += 1) servers.add(`127.0.0.${number + 2}:${dead.port}`)
  await dead.close()
  const slow = servers.add(`127.0.0.1:${(await start({ slowMs: 1500 })).port}`)
  const game = await start({ status: { players: { online: 7, max: 9 } } })
  const quick = servers.add(`127.0.0.1:${game.port}`)

  // Both calls are made before either is awaited, so the second one finds the first still running.
  const both = [servers.pingAll(), servers.pingAll()]
  while (!events.some(event => event.type === 'server' && event.serverId === quick.id)) {
    await new Promise(resolve => setTimeout(resolve, 5))
  }
  // The slow server needs 1500 ms. If results were held back until all are there, it would already
  // have its ping when the quick one is reported.
  assert.equal(servers.list().find(({ id }) => id === slow.id)?.ping, null)
  const [all = []] = await Promise.all(both)
  // The results come in the order of the list, not of their arrival: five dead servers, the slow
  // one, the quick one.
  assert.deepEqual(
    all.map(({ ping }) => ping?.online),
    [false, false, false, false, false, true, true],
  )
  assert.equal(game.asked.length, 1, 'two requests at the same time share one result')
  assert.equal(events.at(-1)?.type, 'all')
})

test('a slow server is added without its first result, which follows', async () => {
  const server = servers.add(`127.0.0.1:${(await start({ slowMs: 3000 })).port}`)
  assert.equal((await servers.pingNew(server)).ping, null)
  await until(() => servers.list()[0]?.ping?.online)
})

test('a result belongs to the address that was asked', async () => {
  const game = await start({ slowMs: 200 })
  // One new address differs in the port, the other in the host. Each change happens while the
  // second ping waits 200 ms for its answer, so that answer belongs to the old address and must
  // not be stored. The earlier result has to go, too.
  for (const address of ['127.0.0.1:1', `127.0.0.2:${game.port}`]) {
    const { id } = servers.add(`127.0.0.1:${game.port}`)
    assert.equal((await servers.pingOne(id)).ping?.online, true)
    const asked = servers.pingOne(id)
    servers.update(id, { address })
    await asked
    assert.equal(servers.list().find(server => server.id === id)?.ping, null)
    const last = events.at(-1)
    assert(last?.type === 'server' && last.serverId === id && last.server.ping === null, 'pages are told')
  }

  const typed = await servers.pingAdHoc(`127.0.0.1:${game.port}`)
  assert.deepEqual([typed.key, typed.exists, typed.ping.online], [`127.0.0.1:${game.port}`, false, true])
  // Both servers from the loop have moved to other addresses by now, so this one isn't a
  // duplicate.
  servers.add(typed.key)
  const before = game.asked.length
  assert.equal((await servers.pingAdHoc(typed.key)).exists, true)
  assert(game.asked.length > before, 'an old result doesn’t answer a new ping')
  await assert.rejects(servers.pingAdHoc('play.example:99999'), /1 to 65535/)
})

test('an address that was copied from a chat has no invisible characters in the list', () => {
  // Around the name are a zero-width space, a variation selector, a soft hyphen, a word joiner and
  // a plain space. A host that kept one of them would look right but be a different name.
  const { id, host } = servers.add('\u200B\uFE0Fcopied.example\u00AD\u2060 ')
  assert.equal(host, 'copied.example')
  servers.remove(id)
})

test('after joining a server, the selected instance starts there', () => {
  const server = servers.add({ host: 'play.example', port: 4000 })
  // Joining only sets the address for the next start. The time and the list of recent servers
  // change with touchRecent().
  assert.equal(servers.quickConnect(server.id).address, 'play.example:4000')
  assert.equal(instances.selected()?.autoConnect, 'play.example:4000')
  assert.equal(servers.find(server.id)?.lastPlayed, 0, 'no game has started yet')
  servers.touchRecent(server.id)
  assert((servers.find(server.id)?.lastPlayed ?? 0) > 0)
  saveAll()
  assert.deepEqual(JSON.parse(readFileSync(paths.files.servers, 'utf8')).recent, [server.id])

  // What the player has typed for all games counts, too.
  settings.patch({ minecraft: { autoConnect: 'Play.Example:4000' } })
  const joined = () => [instances.selected()?.autoConnect, settings.all().minecraft.autoConnect]
  for (const address of ['play.example:4001', 'new.example']) {
    servers.update(server.id, { address })
    assert.deepEqual(joined(), [address, address])
  }
  // Removing a server that nobody joins leaves both addresses alone; removing the joined one
  // clears them.
  servers.remove(servers.add('other.example').id)
  assert.deepEqual(joined(), ['new.example', 'new.example'])
  servers.remove(server.id)
  assert.deepEqual(joined(), ['', ''])
})

test('the search uses the launcher’s own service, or a built-in list if that fails', async () => {
  settings.patch({ advanced: { apiBaseUrl: world.origin } })
  const details = { tags: ['survival'], players: 3, featured: true }
  const rows = Array.from({ length: 70 }, (_, index) => ({
    name: `S${index}`,
    host: 'S.example',
    port: '7',
    ...details,
  }))
  // Only the trimmed and correctly encoded text gets an answer; an unencoded “&” would cut the
  // query short. Everything else fails with 500, which the built-in list has to cover.
  world.route('/v1/servers/search', ({ query }) =>
    query.get('q') === 'a b&c'
      ? { body: { servers: [{ name: 5 }, null, ...rows], total: 900 } }
      : { status: 500 },
  )
  // On a busy computer, the first result may come too late.
  const found = await until(async () => {
    const answer = await servers.search(' a b&c ')
    return answer.source === 'backend' && answer
  })
  // 58 is what remains of 60 rows once the two unusable ones at the front are dropped. The total
  // is still the number that the service gave.
  assert.deepEqual([found.source, found.total, found.servers.length], ['backend', 900, 58])
  assert.deepEqual(found.servers[0], { name: 'S0', host: 's.example', port: 7, ...details })

  const network = SEED_DIRECTORY[0]
  const own = await servers.search(network?.name.toUpperCase())
  assert.deepEqual([own.source, own.servers[0]], ['builtin', network])
  assert.equal((await servers.search('none of these')).total, 0)
  // With the mock switched on, the search must not reach the service at all, so the number of
  // requests stays the same.
  const asked = world.requests.length
  settings.patch({ developer: { mockApi: true } })
  assert.equal((await servers.search()).servers.length, SEED_DIRECTORY.length)
  assert.equal(world.requests.length, asked)
})
