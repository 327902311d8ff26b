import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { setTimeout as sleep } from 'node:timers/promises'
import { untilSaved } from '#app/main/services/minecraft/launch/world-saving.js'
import { remove } from '../../../../remove.js'

const folder = mkdtempSync(join(tmpdir(), 'pelto-saving-'))
after(() => remove(folder))

test('a game may pause while it saves the world that it has open, but not if it has none', async () => {
  const [world = '', old = ''] = ['Home', 'Old'].map(name => join(folder, 'saves', name))
  for (const place of [world, old]) {
    mkdirSync(place, { recursive: true })
    for (const name of ['level.dat', 'session.lock']) writeFileSync(join(place, name), '')
  }
  utimesSync(join(old, 'session.lock'), 0, 0)
  const startedAt = Date.now() - 60_000
  const isSaved = () => Promise.race([untilSaved(folder, startedAt).then(() => true), sleep(5000, false)])
  assert.equal(await isSaved(), false, 'a slow disk takes seconds')
  utimesSync(join(world, 'session.lock'), 0, 0)
  assert.equal(await isSaved(), true)
})
