/*
 * Tests a store that keeps records in a JSON file with their secret fields sealed. `openStore`
 * loads a store from the current `file`, `write` saves records through one, and `stored` reads the
 * raw JSON, so a test can compare what a later start sees with what is on disk. The object
 * `system` controls the protected storage, which tests switch off or delay between steps. While it
 * is unavailable, a key file in the common folder seals secrets instead; because that key outlives
 * a test, the order of the tests matters.
 */
import assert from 'node:assert/strict'
import fs, {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmdirSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, beforeEach, mock, test } from 'node:test'
import { paths } from '#app/main/services/paths.js'
import { MARKER, SecureStore } from '#app/main/services/secure-store/index.js'
import { UnreachableFile } from '#app/main/util/files.js'
import { removeOnceClosed } from '../../remove.js'
import { replace } from '../../replace.js'

/**
 * `token` and `inner.key` are sealed on disk; a `null` or a missing `inner` leaves nothing to
 * seal.
 */
interface Entry {
  id: string
  token: string | null
  inner?: { key: string }
}

/**
 * The key file lies directly in this folder and is shared between tests, while the records of each
 * test get a subfolder.
 */
const folder = mkdtempSync(join(tmpdir(), 'pelto-secure-store-'))
/** Another one for each test, because the store of the one before may still seal its secrets again. */
let file = ''
paths.init(folder)

/** Takes the place of the system's storage, which this test must neither need nor change. */
const system = { available: true, unlock: async () => {} }
// These functions look at `system` when they are called, so a test can lock the storage while a
// store is open. Reversed base64 merely keeps the plain text out of the file and can be undone
// exactly.
SecureStore.register('os-protected', {
  available: () => system.available,
  unlock: () => system.unlock(),
  encrypt: text => Buffer.from(text).reverse().toString('base64'),
  decrypt: sealed => {
    if (!system.available) throw new Error('locked')
    return Buffer.from(sealed, 'base64').reverse().toString()
  },
})

beforeEach(() => {
  file = join(mkdtempSync(join(folder, 'data-')), 'records.json')
  // Tests leave the storage locked or silent, which must not reach the next one.
  Object.assign(system, { available: true, unlock: async () => {} })
})
after(() => removeOnceClosed(folder))

/** On Windows, the user's folder protects the file. */
function assertPrivate(path: string): void {
  if (process.platform !== 'win32') assert.equal(statSync(path).mode & 0o777, 0o600)
}

test('the file reveals no secret, and the next start reads them all', () => {
  const entry: Entry = { id: 'a', token: 'top secret', inner: { key: 'deep secret: 1' } }
  const store = openStore()
  store.records = [entry, { id: 'b', token: null }]
  assert.equal(store.flush(), true)
  assert.equal(store.flush(), false, 'nothing is left to write')

  const text = readFileSync(file, 'utf8')
  assert.doesNotMatch(text, /secret/)
  // The two markers belong to `token` and `inner.key` of the first record; the `null` of the
  // second isn't sealed.
  assert.equal(text.split(MARKER).length - 1, 2)
  assertPrivate(file)
  assert.deepEqual(openStore().records, [entry, { id: 'b', token: null }])
})

test("a store whose key can't be read just now isn't opened without its secrets", () => {
  const isHeld = () => {
    // This kind of error gets through `load`, whereas a plain one such as `locked` leaves the
    // secret empty and the store open.
    throw new UnreachableFile('Close programs such as backups, then try again.')
  }
  SecureStore.register('held', { available: () => true, encrypt: isHeld, decrypt: isHeld })
  writeFileSync(file, JSON.stringify({ cipher: 'held', records: [{ id: 'a', token: `${MARKER}held:x` }] }))
  assert.throws(openStore, /Close programs/)
})

// Runs before every other test without protected storage, because the key is kept in memory once it has been
// written.
test("nothing is sealed with a key that couldn't be saved, and none replaces one that can't be read", t => {
  system.available = false
  // A folder with the name of the temporary file blocks the writing of the key, so `flush` has to
  // fail rather than seal with a key that exists in memory alone.
  const inTheWay = join(folder, `.secrets.key.${process.pid}.tmp`)
  mkdirSync(inTheWay)
  const store = openStore()
  store.records = [{ id: 'a', token: 'secret' }]
  assert.equal(store.flush(), false)
  rmdirSync(inTheWay)

  const key = join(folder, 'secrets.key')
  writeFileSync(key, 'k'.repeat(32))
  // Taken before the replacement, which would otherwise call itself for other paths.
  const { readFileSync: read } = fs
  const mend = replace(t, fs, 'readFileSync', (path: string) => {
    if (path === key) throw Object.assign(new Error('The disk has a fault.'), { code: 'EIO' })
    return read(path)
  })
  assert.equal(store.flush(), false)
  mend()
  assert.equal(readFileSync(key, 'utf8'), 'k'.repeat(32), 'the secrets of other files need it')
  // Unlike with the fault above, this key can be read but not used, so a new one may take its
  // place.
  writeFileSync(key, 'damaged')
  assert.equal(store.flush(), true)
  assertPrivate(key)
})

