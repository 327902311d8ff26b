/*
 * Starts browsers through launchBrowser and observes them from outside. Real ones, where found,
 * show what they request and what stays in their profile; Node scripts in a browser's place act
 * out unusual starts. Such a script can read commands from descriptor 3 and answer on descriptor
 * 4, each message ending in a zero byte, and the engine's page promise settles by what it gets or
 * fails to get. Profiles, logs and scripts share one temporary folder, removed at the end.
 */
import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { hostname, networkInterfaces, tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { after, describe, type TestContext, test } from 'node:test'
import {
  addSwitch,
  type Engine,
  type LaunchOptions,
  launchBrowser,
  profileIsFree,
  RefusedError,
} from '#app/platform/engine.js'
import { findBrowser } from '#app/platform/find-browser.js'
import { remove } from '../remove.js'
import { unixOnly } from '../unix-only.js'
import { until } from '../until.js'
import { browserSwitches } from '../world/names.js'

const folder = mkdtempSync(join(tmpdir(), 'engine-'))
after(() => remove(folder))
const options: LaunchOptions = {
  profileFolder: join(folder, 'profile'),
  className: 'pelto-test',
  title: 'Test',
  backgroundColour: '#000',
  width: 400,
  height: 300,
  headless: true,
}

/**
 * Internal addresses don't count: a machine that has only its loopback interface is offline.
 */
const isOnline = Object.values(networkInterfaces()).some(places => places?.some(({ internal }) => !internal))

test('the browser contacts nobody by itself', {
  skip: !(findBrowser() && isOnline) && 'No browser here, or one that doesn’t even try without a network',
}, async t => {
  const log = join(folder, 'requests.json')
  for (const [name, value] of browserSwitches()) addSwitch(name, value)
  const browser = launchBrowser({ ...options, switches: [`--log-net-log=${log}`] })
  t.after(() => browser.close())
  await browser.page
  // What it asks for at every start: the accounts of its web pages, and its own parts.
  const read = () => readFileSync(log, { encoding: 'utf8', flag: 'a+' })
  // Closing before both requests are logged could let the test pass with too little seen. The flag
  // a+ creates a missing file, so reading before the browser has written anything gives an empty
  // text instead of an error.
  await until(() => ['ListAccounts', 'cup2key'].every(sign => read().includes(sign)))
  await browser.close()
  // The log is read again after closing, to include late requests. The pattern stops at the first
  // slash after the host, so many addresses of one host become a single entry in the set.
  const asked = new Set(Array.from(read().matchAll(/"url":"(https?:\/\/[^/"]+)/g), ([, origin]) => origin))
  assert.deepEqual([...asked], ['https://nowhere.app.localhost'])
})

