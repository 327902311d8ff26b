import assert from 'node:assert/strict'
import dns from 'node:dns'
import { after, before, test } from 'node:test'
import { lookupSrv, ping, readVarInt, writeVarInt } from '#app/main/services/minecraft/servers/ping.js'
import type { PingResult } from '#app/shared/records/servers.js'
import { type DnsServer, startDnsServer } from '../../../../world/dns-server.js'
import { type GameAnswer, type GameServer, startGameServer } from '../../../../world/game-server.js'

/** The beginning of a picture with 64 × 64 points. */
const FAVICON = 'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAEAAAABA'
const BUSY = {
  version: { name: 'Paper 1.21.4', protocol: 769 },
  players: { max: 60, online: 14, sample: [{ name: '§aAlex', id: 'a' }] },
  description: { text: '', extra: [{ text: 'Höhle ', color: 'gold' }, '❄️'] },
  favicon: FAVICON,
}

const usual = dns.getServers()
let names: DnsServer
let game: GameServer
let second: GameServer

before(async () => {
  game = await startGameServer()
  second = await startGameServer()
  const here = { port: game.port, target: '127.0.0.1' }
  names = await startDnsServer({
    '_minecraft._tcp.play.example': [
      { priority: 10, weight: 90, port: 1, target: '127.0.0.1' },
      { priority: 5, weight: 1, port: 2, target: '127.0.0.1' },
      { ...here, priority: 5, weight: 9 },
    ],
    '_minecraft._tcp.xn--hhle-5qa.example': [here],
    '_minecraft._tcp.nowhere.example': [{ port: 25565, target: '' }],
    '_minecraft._tcp.evil.example': [{ port: 25565, target: '-x;y' }],
    '_minecraft._tcp.silent.example': null,
  })
  dns.setServers([names.address])
})
after(async () => {
  dns.setServers(usual)
  names.close()
  await game.close()
  await second.close()
})

const answers = async (answer: GameAnswer, timeoutMs = 3000): Promise<PingResult> => {
  game.answer = answer
  return ping({ host: '127.0.0.1', port: game.port }, { timeoutMs })
}

test('the players on a server are read, however its reply is split', async () => {
  for (const pieces of [1, 7, 5000]) {
    const result = await answers({ status: BUSY, pieces }, 60_000)
    assert(result.online)
    const { players, motd, favicon, version } = result
    assert.deepEqual(players, { online: 14, max: 60, sample: [{ name: 'Alex', id: 'a' }] })
    assert.equal(motd.text, 'Höhle ❄️')
    assert.equal(favicon, FAVICON)
    assert.deepEqual(version, BUSY.version)
  }
  assert.deepEqual(game.asked.at(-1), { host: '127.0.0.1', port: game.port, protocol: 769 })
})

test('the latency is measured by the ping itself, not by a slow status reply', async () => {
  const slow = await answers({ slowMs: 700, pongMs: 40 })
  assert(slow.online && slow.latencyMs >= 39 && slow.latencyMs < 600, JSON.stringify(slow))
  const withoutPong = await answers({ slowMs: 50, pongMs: false })
  assert(withoutPong.online && withoutPong.latencyMs >= 49)
})

test('a server of 1.6 is asked in the older way', async () => {
  const result = await answers({ legacy: { version: '1.6.4', motd: '§6Old §lgold', online: 3, max: 20 } })
  assert(result.online && result.legacy)
  assert.deepEqual([result.version.name, result.players.online, result.players.max], ['1.6.4', 3, 20])
  assert.equal(result.motd.text, 'Old gold')
  assert.equal(result.motd.segments[0]?.color, '#ffaa00')
})

