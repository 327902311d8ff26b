/** Loaded into the launcher's process by `launcher.ts`, before the program itself. */
import { connect } from 'node:net'
import { createInterface } from 'node:readline'
import { pathToFileURL } from 'node:url'
import { isMainThread } from 'node:worker_threads'
import { browserSwitches } from './world/names.js'

const { PELTO_TEST_SOCKET: socket, PELTO_TEST_DATA: data } = process.env
const entry = () =>
  /app[\\/]dist[\\/]main[\\/]index\.js$/.test(process.argv[1] ?? '') ? process.argv[1] : undefined
// The launcher's own helper processes get the same environment, but aren't meant.
if (isMainThread && socket) {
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
  const platform: typeof import('#app/platform/index.js') = await import(
    new URL('../platform/index.js', pathToFileURL(entry() ?? '')).href
  )
  if (dataFolder) platform.application.setDataFolder(dataFolder)
  const { SETTINGS_DEFAULTS }: typeof import('#app/shared/defaults.js') = await import(
    new URL('../shared/defaults.js', pathToFileURL(entry() ?? '')).href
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

  const known = new WeakSet<object>()
  setInterval(() => {
    for (const { page } of platform.windows.all()) {
      if (known.has(page)) continue
      known.add(page)
      const send = page.send.bind(page)
      page.send = (name, detail) => {
        tell({ news: { kind: 'push', name, detail } })
        send(name, detail)
      }
      page.on('console', ({ level, text, url, line }) =>
        tell({ news: { kind: 'console', name: level, detail: `${text} (${url}:${line})` } }),
      )
      page.on('loadFailed', ({ url, reason }) =>
        tell({ news: { kind: 'loadFailed', name: url, detail: reason } }),
      )
    }
  }, 5).unref()
}