test('without protected storage, secrets are sealed with a key in a separate private file', () => {
  system.available = false
  write({ id: 'a', token: 'secret' })
  assert.doesNotMatch(readFileSync(file, 'utf8'), /secret/)
  assertPrivate(join(folder, 'secrets.key'))
  assert.equal(openStore().records[0]?.token, 'secret')

  // With the storage back, the secret is still opened with the key file, and the next write seals
  // it with the system's storage.
  system.available = true
  const store = openStore()
  store.save()
  store.flush()
  assert.equal(stored().cipher, 'os-protected')
  assert.equal(openStore().records[0]?.token, 'secret')
})

test("a secret that can't be opened now is kept through every change", () => {
  write({ id: 'a', token: 'secret' })
  system.available = false
  // The second round starts from a file that was written while `a` was locked, so the old seal has
  // to survive being carried over twice.
  for (const token of ['new', 'newer']) {
    const store = openStore()
    // A locked secret reads as an empty string. Writing that back under the same id counts as no
    // change and keeps the old seal.
    assert.equal(store.records[0]?.token, '')
    // Callers replace their records with changed copies.
    store.records = [
      { ...store.records[0], id: 'a', token: '' },
      { id: 'b', token },
    ]
    store.flush()
  }
  system.available = true
  assert.deepEqual(
    openStore().records.map(({ token }) => token),
    ['secret', 'newer'],
  )
})

test('a new secret waits five seconds for a silent storage, which seals it later', async () => {
  write({ id: 'a', token: 'old secret' })
  let answer = () => {}
  // Stays pending until `answer` is called, which makes the storage silent rather than refusing.
  const answered = new Promise<void>(resolve => {
    answer = resolve
  })
  system.available = false
  system.unlock = () => answered
  const store = openStore()
  const [entry] = store.records
  assert.ok(entry && store.holds(entry, 'token') && store.isLocked(entry, 'token'))
  assert.equal(entry.token, '')

  // `setImmediate` stays real, so awaiting it lets pending promises go on while the five seconds
  // stand still.
  mock.timers.enable({ apis: ['setTimeout'] })
  try {
    store.records = [{ ...entry }, { id: 'b', token: 'new secret' }]
    const saved = store.save()
    await new Promise(setImmediate)
    // The write is still waiting for the storage, so the file has just the old record.
    assert.equal(stored().records.length, 1)
    mock.timers.tick(5000)
    assert.equal(await saved, true)
    assert.deepEqual([stored().cipher, stored().records.length], ['key-file', 2])
    const opened = store.unlock()
    // The storage must be available before `answer` runs, since `decrypt` throws while it isn't.
    system.available = true
    answer()
    await opened
    assert.deepEqual(
      store.records.map(({ token }) => token),
      ['old secret', 'new secret'],
    )
    await new Promise(setImmediate)
    await store.saved()
    assert.equal(stored().cipher, 'os-protected')
    assert.doesNotMatch(readFileSync(file, 'utf8'), /key-file/)
  } finally {
    // Without this, the mocked timers would stay in place for later tests.
    mock.timers.reset()
  }
})

test('a file that was sealed with the key file is sealed again soon after it is loaded', async () => {
  system.available = false
  write({ id: 'a', token: 'secret' })
  system.available = true
  mock.timers.enable({ apis: ['setTimeout'] })
  try {
    const store = openStore()
    // The new seal waits for a timer, which this sets off; `saved` then waits for the write.
    mock.timers.tick(5000)
    await new Promise(setImmediate)
    await store.saved()
    assert.equal(stored().cipher, 'os-protected')
  } finally {
    mock.timers.reset()
  }
})

test('a secret that was replaced before it could be opened never comes back', async () => {
  // The locked secret is first replaced by a new one, then by removing its record. Either way, the
  // empty token that follows under the same id must stay empty, because the change in between has
  // given up the old seal.
  for (const between of [[{ id: 'a', token: 'new' }], []]) {
    write({ id: 'a', token: 'old' })
    system.available = false
    const store = openStore()
    assert.equal(store.records[0]?.token, '')
    for (const records of [between, [{ id: 'a', token: '' }]]) {
      store.records = records
      store.flush()
    }
    system.available = true
    assert.equal(openStore().records[0]?.token, '')
  }
  write({ id: 'a', token: 'old' })
  system.available = false
  const store = openStore()
  store.records = [{ id: 'a', token: 'new' }]
  // Here the storage opens after the change, so `unlock` must not put the old secret over the new
  // one.
  system.available = true
  await store.unlock()
  assert.equal(store.records[0]?.token, 'new')
})

