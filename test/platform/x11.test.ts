import assert from 'node:assert/strict'
import { type ChildProcess, spawn, spawnSync } from 'node:child_process'
import { mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, describe, test } from 'node:test'
import { isDeepStrictEqual } from 'node:util'
import { launchBrowser } from '#app/platform/engine.js'
import { findBrowser } from '#app/platform/find-browser.js'
import { connectX11 } from '#app/platform/x11.js'
import { remove } from '../remove.js'
import { until } from '../until.js'

const folder = mkdtempSync(join(tmpdir(), 'x11-'))
const cookie = Buffer.from('0123456789abcdef')
const hasServer = spawnSync('Xvfb', ['-help']).error === undefined
const missing = hasServer ? (findBrowser() ? false : 'no browser') : 'no Xvfb'
let server: ChildProcess | undefined

/** An entry for the file from which the server and its clients read the cookie. */
function authority(display: string): Buffer {
  const anyAddress = Buffer.of(0xff, 0xff)
  const fields = ['', display, 'MIT-MAGIC-COOKIE-1', cookie].map(field => Buffer.from(field))
  const withLengths = fields.flatMap(field => [Buffer.of(0, field.length), field])
  return Buffer.concat([anyAddress, ...withLengths])
}

test('without a display there is no connection', async () => {
  delete process.env.DISPLAY
  assert.equal(await connectX11(), undefined)
})

describe('the X server', { skip: missing && `${missing} on this machine` }, () => {
  before(async () => {
    const file = join(folder, 'authority')
    process.env.XAUTHORITY = file
    writeFileSync(file, authority(''))
    const started = spawn('Xvfb', ['-displayfd', '3', '-screen', '0', '1200x900x24', '-auth', file], {
      stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
    })
    server = started
    const number = await new Promise<string>(resolve =>
      started.stdio[3]?.once('data', data => resolve(String(data).trim())),
    )
    writeFileSync(file, Buffer.concat([authority('77777'), authority(number)]))
    process.env.DISPLAY = `:${number}`
  })

  after(async () => {
    server?.kill()
    remove(folder)
  })

  test('a new window stays hidden until it is shown in its place', async t => {
    const x11 = await connectX11()
    assert.ok(x11, 'the cookie lets the launcher in')
    t.after(() => x11.close())
    const [screen] = await x11.workAreas()
    assert.deepEqual(screen?.bounds, { x: 0, y: 0, width: 1200, height: 900 })

    const adopted = x11.adopt('pelto-test')
    const browser = launchBrowser({
      profileFolder: join(folder, 'profile'),
      className: 'pelto-test',
      title: 'Test',
      backgroundColour: '#102030',
      width: 900,
      height: 700,
    })
    t.after(() => browser.close())
    const window = await adopted
    const { sessionId } = await browser.page
    const isOnScreen = () => spawnSync('xdotool', ['search', '--onlyvisible', '--class', 'pelto-test']).status
    const hasTool = spawnSync('xdotool', ['version']).error === undefined
    if (hasTool) assert.notEqual(isOnScreen(), 0, 'nothing is seen yet')
    // Does the same as a window manager that was faster than the launcher.
    if (hasTool) spawnSync('xdotool', ['windowunmap', String(window.id)])

    const changes: object[] = []
    window.onConfigure(bounds => changes.push(bounds))
    await window.reveal({ x: 60, y: 40, width: 800, height: 600 })
    if (hasTool) await until(() => isOnScreen() === 0)
    const size = 'new Promise(r => requestAnimationFrame(() => r([innerWidth, innerHeight].join())))'
    const evaluation = { expression: size, awaitPromise: true }
    let drawn: unknown
    for (let tries = 0; tries < 100 && drawn !== '800,600'; tries++) {
      // The window's first document may still be loading.
      const answer = await browser.send('Runtime.evaluate', evaluation, sessionId).catch(() => undefined)
      drawn = answer?.result.value
    }
    assert.equal(drawn, '800,600')
    window.setTitle('Sign in – Microsoft')
    const rename = { expression: 'document.title = "A page"' }
    await browser.send('Runtime.evaluate', rename, sessionId)
    const titleNow = () => String(spawnSync('xdotool', ['getwindowname', String(window.id)]).stdout).trim()
    await new Promise(resolve => setTimeout(resolve, 500))
    if (hasTool) await until(() => titleNow() === 'Sign in – Microsoft')
    await until(() => isDeepStrictEqual(changes.at(-1), { x: 60, y: 40, width: 800, height: 600 }))
  })
})
