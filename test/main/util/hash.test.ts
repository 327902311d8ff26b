/*
 * Tests the digests of files and the short ids derived from values. Files are hashed directly,
 * through a separate thread and through a cache, and the results are compared with hashBuffer() on
 * the same bytes. One digest is written out, so the methods can't merely agree on a wrong result.
 */
import assert from 'node:assert/strict'
import { mkdtemp, rm, utimes, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { FileThread } from '#app/main/util/file-thread.js'
import {
  type CachedDigest,
  fingerprint,
  hashBuffer,
  hashFile,
  hashFileCached,
  randomId,
  shortId,
} from '#app/main/util/hash.js'

let folder = ''
before(async () => {
  folder = await mkdtemp(join(tmpdir(), 'pelto-hash-'))
})
after(() => rm(folder, { recursive: true }))

test('a file has the published digest of its bytes, whatever its size', async t => {
  const path = join(folder, 'sized')
  const thread = new FileThread()
  t.after(() => thread.close())
  await writeFile(path, 'abc')
  assert.equal(await hashFile(path), 'a9993e364706816aba3e25717850c26c9cd0d89d')
  // The sizes lie just below, at and above 1 MiB, where reading in pieces could lose or repeat a
  // byte, and include an empty file.
  for (const size of [0, 1, 1048575, 1048576, 1048577, 3 * 1048576]) {
    const bytes = Buffer.alloc(size, 'launcher')
    await writeFile(path, bytes)
    assert.equal(await hashFile(path, 'sha256'), hashBuffer(bytes, 'sha256'), `${size} bytes`)
    assert.deepEqual(await thread.read(path), { size, hash: hashBuffer(bytes) })
  }
  await assert.rejects(hashFile(join(folder, 'absent')), { code: 'ENOENT' })
})

test('nobody waits for ever for a thread that has ended, and the next file gets another one', async t => {
  const path = join(folder, 'left')
  await writeFile(path, 'abc')
  const thread = new FileThread()
  t.after(() => thread.close())
  // The rejection is awaited from the start, since close() may cause it before anything else could
  // listen for it.
  const left = assert.rejects(thread.read(path))
  await thread.close()
  await left
  // The same object is usable after close(): the next read starts a new thread, which the hook
  // above ends.
  assert.equal((await thread.read(path)).size, 3)
})

test('an unchanged file is read once, a changed one again', async () => {
  const path = join(folder, 'cached')
  const cache = new Map<string, CachedDigest>()
  await writeFile(path, 'one')
  // A fixed time of change is needed, as the moment of writing would otherwise differ between the
  // two contents.
  await utimes(path, 1000, 1000)
  assert.equal(await hashFileCached(path, cache), hashBuffer('one'))

  await writeFile(path, 'two')
  await utimes(path, 1000, 1000)
  // “one” and “two” both have 3 bytes, so the cache can't notice the change and gives the old
  // digest.
  assert.equal(await hashFileCached(path, cache), hashBuffer('one'), 'same size and time: not read')
  await utimes(path, 1000, 1001)
  assert.equal(await hashFileCached(path, cache), hashBuffer('two'))
  await writeFile(path, 'three')
  // The time stays at 1001 here, so the size alone, 5 instead of 3, must cause the new reading.
  await utimes(path, 1000, 1001)
  assert.equal(await hashFileCached(path, cache), hashBuffer('three'))
})

test('ids have the requested length, are the same for the same value, and are valid file names', () => {
  for (const length of [1, 4, 12, 16, 33]) assert.match(randomId(length), new RegExp(`^[0-9a-z]{${length}}$`))
  assert.notEqual(randomId(), randomId())
  assert.match(shortId('a name / with signs'), /^[0-9a-f]{10}$/)
  assert.equal(shortId('server', 4), shortId('server').slice(0, 4))
  // Empty and undefined parts are left out, so they don't change the fingerprint.
  assert.equal(fingerprint(['host', '', undefined, 'user']), fingerprint(['host', 'user']))
  assert.notEqual(fingerprint(['user', 'host']), fingerprint(['host', 'user']))
  // Parts are kept apart: simply joined, both lists would read “hostuser”.
  assert.notEqual(fingerprint(['hos', 'tuser']), fingerprint(['host', 'user']))
})