test('several changes at the same moment are written together', async () => {
  const store = openStore()
  store.records = [{ id: 'a', token: null }]
  const first = store.save()
  // It is the very same promise: both calls share one write, which leaves nothing for `flush`.
  assert.equal(store.save(), first)
  assert.equal(await first, true)
  assertPrivate(file)
  assert.equal(store.flush(), false)
})

test('a change during a write is written, too', async () => {
  const store = openStore()
  let change = () => {
    store.records = [{ id: 'a', token: 'late' }]
  }
  SecureStore.register('busy', {
    available: () => true,
    decrypt: text => text,
    // A write begins with this.
    encrypt(text) {
      // The microtask runs after `encrypt` has returned, so the records change when the write has
      // already begun. `change` is then emptied, or each further write would cause another.
      queueMicrotask(change)
      change = () => {}
      return text
    },
  })
  store.setCipher('busy')
  store.records = [{ id: 'a', token: 'early' }]
  await store.save()
  // The late change is made without a call of `save`, so this has to wait for the write that it
  // causes.
  await store.saved()
  assert.equal(openStore().records[0]?.token, 'late')
})

test('a failed write is reported and tried again, and the old file stays', () => {
  write({ id: 'a', token: 'old' })
  const store = openStore()
  const failures: Error[] = []
  store.on('write-error', error => failures.push(error))
  store.records = [{ id: 'a', token: 'new' }]
  const cipher = { available: () => true, decrypt: (text: string) => text }
  SecureStore.register('broken', {
    ...cipher,
    encrypt: () => {
      throw new Error('no seal')
    },
  })
  // Changing the cipher writes at once, and the result tells whether that worked. The error goes
  // to the listener instead of being thrown.
  assert.equal(store.setCipher('broken'), false)
  assert.deepEqual(
    failures.map(error => error.message),
    ['no seal'],
  )
  assert.equal(openStore().records[0]?.token, 'old')
  // The new token is still in memory, so the next write that succeeds brings it to the file.
  assert.equal(store.setCipher('os-protected'), true)
  assert.equal(openStore().records[0]?.token, 'new')
  assert.throws(() => store.setCipher('unheard-of'), /unheard-of/)
})

for (const [what, content] of [
  ['no JSON', '{"records": ['],
  ['a list', '[]'],
  ['records that are no list', '{"records": {}}'],
] as const) {
  test(`a file with ${what} is moved aside and the store starts empty`, () => {
    writeFileSync(file, content)
    // Not `openStore`, because the event comes during `load` and the listener has to be there
    // before.
    const store = newStore()
    let backup = ''
    store.on('corrupt', path => {
      backup = path
    })
    assert.deepEqual(store.load().records, [])
    assert.equal(readFileSync(backup, 'utf8'), content)
    rmSync(backup)
  })
}

test("what can't be read affects nothing else, and stays in the file", () => {
  const foreign = { id: 'b', token: `${MARKER}key-file:c2VhbGVkIGVsc2V3aGVyZQ==` }
  const typed = { id: 'a', token: 'typed in by hand' }
  const later = { known: 'to a later version' }
  writeFileSync(file, JSON.stringify({ records: [null, { token: 'x' }, typed, foreign], later }))
  const store = openStore()
  const unopened = { id: 'b', token: '' }
  // `null` and the record without an id are left out, while a token in plain text is accepted as
  // it is and sealed by the next write.
  assert.deepEqual(store.records, [typed, unopened])
  assert.equal(store.isLocked(unopened, 'token'), false, 'no password opens it')
  assert.ok(existsSync(file), 'nobody has to sign in again for it')
  store.save()
  store.flush()
  assert.doesNotMatch(readFileSync(file, 'utf8'), /typed/)
  const { records, ...rest } = stored()
  // The seal that couldn't be opened is written back unchanged, as is the unknown key `later`; the
  // file had no `version` or `meta`, so these come from the defaults.
  assert.deepEqual([records[1], rest], [foreign, { cipher: 'os-protected', version: 1, meta: null, later }])
})

function newStore(): SecureStore<Entry, null> {
  return new SecureStore<Entry, null>({
    file,
    defaults: { version: 1, records: [], meta: null },
    secretPaths: ['token', 'inner.key'],
    // The answer undefined leaves out this one record and keeps the others.
    readRecord: value => {
      const isEntry = (entry: object): entry is Entry => 'id' in entry && typeof entry.id === 'string'
      return typeof value === 'object' && value !== null && isEntry(value) ? value : undefined
    },
    isMeta: value => value === null,
  })
}

function openStore(): SecureStore<Entry, null> {
  return newStore().load()
}

function write(...records: Entry[]): void {
  const store = openStore()
  store.records = records
  assert.equal(store.flush(), true)
}

/**
 * Goes around the store, so that seals and the name of the cipher are seen as they are in the
 * file.
 */
function stored(): { cipher: string; records: Entry[] } {
  return JSON.parse(readFileSync(file, 'utf8'))
}
