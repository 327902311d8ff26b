/*
 * Tests how reading copes on Windows with a file that another program has opened exclusively.
 * hold() creates such a file through the system's own functions and returns a way to let go of it.
 * Each test looks at the file while it is held and again after its release.
 */
import assert from 'node:assert/strict'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { hashBuffer, hashFile } from '#app/main/util/hash.js'
import { readJson } from '#app/main/util/json.js'
import { isArchive } from '#app/main/util/zip.js'

/**
 * On Windows this is false, so the tests run; elsewhere the text is the reason for skipping them.
 */
const OTHER_SYSTEM = process.platform !== 'win32' && 'other systems let everybody read an open file'

/** Opens a new file without sharing it, as a virus scanner does. */
async function hold(t: TestContext, content: string): Promise<{ file: string; release(): void }> {
  const folder = mkdtempSync(join(tmpdir(), 'pelto-held-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const file = join(folder, 'mod.jar')
  writeFileSync(file, content)
  const { default: koffi } = await import('koffi')
  const kernel = koffi.load('kernel32.dll')
  const open = kernel.func('void* __stdcall CreateFileW(str16, uint32, uint32, void*, uint32, uint32, void*)')
  const close = kernel.func('int __stdcall CloseHandle(void*)')
  // Sharing 0 makes Windows refuse every other attempt to open the file until this handle is
  // closed.
  const [toRead, shared, existing, normal] = [0x80000000, 0, 3, 128]
  const held = open(file, toRead, shared, null, existing, normal, null)
  return { file, release: () => close(held) }
}

test('a file is read once a virus scanner has let go of it', { skip: OTHER_SYSTEM }, async t => {
  const { file, release } = await hold(t, '{"whole":true}')
  let isHeld = true
  setTimeout(() => {
    isHeld = false
    release()
  }, 300)
  // Both reads begin while the file is held and must keep trying for about 300 ms. The flag then
  // shows that they ended after the release.
  const [digest, json] = await Promise.all([hashFile(file), readJson(file)])
  assert.equal(isHeld, false)
  assert.equal(digest, hashBuffer('{"whole":true}'))
  assert.deepEqual(json, { whole: true })
})

test('a jar counts as damaged only once somebody could read it', { skip: OTHER_SYSTEM }, async t => {
  const { file, release } = await hold(t, 'half a jar')
  // The content is no archive, but while nobody can read it that isn't known, so the jar gets the
  // benefit of the doubt.
  assert.equal(isArchive(file), true)
  // The release also has to come before the folder is removed, as Windows won't delete a file held
  // like this.
  release()
  assert.equal(isArchive(file), false)
})