test('a server with a bad reply counts as offline within the time limit', async () => {
  const cases: [GameAnswer, string][] = [
    [{ behaves: 'silent' }, 'TimedOut'],
    [{ behaves: 'endless' }, 'Unreachable'],
    [{ behaves: 'gigabyte' }, 'Unreachable'],
    [{ behaves: 'rubbish' }, 'Unreachable'],
    [{ behaves: 'web' }, 'Unreachable'],
    [{ behaves: 'broken' }, 'Unreachable'],
    [{ status: 'null' }, 'Unreachable'],
    [{ status: `{"description":${'['.repeat(16_000)}${']'.repeat(16_000)}}` }, 'Unreachable'],
    [{ status: { ...BUSY, description: 'long '.repeat(7000) } }, 'Unreachable'],
    [{ status: { ...BUSY, description: 'long '.repeat(400_000) } }, 'Unreachable'],
    [{ status: BUSY, slowMs: 60_000 }, 'TimedOut'],
  ]
  for (const [answer, code] of cases) {
    const started = performance.now()
    const result = await answers(answer, 400)
    assert(!result.online, JSON.stringify(answer).slice(0, 80))
    // A busy computer may read replies late.
    assert(
      [code, 'TimedOut'].includes(result.errorCode),
      `${result.errorCode} for ${JSON.stringify(answer).slice(0, 80)}`,
    )
    assert.match(result.error, /127\.0\.0\.1/)
    assert(performance.now() - started < 30_000)
  }
  const started = performance.now()
  const wordy = await answers({ status: { ...BUSY, description: 'long '.repeat(7000) } }, 60_000)
  assert.match(String(!wordy.online && wordy.error), /more about itself than the game accepts/)
  assert(performance.now() - started < 30_000, 'it isn’t asked again in the older way')
  const web = await answers({ behaves: 'web' })
  assert.match(String(!web.online && web.error), /answered, but not like a game server/)

  const free = await startGameServer()
  await free.close()
  const refused = await ping({ host: '127.0.0.1', port: free.port })
  assert(!refused.online && refused.errorCode === 'ConnectionRefused')
  const nowhere = await ping({ host: ' https:// ' })
  assert(!nowhere.online && nowhere.errorCode === 'InvalidAddress' && !('host' in nowhere))
})

test('an SRV record leads to the server, even for saved ones with the default port', async () => {
  game.answer = { status: BUSY }
  for (const [host, port] of [
    ['play.example', undefined],
    ['Play.Example', 25565],
    ['höhle.example', 25565],
  ] as const) {
    const result = await ping({ host, port })
    assert(result.online, JSON.stringify(result))
    assert.deepEqual([result.port, result.address, result.resolvedViaSrv], [game.port, '127.0.0.1', true])
  }
  assert.deepEqual(
    game.asked.slice(-2).map(({ host }) => host),
    ['play.example', 'xn--hhle-5qa.example'],
  )
  for (const host of ['nowhere.example', 'evil.example']) assert.equal(await lookupSrv(host), undefined, host)
  const started = performance.now()
  assert.equal(await lookupSrv('silent.example'), undefined)
  assert(performance.now() - started < 5000, "a name server that doesn't respond causes no long wait")

  // The one without an answer may still be asked for again.
  const asked = () => names.asked.filter(name => name.startsWith('_minecraft') && !name.includes('silent'))
  const before = asked()
  const own = await ping({ host: 'localhost', port: second.port })
  assert(own.online && !own.resolvedViaSrv, 'with a port of its own, the game goes there directly')
  await ping({ host: '127.0.0.1', port: game.port })
  await ping({ host: 'play.example', srv: false })
  assert.deepEqual(asked(), before)
})

test('servers are reached at IPv6 addresses', async t => {
  const six = await startGameServer({ status: BUSY }, '::1').catch(() => undefined)
  if (!six) return t.skip('This machine has no IPv6')
  const result = await ping({ host: '::1', port: six.port })
  await six.close()
  assert(result.online)
})

test('numbers travel in one to five bytes', () => {
  const cases: [number, number[]][] = [
    [0, [0]],
    [300, [172, 2]],
    [25565, [221, 199, 1]],
    [-1, [255, 255, 255, 255, 15]],
  ]
  for (const [value, bytes] of cases) {
    assert.deepEqual([...writeVarInt(value)], bytes)
    assert.deepEqual(readVarInt(Buffer.from(bytes)), { value, size: bytes.length })
  }
  assert.equal(readVarInt(Buffer.of(172)), null)
  assert.throws(() => readVarInt(Buffer.alloc(5, 255)))
})
