import assert from 'node:assert/strict'
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { copyFileSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, describe, test } from 'node:test'
import { Launcher, startLauncher } from '../../launcher.js'
import { killBrowser } from '../../processes.js'
import { remove } from '../../remove.js'
import { unixOnly } from '../../unix-only.js'

const folder = mkdtempSync(join(tmpdir(), 'window-'))
const dataDir = join(folder, 'data')
const logOf = (dataDir: string) => readFileSync(join(dataDir, 'logs', 'launcher.log'), 'utf8')
let game: ChildProcess
let launcher: Launcher
before(async () => {
  mkdirSync(dataDir)
  // A program called `java`, so that it counts as a running game.
  copyFileSync('/bin/sleep', join(folder, 'java'))
  // Sleeps for 600 seconds, long enough to outlast the tests that need it.
  game = spawn(join(folder, 'java'), ['600'])
  // Saved before the launcher starts, so that it finds a game that seems to be running since an
  // earlier session.
  const running = {
    pid: game.pid,
    startedAt: Date.now(),
    instanceId: 'a',
    versionId: '1.21',
    captureFile: join(folder, 'out.log'),
  }
  writeFileSync(join(dataDir, 'launches.json'), JSON.stringify({ running }))
  const settings = { general: { wizardCompleted: true }, advanced: { keepLauncherOpen: false } }
  launcher = await startLauncher({ dataDir, windows: true, settings })
})
after(async () => {
  // If the start has failed, there is no launcher to stop, but the game still has to be ended.
  await launcher?.stop()
  game.kill('SIGKILL')
  remove(folder)
})

const isMaximised = () => launcher.run(({ windows }) => windows.all()[0]?.isMaximised())

test("a new window is in the middle, has the default size, and can't get smaller than its minimum", async () => {
  const bounds = () => launcher.run(({ windows }) => windows.all()[0]?.bounds())
  // The screen measures 1600 × 1000, so the middle is at (1600 − 1220) / 2 = 190 and (1000 − 780)
  // / 2 = 110.
  assert.deepEqual(await bounds(), { x: 190, y: 110, width: 1220, height: 780 })
  await launcher.run(({ windows }) => windows.all()[0]?.setBounds({ x: 0, y: 0, width: 500, height: 400 }))
  assert.deepEqual(await bounds(), { x: 0, y: 0, width: 940, height: 620 })
})

test('the title bar maximises with its button or a double click and restores, and the page is told', async () => {
  for (const [place, times] of [
    ['[aria-label="Maximise"]', 1],
    ['.titlebar__title', 2],
  ] as const) {
    await launcher.click(place, times)
    // The test before has left the window 940 wide. More than the default 1220 therefore means
    // maximised, and less than 1000 restored.
    await launcher.waitFor('innerWidth > 1220')
    assert.equal(await isMaximised(), true)
    await launcher.click('[aria-label="Restore"]')
    await launcher.waitFor('innerWidth < 1000')
    assert.equal(await isMaximised(), false)
  }
  const both = [{ maximized: true }, { maximized: false }]
  // Two rounds with two changes each. The exact list also shows that no change is told twice.
  assert.deepEqual(launcher.told('event:shell'), [...both, ...both])
})

test('the zoom stays within its limits, is applied and saved', async () => {
  // Pairs of the zoom asked for and the one applied: 0.5 is raised to 0.8, 2 is lowered to 1.4,
  // and 1.25 stays.
  const cases = [
    [0.5, 0.8],
    [2, 1.4],
    [1.25, 1.25],
  ]
  for (const [factor, zoom] of cases) {
    assert.deepEqual(await launcher.ask('window:setZoom', factor), { zoom })
  }
  // At a zoom of 1.25, the 940 pixels of the window are 752 for the page.
  await launcher.waitFor('innerWidth < 800')
  assert.equal((await launcher.ask('settings:getAll')).settings.appearance.zoom, 1.25)
  await launcher.click('[aria-label="Maximise"]')
  assert.equal(await isMaximised(), true, 'clicks reach their button at any zoom')
  await launcher.ask('window:setZoom', 1)
})

