import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { setDataFolder } from '#app/platform/folders.js'
import { displayMatching, displays } from '#app/platform/screens.js'
import type { Display } from '#app/platform/types.js'
import { remove } from '../remove.js'

const folder = mkdtempSync(join(tmpdir(), 'screens-'))

function screen(id: string, x: number, width: number): Display {
  const bounds = { x, y: 0, width, height: 1000 }
  return { id, bounds, workArea: { ...bounds, height: 960 }, scaleFactor: 1, primary: x === 0 }
}

before(() => {
  // A computer with a display whose browser hasn't started yet.
  process.env.DISPLAY = ':9999'
  setDataFolder(folder)
  mkdirSync(join(folder, 'browser'))
})

after(() => remove(folder))

test('before the first window opens, the screens from last time are used', () => {
  const last = [screen('left', 0, 1600), screen('right', 1600, 1000)]
  writeFileSync(join(folder, 'browser', 'screens.json'), JSON.stringify(last))
  assert.deepEqual(displays(), last)

  const cases = [
    { why: 'mostly on the right', x: 1500, width: 800, expected: 'right' },
    { why: 'mostly on the left', x: 1000, width: 800, expected: 'left' },
    { why: 'off every screen, to the right', x: 9000, width: 800, expected: 'right' },
    { why: 'off every screen, to the left', x: -9000, width: 800, expected: 'left' },
  ]
  for (const { why, x, width, expected } of cases) {
    assert.equal(displayMatching({ x, y: 50, width, height: 600 }).id, expected, why)
  }
})
