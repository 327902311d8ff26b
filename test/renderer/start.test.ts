/*
 * Starts one launcher and checks, through its window, what a player would see. The tests share
 * that launcher and run in order, so reloads and replaced message handlers carry over to the tests
 * below. Text given to `evaluate` and `waitFor` runs in the page, while a function given to `run`
 * gets the program's `windows` and `messages`. The last test makes the start fail and closes the
 * window, so nothing that needs the shared launcher can follow it.
 */
import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { type Launcher, startLauncher } from '../launcher.js'

let launcher: Launcher

/**
 * The `?.` makes this false instead of an error while a freshly loaded page hasn't set `peltoBoot`
 * yet.
 */
const STARTED = 'window.peltoBoot?.done && !document.getElementById("boot")'
/**
 * Between two pages there may be none that has settled and isn't leaving. The result is then
 * undefined, and the wait goes on.
 */
const PAGE = 'document.querySelector(".page[data-settled]:not([data-state=exiting])")?.dataset.page'

before(async () => {
  launcher = await startLauncher()
  await launcher.waitFor(STARTED)
})

after(() => launcher.stop())

test('the window opens on the home page without errors, and returns to its page after a reload', async () => {
  assert.equal(await launcher.waitFor(PAGE), 'home')
  await launcher.evaluate(`pelto.invoke('app:completeWizard')`)
  await launcher.run(({ windows }) => windows.all()[0]?.page.send('event:nav', { page: 'logs' }))
  await launcher.waitFor(`${PAGE} === 'logs'`)
  // Marks the old document. It meets STARTED as well, so without the mark the wait below could end
  // before the reload has begun; a new document has a new `window` without `old`.
  await launcher.evaluate('window.old = true')
  await launcher.run(({ windows }) => windows.all()[0]?.page.reload())
  await launcher.waitFor(`!window.old && ${STARTED}`)
  assert.equal(await launcher.waitFor(PAGE), 'logs')
  assert.deepEqual(await launcher.evaluate('window.peltoBoot.errors'), [])
  assert.deepEqual(
    launcher.events.filter(({ kind, name }) => kind === 'console' && name === 'error'),
    [],
  )
})

test('a player who comes back the next day sees the play time of that day', async () => {
  // The 7 ms stand for yesterday's play time. After that the page only gets the `focus` event of a
  // returning player, so a 0 in the store has to come from what the page does on focus.
  await launcher.evaluate(`import('/page.js').then(({ patch }) => {
    patch({ stats: { todayMs: 7 } })
    window.dispatchEvent(new Event('focus'))
  })`)
  await launcher.waitFor(`import('/page.js').then(({ store }) => store.state.stats.todayMs === 0)`)
})

test('another look can be seen at once, also without a wallpaper', async () => {
  for (const [appearance, look] of [
    [{ paletteFromWallpaper: false }, '[data-palette="off"]'],
    [{ theme: 'dusk' }, '[data-theme="dusk"]'],
  ] as const) {
    await launcher.run(
      ({ windows }, appearance) => windows.all()[0]?.page.send('event:settings', { appearance }),
      appearance,
    )
    await launcher.waitFor(`document.querySelector('${look}')`)
  }
})

test('a page that was left is no longer at work', async () => {
  // While the pages are visited, `working` holds the handlers and intervals that were started and
  // not yet stopped. Each visit begins and ends at home, so both counts are taken on the same
  // page: 4 before and 5 after means that the page left something running, and its id is returned.
  const left = await launcher.evaluate(`(async () => {
    const { router, store } = await import('/page.js')
    const working = new Set()
    const { subscribe } = store
    const { setInterval, clearInterval } = window
    store.subscribe = (paths, handler) => {
      const stop = subscribe.call(store, paths, handler)
      working.add(handler)
      return () => working.delete(handler) && stop()
    }
    window.setInterval = (...details) => {
      const timer = setInterval(...details)
      working.add(timer)
      return timer
    }
    window.clearInterval = timer => {
      working.delete(timer)
      clearInterval(timer)
    }
    const left = []
    const visit = async ({ id }) => {
      await router.go('home')
      const before = working.size
      await router.go(id)
      await router.go('home')
      return working.size > before
    }
    // The first visit may start what all later ones share.
    for (const page of router.pages()) await visit(page)
    for (const page of router.pages()) if (await visit(page)) left.push(page.id)
    Object.assign(window, { setInterval, clearInterval })
    delete store.subscribe
    return left
  })()`)
  assert.deepEqual(left, [])
})

test('a message with a file name in it shows the name and runs nothing', async () => {
  // Read as HTML, this would be an image that can't load, and its `onerror` would set
  // `window.ran`. Shown as text, it equals the message to the last character.
  const message = '<img src=x onerror="window.ran = true">.jar'
  await launcher.run(
    ({ windows }, text) => windows.all()[0]?.page.send('event:toast', { title: 'Mod added', message: text }),
    message,
  )
  assert.equal(await launcher.waitFor(`document.querySelector('.toast__message')?.textContent`), message)
  assert.equal(await launcher.evaluate('window.ran'), undefined)
})

test('a setting that was changed just before the system closes the window is kept', async () => {
  // Closing the window ends the program, so this test can't use the shared launcher.
  const other = await startLauncher()
  await other.waitFor(STARTED)
  await other.run(async ({ windows }) => {
    const page = windows.all()[0]?.page
    const inspector = page?.inspect()
    await inspector?.attach()
    await page?.evaluate(`import('/page.js').then(({ setSetting }) => setSetting('appearance.blur', 7))`)
    // Like the system's own close button, this only asks the browser.
    inspector?.send('Page.close').catch(() => {})
  })
  // The file is read once the program has ended, when nothing can be written any more.
  await other.ended
  const saved = JSON.parse(readFileSync(join(other.dataDir, 'settings.json'), 'utf8'))
  await other.kill()
  assert.equal(saved.appearance.blur, 7)
})

test('an update that is found while the page is starting is announced', async () => {
  await launcher.evaluate('window.old = true')
  await launcher.run(({ messages, windows }) => {
    const page = windows.all()[0]?.page
    messages.removeHandler('app:info')
    // The news goes out while the page still waits for this reply, and the reply itself is a
    // failure. The toast can therefore only come from events that arrived during the start.
    messages.handle('app:info', () => {
      const updater = { status: 'available', update: { version: '77.0.0', notes: '' } }
      page?.send('event:updater', updater)
      page?.send('event:state', { updater })
      return { ok: false, code: 'E_TEST', message: 'Not now.' }
    })
    page?.reload()
  })
  await launcher.waitFor(`!window.old && ${STARTED}`)
  await launcher.reads('.toast', '77.0.0 is out')
})

test('a start that fails says why, and the window can still be closed', async () => {
  await launcher.run(({ messages, windows }) => {
    // The handler is exchanged before the reload, so the page that starts next gets the failure.
    messages.removeHandler('shell:state')
    messages.handle('shell:state', () => ({ ok: false, code: 'E_TEST', message: 'The state is lost.' }))
    return windows.all()[0]?.page.reload()
  })
  const shown = await launcher.waitFor(`document.querySelector('.boot[data-failed="true"]')?.innerText`)
  assert.match(String(shown), /The state is lost\./)
  // The window may close before the reply to the click arrives.
  await launcher.click('#winClose').catch(() => {})
  // Code 0 means that the program ended by itself, not that it crashed.
  assert.equal((await launcher.ended).code, 0)
})
