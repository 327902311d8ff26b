/** Loaded into the launcher's process by `launcher.ts`, before the program itself. */
import { syncBuiltinESMExports } from 'node:module'
import { connect } from 'node:net'
import os from 'node:os'
import { createInterface } from 'node:readline'
import { pathToFileURL } from 'node:url'
import { isMainThread } from 'node:worker_threads'
import type { Page } from '#app/platform/index.js'
import { holdClocks } from './held-clock.js'
import { UNDRAWN } from './undrawn.js'
import { browserSwitches } from './world/names.js'

const { PELTO_TEST_SOCKET: socket, PELTO_TEST_DATA: data, PELTO_TEST_CLOCK: start } = process.env
const entry = () =>
  /app[\\/]dist[\\/]program[\\/]index\.js$/.test(process.argv[1] ?? '') ? process.argv[1] : undefined
// The launcher's own helper processes get the same environment, but aren't meant.
if (isMainThread && socket) {
  if (start && entry()) holdClocks(Number(start))
  if (entry()) await listen(socket, data)
  else if (/starter[\\/]start\.js$/.test(process.argv[1] ?? '')) {
    // In an installed launcher, the starter runs first and chooses the version.
    const timer = setInterval(() => {
      if (!entry()) return
      clearInterval(timer)
      void listen(socket)
    }, 5)
    timer.unref()
  }
}

async function listen(address: string, dataFolder?: string): Promise<void> {
  // Some settings depend on it.
  os.totalmem = () => 16 * 1024 ** 3
  syncBuiltinESMExports()
  const platform: typeof import('#app/platform/index.js') = await import(
    new URL('./platform-index.js', pathToFileURL(entry() ?? '')).href
  )
  if (dataFolder) platform.application.setDataFolder(dataFolder)
  const { SETTINGS_DEFAULTS }: typeof import('#app/shared/defaults.js') = await import(
    new URL('./shared-defaults.js', pathToFileURL(entry() ?? '')).href
  )
  if (process.env.PELTO_TEST_MOTION === 'off') SETTINGS_DEFAULTS.appearance.motion = 'off'
  for (const [name, value] of browserSwitches()) platform.application.appendSwitch(name, value)
  const connection = connect(address)
  connection.on('error', () => {})
  // The test has ended, in whatever way. No launcher may outlive it.
  connection.on('close', () => process.kill(process.pid, 'SIGKILL'))
  connection.unref()
  const tell = (message: object) => connection.write(`${JSON.stringify(message)}\n`)

  createInterface({ input: connection }).on('line', async line => {
    const { id, action, value } = JSON.parse(line)
    try {
      const result: unknown = await new Function('platform', 'value', `return (${action})(platform, value)`)(
        platform,
        value,
      )
      tell({ id, value: result })
    } catch (error) {
      tell({ id, error: error instanceof Error ? error.message : String(error) })
    }
  })

  const { BrowserPage }: typeof import('#app/platform/page.js') = await import(
    new URL('./platform-page.js', pathToFileURL(entry() ?? '')).href
  )
  const { load, send } = BrowserPage.prototype
  const known = new WeakSet<Page>()
  BrowserPage.prototype.load = function (url) {
    if (!known.has(this)) {
      known.add(this)
      this.on('console', ({ level, text, url, line }) =>
        tell({ news: { kind: 'console', name: level, detail: `${text} (${url}:${line})` } }),
      )
      this.on('loadFailed', ({ url, reason }) =>
        tell({ news: { kind: 'loadFailed', name: url, detail: reason } }),
      )
      if (process.env.PELTO_TEST_MOTION === 'off') leaveUndrawn(this).catch(() => {})
    }
    return load.call(this, url)
  }
  BrowserPage.prototype.send = function (name, detail) {
    tell({ news: { kind: 'push', name, detail } })
    send.call(this, name, detail)
  }
}

/**
 * Without a graphics card, drawing takes more time than everything else in a test. Everything keeps its place
 * in the page and can be clicked.
 */
async function leaveUndrawn(page: Page): Promise<void> {
  const inspector = page.inspect()
  await inspector.attach()
  await inspector.send('Page.addScriptToEvaluateOnNewDocument', { source: UNDRAWN, runImmediately: true })
}
