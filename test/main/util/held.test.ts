import assert from 'node:assert/strict'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { hashBuffer, hashFile } from '#app/main/util/hash.js'

test('a file is read once a virus scanner has let go of it', {
  skip: process.platform !== 'win32' && 'other systems let everybody read an open file',
}, async t => {
  const folder = mkdtempSync(join(tmpdir(), 'pelto-held-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const file = join(folder, 'mod.jar')
  writeFileSync(file, 'whole')
  const { default: koffi } = await import('koffi')
  const kernel = koffi.load('kernel32.dll')
  const open = kernel.func('void* __stdcall CreateFileW(str16, uint32, uint32, void*, uint32, uint32, void*)')
  const close = kernel.func('int __stdcall CloseHandle(void*)')
  const [toRead, shared, existing, normal] = [0x80000000, 0, 3, 128]
  const held = open(file, toRead, shared, null, existing, normal, null)
  let isHeld = true
  setTimeout(() => {
    isHeld = false
    close(held)
  }, 300)
  assert.equal(await hashFile(file), hashBuffer('whole'))
  assert.equal(isHeld, false)
})
