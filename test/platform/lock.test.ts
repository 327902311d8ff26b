import assert from 'node:assert/strict'
import { existsSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { setDataFolder } from '#app/platform/folders.js'
import { requestLock } from '#app/platform/lock.js'
import { identityOf } from '#app/platform/processes.js'
import { remove } from '../remove.js'

test('a launcher that can’t be told about a second start keeps its lock', t => {
  const folder = mkdtempSync(join(tmpdir(), 'lock-'))
  t.after(() => remove(folder))
  const file = join(folder, 'instance.lock')
  // Like one that runs as administrator: its socket is there, but this process may not use it.
  const socket = process.platform === 'win32' ? 'C:\\windows' : `${process.execPath}/socket`
  writeFileSync(file, JSON.stringify({ pid: process.pid, identity: identityOf(process.pid), socket }))
  setDataFolder(folder)
  assert.equal(requestLock(), 'silent')
  assert.ok(existsSync(file))
})
