/*
 * Checks how texts are sealed with the system's own protected storage, and what happens when that
 * storage is out of reach, slow or empty. On Linux each case runs a program in a child process
 * with its own home folder, since a fresh process starts without a remembered answer from the
 * storage, and the test compares what the program prints. Where a keyring is needed, a shell
 * script inside a private D-Bus session unlocks one first. The Windows case runs in this process
 * and calls the system's credential functions directly.
 */
import assert from 'node:assert/strict'
import { spawnSync } from 'node:child_process'
import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { remove } from '../remove.js'

/**
 * Full URLs, quoted as JSON strings, so that they can be placed straight into the import() calls
 * of the program texts below.
 */
const ciphers = JSON.stringify(import.meta.resolve('#app/main/services/secure-store/ciphers.js'))
const paths = JSON.stringify(import.meta.resolve('#app/main/services/paths.js'))
const secrets = JSON.stringify(import.meta.resolve('#app/platform/secrets.js'))
const isLinux = process.platform === 'linux'
/**
 * An error is set only when a program couldn't be started, so its exit code doesn't matter here.
 */
const keyring = ['dbus-run-session', 'gnome-keyring-daemon'].every(
  name => spawnSync(name, ['--version']).error === undefined,
)

/**
 * Runs a command with its home, data and runtime folders inside the given folder, so the player's
 * own keyring files aren't touched. Values in env win over these. A failed or timed-out command
 * fails the test, with its error output as the message.
 */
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

test('without protected storage nothing is sealed, and the system is asked again only if it was slow or the player needs it', {
  skip: isLinux ? false : 'this system always has a store',
}, t => {
  const folder = mkdtempSync(join(tmpdir(), 'secrets-'))
  t.after(() => remove(folder))
  // execFile has to be replaced before secrets.js is imported, and syncBuiltinESMExports() passes
  // the replacement on to named imports. The first unlock is cut off after a millisecond, so the
  // second asks again. That answer is final, so the third asks nothing, and the fourth asks
  // because it is told to. This makes three questions, hence "false true 3".
  const program = `
    const programs = process.getBuiltinModule('node:child_process')
    const { execFile } = programs
    let asked = 0
    programs.execFile = (program, words, options, done) => {
      asked += 1
      // The first time, the store takes too long to answer.
      return execFile(program, words, asked === 1 ? { ...options, timeout: 1 } : options, done)
    }
    process.getBuiltinModule('node:module').syncBuiltinESMExports()
    const { seal, unlock } = await import(${secrets})
    await unlock()
    const isOpen = await unlock()
    await unlock()
    await unlock({ again: true })
    let refused = false
    try { seal('text') } catch { refused = true }
    console.log(isOpen, refused, asked)`
  // Points to a socket that doesn't exist, so no storage can be reached even if the desktop
  // running the test has one.
  const nowhere = { DBUS_SESSION_BUS_ADDRESS: `unix:path=${folder}/none` }
  assert.equal(
    runIn(folder, [process.execPath, '--input-type=module', '-e', program], nowhere),
    'false true 3',
  )
})

test('a later run can open a sealed text, unless it was changed', {
  skip: isLinux && keyring ? false : 'no keyring program on this machine',
}, t => {
  const folder = mkdtempSync(join(tmpdir(), 'secrets-'))
  t.after(() => remove(folder))
  // Sealed data is bytes, so it travels as base64 through the shell variable to the second
  // process.
  const sealing = `
    const { seal, unlock } = await import(${secrets})
    await unlock()
    process.stdout.write(Buffer.from(seal('Grüße')).toString('base64'))`
  // Opens the text in a new process, then flips the lowest bit of the last byte. The second open()
  // must throw instead of returning a damaged text.
  const opening = `
    const { open, unlock } = await import(${secrets})
    await unlock()
    const sealed = Buffer.from(process.argv[1], 'base64')
    console.log(open(sealed))
    sealed[sealed.length - 1] ^= 1
    try { open(sealed) } catch { console.log('refused') }`
  // The keyring and both Node processes share one bus session, so the second run finds the key of
  // the first. The programs come in through the environment, which saves quoting them inside the
  // script.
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

test('a storage that looks empty gets no new key while a file still needs the old one', {
  skip: isLinux && keyring ? false : 'no keyring program on this machine',
}, t => {
  const folder = mkdtempSync(join(tmpdir(), 'secrets-'))
  t.after(() => remove(folder))
  // In the first round the accounts file holds a sealed token while the new keyring has no key for
  // it, so unlock must fail rather than make one. In the second the token is gone and a key may be
  // made. Both rounds ask again, so the first refusal isn't simply repeated.
  const program = `
    const { writeFileSync } = await import('node:fs')
    const { osCipher } = await import(${ciphers})
    const { paths } = await import(${paths})
    paths.init(process.env.HOME)
    const outcomes = []
    for (const accessToken of ['sealed!abc', '']) {
      writeFileSync(paths.files.accounts, JSON.stringify({ cipher: 'os-protected', records: [{ accessToken }] }))
      outcomes.push(await osCipher.unlock({ again: true }))
    }
    console.log(...outcomes)`
  const script = `
    printf password | gnome-keyring-daemon --unlock --components=secrets >/dev/null
    exec "$NODE" --input-type=module -e "$PROGRAM"`
  const output = runIn(folder, ['dbus-run-session', '--', 'sh', '-c', script], {
    NODE: process.execPath,
    PROGRAM: program,
  })
  assert.equal(output, 'false true')
})

test('Windows protects texts itself, and returns keys that were stored there before', {
  skip: process.platform === 'win32' ? false : 'only Windows can do this',
}, async t => {
  // Imported inside the test, so that other systems, which skip it, don't load the Windows module.
  const { isAvailable, open, seal } = await import('#app/platform/secrets.js')
  const { readCredential } = await import('#app/platform/windows-secrets.js')
  assert.equal(isAvailable(), true)
  const sealed = seal('Grüße')
  // latin1 turns each byte into one character, so the pattern searches the raw bytes for the start
  // of the text.
  assert.doesNotMatch(Buffer.from(sealed).toString('latin1'), /Gr/)
  assert.equal(open(sealed), 'Grüße')

  const { default: koffi } = await import('koffi')
  const credentials = koffi.load('advapi32.dll')
  // The order and width of the fields must match the system's own structure, because the native
  // function reads them by position. The name given here is the one used in the declaration of
  // CredWriteW below.
  koffi.struct('ENTRY', {
    flags: 'uint32_t',
    type: 'uint32_t',
    name: 'const char16_t *',
    comment: 'void *',
    written: 'uint64_t',
    size: 'uint32_t',
    data: 'void *',
    persistence: 'uint32_t',
    attributeCount: 'uint32_t',
    attributes: 'void *',
    alias: 'void *',
    user: 'const char16_t *',
  })
  const data = Buffer.alloc(32, 'key')
  const entry = {
    type: 1,
    name: `test.${process.pid}`,
    size: data.length,
    data,
    persistence: 1,
    user: 'test',
  }
  // An entry that doesn't exist gives undefined rather than an error. This also shows that the
  // value read later comes from the write below.
  assert.equal(readCredential(entry.name), undefined)
  assert.ok(credentials.func('bool __stdcall CredWriteW(ENTRY *entry, uint32_t flags)')(entry, 0))
  t.after(() => {
    const CredDelete = 'bool __stdcall CredDeleteW(const char16_t *name, uint32_t type, uint32_t flags)'
    // Deletes by name and type, so the type must be the same 1 as in the entry.
    credentials.func(CredDelete)(entry.name, 1, 0)
  })
  assert.deepEqual(readCredential(entry.name), data)
})
