import assert from 'node:assert/strict'
import { beforeEach, mock, test } from 'node:test'
import * as logbus from '#app/renderer/js/app/logbus.js'

let frames: (() => void)[] = []
globalThis.requestAnimationFrame = callback => frames.push(() => callback(0))

/** Draws the next frame. */
function frame(): void {
  const due = frames
  frames = []
  for (const callback of due) callback()
}

beforeEach(() => {
  frame()
  logbus.offAll()
  logbus.clear()
})

test('the listeners are called once for all lines that arrive in a frame', () => {
  const complaints = mock.method(console, 'error', () => {})
  const heard: (number | null)[] = []
  logbus.on(() => {
    throw new Error('a broken listener')
  })
  logbus.on(({ from }) => heard.push(from))
  logbus.push('first')
  const first = logbus.recent(1)[0]?.seq ?? 0
  logbus.pushMany(['second', { line: 'third' }])
  frame()
  logbus.push('fourth')
  frame()
  assert.deepEqual(heard, [first, first + 3])
  logbus.clear()
  assert.deepEqual([heard.at(-1), logbus.size()], [null, 0])
  assert.equal(complaints.mock.callCount(), 3)
  complaints.mock.restore()
})

test('only the newest lines are kept', () => {
  const cases = [
    [200, logbus.DEFAULT_LIMIT],
    ['5000', logbus.DEFAULT_LIMIT],
    [201, 201],
    [60_000, 50_000],
  ]
  for (const [maxLines, kept] of cases) {
    logbus.configure({ maxLines })
    logbus.pushMany(Array.from({ length: 50_010 }, (_, index) => `line ${index}`))
    assert.equal(logbus.size(), kept, `with a limit of ${maxLines}`)
    assert.equal(logbus.recent(1)[0]?.text, 'line 50009')
  }
})
