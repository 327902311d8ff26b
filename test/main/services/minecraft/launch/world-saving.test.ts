import assert from 'node:assert/strict'
import fs, { appendFileSync, cpSync, mkdirSync, mkdtempSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, type TestContext, test } from 'node:test'
import timers from 'node:timers/promises'
import { untilSaved } from '#app/main/services/minecraft/launch/world-saving.js'
import { remove } from '../../../../remove.js'
import { replace } from '../../../../replace.js'
import { onMachine } from '../machine.js'

/** The launcher looks every 1.5 seconds. */
const HALF_A_MINUTE = 20
const SAVING = 70
const LONG_AGO = 0

const parent = mkdtempSync(join(tmpdir(), 'pelto-saving-'))
after(() => remove(parent))

test('a stopped game may save its world for as long as it needs, even if the disk tells old times', async t => {
  const grow = (region: string) => appendFileSync(region, 'chunk')
  for (const save of [grow, saveInPlace]) {
    const { game, world, region } = makeWorld()
    cpSync(world, join(game, 'saves', 'Home - Copy'), { recursive: true })
    await assertPatient(t, game, look => {
      if (look < SAVING) save(region)
      utimesSync(region, LONG_AGO, LONG_AGO)
    })
  }
})

test('a world is also open if only its lock says so, as on Windows', async t => {
  const { game, level, lock, region } = makeWorld()
  for (const file of [level, lock]) utimesSync(file, LONG_AGO, LONG_AGO)
  assert.equal(await looksAt(t, game, () => {}), 1, 'nothing is waited for without an open world')
  const { readFile } = fs.promises
  replace(t, fs.promises, 'readFile', async (path: string) => {
    if (path === lock) throw Object.assign(new Error('locked'), { code: 'EBUSY' })
    return readFile(path)
  })
  await onMachine('win32', process.arch, () =>
    assertPatient(t, game, look => {
      if (look < SAVING) appendFileSync(region, 'chunk')
    }),
  )
})

function makeWorld() {
  const game = mkdtempSync(join(parent, 'game-'))
  const world = join(game, 'saves', 'Home')
  const [level, lock] = [join(world, 'level.dat'), join(world, 'session.lock')]
  const region = join(world, 'region', 'r.0.0.mca')
  mkdirSync(join(world, 'region'), { recursive: true })
  for (const file of [level, lock]) writeFileSync(file, '')
  writeFileSync(region, Buffer.alloc(8192))
  return { game, world, level, lock, region }
}

/** The game notes when it has saved a chunk, here always the last one of the region. */
function saveInPlace(region: string): void {
  const seconds = Buffer.alloc(4)
  seconds.writeUInt32BE(Math.floor(Date.now() / 1000))
  const file = fs.openSync(region, 'r+')
  fs.writeSync(file, seconds, 0, 4, 8188)
  fs.closeSync(file)
}

async function assertPatient(t: TestContext, game: string, play: (look: number) => void): Promise<void> {
  const looks = await looksAt(t, game, play)
  // The last things that it saves may take a slow disk half a minute.
  assert.ok(looks >= SAVING + HALF_A_MINUTE - 1, `ended after ${looks} looks`)
  assert.ok(looks <= SAVING + 2 * HALF_A_MINUTE, `still running after ${looks} looks`)
}

/** How often the launcher looks at the disk until it ends the game. `play` is what happens before each look. */
async function looksAt(t: TestContext, game: string, play: (look: number) => void): Promise<number> {
  let looks = 0
  let now = Date.now()
  const clock = t.mock.method(Date, 'now', () => now)
  const restore = replace(t, timers, 'setTimeout', async (ms: number) => {
    now += ms
    play(looks)
    looks += 1
  })
  await untilSaved(game, now)
  restore()
  clock.mock.restore()
  return looks
}
