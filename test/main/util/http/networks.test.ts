/*
 * Tests how requests and downloads cope with the networks around them: outages, sleep, sign-in
 * pages, proxies and connections that have died unnoticed. Addresses under example names lead to
 * one local server with secure connections, which all tests share. Some tests also change things
 * that belong to the whole process, such as the clock, the timers, the proxy settings, the open
 * connections and the note of when a server last answered. They therefore have to run in turn and
 * undo what they change.
 */
import assert from 'node:assert/strict'
import { randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { mkdtemp, readFile, rm } from 'node:fs/promises'
import { createServer } from 'node:http'
import { connect, createServer as createPlainServer, type Socket } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import { reconnect } from '#app/main/services/network.js'
import { hashBuffer } from '#app/main/util/hash.js'
import { noteAnswer } from '#app/main/util/http/arrivals.js'
import { retrying } from '#app/main/util/http/attempts.js'
import {
  downloadFile,
  dropConnections,
  HttpError,
  postJson,
  request,
  requestJson,
  send,
} from '#app/main/util/http/index.js'
import { logger } from '#app/main/util/logger.js'
import { startWorld } from '../../../world/file-server.js'

const world = await startWorld()
after(() => world.close())
const folder = await mkdtemp(join(tmpdir(), 'pelto-networks-'))
after(() => rm(folder, { recursive: true }))
const dest = join(folder, 'file')

/**
 * Without retries, a success means that the caller's single attempt was enough.
 */
const textOf = async (url: string) => (await request(url, { timeout: 10_000, retries: 0 })).text()

test('several large files are downloaded completely at the same time over secure connections', async () => {
  const files = [1, 4, 30].map(megabytes => randomBytes(megabytes * 1_000_000))
  // Six downloads run at once, 70 MB together. Random bytes reveal any mix-up between them, and
  // separate destinations keep them from waiting for each other.
  const work = [...files, ...files].map(async (body, index) => {
    const url = `https://files.example/${index}`
    world.route(url, { body })
    const { path } = await downloadFile(url, `${dest}-${index}`, { retries: 0 })
    assert.ok(body.equals(await readFile(path)), `${body.length} bytes`)
  })
  await Promise.all(work)
})

test('a server with an untrusted certificate gets no request', async () => {
  const stranger = await startWorld({ isTrusted: false })
  stranger.route('https://stranger.example/', { body: 'hello' })
  await assert.rejects(request('https://stranger.example/'), /blocking the secure connection/)
  // The certificate has to be checked before anything is sent, so that an unknown server doesn't
  // even see the address or a token.
  assert.equal(stranger.requests.length, 0)
  await stranger.close()
})

test('a download waits if the network goes down, even if the computer sleeps meanwhile', async t => {
  const body = randomBytes(3_000_000)
  // The 15 pieces take about 300 ms, which leaves time to cut the network in the middle.
  world.route('https://files.example/slow', { body, pace: { bytes: 200_000, everyMs: 20 } })
  let isGone = false
  const { bytes } = await downloadFile('https://files.example/slow', dest, {
    expectedHash: hashBuffer(body),
    retries: 1,
    onProgress({ received }) {
      // Progress starts again after the outage, so the flag ensures that the network is cut just
      // once.
      if (isGone || received < 1_000_000) return
      isGone = true
      world.setOnline(false)
      // On Windows, this clock includes the time asleep.
      const now = performance.now.bind(performance)
      // The jump of two hours comes while the network is away. Limits measured with this clock
      // would seem long past, although hardly any time was spent on the download.
      setTimeout(() => t.mock.method(performance, 'now', () => now() + 2 * 3_600_000), 200)
      // The network returns only after 4 s. If failures during the outage counted, the one retry
      // could be used up well before that.
      setTimeout(() => world.setOnline(true), 4000)
    },
  })
  assert.deepEqual([bytes, isGone], [body.length, true])
})

const gone = Object.assign(new Error('no such name'), { code: 'ENOTFOUND' })

test('a server that can’t be reached is given up only if others still answer', async () => {
  // This time lies before the first attempt, so an answer noted with it says nothing about whether
  // the network works during that attempt.
  const before = performance.now() - 100
  const busy = new HttpError('busy', { status: 503 })
  // Four failures are survived although one retry is allowed. A name that can't be found while no
  // server answers is taken for an outage and waited out. The two 503 answers alone would exceed
  // the single retry, so an outage between them has to renew it.
  const failures = [gone, busy, gone, busy]
  const attempt = async () => {
    // On a busy computer, the last answer is read after the network has gone.
    if (failures.length === 4) noteAnswer(before)
    const failure = failures.shift()
    if (failure) throw failure
  }
  await retrying('https://files.example/', { retries: 1, isPatient: true }, attempt)

  // An answer is noted every 100 ms and the attempt below lasts 200 ms, so the network evidently
  // works while this one server fails. Waiting would be pointless, and the error is reported.
  const others = setInterval(() => noteAnswer(performance.now()), 100)
  const hopeless = retrying(
    'https://files.example/?key=s3cr3t',
    { retries: 0, isPatient: true },
    async () => {
      await wait(200)
      throw gone
    },
  )
  await assert.rejects(hopeless, /can’t be reached/)
  clearInterval(others)
  // The log keeps the address but drops the query, which may contain a key.
  assert.match(logger.text(), /files\.example\/: no such name/, 'without the key')
})

test('a download that nobody can cancel fails if the network stays away for a minute', async t => {
  const { setTimeout } = globalThis
  // Timers run 1000 times faster, so a minute of waiting takes about 60 ms.
  const hurried = (action: () => void, ms = 0) => setTimeout(action, ms / 1000)
  t.mock.method(globalThis, 'setTimeout', Object.assign(hurried, setTimeout))
  noteAnswer(performance.now() - 100)
  let tries = 0
  const attempt = async () => {
    tries += 1
    // The hundredth try would succeed. If the waiting had no end, the test would fail there and
    // not hang.
    if (tries < 100) throw gone
  }
  await assert.rejects(retrying('https://files.example/', { retries: 0, isPatient: true }, attempt))
  assert.ok(tries > 10, 'it may come back soon')
})

test("a reply from the network itself isn't taken for the server’s", async () => {
  const portal = 'https://portal.example/login'
  world.route('https://api.example/mod', { status: 302, headers: { location: portal } })
  // A sign-in page may come with a success or with an error. In both cases the status is the
  // portal's, so the error mustn't present it as an answer from the server that was asked.
  for (const status of [200, 404]) {
    world.route(portal, { status, body: '<html>', headers: { 'content-type': 'text/html' } })
    for (const work of [
      () => requestJson('https://api.example/mod'),
      () => downloadFile('https://api.example/mod', dest, { expectedHash: 'x' }),
    ]) {
      await assert.rejects(work, error => {
        assert.ok(error instanceof HttpError)
        assert.equal(error.status, undefined)
        assert.match(error.message, /sign-in page/)
        return true
      })
    }
  }
  // Some networks answer in the server's place.
  world.route('https://api.example/mod', { body: '<html>', headers: { 'content-type': 'text/html' } })
  await assert.rejects(downloadFile('https://api.example/mod', dest), /sign-in page/)
})

test("connections that died during sleep or on another network aren't used again", async () => {
  const url = 'https://files.example/now'
  world.route(url, { body: 'now' })
  const line = await world.addLine()
  // Existing connections are dropped so that the next request opens a new one, which then stays
  // open for later use.
  dropConnections()
  await textOf(url)
  // From here on the connection is still open but carries nothing, as after a change of network.
  // The two requests that follow are sent into it.
  line.isSilent = true
  const lost = textOf(url)
  const spent = assert.rejects(postJson(url, {}, { retries: 0 }), /can’t be reached/)
  // Gives both requests time to leave before the way is free again for new connections.
  await wait(200)
  line.isSilent = false
  // This has to give up the dead connection at once. The waiting GET then gets its answer over a
  // new one in spite of retries being 0, while the post fails, because repeating it could have an
  // effect twice.
  void reconnect()
  assert.deepEqual([await lost, await textOf(url)], ['now', 'now'])
  // The server may have done what it was asked to.
  await spent
})

test('all files on a shared connection arrive, even if a proxy answers only one request at a time', async t => {
  const careless = createPlainServer(socket => {
    socket.on('error', () => undefined)
    socket.on('data', data => {
      // The pattern matches only at the start of the data, so when several requests arrive
      // together, the first is answered and the rest are lost.
      const [, path] = /^GET (\S+)/.exec(String(data)) ?? []
      // The declared length of 2 fits paths with a single digit, such as /7. More than ten
      // requests would break it.
      socket.write(`HTTP/1.1 200 OK\r\ncontent-length: 2\r\n\r\n${path}`)
    })
  })
  await once(careless.listen(0, '127.0.0.1'), 'listening')
  t.after(() => careless.close())
  const address = careless.address()
  assert.ok(address && typeof address === 'object')
  const outcomes = await Promise.allSettled(
    Array.from({ length: 8 }, async (_, index) => {
      // All eight requests share one connection, and 300 ms without data count as a failure.
      const way = { line: 0, idle: 300 }
      const { body } = await send(`http://127.0.0.1:${address.port}/${index}`, { headers: {} }, way)
      return body.text()
    }),
  )
  const answers = outcomes.map(outcome => (outcome.status === 'fulfilled' ? outcome.value : 'none'))
  // Losing /1 and /3 is acceptable, but no request may receive the answer meant for another. The
  // later ones all succeed, so they are no longer sent together once answers have gone missing.
  assert.deepEqual(answers, ['/0', 'none', '/2', 'none', '/4', '/5', '/6', '/7'])
})

test('a proxy is used if the computer is set up for one', async t => {
  const asked: unknown[] = []
  const known = `Basic ${Buffer.from('me:secret').toString('base64')}`
  const sockets: Socket[] = []
  const proxy = createServer().on('connect', ({ url, headers }, near: Socket) => {
    // Each CONNECT adds two entries, so a length of 2 below means the first one. It gets a 502,
    // and the single retry has to cover that.
    asked.push(url, headers['proxy-authorization'])
    // Proxies of companies are overloaded now and then.
    if (asked.length === 2) return near.end('HTTP/1.1 502 Bad Gateway\r\n\r\n')
    if (headers['proxy-authorization'] !== known)
      return near.end('HTTP/1.1 407 Proxy Authentication Required\r\n\r\n')
    const far = connect({ host: 'files.example', port: 443 })
    sockets.push(near, far)
    for (const socket of [near, far]) socket.on('error', () => undefined)
    far.once('connect', () => {
      // The client must read this answer before any byte from the server, so the two sockets are
      // joined only afterwards.
      near.write('HTTP/1.1 200 OK\r\n\r\n')
      near.pipe(far).pipe(near)
    })
  })
  await once(proxy.listen(0, '127.0.0.1'), 'listening')
  t.after(() => {
    delete process.env.HTTPS_PROXY
    delete process.env.HTTP_PROXY
    delete process.env.NO_PROXY
    for (const socket of sockets) socket.destroy()
    proxy.close()
    // Otherwise later requests could still use connections that go through this proxy.
    dropConnections()
  })
  const address = proxy.address()
  assert.ok(address && typeof address === 'object')
  // The address has no scheme, a common way to write this variable, and its name and password must
  // arrive as a Basic header.
  process.env.HTTPS_PROXY = `me:secret@127.0.0.1:${address.port}`
  // This proxy is meant for plain http addresses. Requests to https addresses mustn't try it.
  process.env.HTTP_PROXY = 'proxy.example:3128'
  process.env.NO_PROXY = 'api.example'
  // Direct connections left from earlier tests would bypass the proxy.
  dropConnections()
  world.route('https://files.example/far', { body: 'far' })
  world.route('https://api.example/near', { body: 'near' })
  assert.equal(await (await request('https://files.example/far', { retries: 1 })).text(), 'far')
  assert.equal(await textOf('https://api.example/near'), 'near')
  const way = ['files.example:443', known]
  // Two equal CONNECTs, the failed one and its repetition, and none for api.example, which
  // NO_PROXY exempts.
  assert.deepEqual(asked, [...way, ...way])

  // The wrong password leads to a 407, which has to be explained as a problem of the proxy and not
  // of the server.
  process.env.HTTPS_PROXY = `me:forgotten@127.0.0.1:${address.port}`
  dropConnections()
  await assert.rejects(textOf('https://files.example/far'), /Check its address and password/)

  // An address without a host must give a clear error and not a silent direct connection.
  process.env.HTTPS_PROXY = 'http://'
  dropConnections()
  await assert.rejects(textOf('https://files.example/far'), /proxy isn’t valid/)
})