test('a zoom that the browser has kept is gone after a restart', {
  skip: !findBrowser() && 'No browser here',
}, async () => {
  const profileFolder = join(folder, 'zoomed')
  const file = join(profileFolder, 'Default', 'Preferences')
  const levels = { x: { 'launcher.app.localhost': { last_modified: '1', zoom_level: 2 } } }
  mkdirSync(dirname(file), { recursive: true })
  // Written before the first start, as if an earlier run had left it.
  writeFileSync(file, JSON.stringify({ partition: { per_host_zoom_levels: levels } }))
  const browser = launchBrowser({ ...options, profileFolder })
  await browser.page
  await browser.close()
  // The quote in the pattern matters: it finds the key zoom_level but not per_host_zoom_levels,
  // which may stay.
  assert.doesNotMatch(readFileSync(file, 'utf8'), /zoom_level"/)
})

test('what a crashed browser has left keeps no other from its profile', {
  skip: process.platform !== 'linux' && 'only Linux tells which program has a process id now',
}, async () => {
  const profileFolder = mkdtempSync(join(folder, 'left-'))
  // The lock names this machine and the test's own process, which is alive but no browser.
  // Checking only whether the process exists would take the profile for used.
  symlinkSync(`${hostname()}-${process.pid}`, join(profileFolder, 'SingletonLock'))
  assert.equal(await profileIsFree(profileFolder), true)
  assert.deepEqual(readdirSync(profileFolder), [], 'the browser itself would take it for used, too')
})

describe('a browser that isn’t as usual', { skip: unixOnly('needs a script in place of a browser') }, () => {
  /** Answers every command, but with an error where the rule says so. */
  const answer = (refuses: string) => `const { createReadStream, writeSync } = require('node:fs')
const tell = message => writeSync(4, JSON.stringify(message) + '\\0')
createReadStream('', { fd: 3 }).on('data', data => {
  for (const text of String(data).split('\\0').filter(Boolean)) {
    const { id, method } = JSON.parse(text)
    tell(${refuses} ? { id, error: { message: 'Not allowed' } } : { id, result: { sessionId: 'b' } })
    if (method !== 'Target.setDiscoverTargets') continue
    tell({ method: 'Target.targetCreated', params: { targetInfo: { type: 'page', targetId: 'a' } } })
  }
})`

  /** Starts a script in place of the browser. */
  function launch(t: TestContext, script: string): Engine {
    const program = join(folder, 'stand-in')
    writeFileSync(program, `#!${process.execPath}\n${script}`, { mode: 0o755 })
    // The variable is set just for this call, so launchBrowser must read it before it returns, and
    // later launches don't see it.
    process.env.PELTO_BROWSER = program
    const browser = launchBrowser(options)
    delete process.env.PELTO_BROWSER
    // Registered before anyone awaits the page, so that scripts which never end by themselves are
    // stopped even when an assertion fails.
    t.after(() => browser.close())
    return browser
  }

  // The first script lets the page be found and refuses the command after that. The second never
  // answers and keeps running, so only its error output can give it away. The third ends with code
  // 0, which by itself looks like success.
  for (const { what, script } of [
    { what: 'that refuses to be controlled', script: answer(`method !== 'Target.setDiscoverTargets'`) },
    {
      what: 'that the system’s administrator has forbidden to control',
      script: `console.error('DevTools remote debugging is disallowed by the system admin.')
setInterval(() => {}, 1000)`,
    },
    { what: 'that loses its pipes and ends', script: 'process.exit(0)' },
  ]) {
    test(`one ${what} is told from one that fails`, async t => {
      await assert.rejects(launch(t, script).page, RefusedError)
    })
  }

  test('one that would start itself anew on Windows, without its pipes, is kept from it', async t => {
    process.env.__COMPAT_LAYER = 'DetectorsAppHealth'
    t.after(() => delete process.env.__COMPAT_LAYER)
    // The script ends at once if the variable still reaches it or either switch is missing. Only
    // when all three are right does it answer, refusing nothing.
    const script = `const has = name => process.argv.includes(name)
if (process.env.__COMPAT_LAYER || !has('--edge-skip-compat-layer-relaunch')) process.exit(0)
if (!has('--do-not-de-elevate')) process.exit(0)
${answer('false')}`
    assert.deepEqual(await launch(t, script).page, { targetId: 'a', sessionId: 'b' })
  })

  test('one that is slow is waited for, and may be tried again', async t => {
    // The clock is replaced before the launch, so that the time limit set there runs on it.
    // setImmediate stays real and is needed below.
    t.mock.timers.enable({ apis: ['setTimeout'] })
    const { page } = launch(t, 'setInterval(() => {}, 1000)')
    let ended = false
    const outcome = page.catch((error: unknown) => {
      ended = true
      return error
    })
    t.mock.timers.tick(119_000)
    // Lets waiting promise callbacks run. Without this, ended would still be false even if the
    // page had already failed.
    await new Promise(setImmediate)
    assert.equal(ended, false)
    // This completes 120 seconds, the point at which waiting ends. The error must not be a
    // RefusedError, since being slow is no refusal.
    t.mock.timers.tick(1000)
    const error = await outcome
    assert.ok(error instanceof Error && !(error instanceof RefusedError))
  })
})
