/*
 * Runs second windows in a real browser against a small local server, and checks what they report,
 * cancel, remember and delete. The server redirects, serves pages that navigate by script, breaks
 * a connection or sets cookies, and logs requests and cookies in two shared arrays which the tests
 * compare with what the window told. The first test cancels each address that contains a code and
 * then proves that none of them reached the server. The second opens windows one after another,
 * because each visit depends on the cookies the one before left behind.
 */
import assert from 'node:assert/strict'
import { once } from 'node:events'
import { mkdtempSync, readdirSync } from 'node:fs'
import { createServer, type Server } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, describe, test } from 'node:test'
import { addSwitch } from '#app/platform/engine.js'
import { findBrowser } from '#app/platform/find-browser.js'
import { setDataFolder } from '#app/platform/folders.js'
import { closeAllSecond, forgetSession, openSecond } from '#app/platform/second-window.js'
import type { DesktopWindow, SecondWindow } from '#app/platform/types.js'
import { lightBrowser } from '../light-browser.js'
import { remove } from '../remove.js'
import { until } from '../until.js'

const folder = mkdtempSync(join(tmpdir(), 'second-window-'))
/**
 * The addresses the server was really asked for, in order. A cancelled one must never show up
 * here.
 */
const asked: string[] = []
/** The names of the visitors, which the server knows by their cookies. */
const visitors: string[] = []
let server: Server
let site: string

/**
 * A load of /hop passes through /hop2 and ends at /done, which makes three addresses to report.
 * The part after # isn't sent in a request, so /fragment can only be told correctly from what the
 * browser itself sees.
 */
const redirects: Record<string, string> = {
  '/hop': '/hop2',
  '/hop2': '/done?code=1',
  '/custom': 'pelto-auth://done?code=2',
  '/fragment': '/done#code=3',
}

/** Pages that navigate by themselves, in ways that a look at the requests alone would miss. */
const pages: Record<string, string> = {
  '/script': `
    <a id=a href="pelto-auth://done?code=4"></a><iframe src="/inner"></iframe>
    <script>setTimeout(() => a.click())</script>`,
  '/popup': '<a id=a href="/done?code=5" target=_blank></a><script>setTimeout(() => a.click())</script>',
  '/early': `
    <script type=speculationrules>{"prerender": [{"urls": ["/done?code=6"], "eagerness": "immediate"}]}</script>
    <a id=a href="/done?code=6"></a><script>setTimeout(() => a.click(), 500)</script>`,
  '/worker': `
    <a id=a href="/done?code=7"></a><script>
      navigator.serviceWorker.register('/worker.js')
      navigator.serviceWorker.ready.then(() => setTimeout(() => a.click(), 100))
    </script>`,
}
/**
 * By claiming its clients the worker takes control of the page that is already open. A navigation
 * from there is then answered by the worker and wouldn't show up at the server.
 */
const worker = `
  addEventListener('activate', event => event.waitUntil(clients.claim()))
  addEventListener('fetch', event => event.respondWith(new Response('From the worker')))`

before(async () => {
  delete process.env.DISPLAY
  delete process.env.WAYLAND_DISPLAY
  setDataFolder(folder)
  // Allows pop-ups, as after a click of the player.
  addSwitch('disable-popup-blocking')
  server = createServer((request, response) => {
    const url = request.url ?? ''
    if (url !== '/favicon.ico') asked.push(url)
    const location = redirects[url]
    if (location) response.writeHead(302, { location }).end()
    else if (url === '/broken') request.socket.destroy()
    else if (url === '/worker.js') response.setHeader('content-type', 'text/javascript').end(worker)
    else if (url === '/cookie') {
      visitors.push(request.headers.cookie ?? 'nobody')
      // One cookie has an age and the other ends with the browser session and is hidden from
      // scripts. Both must come back on the next visit in the same session.
      response.setHeader('set-cookie', ['known=yes; max-age=1000', 'now=here; httponly'])
      response.end()
    } else response.setHeader('content-type', 'text/html').end(pages[url] ?? '<title>Sign in</title>')
  }).listen(0, '127.0.0.1')
  // Port 0 lets the system choose a free port, which is known only once the server listens.
  await once(server, 'listening')
  const address = server.address()
  assert.ok(typeof address === 'object' && address)
  site = `http://127.0.0.1:${address.port}`
})

after(async () => {
  // The windows go first, since their browsers hold connections and keep files in the folder. Then
  // the open connections are cut, because close() alone would wait for them.
  await closeAllSecond()
  server.closeAllConnections()
  server.close()
  remove(folder)
})

