/*
 * Drives the updater through checks, downloads and an installation, first with its own client and
 * an address that gives no answer, then with a scripted client. The updater is one shared object,
 * so the second test starts from the error that the first one leaves, and both record its
 * announced statuses in the same list.
 */
import assert from 'node:assert/strict'
import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import * as settings from '#app/main/services/settings.js'
import * as updater from '#app/main/services/updater/index.js'
import { removeOnceClosed } from '../../remove.js'

const folder = mkdtempSync(join(tmpdir(), 'pelto-updater-'))
settings.init(folder)
settings.patch({ advanced: { apiBaseUrl: 'http://127.0.0.1:9' } })
const told: string[] = []
updater.on(({ status }) => told.push(status))
after(() => removeOnceClosed(folder))

test('without an answer no version is called the newest, and a working copy downloads none', async () => {
  assert.equal((await updater.check({ silent: true })).status, 'error')
  assert.deepEqual(told, ['error'], 'a silent check only reports its result')
  await assert.rejects(updater.download(), /from its source code/)
  assert.throws(() => updater.install(), /No new version/)
})

test('a failed download can be tried again, and two clicks start only one', async () => {
  told.length = 0
  // One entry is used up per download: the first fails, the second succeeds, and a third call
  // would fail with “Fetched twice.”
  const tries = [() => Promise.reject(new Error('The disk is full.')), () => Promise.resolve()]
  let installed = 0
  updater.useClient({
    check: async () => ({ version: '9.9.9', notes: 'x'.repeat(5000) }),
    download: () => tries.shift()?.() ?? Promise.reject(new Error('Fetched twice.')),
    install: () => {
      installed += 1
    },
  })
  assert.equal((await updater.check()).update?.notes.length, 4000)
  // This check begins before the download and is awaited after it, so its late result could
  // otherwise replace “downloaded” with “available”.
  const search = updater.check({ silent: true })
  await assert.rejects(updater.download(), /disk is full/)
  assert.equal(updater.current().error, 'The disk is full.')
  // Both calls are made before either has ended, so the second must join the download that is
  // under way.
  const [one, other] = await Promise.all([updater.download(), updater.download()])
  assert.deepEqual([one.status, other.status], ['downloaded', 'downloaded'])
  assert.equal((await updater.check()).status, 'downloaded', "another check doesn't forget the download")
  assert.equal((await search).status, 'downloaded', 'nor does one that was started before')
  updater.install()
  // The client's installation may start only after install() has returned, so one turn of the
  // event loop passes before counting.
  await new Promise(setImmediate)
  assert.equal(installed, 1)
  // Neither the silent check nor the one made after the download adds an entry, and the double
  // click adds “downloading” once.
  assert.deepEqual(told, ['checking', 'available', 'downloading', 'error', 'downloading', 'downloaded'])
})
