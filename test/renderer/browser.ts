import { mkdtempSync, writeFileSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import { tmpdir } from 'node:os'
import { extname, join, normalize } from 'node:path'
import { AT_REST } from '#app/main/inspect/scripts/page.js'
import { launchBrowser } from '#app/platform/engine.js'
import { LABELLED } from '../labelled.js'
import { lightBrowser } from '../light-browser.js'
import { remove } from '../remove.js'
import { STANDS_STILL } from '../stands-still.js'
import { DRAWN, UNDRAWN } from '../undrawn.js'

/** Everything that a test can do with a page in the real browser. */
export interface TestPage {
  /**
   * Runs a function inside the page and returns its result. It can only use its arguments, and the launcher's
   * page modules with `await import('#app/renderer/js/…')`.
   */
  run<A extends unknown[], R>(task: (...args: A) => R | Promise<R>, ...args: A): Promise<R>
  /** Presses a key as on a keyboard: `Escape`, `Tab`, `Shift+Tab`, `ArrowDown`, `Enter` or `Space`. */
  press(key: string): Promise<void>
  /**
   * Moves the pointer to the middle of an element, once that has stopped moving, and presses, releases or
   * clicks there.
   */
  point(selector: string, action?: 'press' | 'release' | 'click'): Promise<void>
  /** Clicks the button or menu item with this label. `within` is needed where several have the same one. */
  clickButton(label: string, within?: string): Promise<void>
  /** Waits until an element matches. */
  until(selector: string): Promise<void>
  /** Waits for two frames: the first draws changes of the state, and a new layer gets the focus after it. */
  drawn(): Promise<void>
  /** Waits until the page has drawn what has changed, and nothing moves any more that ever stops. */
  settled(): Promise<void>
  /** Opens another document, or the same one again. The script runs in it before all others. */
  open(path: string, script?: string): Promise<void>
  /** Saves a picture of the page, to look at while writing a test. */
  capture(file: string): Promise<void>
  close(): Promise<void>
}

const ROOT = join(import.meta.dirname, '../../..')
const TYPES: Record<string, string> = {
  '.html': 'text/html',
  '.js': 'text/javascript',
  '.css': 'text/css',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.webp': 'image/webp',
  '.woff2': 'font/woff2',
}
const FOLDERS: Record<string, string> = {
  js: 'app/dist/renderer/js',
  shared: 'app/dist/shared',
  styles: 'app/src/renderer/styles',
  assets: 'app/assets',
  window: 'app/dist/renderer',
}
const KEYS: Record<string, { key: string; code: string; windowsVirtualKeyCode: number; text?: string }> = {
  Escape: { key: 'Escape', code: 'Escape', windowsVirtualKeyCode: 27 },
  Tab: { key: 'Tab', code: 'Tab', windowsVirtualKeyCode: 9 },
  ArrowDown: { key: 'ArrowDown', code: 'ArrowDown', windowsVirtualKeyCode: 40 },
  ArrowUp: { key: 'ArrowUp', code: 'ArrowUp', windowsVirtualKeyCode: 38 },
  Enter: { key: 'Enter', code: 'Enter', windowsVirtualKeyCode: 13, text: '\r' },
  Space: { key: ' ', code: 'Space', windowsVirtualKeyCode: 32, text: ' ' },
}

const DOCUMENT = `<!doctype html>
<html lang="en" data-theme="frost" data-motion="full" data-quality="high" data-font="grotesk">
<meta charset="utf-8">
<script type="importmap">{ "imports": { "#app/renderer/js/": "/js/", "#app/shared/": "/shared/" } }</script>
<link rel="stylesheet" href="/styles/tokens.css">
<link rel="stylesheet" href="/styles/layout.css">
<link rel="stylesheet" href="/styles/components.css">
<link rel="stylesheet" href="/styles/pages.css">
<script>${UNDRAWN}</script>
<body>
<main id="stage"></main>
<div id="toasts" class="toasts" role="status" aria-live="polite"></div>
<div id="tooltipLayer" class="layer layer--tooltip"></div>
<div id="menuLayer" class="layer layer--menu"></div>
<div id="modalLayer" class="layer layer--modal"></div>`

/** Starts the layers above the page: messages, dialogs, tips and menus. */
export function startOverlays(page: TestPage): Promise<void> {
  return page.run(async () => {
    const toast = await import('#app/renderer/js/core/toast.js')
    const modal = await import('#app/renderer/js/core/modal.js')
    const tooltip = await import('#app/renderer/js/core/tooltip.js')
    const menu = await import('#app/renderer/js/core/contextmenu.js')
    toast.init()
    modal.init()
    tooltip.init()
    menu.init()
  })
}

/**
 * Opens a page with the launcher's scripts, style sheets and layers, in a browser without a window. At
 * `/window/index.html` is the launcher's own.
 */
export async function openPage({
  width = 1000,
  height = 700,
  timeZone = '',
}: {
  width?: number
  height?: number
  /** For tests that compare texts with dates. By default, it is the computer's own. */
  timeZone?: string
} = {}): Promise<TestPage> {
  // On a busy computer, minutes may pass between two files, and a closed connection would cost the page a script.
  const patience = { keepAliveTimeout: 0, headersTimeout: 0, requestTimeout: 0 }
  const server = createServer(patience, async (request, response) => {
    try {
      const { type, body } = await answer(new URL(request.url ?? '/', 'http://page').pathname)
      // The page may be opened many times, and its scripts are only compiled once if the browser may keep them.
      response.writeHead(200, { 'content-type': type, 'cache-control': 'max-age=3600' }).end(body)
    } catch {
      response.writeHead(404).end()
    }
  })
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  const address = server.address()
  const port = typeof address === 'object' ? address?.port : 0

  const profileFolder = mkdtempSync(join(tmpdir(), 'pelto-page-'))
  const colours = { title: 'Test', backgroundColour: '#000', className: 'pelto-test' }
  process.env.PELTO_BROWSER ??= lightBrowser() ?? ''
  const browser = launchBrowser({ profileFolder, ...colours, width, height, headless: true })
  const { sessionId } = await browser.page
  const metrics = { width, height, deviceScaleFactor: 1, mobile: false }
  await browser.send('Emulation.setDeviceMetricsOverride', metrics, sessionId)
  await browser.send('Emulation.setFocusEmulationEnabled', { enabled: true }, sessionId)
  if (timeZone) {
    await browser.send('Emulation.setTimezoneOverride', { timezoneId: timeZone }, sessionId)
    await browser.send('Emulation.setLocaleOverride', { locale: 'en-GB' }, sessionId)
  }
  // The test's own script may reach into a document that forbids it.
  await browser.send('Page.setBypassCSP', { enabled: true }, sessionId)
  await browser.send('Page.enable', {}, sessionId)
  await browser.send('Page.setLifecycleEventsEnabled', { enabled: true }, sessionId)
  /** The document that is being opened, by the browser's own number. */
  let awaited: string | undefined
  let onLoad = () => {}
  const loadedDocuments = new Set<string>()
  browser.on('Page.lifecycleEvent', ({ name, loaderId }) => {
    if (name !== 'load') return
    loadedDocuments.add(loaderId)
    if (loaderId === awaited) onLoad()
  })
  let ownScript: { text: string; identifier: string } | null = null

  let pressed = false
  const page: TestPage = {
    async open(path, text = '') {
      if (ownScript && ownScript.text !== text) {
        const { identifier } = ownScript
        await browser.send('Page.removeScriptToEvaluateOnNewDocument', { identifier }, sessionId)
        ownScript = null
      }
      if (text && !ownScript) {
        const added = await browser.send('Page.addScriptToEvaluateOnNewDocument', { source: text }, sessionId)
        ownScript = { text, ...added }
      }
      const url = `http://127.0.0.1:${port}${path}`
      const { loaderId } = await browser.send('Page.navigate', { url }, sessionId)
      awaited = loaderId
      await new Promise<void>(resolve => {
        onLoad = resolve
        if (loaderId && loadedDocuments.has(loaderId)) resolve()
      })
    },
    async run(task, ...args) {
      const expression = `(${task})(...${JSON.stringify(args)})`
      const options = { expression, awaitPromise: true, returnByValue: true, userGesture: true }
      const { result, exceptionDetails } = await browser.send('Runtime.evaluate', options, sessionId)
      if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
      return result.value
    },
    async press(name) {
      const key = KEYS[name.replace('Shift+', '')]
      if (!key) throw new Error(`No key ${name}`)
      const modifiers = name.startsWith('Shift+') ? 8 : 0
      const down = { ...key, modifiers, type: key.text ? 'keyDown' : 'rawKeyDown' } as const
      await browser.send('Input.dispatchKeyEvent', down, sessionId)
      await browser.send('Input.dispatchKeyEvent', { ...key, modifiers, type: 'keyUp' }, sessionId)
    },
    async point(selector, action) {
      const at = await page.run(
        async (wanted, standsStill) => {
          const element = document.querySelector(wanted)
          if (!element) return null
          const isStill: (element: Element) => boolean = new Function(`return ${standsStill}`)()
          while (!isStill(element)) await new Promise(requestAnimationFrame)
          const { x, y, width, height } = element.getBoundingClientRect()
          return { x: x + width / 2, y: y + height / 2 }
        },
        selector,
        STANDS_STILL,
      )
      if (!at) throw new Error(`Nothing matches ${selector}`)
      const held = pressed ? ({ button: 'left', buttons: 1 } as const) : {}
      await browser.send('Input.dispatchMouseEvent', { ...at, ...held, type: 'mouseMoved' }, sessionId)
      const press = { ...at, button: 'left', clickCount: 1 } as const
      if (action === 'press' || action === 'click') {
        await browser.send('Input.dispatchMouseEvent', { ...press, type: 'mousePressed' }, sessionId)
        pressed = true
      }
      if (action === 'release' || action === 'click') {
        await browser.send('Input.dispatchMouseEvent', { ...press, type: 'mouseReleased' }, sessionId)
        pressed = false
      }
    },
    async clickButton(label, within = 'body') {
      await page.run(
        async (label, within, labelled) => {
          const find: (label: string, within: string) => Element | undefined = new Function(
            `return ${labelled}`,
          )()
          const end = performance.now() + 60_000
          let button = find(label, within)
          while (!button) {
            if (performance.now() > end) throw new Error(`There is no button “${label}”`)
            await new Promise(requestAnimationFrame)
            button = find(label, within)
          }
          document.querySelector('[data-wanted]')?.removeAttribute('data-wanted')
          button.setAttribute('data-wanted', '')
        },
        label,
        within,
        LABELLED,
      )
      await page.point('[data-wanted]', 'click')
    },
    until: selector =>
      page.run(async selector => {
        const end = performance.now() + 60_000
        while (!document.querySelector(selector)) {
          if (performance.now() > end) throw new Error(`Never came to ${selector}`)
          await new Promise(done => setTimeout(done, 20))
        }
      }, selector),
    drawn: () =>
      page.run(async () => {
        await new Promise(requestAnimationFrame)
        await new Promise(requestAnimationFrame)
      }),
    async settled() {
      await browser.send('Runtime.evaluate', { expression: AT_REST, awaitPromise: true }, sessionId)
    },
    async capture(file) {
      await browser.send('Runtime.evaluate', { expression: DRAWN }, sessionId)
      const { data } = await browser.send('Page.captureScreenshot', { format: 'png' }, sessionId)
      writeFileSync(file, Buffer.from(data, 'base64'))
    },
    async close() {
      await browser.close()
      server.closeAllConnections()
      server.close()
      remove(profileFolder)
    },
  }
  await page.open('/')
  return page
}

async function answer(path: string): Promise<{ type: string; body: string | Buffer }> {
  if (path === '/') return { type: 'text/html', body: DOCUMENT }
  // Functions that run in the page import this one as their test does.
  if (path === '/partly.js')
    return { type: 'text/javascript', body: await readFile(join(import.meta.dirname, '../partly.js')) }
  const [, top = '', ...rest] = path.split('/')
  const folder = FOLDERS[top]
  if (!folder) throw new Error('Not a page file')
  const body = await readFile(join(ROOT, folder, normalize(`/${rest.join('/')}`)))
  const type = TYPES[extname(path)] ?? 'application/octet-stream'
  return {
    type,
    body: /css|html|javascript/.test(type) ? body.toString().replaceAll('app://assets/', '/assets/') : body,
  }
}
