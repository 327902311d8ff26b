import assert from 'node:assert/strict'
import { spawnSync } from 'node:child_process'
import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { remove } from '../remove.js'

const secrets = JSON.stringify(import.meta.resolve('#app/platform/secrets.js'))
const isLinux = process.platform === 'linux'
const keyring = ['dbus-run-session', 'gnome-keyring-daemon'].every(
  name => spawnSync(name, ['--version']).error === undefined,
)

function runIn(folder: string, command: string[], env: Record<string, string> = {}): string {
  const [program = '', ...args] = command
  const { stdout, stderr, status } = spawnSync(program, args, {
    encoding: 'utf8',
    timeout: 120_000,
    env: { ...process.env, HOME: folder, XDG_DATA_HOME: folder, XDG_RUNTIME_DIR: folder, ...env },
  })
  assert.equal(status, 0, stderr)
  return stdout.trim()
}

test('without protected storage nothing is sealed, and asking for it does no harm', {
  skip: isLinux ? false : 'this system always has a store',
}, t => {
  const folder = mkdtempSync(join(tmpdir(), 'secrets-'))
  t.after(() => remove(folder))
  const program = `
    const { seal, unlock } = await import(${secrets})
    const isOpen = await unlock()
    let refused = false
    try { seal('text') } catch { refused = true }
    console.log(isOpen, refused)`
  const nowhere = { DBUS_SESSION_BUS_ADDRESS: `unix:path=${folder}/none` }
  assert.equal(runIn(folder, [process.execPath, '--input-type=module', '-e', program], nowhere), 'false true')
})

test('a later run can open a sealed text, unless it was changed', {
  skip: isLinux && keyring ? false : 'no keyring program on this machine',
}, t => {
  const folder = mkdtempSync(join(tmpdir(), 'secrets-'))
  t.after(() => remove(folder))
  const sealing = `
    const { seal, unlock } = await import(${secrets})
    await unlock()
    process.stdout.write(Buffer.from(seal('Grüße')).toString('base64'))`
  const opening = `
    const { open, unlock } = await import(${secrets})
    await unlock()
    const sealed = Buffer.from(process.argv[1], 'base64')
    console.log(open(sealed))
    sealed[sealed.length - 1] ^= 1
    try { open(sealed) } catch { console.log('refused') }`
  const script = `
    printf password | gnome-keyring-daemon --unlock --components=secrets >/dev/null
    sealed=$("$NODE" --input-type=module -e "$SEALING")
    exec "$NODE" --input-type=module -e "$OPENING" "$sealed"`
  const output = runIn(folder, ['dbus-run-session', '--', 'sh', '-c', script], {
    NODE: process.execPath,
    SEALING: sealing,
    OPENING: opening,
  })
  assert.equal(output, 'Grüße\nrefused')
})
