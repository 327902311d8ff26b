import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { after, test } from 'node:test'
import { addSwitch, type LaunchOptions, launchBrowser, RefusedError } from '#app/platform/engine.js'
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

test('the browser contacts nobody by itself', { skip: !findBrowser() && 'No browser here' }, async () => {
  const log = join(folder, 'requests.json')
  for (const [name, value] of browserSwitches()) addSwitch(name, value)
  const browser = launchBrowser({ ...options, switches: [`--log-net-log=${log}`] })
  await browser.page
  // What it asks for at every start: the accounts of its web pages, and its own parts.
  const read = () => readFileSync(log, { encoding: 'utf8', flag: 'a+' })
  await until(() => ['ListAccounts', 'cup2key'].every(sign => read().includes(sign)))
  await browser.close()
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
  writeFileSync(file, JSON.stringify({ partition: { per_host_zoom_levels: levels } }))
  const browser = launchBrowser({ ...options, profileFolder })
  await browser.page
  await browser.close()
  assert.doesNotMatch(readFileSync(file, 'utf8'), /zoom_level"/)
})

test('a browser whose developer tools are forbidden is told from one that fails', {
  skip: unixOnly('needs a script in place of a browser'),
}, async t => {
  const program = join(folder, 'managed')
  const script = `#!${process.execPath}
const { createReadStream, writeSync } = require('node:fs')
const tell = message => writeSync(4, JSON.stringify(message) + '\\0')
createReadStream('', { fd: 3 }).on('data', data => {
  for (const text of String(data).split('\\0').filter(Boolean)) {
    const { id, method } = JSON.parse(text)
    if (method !== 'Target.setDiscoverTargets') tell({ id, error: { message: 'Not allowed' } })
    else tell({ method: 'Target.targetCreated', params: { targetInfo: { type: 'page', targetId: 'a' } } })
  }
})`
  writeFileSync(program, script, { mode: 0o755 })
  process.env.PELTO_BROWSER = program
  t.after(() => delete process.env.PELTO_BROWSER)
  const browser = launchBrowser(options)
  await assert.rejects(browser.page, RefusedError)
  await browser.ended
})
