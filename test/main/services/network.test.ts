/*
 * Runs the network status against a local server that plays both probe addresses. The tests steer
 * its replies through the shared variables `answer`, `lateMs` and `isOtherFine`, and read
 * `requests` to see whether a probe was sent. These values and the status itself carry over from
 * one test to the next, so a test first sets what it depends on. Timers are mocked where the
 * rhythm of the checks matters, while the requests themselves run in real time.
 */
import assert from 'node:assert/strict'
import { mkdtempSync, writeFileSync } from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import os, { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, afterEach, before, describe, it, mock } from 'node:test'
import * as network from '#app/main/services/network.js'
import * as settings from '#app/main/services/settings.js'
import { noteArrival } from '#app/main/util/http/arrivals.js'
import { logger } from '#app/main/util/logger.js'
import { remove } from '../../remove.js'
import { until } from '../../until.js'
import { startWorld, type World } from '../../world/file-server.js'

describe('the network status', () => {
  let world: World
  // Counts requests to `PROBE_URL`; those to the other address aren't included.
  let requests = 0
  /** Status of the reply; 0 drops the connection. */
  let answer = 200
  let lateMs = 0
  /** Whether the game's own server is the only one that has the trouble. */
  let isOtherFine = false

  before(async () => {
    logger.setLevel('silent')
    world = await startWorld()
    // The reply is worked out anew for each request, so a changed variable counts from the next
    // probe on, while a reply already under way keeps its delay.
    world.route(network.PROBE_URL, () => {
      requests += 1
      return answer === 0 ? { breaks: { how: 'close' } } : { status: answer, delayMs: lateMs }
    })
    world.route(network.OTHER_PROBE_URL, () =>
      isOtherFine ? {} : answer === 0 ? { breaks: { how: 'close' } } : { status: answer, delayMs: lateMs },
    )
  })
  // On a busy computer, the first reply may come too late.
  before(() => until(async () => (await network.check()).online))
  // The shutdown comes first, while the mocked clock under which a test called `init` is still in
  // place.
  afterEach(() => {
    network.shutdown()
    mock.timers.reset()
  })
  after(() => world.close())

  it('is online as long as the server answers, and each change is reported once', async () => {
    const heard: boolean[] = []
    // Registered before the listener that records, so the test also shows that an error in one
    // listener doesn't keep the news from the next.
    const first = network.on(() => {
      throw new Error('a broken listener')
    })
    const second = network.on(status => heard.push(status.online))
    // The loop assigns to the shared `answer`, which the server reads. A 404 or 503 is still an
    // answer and counts as online. The status starts as online, so the first 0 reports `false`,
    // the second 0 reports nothing, and the last 200 reports `true`: two reports for six checks.
    for (answer of [200, 404, 503, 0, 0, 200]) {
      const status = await network.check()
      assert.equal(status.online, answer !== 0)
      assert.equal(status.latencyMs === null, answer === 0)
      assert.deepEqual(status, network.status())
    }
    assert.deepEqual(heard, [false, true])
    first()
    second()
  })

  it('is online even if the answer comes late', async () => {
    answer = 200
    await network.check()
    lateMs = 5000
    assert.equal((await network.check()).online, false)
    // This affects later requests; the one under way still takes 5000 ms. The check has given up
    // on it, but its late reply must turn the status back to online. A latency of at least 5000 ms
    // proves that this reply did it, not a new, quick probe.
    lateMs = 0
    await until(() => network.status().online)
    const { latencyMs } = network.status()
    assert.ok(latencyMs !== null && latencyMs >= 5000)
  })

  it('is online if only the server of the game files is down or hangs', async () => {
    // From here on `answer` and `lateMs` apply to `PROBE_URL` alone. Both kinds of trouble are
    // tried: a dropped connection, then a reply that takes 10 seconds.
    isOtherFine = true
    answer = 0
    assert.equal((await network.check()).online, true)
    answer = 200
    lateMs = 10_000
    assert.equal((await network.check()).online, true)
    lateMs = 0
    isOtherFine = false
  })

  it('keeps large downloads waiting on a metered connection, if the player wants that', {
    skip: process.platform !== 'linux' && 'plays the part of a Linux program',
  }, async t => {
    const folder = mkdtempSync(join(tmpdir(), 'pelto-metered-'))
    const { PATH } = process.env
    t.after(() => {
      process.env.PATH = PATH
      settings.get().flush()
      remove(folder)
    })
    settings.init(folder)
    // The folder comes first in the PATH, so a call of `busctl` by its name runs this script and
    // not the system's program.
    writeFileSync(join(folder, 'busctl'), '#!/bin/sh\necho u 1\n', { mode: 0o755 })
    process.env.PATH = `${folder}:${PATH}`
    let told = 0
    const stop = new AbortController()
    // The callback runs when a download has to wait. It aborts the wait at once, which makes the
    // promise reject; otherwise the test would hang, as the connection stays metered.
    const download = () =>
      network.untilUnmetered(() => {
        told += 1
        stop.abort()
      }, stop.signal)
    settings.patch({ downloads: { pauseOnMetered: false } })
    await download()
    assert.equal(told, 0)
    settings.patch({ downloads: { pauseOnMetered: true } })
    await assert.rejects(download)
    assert.equal(told, 1)
  })

  it('shares a running probe', async () => {
    answer = 200
    requests = 0
    const [one, two] = await Promise.all([network.check(), network.check()])
    assert.equal(requests, 1)
    assert.deepEqual(one, two)
    // Both callers get the result of one probe, but in separate objects, so a caller that changes
    // its own doesn't change the other's.
    assert.notEqual(one, two)
  })

  it('is checked more often while the network is down', async () => {
    mock.timers.enable({ apis: ['setTimeout'] })
    // Only `setTimeout` is mocked, so real time passes meanwhile.
    const probesAfter = async (ms: number): Promise<void> => {
      const { checkedAt } = network.status()
      mock.timers.tick(ms)
      const end = performance.now() + 20_000
      while (network.status().checkedAt === checkedAt) {
        assert.ok(performance.now() < end, 'nobody looks again')
        await new Promise(setImmediate)
      }
      await new Promise(setImmediate)
    }
    // Shows that a span passes without a probe. A request needs real time to reach the server, so
    // the count is read after 50 real milliseconds.
    const restsFor = async (ms: number): Promise<void> => {
      requests = 0
      mock.timers.tick(ms)
      const end = performance.now() + 50
      while (performance.now() < end) await new Promise(setImmediate)
      assert.equal(requests, 0)
    }
    answer = 0
    network.init()
    // A second call must not upset the schedule that is measured below.
    network.init()
    // Each pair of calls pins a delay to the millisecond: 1499 + 1 = 1500 ms until the first
    // probe, 5000 ms after that one failed, and 45,000 ms after the next one succeeded.
    await restsFor(1499)
    await probesAfter(1)
    answer = 200
    await restsFor(4999)
    await probesAfter(1)
    await restsFor(44_999)
    await probesAfter(1)
    network.shutdown()
    await restsFor(100_000)
  })

  it('is checked as soon as the computer has joined or left a network', async t => {
    answer = 200
    const own = os.networkInterfaces()
    const joined = mock.method(os, 'networkInterfaces', () => own)
    // Carries the replaced method over to modules that import `networkInterfaces` by name; without
    // it they would keep calling the real one. The same is needed after restoring it.
    syncBuiltinESMExports()
    t.after(() => {
      joined.mock.restore()
      syncBuiltinESMExports()
    })
    // Without `setTimeout`, nothing else asks for a check.
    mock.timers.enable({ apis: ['setInterval', 'setTimeout'] })
    network.init()
    const look = () => mock.timers.tick(5000)
    look()
    await until(async () => (await network.check()).online)
    requests = 0
    // The mocked method returns this same object, so a network is joined or left by changing it in
    // place.
    Object.assign(own, { wifi: [{ address: '192.0.2.7' }] })
    look()
    await until(() => requests > 0)
    // Joins a probe that may still be running, so that its request isn't counted as the answer to
    // the next change.
    await network.check()
    requests = 0
    Reflect.deleteProperty(own, 'wifi')
    look()
    mock.timers.tick(3000)
    await until(() => requests > 0)
  })

  it('is online while a download fills the line, however late the answer comes', async () => {
    answer = 200
    await network.check()
    lateMs = 5000
    const status = network.check()
    // Data that arrives during the probe proves the connection, although a reply 5000 ms late
    // would otherwise count as offline. `lateMs` keeps that value, so a test added below has to
    // set it again.
    noteArrival()
    assert.equal((await status).online, true)
  })
})
