import assert from 'node:assert/strict'
import { chmodSync, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { after, before, test } from 'node:test'
import { INVOKE } from '#app/shared/channels.js'
import { type Launcher, startLauncher } from '../../launcher.js'

const folder = mkdtempSync(join(tmpdir(), 'pelto-core-'))
const opened = join(folder, 'opened')
let launcher: Launcher

before(async () => {
  // Stands in for the program with which the system opens addresses and folders.
  const bin = join(folder, 'bin')
  mkdirSync(bin)
  writeFileSync(join(bin, 'xdg-open'), `#!/bin/sh\nprintf '%s\\n' "$@" >> '${opened}'\n`)
  chmodSync(join(bin, 'xdg-open'), 0o755)
  launcher = await startLauncher({
    dataDir: join(folder, 'data'),
    env: { PATH: `${bin}${delimiter}${process.env.PATH}` },
  })
})
after(async () => {
  await launcher.stop()
  rmSync(folder, { recursive: true, force: true })
})

interface Reply {
  data?: Record<string, unknown>
  code?: string
  message?: string
}

/** What the page gets when it asks. */
async function ask(channel: string, ...args: unknown[]): Promise<Reply> {
  const list = [channel, ...args].map(value => JSON.stringify(value)).join()
  const script = `pelto.invoke(${list}).then(data => ({ data }), ({ code, message }) => ({ code, message }))`
  return Object(await launcher.evaluate(script))
}

async function openedBySystem(text: string): Promise<boolean> {
  for (let tries = 0; tries < 500; tries++) {
    if (existsSync(opened) && readFileSync(opened, 'utf8').includes(text)) return true
    await new Promise(resolve => setTimeout(resolve, 20))
  }
  return false
}

test('the page learns who the launcher is and what it may ask for', async () => {
  const { data: info } = await ask('app:info')
  assert.equal(info?.name, 'PeltoLauncher')
  assert.equal(info?.dataDir, launcher.dataDir)
  assert.match(String(info?.engineVersion), /^\d+\./)
  const { data: catalog } = await ask('app:channels')
  assert.deepEqual(catalog?.invoke, Object.keys(INVOKE))
  assert.deepEqual(Object(catalog?.specs)['shell:command'], [
    { name: 'id', type: 'text', optional: false },
    { name: 'payload', type: 'record', optional: true },
  ])
})

const refusedAddresses = [
  'file:///etc/passwd',
  'file://localhost/etc/passwd',
  'javascript:alert(1)',
  'smb://example.org/share',
  'ms-settings:display',
  '--version',
  'not an address',
]

for (const address of refusedAddresses) {
  test(`the address ${address} is not handed to the system`, async () => {
    const { data } = await ask('app:openExternal', address)
    assert.equal(data?.opened, false)
    assert.equal(typeof data?.reason, 'string')
  })
}

test("a web address opens in the player's browser, written so that it can't be taken for a command", async () => {
  const { data } = await ask('app:openExternal', 'HTTPS://Example.org/a b?q=$(id)')
  assert.deepEqual(data, { opened: true, url: 'https://example.org/a%20b?q=$(id)' })
  assert(await openedBySystem('https://example.org/a%20b?q=$(id)\n'))
})

test("only the launcher's own folders are opened", async () => {
  const data = launcher.dataDir
  mkdirSync(`${data}-secret`)
  const outside = [
    `${data}-secret`,
    '/',
    '/etc/passwd',
    `${data}/../data-secret`,
    `${data}/logs/../../data-secret`,
    '.',
    '',
  ]
  for (const target of outside) {
    const { code } = await ask('app:openPath', target)
    assert.equal(code, 'E_INTERNAL', target)
  }
  const missing = await ask('app:openPath', join(data, 'nowhere'))
  assert.match(missing.message ?? '', /no longer there/)
  assert.deepEqual((await ask('app:openPath', join(data, 'logs'))).data, { opened: join(data, 'logs') })
  assert(await openedBySystem(join(data, 'logs')))
})

test('a changed setting reaches the file of settings, the reply and every page', async () => {
  const { data } = await ask('settings:patch', { general: { startPage: 'mods' } })
  assert.deepEqual(data?.changed, ['general.startPage'])
  const pushed = launcher.events.findLast(({ name }) => name === 'event:state')
  assert.deepEqual(Object(pushed?.detail).settingsChanged, ['general.startPage'])
  const pushes = launcher.events.length
  assert.deepEqual((await ask('settings:patch', { general: { startPage: 'mods' } })).data?.changed, [])
  assert.equal(launcher.events.length, pushes, 'nothing changed, so nobody is told')
})

test('without the right to it nobody changes the sections of administrators, by whatever road', async () => {
  const advanced = async () => Object((await ask('settings:getAll')).data?.settings).advanced
  const stored = await advanced()
  const other = { advanced: { ...stored, verboseIpc: !stored.verboseIpc }, general: { startPage: 'servers' } }

  assert.equal((await ask('settings:patch', other)).code, 'E_INTERNAL')
  assert.equal((await ask('settings:patch', { 'advanced.verboseIpc': true })).code, 'E_INTERNAL')
  assert.equal((await ask('settings:resetSection', 'developer')).code, 'E_INTERNAL')
  const { data } = await ask('settings:getAll')
  assert.equal(Object(data?.settings).general.startPage, 'mods', 'a refused change is refused whole')

  await ask('settings:replace', other)
  assert.deepEqual(await advanced(), stored)
  const file = join(folder, 'settings.json')
  writeFileSync(file, JSON.stringify(other))
  launcher.answerDialogs({ openFile: file })
  assert.equal((await ask('settings:import')).data?.file, file)
  assert.deepEqual(await advanced(), stored)
})

test('settings travel through a file, and other files are refused', async () => {
  const file = join(folder, 'saved.json')
  await ask('settings:patch', { general: { startPage: 'instances' } })
  launcher.answerDialogs({ saveFile: file, openFile: file })
  assert.deepEqual((await ask('settings:export')).data, { saved: file })
  await ask('settings:resetAll')
  assert.equal((await ask('settings:import')).data?.imported, 1)

  for (const content of [
    'no json',
    '[]',
    '{"other": 1}',
    `{"general": {"language": "${'x'.repeat(524288)}"}}`,
  ]) {
    writeFileSync(file, content)
    assert.equal((await ask('settings:import')).code, 'E_INTERNAL', content.slice(0, 20))
  }
  launcher.answerDialogs({})
  assert.deepEqual((await ask('settings:import')).data, { cancelled: true })
  assert.equal(Object((await ask('settings:getAll')).data?.settings).general.startPage, 'instances')
})

test('clearing the cache frees its space and nothing else', async () => {
  writeFileSync(join(launcher.dataDir, 'cache', 'picture.png'), 'x'.repeat(1000))
  writeFileSync(join(launcher.dataDir, 'backups', 'old.jar'), 'x'.repeat(10))
  const { data: sizes } = await ask('diag:cacheSize')
  assert.equal(sizes?.cache, 1000)
  const { data } = await ask('shell:command', 'clear-cache')
  assert.deepEqual(data, { cleared: 1000, errors: [] })
  assert.deepEqual(
    [existsSync(join(launcher.dataDir, 'cache')), existsSync(join(launcher.dataDir, 'backups', 'old.jar'))],
    [true, true],
  )
})

test('the diagnostics report names what is missing and holds the latest log lines', async () => {
  await ask('diag:logWrite', 'warn', 'a-scope-of-more-than-thirty-two-characters', 'the page says hello')
  const { data } = await ask('diag:report')
  const text = readFileSync(String(data?.file), 'utf8')
  assert.equal(text.length, data?.bytes)
  assert.match(text, /^Without a handler: .*ai:chat/m)
  assert.match(text, /\[page:a-scope-of-more-than-thirty\] the page says hello$/m)
})

test('an unknown command is refused by its name', async () => {
  for (const id of ['Clear-Cache', 'constructor']) {
    assert((await ask('shell:command', id)).message?.endsWith(`"${id}".`))
  }
})
