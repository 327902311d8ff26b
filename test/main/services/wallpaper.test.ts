/*
 * Checks how background pictures are found, ordered and rotated, with a mocked clock in place of
 * real waiting. The tests build on each other: they share one assets folder, one settings object
 * and one wallpaper service, beginning with no pictures and then adding and deleting files.
 * Changes to the settings reach the running service without a new init.
 */
import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, mock, test } from 'node:test'
import * as settings from '#app/main/services/settings.js'
import * as wallpaper from '#app/main/services/wallpaper.js'
import { removeOnceClosed } from '../../remove.js'

const folder = mkdtempSync(join(tmpdir(), 'pelto-wallpaper-'))
// The clock must be mocked before the service starts, or its rotation would wait on a real timer.
mock.timers.enable({ apis: ['Date', 'setTimeout'] })
settings.init(join(folder, 'data'))
after(async () => {
  wallpaper.shutdown()
  mock.timers.reset()
  // A save that is still under way could write into the folder while it is being removed.
  await settings.get().saved()
  await removeOnceClosed(folder)
})

test('without pictures there is no wallpaper, and nothing fails', () => {
  const state = wallpaper.init({ assetsDir: folder, settings: settings.get() })
  assert.deepEqual([state.enabled, state.count, state.current, state.index], [false, 0, null, -1])
  assert.equal(wallpaper.next().current, null)
})

test('every picture is shown once before any is repeated, at the interval that the player has set', () => {
  mkdirSync(join(folder, 'wallpapers'))
  // The names cover numeric order (9 before 10), an extension in capitals, characters that a URL
  // must escape, and two files to be skipped: a hidden one and a text.
  for (const name of ['10 %.png', '9.WEBP', 'dawn.jpg', '.hidden.png', 'notes.txt']) {
    writeFileSync(join(folder, 'wallpapers', name), '')
  }
  const first = wallpaper.rescan()
  assert.deepEqual(first.images, [
    'app://assets/wallpapers/9.WEBP',
    'app://assets/wallpapers/10%20%25.png',
    'app://assets/wallpapers/dawn.jpg',
  ])
  const shown = [first.current]
  // Eight turns and the first picture make nine, which is three full rounds of three.
  for (let turn = 0; turn < 8; turn++) {
    const announced = wallpaper.state().upcoming[0]
    mock.timers.tick(10 * 60_000)
    const { current } = wallpaper.state()
    assert.equal(current, announced)
    // This holds between rounds as well: the last picture of one round must not open the next.
    assert.notEqual(current, shown.at(-1))
    shown.push(current)
  }
  for (const round of [0, 3, 6]) assert.equal(new Set(shown.slice(round, round + 3)).size, 3)

  settings.patch({ appearance: { rotateMinutes: 1 } })
  // One minute is enough only if the new interval replaces the ten-minute wait that had already
  // begun.
  mock.timers.tick(60_000)
  assert.notEqual(wallpaper.state().current, shown.at(-1))
  settings.patch({ appearance: { rotateBackground: false } })
  const { enabled, nextAt, current } = wallpaper.state()
  assert.deepEqual([enabled, nextAt], [false, null])
  mock.timers.tick(3_600_000)
  assert.equal(wallpaper.state().current, current)
})

test('a deleted picture isn’t shown again', () => {
  for (const name of ['10 %.png', '9.WEBP']) rmSync(join(folder, 'wallpapers', name))
  const { current, upcoming } = wallpaper.rescan()
  // The set allows the only picture left to be listed more than once.
  assert.deepEqual(new Set([current, ...upcoming]), new Set(['app://assets/wallpapers/dawn.jpg']))
})

test('new players see the field at dawn first', () => {
  writeFileSync(join(folder, 'wallpapers', 'field-at-dawn.webp'), '')
  // One start could pick the right picture by chance; with two pictures, twenty random picks would
  // all do so about once in a million runs.
  const seen = Array.from({ length: 20 }, () => {
    wallpaper.shutdown()
    return wallpaper.init({ assetsDir: folder, settings: settings.get() }).current
  })
  assert.deepEqual(new Set(seen), new Set(['app://assets/wallpapers/field-at-dawn.webp']))
})
