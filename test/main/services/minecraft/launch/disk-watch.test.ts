import assert from 'node:assert/strict'
import fs from 'node:fs'
import { tmpdir } from 'node:os'
import { test } from 'node:test'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { onDiskTrouble, watchDisk } from '#app/main/services/minecraft/launch/disk-watch.js'
import { LEAST_ROOM } from '#app/main/util/files.js'
import { replace } from '../../../../replace.js'

test('a disk that gets full or disappears during a game is noticed before the last worlds are lost', async t => {
  t.mock.timers.enable({ apis: ['setInterval'] })
  const disk = { blocks: 1_000_000, bsize: 1, bavail: LEAST_ROOM }
  replace(t, fs.promises, 'statfs', async () => disk)
  let told = ''
  t.after(onDiskTrouble(trouble => (told += trouble)))
  watchDisk(tmpdir(), new Promise(() => {}))
  const later = async () => {
    t.mock.timers.tick(20_000)
    await nextTurn()
    return told
  }
  assert.equal(await later(), '')
  disk.bavail -= 1
  assert.equal(await later(), 'full')
  disk.bavail += 1
  await later()
  disk.bavail -= 1
  assert.equal(await later(), 'full', 'the player knows')
  disk.bavail = 2 * LEAST_ROOM
  await later()
  disk.bavail = 0
  assert.equal(await later(), 'fullfull', 'they had made room')

  disk.blocks = 0
  assert.equal(await later(), 'fullfull', 'it may be back in a moment')
  assert.equal(await later(), 'fullfullgone')
})