test('a window outside all screens is moved back', async () => {
  const places = await launcher.run(async ({ windows, application }) => {
    const window = windows.all()[0]
    // The zoom test ends with a maximised window.
    window?.unmaximise()
    // Imported inside the launcher, because the module in the process of the test wouldn't know
    // this window.
    const { ensureOnScreen } = await import(
      `${application.applicationFolder()}/dist/program/main-page-window.js`
    )
    // The narrower window keeps its size and moves to the nearest place that shows all of it: x =
    // 1600 − 1000 = 600 and y = 0. The one 3000 wide is also cut to the 1600 of the screen.
    return [1000, 3000].map(width => {
      window?.setBounds({ x: 5000, y: -3000, width, height: 700 })
      ensureOnScreen()
      return window?.bounds()
    })
  })
  assert.deepEqual(places, [
    { x: 600, y: 0, width: 1000, height: 700 },
    { x: 0, y: 0, width: 1600, height: 700 },
  ])
})

test('the whole window stays visible when its screen gets smaller or changes its scale', async () => {
  // Each change starts from the bounds that the previous one left. First, x = 1280 − 1000 = 280
  // and y = 800 − 700 = 100. Then 1366 / 1.5 ≈ 911 and 768 / 1.5 = 512, even below the usual
  // minimum. The third screen keeps the scale of 1.5 and has room for the minimum again, so the
  // window grows to 940 × 620. Back at scale 1, it keeps its physical pixels: 940 × 1.5 = 1410 and
  // 620 × 1.5 = 930.
  const changes = [
    { screen: { width: 1280, height: 800 }, expected: { x: 280, y: 100, width: 1000, height: 700 } },
    {
      screen: { width: 1366, height: 768, devicePixelRatio: 1.5 },
      expected: { x: 0, y: 0, width: 911, height: 512 },
    },
    {
      screen: { width: 1600, height: 1000 },
      expected: { x: 0, y: 0, width: 940, height: 620 },
    },
    // Task bars at the top and on the left.
    {
      screen: { devicePixelRatio: 1, workAreaInsets: { left: 60, top: 40 } },
      expected: { x: 60, y: 40, width: 1410, height: 930 },
    },
  ]
  await launcher.run(({ windows }) =>
    windows.all()[0]?.setBounds({ x: 500, y: 250, width: 1000, height: 700 }),
  )
  for (const { screen, expected } of changes) {
    // The function runs in the launcher and can't use variables of the test, so the values are
    // handed over as its second parameter. The expected bounds come as text to be compared with
    // the written-out ones, so their members must be in the same order: x, y, width, height.
    const bounds = await launcher.run(
      async ({ windows }, [screen, expected]) => {
        const window = windows.all()[0]
        const inspector = window?.page.inspect()
        await inspector?.attach()
        const { screenInfos } = Object(await inspector?.send('Emulation.getScreenInfos'))
        await inspector?.send('Emulation.updateScreen', { screenId: screenInfos[0].id, ...screen })
        await inspector?.detach()
        // The window follows its screen with a delay, so this waits up to 400 × 20 ms = 8 seconds.
        // After that, the bounds are returned as they are, and the assertion shows the difference.
        for (let tries = 0; tries < 400 && JSON.stringify(window?.bounds()) !== expected; tries += 1)
          await new Promise(resolve => setTimeout(resolve, 20))
        return window?.bounds()
      },
      [screen, JSON.stringify(expected)] as const,
    )
    assert.deepEqual(bounds, expected)
  }
})

const escapes: [string, string][] = [
  ['by going elsewhere', `location.href = 'ftp://example.org/'`],
  ['by a new window', `void open('ftp://example.org/')`],
  [
    'by a form',
    `document.body.append(Object.assign(document.createElement('form'), { action: 'ftp://example.org/', id: 'f' })), f.submit()`,
  ],
  [
    'by an inline script',
    `document.body.append(Object.assign(document.createElement('script'), { text: 'globalThis.caught = true' }))`,
  ],
]

