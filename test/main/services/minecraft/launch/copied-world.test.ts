import assert from 'node:assert/strict'
import { appendFileSync, cpSync, mkdirSync, mkdtempSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { setTimeout as sleep } from 'node:timers/promises'
import { untilSaved } from '#app/main/services/minecraft/launch/world-saving.js'
import { remove } from '../../../../remove.js'

const folder = mkdtempSync(join(tmpdir(), 'pelto-saving-'))
after(() => remove(folder))

test('a game may go on saving its world if the player has copied that, or if its disk tells wrong times', async () => {
  const world = join(folder, 'saves', 'Home')
  const region = join(world, 'r.0.0.mca')
  mkdirSync(world, { recursive: true })
  for (const name of ['level.dat', 'session.lock', 'r.0.0.mca']) writeFileSync(join(world, name), '')
  cpSync(world, join(folder, 'saves', 'Home - Copy'), { recursive: true })
  const minuteAgo = new Date(Date.now() - 60_000)
  utimesSync(join(world, 'session.lock'), minuteAgo, minuteAgo)
  let isSaved = false
  untilSaved(folder, Date.now()).then(() => (isSaved = true))
  for (let second = 0; second < 12; second += 1) {
    appendFileSync(region, 'chunk')
    utimesSync(region, minuteAgo, minuteAgo)
    await sleep(1000)
    assert.equal(isSaved, false, `after ${second} seconds`)
  }
  // It waits for a slow disk. After half a minute without a change, it would have saved everything.
  await sleep(22_000)
  assert.equal(isSaved, false)
})