/** Stands for the launcher's window. */
const parent: DesktopWindow = Object({
  bounds: () => ({ x: 0, y: 0, width: 1000, height: 700 }),
  // Keeps the listener so that the test can play the closing of the parent. It runs only when a
  // window is opened, by which time closeParent below has been initialised.
  on: (_: 'closed', listener: () => void) => {
    closeParent = listener
    return () => {}
  },
})
let closeParent = () => {}

function open(session?: string): SecondWindow {
  const size = { width: 500, height: 600, minWidth: 400, minHeight: 500 }
  const options = { parent, title: 'Sign in', ...size, backgroundColour: '#102030' }
  // Without a session the option is left out altogether rather than passed as undefined.
  return openSecond(session === undefined ? options : { ...options, session })
}

describe('a second window', { skip: findBrowser() ? false : 'no browser on this machine' }, () => {
  test('reports every address before it is loaded, and can prevent that', async () => {
    const window = open()
    const told: string[] = []
    const failed: string[] = []
    window.on('willNavigate', ({ url, cancel }) => {
      // The server's address is cut off because its port differs from run to run.
      told.push(url.replace(site, ''))
      if (url.includes('code=')) cancel()
    })
    window.on('loadFailed', ({ url }) => failed.push(url.replace(site, '')))
    // Resolves once told holds this many addresses, then stops listening. It counts from the start
    // of told, so told has to be emptied between cases.
    const news = (count: number) =>
      new Promise<void>(resolve => {
        const stop = window.on('willNavigate', () => {
          if (told.length < count) return
          stop()
          resolve()
        })
      })

    await window.load(`${site}/hop`)
    // splice(0) returns all that was told and empties the list for the next step.
    assert.deepEqual(told.splice(0), ['/hop', '/hop2', '/done?code=1'])

    await window.load(`${site}/custom`)
    assert.deepEqual(told.splice(0), ['/custom', 'pelto-auth://done?code=2'])

    await window.load(`${site}/fragment`)
    assert.deepEqual(told.splice(0), ['/fragment', '/done#code=3'])

    // Addresses of frames inside the page aren't reported.
    for (const [page, target] of [
      ['/script', 'pelto-auth://done?code=4'],
      ['/popup', '/done?code=5'],
      ['/early', '/done?code=6'],
      ['/worker', '/done?code=7'],
    ] as const) {
      // Listens before the load starts, because the page may navigate before load() has settled.
      // The two expected addresses are the page itself and the one it leads to.
      const led = news(2)
      await window.load(site + page)
      await led
      assert.deepEqual(told.splice(0), [page, target])
    }
    // Covers all the ways above at once, including the page that is prerendered before the click.
    const done = asked.filter(url => url.startsWith('/done'))
    assert.deepEqual(done, [], 'a cancelled address is never requested, however the page tries')

    assert.deepEqual(failed, [], 'a cancelled address is no failure')
    // The server destroys the socket, so this is a real failure: load() rejects and the event
    // names the address.
    await assert.rejects(window.load(`${site}/broken`))
    assert.deepEqual(failed, ['/broken'])

    closeParent()
    await until(() => window.isDestroyed())
    // Looked at right after isDestroyed() turns true, so the folder must be gone by then.
    assert.deepEqual(readdirSync(join(folder, 'browser', 'throw-away')), [], 'the web session is deleted')
  })

  test('gets the cookies of the last window in the same session', async () => {
    // A browser already named in the environment is kept; otherwise the light one is used if there
    // is one.
    process.env.PELTO_BROWSER ??= lightBrowser() ?? ''
    const visit = async (session?: string, whileOpen = () => {}) => {
      const window = open(session)
      await window.load(`${site}/cookie`)
      whileOpen()
      // Listens before close() and waits for the event, so that the next visit starts only after
      // this window has ended.
      const closed = new Promise<void>(resolve => window.on('closed', resolve))
      window.close()
      await closed
    }
    const forget = () => forgetSession('sign-in')
    await visit('sign-in')
    await visit('sign-in')
    await visit()
    forget()
    await visit('sign-in', forget)
    await visit('sign-in')
    // The first visit finds no cookies, and the second sends both that the first was given. The
    // third has no session and the fourth comes after forget(), so both start empty. During the
    // fourth the session is forgotten while its window is open, so its cookies mustn't be kept for
    // the fifth either.
    assert.deepEqual(visitors, ['nobody', 'known=yes; now=here', 'nobody', 'nobody', 'nobody'])
    assert.deepEqual(readdirSync(join(folder, 'browser', 'throw-away')), [])
  })
})