for (const [way, script] of escapes) {
  test(`the page cannot get out ${way}`, async () => {
    // An attempt that is blocked may also make the evaluation fail. Only the state afterwards
    // counts.
    await launcher.evaluate(script).catch(() => {})
    // If all is well, nothing happens that could be waited for, so an escape gets a fixed time to
    // show itself.
    await new Promise(resolve => setTimeout(resolve, 300))
    // The inline script would have set `caught`, and `pelto` would be missing on a foreign page.
    assert.equal(await launcher.evaluate('globalThis.caught === undefined && !!globalThis.pelto'), true)
    assert.equal(
      await launcher.run(({ windows }) => windows.all()[0]?.page.url()),
      'app://launcher/index.html',
    )
    assert.equal(await launcher.run(({ windows }) => windows.all().length), 1)
  })
}

test('a page reloads by itself after its process has crashed', async () => {
  // The mark vanishes with the document, so its absence later proves that the page was really
  // loaded anew.
  await launcher.evaluate('globalThis.before = true')
  await launcher.run(async ({ windows }) => {
    const inspector = windows.all()[0]?.page.inspect()
    await inspector?.attach()
    // Not awaited, because a crashed page may never answer.
    inspector?.send('Page.crash').catch(() => {})
  })
  await launcher.waitFor('!globalThis.before && peltoBoot.done')
  assert.match(logOf(dataDir), /loaded again/)
})

test('a launcher that was closed to the background a moment ago opens its window again', async () => {
  await launcher.ask('settings:patch', { general: { closeToTray: true } })
  await launcher.evaluate('globalThis.before = true')
  await launcher.run(async ({ application, windows }) => {
    const page = await import(`${application.applicationFolder()}/dist/program/main-page-window.js`)
    // There is no pause between the two calls, so the window is asked for while the old one is
    // still closing.
    page.requestClose()
    page.showOrReopen()
    while (!windows.all()[0]?.isVisible()) await new Promise(resolve => setTimeout(resolve, 20))
  })
  await launcher.waitFor('!globalThis.before && peltoBoot.done')
  await launcher.ask('settings:patch', { general: { closeToTray: false, minimizeToTray: true } })
  await launcher.run(async ({ application, windows }) => {
    const page = await import(`${application.applicationFolder()}/dist/program/main-page-window.js`)
    windows.all()[0]?.minimise()
    // With `minimizeToTray`, minimising closes the window altogether. Only when none is left does
    // `showOrReopen` have to create one.
    while (windows.all().length > 0) await new Promise(resolve => setTimeout(resolve, 20))
    page.showOrReopen()
    while (!windows.all()[0]?.isVisible()) await new Promise(resolve => setTimeout(resolve, 20))
  })
  await launcher.waitFor('peltoBoot.done')
  await launcher.ask('settings:patch', { general: { minimizeToTray: false } })
})

