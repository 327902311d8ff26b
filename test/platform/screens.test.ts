/*
 * Checks which list of screens window placement relies on: the one saved in screens.json until a
 * browser answers, then whatever the browser reports. The tests share a temporary data folder and
 * the state of the screens module, so their order matters: the first needs a time when no engine
 * is set, and the second sets one for good. That engine is a plain object which answers by method
 * name, and a promise it holds back lets the test decide when a change is reported.
 */
import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { type Engine, setCurrentEngine } from '#app/platform/engine.js'
import { setDataFolder } from '#app/platform/folders.js'
import { displayMatching, displays, onChange } from '#app/platform/screens.js'
import type { Display } from '#app/platform/types.js'
import { remove } from '../remove.js'
import { until } from '../until.js'

const folder = mkdtempSync(join(tmpdir(), 'screens-'))

/**
 * The work area is 40 pixels shorter than the screen, and the screen that starts at x 0 is the
 * primary one.
 */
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

  // The screens meet at x 1600. A window from 1500 to 2300 has 100 pixels on the left screen and
  // 700 on the right; one from 1000 to 1800 has 600 and 200. The last two overlap no screen, so
  // the nearer one is expected.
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

test('what the browser reports of the screens counts at once, and for the next start', async () => {
  const reported = (width: number) => ({
    ...{ id: '7', left: -100, top: 0, width, height: 900, isPrimary: true, devicePixelRatio: 1.25 },
    ...{ availLeft: -60, availTop: 30, availWidth: width - 40, availHeight: 870 },
  })
  let width = 1600
  let change = () => {}
  const answers: Record<string, () => unknown> = {
    'Emulation.getScreenInfos': () => ({ screenInfos: [reported(width)] }),
    // The page tells of the next change.
    'Runtime.evaluate': () =>
      new Promise(resolve => {
        // Keeps the resolver of the latest evaluation, so change() answers the request that is
        // waiting at that moment.
        change = () => resolve({ result: { value: true } })
      }),
  }
  const browser: Engine = Object({
    headless: false,
    page: Promise.resolve({ sessionId: 'page', targetId: 'page' }),
    ended: new Promise(() => {}),
    send: async (method: string) => answers[method]?.(),
  })
  const seen: unknown[] = []
  // Reads displays() inside the listener, so the list must already be new when listeners are told.
  onChange(() => seen.push(displays().map(({ bounds, workArea }) => [bounds.width, workArea])))
  setCurrentEngine(browser)
  await until(() => seen.length === 1)
  // Must come before change(), because the next answer to getScreenInfos is built from this
  // variable.
  width = 1200
  change()
  await until(() => seen.length === 2)
  assert.deepEqual(seen, [
    [[1600, { x: -60, y: 30, width: 1560, height: 870 }]],
    [[1200, { x: -60, y: 30, width: 1160, height: 870 }]],
  ])
  assert.deepEqual(JSON.parse(readFileSync(join(folder, 'browser', 'screens.json'), 'utf8')), displays())
})
