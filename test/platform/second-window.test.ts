import assert from 'node:assert/strict'
import { once } from 'node:events'
import { mkdtempSync, readdirSync, rmSync } from 'node:fs'
import { createServer, type Server } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, describe, test } from 'node:test'
import { findBrowser } from '#app/platform/find-browser.js'
import { setDataFolder } from '#app/platform/folders.js'
import { openSecond } from '#app/platform/second-window.js'
import type { SecondWindow } from '#app/platform/types.js'

const folder = mkdtempSync(join(tmpdir(), 'second-window-'))
const asked: string[] = []
let server: Server
let site: string

const redirects: Record<string, string> = {
  '/hop': '/hop2',
  '/hop2': '/done?code=1',
  '/custom': 'pelto-auth://done?code=2',
}

before(async () => {
  delete process.env.DISPLAY
  delete process.env.WAYLAND_DISPLAY
  setDataFolder(folder)
  server = createServer((request, response) => {
    const url = request.url ?? ''
    if (url !== '/favicon.ico') asked.push(url)
    const location = redirects[url]
    if (location) response.writeHead(302, { location }).end()
    else if (url === '/broken') request.socket.destroy()
    else if (url === '/script') {
      const link = '<a id=a href="pelto-auth://done?code=3">'
      response.setHeader('content-type', 'text/html')
      response.end(`${link}</a><iframe src="/inner"></iframe><script>setTimeout(() => a.click())</script>`)
    } else if (url === '/popup') {
      response.setHeader('content-type', 'text/html')
      response.end('<a id=a href="/help" target=_blank>Help</a><script>setTimeout(() => a.click())</script>')
    } else if (url === '/cookie') {
      response.setHeader('set-cookie', 'known=yes; max-age=1000')
      response.end(request.headers.cookie ?? 'nobody')
    } else response.setHeader('content-type', 'text/html').end('<title>Sign in</title>')
  }).listen(0, '127.0.0.1')
  await once(server, 'listening')
  const address = server.address()
  assert.ok(typeof address === 'object' && address)
  site = `http://127.0.0.1:${address.port}`
})

after(() => {
  server.closeAllConnections()
  server.close()
  rmSync(folder, { recursive: true, force: true })
})

function open(session?: string): SecondWindow {
  const options = { parent: null, title: 'Sign in', width: 500, height: 600, backgroundColour: '#102030' }
  return openSecond(session === undefined ? options : { ...options, session })
}

describe('a second window', { skip: findBrowser() ? false : 'no browser on this machine' }, () => {
  test('tells every address before it is loaded and can stop it', async () => {
    const window = open()
    const told: string[] = []
    const failed: string[] = []
    window.on('willNavigate', ({ url, cancel }) => {
      told.push(url.replace(site, ''))
      if (url.includes('code=')) cancel()
    })
    window.on('loadFailed', ({ url }) => failed.push(url.replace(site, '')))
    const news = (count: number) =>
      new Promise<void>(resolve => {
        const stop = window.on('willNavigate', () => {
          if (told.length < count) return
          stop()
          resolve()
        })
      })

    await window.load(`${site}/hop`)
    assert.deepEqual(told.splice(0), ['/hop', '/hop2', '/done?code=1'])
    assert.deepEqual(asked.splice(0), ['/hop', '/hop2'], 'a cancelled address is never asked for')

    await window.load(`${site}/custom`)
    assert.deepEqual(told.splice(0), ['/custom', 'pelto-auth://done?code=2'])

    const clicked = news(2)
    await window.load(`${site}/script`)
    await clicked
    assert.deepEqual(told.splice(0), ['/script', 'pelto-auth://done?code=3'], 'frames inside are not told')

    const helped = news(2)
    await window.load(`${site}/popup`)
    await helped
    assert.deepEqual(told.splice(0), ['/popup', '/help'], 'a new window is opened in this one')

    assert.deepEqual(failed, [], 'a cancelled address is no failure')
    await assert.rejects(window.load(`${site}/broken`))
    assert.deepEqual(failed, ['/broken'])

    const closed = new Promise<void>(resolve => window.on('closed', resolve))
    window.close()
    await closed
    assert.equal(window.isDestroyed(), true)
    assert.deepEqual(readdirSync(join(folder, 'browser', 'throw-away')), [], 'the web session is deleted')
  })
})