test('a window that closes for a game comes back if that fails, and may be closed again meanwhile', async () => {
  await launcher.ask('settings:patch', { minecraft: { closeLauncherOnLaunch: true } })
  await launcher.evaluate('globalThis.before = true')
  const closed = await launcher.run(async ({ application, windows }) => {
    const page = await import(`${application.applicationFolder()}/dist/program/main-page-window.js`)
    // Waits until a visible window is there or not. No window at all counts as not there, so it
    // works for closing and reopening alike.
    const untilThere = async (isThere: boolean) => {
      while (Boolean(windows.all()[0]?.isVisible()) !== isThere) {
        await new Promise(resolve => setTimeout(resolve, 20))
      }
    }
    // Goes through both states of a successful start, after which the window closes for the game.
    const play = () => ['starting', 'running'].map(state => page.hideDuringGame({ state }))
    play()
    // Java refuses to start while the window is still closing.
    page.hideDuringGame({ state: 'failed' })
    await untilThere(true)
    // A game that was killed or failed early brings the window back. The loop starts from a
    // visible window each time, as the last step of a round leaves it.
    for (const failure of ['killed', 'failedEarly']) {
      play()
      await untilThere(false)
      page.hideDuringGame({ state: 'stopped', [failure]: true })
      await untilThere(true)
    }
    play()
    await untilThere(false)
    // The window can be fetched back during the game and closed again with `requestClose`. A crash
    // afterwards still has to reopen it.
    page.showOrReopen()
    await untilThere(true)
    const { closed } = page.requestClose()
    await untilThere(false)
    page.hideDuringGame({ state: 'stopped', crashed: true })
    await untilThere(true)
    // The player has read it and doesn't wait until the window closes.
    page.hideDuringGame({ state: 'starting', reminder: 'Home' })
    page.hideDuringGame({ state: 'running' })
    // Shows that the next request to close really comes early, while the window is still visible.
    const isOpen = windows.all()[0]?.isVisible()
    const early = page.requestClose()
    await untilThere(false)
    page.hideDuringGame({ state: 'stopped', crashed: true })
    await untilThere(true)
    return [closed, isOpen, early.closed]
  })
  assert.deepEqual(closed, [true, true, true], 'nobody is asked about the game')
  await launcher.waitFor('!globalThis.before && peltoBoot.done')
  await launcher.ask('settings:patch', { minecraft: { closeLauncherOnLaunch: false } })
})

test('closing the window asks about a running game, however it is closed', async () => {
  // Listens before anything can end the game, since an exit that came earlier would be missed.
  const gameEnded = once(game, 'exit')
  const keepPlaying = async () => {
    await launcher.waitFor(`document.querySelector('.modal')?.textContent.includes('Keep playing')`)
    // Escape answers the question with no: the dialog goes and the window stays.
    await launcher.press('Escape')
    await launcher.waitFor(`!document.querySelector('.modal')`)
  }
  await launcher.click('[aria-label="Close"]')
  await keepPlaying()
  // Closes the page through the browser, past the button of the title bar, as a window manager
  // might.
  const closeBySystem = () =>
    launcher.run(async ({ windows }) => {
      const inspector = windows.all()[0]?.page.inspect()
      await inspector?.attach()
      await inspector?.send('Page.close')
    })
  await closeBySystem()
  await keepPlaying()
  // Two cancelled attempts have left the game running. Until a process exits, its `exitCode` is
  // null.
  assert.equal(game.exitCode, null)

  await closeBySystem()
  // The window may close before the reply to the click arrives.
  await launcher.click('.modal .btn--danger').catch(() => {})
  // Confirming ends the launcher in an orderly way, and the game along with it.
  assert.equal((await launcher.ended).code, 0)
  await gameEnded
})

test('a launcher opens its window again after the first crash of its browser only', {
  skip: process.platform !== 'linux' && 'looks for the browser in /proc',
}, async t => {
  const dataDir = join(folder, 'crashes')
  // The browser to kill is found by the data folder, so this launcher needs one of its own.
  const own = await startLauncher({ dataDir })
  t.after(() => own.kill())
  await own.evaluate('globalThis.before = true')
  killBrowser(dataDir)
  await own.waitFor('!globalThis.before && peltoBoot.done')
  // Done as soon as there is another one. Otherwise, on a busy computer, the crashes could be too far apart
  // to count as repeated.
  let ended = false
  // A promise can't be asked whether it is settled, so a variable tells the loop below.
  own.ended.then(() => {
    ended = true
  })
  while (!ended) {
    killBrowser(dataDir)
    await new Promise(resolve => setTimeout(resolve, 50))
  }
  const { code, dialogs } = await own.ended
  // Giving up after repeated crashes is reported by exit code 1, whereas an orderly end gives 0.
  assert.equal(code, 1)
  assert.equal(dialogs.length, 1, 'one message')
  // An orderly quit would also end a running game.
  assert.doesNotMatch(logOf(dataDir), /Goodbye/)
})

