/*
 * Exercises requests, JSON posts, downloads and the pauses between attempts against a local server
 * whose answers each test scripts. A route given a list hands out its answers in order, so one
 * address can fail first and succeed later, and the server's request log then shows how many
 * attempts arrived. One server serves all tests, while the log and a temporary folder are renewed
 * before each. Because the tests share that log, the folder and the destination path, they have to
 * run one after another.
 */
import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import dns from 'node:dns'
import { once } from 'node:events'
import { rmSync } from 'node:fs'
import { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { type AddressInfo, connect, createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, afterEach, before, beforeEach, type TestContext, test } from 'node:test'
import { gzipSync } from 'node:zlib'
import { hashBuffer } from '#app/main/util/hash.js'
import {
  backoffDelay,
  CancelledError,
  downloadFile,
  type FileDownloadProgress,
  HttpError,
  inPlainWords,
  postJson,
  type RequestOptions,
  request,
  requestJson,
  sleep,
} from '#app/main/util/http/index.js'
import { APP } from '#app/shared/constants.js'
import { type Answer, startWorld, type World } from '../../world/file-server.js'

let world: World
let folder = ''
let dest = ''
before(async () => {
  world = await startWorld()
})
after(() => world.close())
beforeEach(async () => {
  // Emptying the log makes the counts start at zero. Routes aren't reset here, so a test should
  // set the ones it uses itself.
  world.requests.length = 0
  folder = await mkdtemp(join(tmpdir(), 'pelto-http-'))
  dest = join(folder, 'file')
})
// Without the force option, this fails if a test has removed the folder itself.
afterEach(() => rm(folder, { recursive: true }))

/** Skips the pauses between attempts: with this random number, each lasts 0 ms. */
function hurry(t: TestContext): void {
  // A wait is multiplied by 0.7 + 0.6 × random, as the test of the waits below shows. 0.6 × -7/6
  // is -0.7, which makes the factor 0. The mock belongs to the test's context, so it ends with
  // that test.
  t.mock.method(Math, 'random', () => -7 / 6)
}

test('a request to a busy server is repeated until it answers', async t => {
  hurry(t)
  // Both 503 and 429 count as passing trouble. Three requests mean one for each answer and none
  // after the success.
  world.route('/busy', [{ status: 503 }, { status: 429 }, { body: { ready: true } }])
  assert.deepEqual(await requestJson(world.url('/busy')), { ready: true })
  assert.equal(world.count('/busy'), 3)

  // The first connection closes without any answer, the second after two bytes of the body. The
  // second case is repeated only if reading the body belongs to the attempt.
  world.route('/broken', [
    { breaks: { how: 'close' } },
    { body: 'half', breaks: { after: 2, how: 'close' } },
    { body: '[1]' },
  ])
  assert.deepEqual(await requestJson(world.url('/broken')), [1])
})

test("a refusal that another attempt wouldn't change fails immediately and says why", async () => {
  const long = 'x'.repeat(3000)
  // Error details keep just the start of a long body: 2000 characters for a refused status, 500
  // for a reply that isn't JSON. The 70 MB of zeros shrink to very little when packed, so the
  // limit has to apply to the unpacked size, or a small reply could fill the memory.
  const cases: [Answer, RequestOptions, Partial<HttpError>, RegExp][] = [
    [{ status: 404, body: long }, {}, { status: 404, body: long.slice(0, 2000) }, /404/],
    [{ status: 304 }, {}, { status: 304, body: '' }, /304/],
    [{ body: long }, { expectJson: true }, { status: 200, body: long.slice(0, 500) }, /JSON/],
    [{ status: 204 }, { expectJson: true }, { status: 204, body: '' }, /JSON/],
    [{ breaks: { how: 'stall' } }, { timeout: 40 }, { status: undefined, body: undefined }, /40 ms/],
    [
      { gzip: true, body: Buffer.alloc(70_000_000) },
      { expectJson: true },
      { status: undefined, body: undefined },
      /too long/,
    ],
  ]
  for (const [index, [answer, options, details, problem]] of cases.entries()) {
    // An address for each, because on a busy computer a request may arrive after its time was up.
    const path = `/fails/${index}`
    world.route(path, answer)
    const url = world.url(path)
    // The technical reason, such as the status or the 40 ms, belongs in the error's problem. Its
    // message is meant for players and must contain no digits, "http" or "JSON".
    await assert.rejects(request(url, options), error => {
      assert.ok(error instanceof HttpError)
      assert.match(error.problem ?? '', problem)
      assert.doesNotMatch(error.message, /http|\d|JSON/i)
      const { status, body } = error
      assert.deepEqual({ status, body }, details)
      return true
    })
    // Zero is allowed too, since the 40 ms can be over before the request reaches the server. Two
    // would mean a repetition, which the default number of retries would permit.
    assert.ok(world.count(path) <= 1)
  }
})

test("a request that may already have had an effect isn't repeated, unless the caller wants that", async () => {
  world.route('/spend', [{ body: 1 }, { breaks: { how: 'close' } }])
  // This successful post may leave an open connection for the next one to use. The close that
  // follows then looks like a connection that had merely grown old, yet the server did receive the
  // request, so sending it again could spend something twice.
  await postJson(world.url('/spend'), {}, { retries: 0 })
  await assert.rejects(postJson(world.url('/spend'), {}, { retries: 0 }))
  assert.equal(world.count('/spend'), 2)
})

test('a request has the launcher’s name, the token, and its body in the right format', async () => {
  // The answer is computed from the request. A header that wasn't sent is undefined here, and JSON
  // leaves such properties out, so the expected objects below simply lack it.
  world.route('/echo', ({ headers, body, method }) => ({
    body: {
      method,
      body: String(body),
      type: headers['content-type'],
      agent: headers['user-agent'],
      token: headers.authorization,
    },
  }))
  const url = world.url('/echo')
  const agent = APP.userAgent
  assert.deepEqual(await postJson(url, { a: 'ü' }, { auth: 'secret' }), {
    method: 'POST',
    body: '{"a":"ü"}',
    type: 'application/json',
    agent,
    token: 'Bearer secret',
  })
  // A string is sent as it is and gets no content type, unlike an object, which becomes JSON.
  assert.deepEqual(await postJson(url, 'a=1'), { method: 'POST', body: 'a=1', agent })
  const headers = { 'user-agent': 'other', authorization: 'own', 'content-type': 'text/x' }
  // Headers given by the caller win over the defaults and over the auth option, even when written
  // in lower case.
  assert.deepEqual(await postJson(url, [1], { headers, auth: 'unused' }), {
    method: 'POST',
    body: '[1]',
    type: 'text/x',
    agent: 'other',
    token: 'own',
  })
})

test('a reply can be read as text or bytes, compressed or not, until its time is up', async () => {
  world.route('/text', { body: 'grüße', gzip: true, headers: { etag: '"7"' } })
  const answer = await request(world.url('/text'))
  assert.equal(answer.headers.get('ETag'), '"7"')
  assert.equal(await answer.text(), 'grüße')
  // The body is packed here by hand to combine two oddities: an encoding name in capitals with the
  // old "x-" prefix, and a byte order mark before the JSON, which JSON.parse would reject.
  world.route('/marked', {
    body: gzipSync('\uFEFF{"a":1}'),
    headers: { 'content-encoding': 'X-GZIP' },
  })
  assert.deepEqual(await requestJson(world.url('/marked')), { a: 1 })
  const bytes = await (await request(world.url('/text'))).arrayBuffer()
  assert.equal(Buffer.from(bytes).toString(), 'grüße')

  // The headers arrive, so the request succeeds, but the body stops after two bytes. The timeout
  // must therefore go on running while the body is read, and its end mustn't look like a
  // cancellation by the caller.
  world.route('/slow', { body: 'grüße', breaks: { after: 2, how: 'stall' } })
  const slow = await request(world.url('/slow'), { timeout: 500 })
  await assert.rejects(
    slow.text(),
    error => !(error instanceof HttpError) && !(error instanceof CancelledError),
  )
})

test('a list whose connection breaks is requested again', async () => {
  world.route('/list', [{ body: 'half', breaks: { after: 2, how: 'close' } }, { body: 'whole' }])
  // With needsBody, the body is read as part of the attempt, so a break in it leads to another
  // one. Without it, the break reaches the caller through text(), as with the address /lost in the
  // next test.
  assert.equal(await (await request(world.url('/list'), { needsBody: true })).text(), 'whole')
})

test('a failed connection is explained in plain words', async t => {
  // Normally nothing listens on port 1, so the connection is refused at once.
  const nobody = 'http://127.0.0.1:1/file'
  const fails = (words: RegExp) =>
    Promise.all([
      assert.rejects(request(nobody, { retries: 0 }), words),
      assert.rejects(downloadFile(nobody, dest, { retries: 0 }), words),
    ])
  // Other servers have just answered.
  await fails(/^Error: The server can’t be reached\. Try again in a few minutes\.$/)
  // Moving the clock two minutes ahead makes the servers' last answers old, so the same failure
  // now points to the player's own connection. The real function is bound first, because the mock
  // would otherwise call itself.
  const now = performance.now.bind(performance)
  const later = t.mock.method(performance, 'now', () => now() + 120_000)
  await fails(/^Error: The server can’t be reached\. Check your internet connection\.$/)
  later.mock.restore()
  world.route('/lost', { body: 'half', breaks: { after: 2, how: 'close' } })
  const lost = await request(world.url('/lost'))
  await assert.rejects(lost.text(), /^Error: The server can’t be reached\./)
  // The header promises gzip but the body is plain text. Expecting JSON makes the request read and
  // unpack the body itself, so the failure appears there.
  world.route('/rubbish', { body: 'not packed', headers: { 'content-encoding': 'gzip' } })
  const rubbish = request(world.url('/rubbish'), { retries: 0, expectJson: true })
  await assert.rejects(rubbish, /^Error: The server sent an answer/)
  // The port speaks plain HTTP, so the TLS handshake fails before any request is sent.
  const plain = request(world.url('/lost').replace('http:', 'https:'), { retries: 0 })
  await assert.rejects(plain, /^Error: Something is blocking the secure connection/)
  // This server greets with a line that isn't HTTP and closes.
  const stranger = createServer(socket => socket.end('220 Welcome\r\n'))
  await once(stranger.listen(0, '127.0.0.1'), 'listening')
  t.after(() => stranger.close())
  const { port } = stranger.address() as AddressInfo
  const mail = request(`http://127.0.0.1:${port}/`, { retries: 0 })
  await assert.rejects(mail, /^Error: The server sent an answer/)
  // For these two codes, the cause may be the computer's clock rather than the server. The errors
  // are made by hand, so no certificate with such dates is needed.
  for (const code of ['CERT_HAS_EXPIRED', 'CERT_NOT_YET_VALID'])
    assert.match(String(inPlainWords(Object.assign(new Error(code), { code }))), /date or time may be wrong/)
})

test('a distant server is reached even if its other address is dead', {
  skip: process.platform === 'linux' ? false : 'only Linux lets a connection wait like this',
}, async t => {
  // Accepts no connections for a while. If two are waiting already, the system tries again only after a
  // second.
  const busy = spawn(process.execPath, [
    '--eval',
    `const server = require('node:http').createServer((_, answer) => answer.end('far')).listen(
      { port: 0, host: '127.0.0.1', backlog: 1 },
      () => {
        require('node:fs').writeSync(1, String(server.address().port))
        Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 700)
      },
    )`,
  ])
  t.after(() => busy.kill())
  const [port] = await once(busy.stdout, 'data')
  // These two fill the queue, so the request below has to wait for the system's second try. By
  // then the 700 ms are over. A client that left this address after a short moment would have
  // nothing but the dead one to turn to.
  const waiting = [1, 2].map(() => connect(Number(port), '127.0.0.1'))
  t.after(() => waiting.forEach(socket => void socket.destroy()))
  await Promise.all(waiting.map(socket => once(socket, 'connect')))
  // Addresses starting with 2001:db8 are reserved for documentation, so no server answers there.
  // The list form is what a lookup for all addresses returns.
  t.mock.method(dns, 'lookup', (_host: string, _options: object, tell: (...found: unknown[]) => void) =>
    tell(null, [
      { address: '127.0.0.1', family: 4 },
      { address: '2001:db8::1', family: 6 },
    ]),
  )
  const answer = await request(`http://far.example:${port}/`, { retries: 0 })
  assert.equal(await answer.text(), 'far')
})

test('the caller’s signal ends requests, pauses and downloads immediately', async () => {
  world.route('/silent', { breaks: { how: 'stall' } })
  // The pauses aren't shortened in this test. The shortest lasts 350 ms, so a signal after 50 ms
  // normally arrives during one.
  world.route('/busy', { status: 503 })
  // Half of the body arrives before the stall, so the cancelled download has already begun and
  // must clean up after itself.
  world.route('/endless', { body: 'x'.repeat(100), breaks: { after: 50, how: 'stall' } })
  const works: ((signal: AbortSignal) => Promise<unknown>)[] = [
    signal => request(world.url('/silent'), { signal }),
    signal => request(world.url('/busy'), { signal }),
    signal => downloadFile(world.url('/endless'), dest, { signal }),
    signal => downloadFile(world.url('/busy'), dest, { signal }),
    signal => sleep(60_000, signal),
  ]
  for (const work of works) {
    const signal = AbortSignal.timeout(50)
    let start = 0
    // Time is measured from the abort, not from the start of the work, so a late timer on a busy
    // computer does no harm.
    signal.addEventListener('abort', () => {
      start = performance.now()
    })
    await assert.rejects(work(signal), { name: 'CancelledError', code: 'E_CANCELLED' })
    assert.ok(performance.now() - start < 5000, String(work))
    // A signal that was aborted beforehand fires no event any more, so the work has to look at its
    // state too.
    await assert.rejects(work(AbortSignal.abort()), CancelledError)
  }
  // Neither a finished nor a partial file may remain after the cancelled downloads.
  assert.deepEqual(await readdir(folder), [])
})

test('waits between attempts double up to 8 s and vary by 30 %', t => {
  const random = t.mock.method(Math, 'random', () => 0)
  // The base is 500 ms, doubled for each attempt: attempt 3 gives 4000 × 0.7 = 2800, and attempts
  // 4 and 10 both give 8000 × 0.7 = 5600. Since map also passes the index, a second parameter of
  // backoffDelay would receive it.
  const waits = [0, 1, 2, 3, 4, 10].map(backoffDelay)
  assert.deepEqual(waits.map(Math.round), [350, 700, 1400, 2800, 5600, 5600])
  random.mock.mockImplementation(() => 0.999999)
  // Near the top of the random range the factor is 1.3, so attempt 1 waits 1000 × 1.3 = 1300 ms.
  assert.equal(Math.round(backoffDelay(1)), 1300)
})

test('a download is complete, with its digest and correct progress', async () => {
  const large = Buffer.alloc(5_000_000, 'many different bytes ')
  const cases: [name: string, Answer, Buffer][] = [
    ['small', { body: 'abc' }, Buffer.from('abc')],
    ['empty', { body: '' }, Buffer.alloc(0)],
    ['large', { body: large }, large],
    ['packed for others', { body: large, gzip: true }, large],
    ['without a length', { body: large, declaredLength: 'none' }, large],
    ['slow', { body: 'abcdef', pace: { bytes: 2, everyMs: 5 } }, Buffer.from('abcdef')],
  ]
  for (const [name, answer, bytes] of cases) {
    world.route('/file', answer)
    const reports: FileDownloadProgress[] = []
    // The folder named after the case doesn't exist yet, so the download has to create it.
    const path = join(folder, name, 'file')
    const began = performance.now()
    const result = await downloadFile(world.url('/file'), path, { onProgress: r => reports.push(r) })
    // This covers the whole call and is thus at least as long as the time behind any report.
    // Received bytes divided by it give a lower bound for the reported speed, and the 1 added
    // below allows for rounding.
    const seconds = (performance.now() - began) / 1000
    assert.deepEqual(result, { path, bytes: bytes.length, hash: hashBuffer(bytes), cached: false }, name)
    assert.ok(bytes.equals(await readFile(path)), name)
    assert.deepEqual(await readdir(join(folder, name)), ['file'])
    // An empty file has a total of 0, which also stands for an unknown length, so the checks of
    // progress don't fit it.
    if (bytes.length === 0) continue
    const total = answer.declaredLength === 'none' ? 0 : bytes.length
    assert.ok(reports.every(report => report.total === total))
    assert.ok(reports.every(({ received, bytesPerSecond }) => bytesPerSecond + 1 >= received / seconds))
    const last = reports.at(-1)
    // The last report must reach the end, not stop at the last one that happened to be due.
    // Without a declared length there is no percentage.
    if (total > 0) assert.deepEqual([last?.received, last?.percent], [total, 100])
    else assert.equal(last?.percent, undefined)
  }
})

test('an existing file is downloaded only if its digest differs', async () => {
  world.route('/file', { body: 'new' })
  const expectedHash = hashBuffer('new')
  const reports: FileDownloadProgress[] = []
  const fetch = () =>
    downloadFile(world.url('/file'), dest, { expectedHash, onProgress: r => reports.push(r) })
  // The old content is as long as the new, so only the digest can tell them apart.
  await writeFile(dest, 'old')
  assert.equal((await fetch()).cached, false)
  // Drops the reports of the real download, so that the single one for the existing file stands
  // alone below.
  reports.length = 0
  assert.deepEqual(await fetch(), { path: dest, bytes: 3, hash: expectedHash, cached: true })
  assert.deepEqual(reports, [{ received: 3, total: 3, percent: 100, bytesPerSecond: 0, cached: true }])
  assert.equal(world.count('/file'), 1)

  // With verify off, the expected digest is ignored: the existing file isn't accepted in place of
  // a download, and the result has no digest.
  const unchecked = await downloadFile(world.url('/file'), dest, { expectedHash: 'ignored', verify: false })
  assert.deepEqual(unchecked, { path: dest, bytes: 3, hash: undefined, cached: false })
})

test('a bad download fails immediately and keeps the existing file', async () => {
  const body = 'x'.repeat(1000)
  // Only the 404 passes its status on. The 204 and 206 are successes in HTTP but useless for a
  // file, so they need checks of their own. The last case declares 2^40 bytes and must fail
  // because of that number, however little is sent.
  const cases: [Answer, RegExp, status?: number][] = [
    [{ body: 'wrong bytes' }, /not the expected/],
    [{ body, breaks: { after: 10, how: 'stall' } }, /stalled/],
    [{ breaks: { how: 'stall' } }, /stalled/],
    [{ status: 204 }, /no file/],
    [{ status: 206, body }, /only a part/],
    [{ status: 404 }, /404/, 404],
    [{ body, declaredLength: 2 ** 40 }, /too long/],
  ]
  // This content doesn't match the expected digest, so every case really downloads, and it must
  // still be there afterwards.
  await writeFile(dest, 'older')
  for (const [answer, problem, status] of cases) {
    world.requests.length = 0
    world.route('/bad', answer)
    // Only the stalls need a short limit. The others get 10 s, so that a slow computer doesn't
    // turn their real problem into a timeout.
    const timeout = answer.breaks?.how === 'stall' ? 60 : 10_000
    await assert.rejects(
      downloadFile(world.url('/bad'), dest, { expectedHash: hashBuffer(body), timeout }),
      error => {
        assert.ok(error instanceof HttpError, String(error))
        assert.match(error.problem ?? '', problem)
        assert.equal(error.status, status)
        return true
      },
    )
    assert.equal(world.count('/bad'), 1)
    assert.deepEqual(await readdir(folder), ['file'])
    assert.equal(await readFile(dest, 'utf8'), 'older')
  }
})

test('if an antivirus deletes each download, the player learns that', async t => {
  hurry(t)
  world.route('/file', { body: 'suspicious', pace: { bytes: 5, everyMs: 10 } })
  // The download is written to this name before it gets its final one. Deleting it at each report
  // spoils repeated attempts as well, and force keeps a second deletion from throwing.
  const onProgress = () => rmSync(`${dest}.part`, { force: true })
  await assert.rejects(
    downloadFile(world.url('/file'), dest, { onProgress }),
    /Another program deleted file, .*antivirus/,
  )
})

test('a download that breaks off starts from the beginning', async t => {
  hurry(t)
  const body = Buffer.alloc(3_000_000, 'again ')
  const broken: Answer = { body, breaks: { after: 2_500_000, how: 'close' } }
  // Two attempts fail before any body and the third after 2,500,000 of 3,000,000 bytes. If those
  // were kept, the fourth would produce 5,500,000 bytes, which the size and digest below would
  // reveal.
  world.route('/file', [{ status: 503 }, { breaks: { how: 'close' } }, broken, { body }])
  const result = await downloadFile(world.url('/file'), dest)
  assert.equal(result.bytes, body.length)
  assert.equal(await readFile(dest).then(hashBuffer), hashBuffer(body))
  assert.equal(world.count('/file'), 4)
})

test('a download that stalls gets a new connection long before its time is up', async t => {
  const { setTimeout } = globalThis
  // Timers run 100 times faster, so the default limits can be tested without waiting for them.
  // Object.assign copies the extra properties of the real setTimeout, which promisify relies on.
  const hurried = (action: () => void, ms = 0, ...rest: []) => setTimeout(action, ms / 100, ...rest)
  t.mock.method(globalThis, 'setTimeout', Object.assign(hurried, setTimeout))
  // No timeout is given here. In that case a stall leads to another attempt, while the stalls with
  // a timeout of their own fail at once in the test of bad downloads.
  world.route('/file', [{ body: 'new', breaks: { after: 1, how: 'stall' } }, { body: 'new' }])
  assert.equal((await downloadFile(world.url('/file'), dest)).bytes, 3)
})

test('downloads to the same destination wait for each other', async () => {
  const body = Buffer.alloc(2_000_000, 'shared ')
  world.route('/file', { body, pace: { bytes: 500_000, everyMs: 5 } })
  const options = { expectedHash: hashBuffer(body) }
  // The calls start together. The first downloads, and the others then find a file with the
  // expected digest, so they need no request.
  const all = [1, 2, 3].map(() => downloadFile(world.url('/file'), dest, options))
  // This one gives up while the first download is still being sent in four pieces. Leaving the
  // queue mustn't disturb those ahead of it or behind it.
  const impatient = downloadFile(world.url('/file'), dest, { ...options, signal: AbortSignal.timeout(1) })
  await assert.rejects(impatient, CancelledError)
  assert.deepEqual(
    (await Promise.all(all)).map(({ cached }) => cached),
    [false, true, true],
  )
  assert.equal(world.count('/file'), 1)
})

test("outside addresses lead to their stand-ins, even after a redirect, and tokens aren't passed on", async () => {
  // Names under .invalid don't exist in the real DNS. The log shows such a request under a path
  // that begins with its host. The first location is relative and has to be resolved against
  // one.invalid, not against the local server.
  world.route('https://one.invalid/a', { status: 302, headers: { location: '/b?x=1' } })
  world.route('https://one.invalid/b', { status: 307, headers: { location: 'https://two.invalid/c' } })
  world.route('https://two.invalid/c', { body: 'here' })

  const answer = await request('https://one.invalid/a', { auth: 'secret' })
  assert.equal(await answer.text(), 'here')
  const { bytes } = await downloadFile('https://one.invalid/a', dest, {
    headers: { authorization: 'secret' },
  })
  assert.equal(bytes, 4)
  // Both the request and the download go through three addresses. The authorization stays while
  // the host is the same and is dropped on the way to two.invalid, whether it came from the auth
  // option or from a header.
  assert.deepEqual(
    world.requests.map(({ path, headers }) => [path, headers.authorization !== undefined]),
    [1, 2].flatMap(() => [
      ['/one.invalid/a', true],
      ['/one.invalid/b', true],
      ['/two.invalid/c', false],
    ]),
  )
  const lost = /^Error: The server sent an answer the launcher can’t read/
  world.route('/round', { status: 302, headers: { location: '/round' } })
  await assert.rejects(request(world.url('/round')), lost)
  await assert.rejects(downloadFile(world.url('/round'), dest), lost)
  world.route('/out', { status: 302, headers: { location: 'file:///etc/passwd' } })
  await assert.rejects(request(world.url('/out')), lost)
  // One request for each of the two calls to /round and one for /out: the loop is noticed at the
  // first answer, and neither failure is repeated.
  assert.equal(world.count('/round') + world.count('/out'), 3)
  world.route('/open', { body: 'anything' })
  // The target is a plain http address on this computer. Other tests may ask for such an address
  // directly, but a redirect from an https address mustn't lead there.
  world.route('https://one.invalid/open', { status: 302, headers: { location: world.url('/open') } })
  await assert.rejects(request('https://one.invalid/open'), /can’t read/)
  await assert.rejects(downloadFile('https://one.invalid/open', dest), /can’t read/)
})