describe('with a browser that can’t draw the window', {
  skip: unixOnly('needs a script in place of a browser'),
}, () => {
  const programs = join(folder, 'programs')
  const dataDir = join(folder, 'another')
  // The folder with the script comes first in `PATH`, so its `chromium` is found before an
  // installed one.
  const options = { dataDir, windows: true, env: { PATH: `${programs}:${process.env.PATH}` } }
  const place = { x: 40, y: 30, width: 1000, height: 700 }
  const state = join(dataDir, 'state.json')
  let own: Launcher
  // The tests below replace `own`, so the variable is read only at the end, when it holds the
  // latest launcher.
  after(() => own?.stop())
  const bounds = () => own.run(({ windows }) => windows.all()[0]?.bounds())

  test('the launcher takes another one', async () => {
    mkdirSync(programs)
    // Stands in for a browser that ends at once. It adds a line to `starts` each time, which a
    // later test counts.
    const script = `#!/bin/sh\necho started >>'${programs}/starts'\nexit 1\n`
    writeFileSync(join(programs, 'chromium'), script, { mode: 0o755 })
    mkdirSync(dataDir)
    // Too high for a screen of 1600 × 1000, and 300 + 1500 = 1800 reaches beyond its right edge.
    writeFileSync(state, '{ "window": { "width": 1500, "height": 1400, "x": 300, "y": 200 } }')
    // The launcher is created directly, because it first meets the failing browser. The test waits
    // for its restart instead of an ordinary start.
    own = new Launcher(options)
    await own.restarted()
  })

  test('a window from a larger screen is fitted to the current one', async () => {
    // The width fits and only moves: x = 1600 − 1500 = 100. The height is cut to 1000, which
    // leaves y = 0 as the only place.
    assert.deepEqual(await bounds(), { x: 100, y: 0, width: 1500, height: 1000 }, 'with its close button')
  })

  test('at later starts, only the other browser is tried, and the window opens where it was left', async () => {
    await own.run(({ windows }, bounds) => windows.all()[0]?.setBounds(bounds), place)
    await own.ask('window:setZoom', 1.25)
    await own.stop()
    own = await startLauncher(options)
    // Still a single line, although the script is first in `PATH` again: the choice of the other
    // browser has outlasted the restart.
    assert.equal(readFileSync(join(programs, 'starts'), 'utf8'), 'started\n')
    assert.deepEqual(await bounds(), place)
    // The zoom was kept as well: 1000 / 1.25 = 800.
    await own.waitFor(`innerWidth === ${place.width / 1.25}`)
  })

  test('a window that closed for a game comes back when that ends', async () => {
    await own.ask('settings:patch', { minecraft: { closeLauncherOnLaunch: true } })
    await own.run(async ({ application, windows }) => {
      const page = await import(`${application.applicationFolder()}/dist/program/main-page-window.js`)
      for (const state of ['starting', 'running']) page.hideDuringGame({ state })
      // The window must be gone before the game stops, otherwise the loop after it would see the
      // old one.
      while (windows.all().length > 0) await new Promise(resolve => setTimeout(resolve, 20))
      // Nothing has failed here: an ordinary end of the game is enough to bring the window back.
      page.hideDuringGame({ state: 'stopped' })
      while (!windows.all()[0]?.isVisible()) await new Promise(resolve => setTimeout(resolve, 20))
    })
    await own.waitFor('peltoBoot.done')
  })

  test('the close button ends the launcher', async () => {
    // The window may close before the reply to the click arrives.
    await own.click('[aria-label="Close"]').catch(() => {})
    assert.equal((await own.ended).code, 0)
    // The farewell has to be the very last line of the log.
    assert.match(logOf(dataDir), /Goodbye\n$/)
    const { window } = JSON.parse(readFileSync(state, 'utf8'))
    // The place set two tests ago has survived a restart and a window closed for a game.
    assert.deepEqual(window, { ...place, maximized: false })
  })
})
