import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  clamp,
  formatBytes,
  formatClock,
  formatDate,
  formatDuration,
  formatHours,
  formatMemory,
  formatNumber,
  formatRelative,
  percent,
} from '#app/renderer/js/core/format.js'
import { getPath, setPath } from '#app/renderer/js/core/util.js'

const MINUTE = 60_000
const HOUR = 60 * MINUTE

test('sizes, times and counts read the same on every page', () => {
  const cases: [shown: string, expected: string][] = [
    [formatBytes('nothing'), '0 B'],
    [formatBytes(1023), '1023 B'],
    [formatBytes(1280), '1.3 KB'],
    [formatBytes(1536, 2), '1.50 KB'],
    [formatBytes(1024 ** 2 - 1), '1024.0 KB'],
    [formatBytes(1024 ** 2), '1.0 MB'],
    [formatBytes(5 * 1024 ** 5), '5120.0 TB'],
    [formatMemory(512), '512 MB'],
    [formatMemory(4608), '4.5 GB'],
    [formatMemory(6144), '6 GB'],
    [formatDuration(-5), '0s'],
    [formatDuration(59_999), '59s'],
    [formatDuration(HOUR), '1h'],
    [formatDuration(99 * HOUR + 59 * MINUTE), '99h 59m'],
    [formatDuration(100 * HOUR), '4d 4h'],
    [formatHours(HOUR / 2), '30m'],
    [formatHours(1.5 * HOUR), '1.5h'],
    [formatHours(10 * HOUR), '10h'],
    [formatNumber(9999), '9999'],
    [formatNumber(10_000), '10.0k'],
    [formatNumber(-25_000), '-25.0k'],
    [formatNumber(1_000_000), '1.0M'],
    [formatNumber(1_250_000), '1.3M'],
    [formatClock(65_000), '01:05'],
    [formatClock(HOUR + 123_000), '1:02:03'],
  ]
  for (const [shown, expected] of cases) assert.equal(shown, expected)
})

test('a moment is written relative to now', t => {
  const now = new Date(2026, 11, 31, 12).getTime()
  t.mock.timers.enable({ apis: ['Date'], now })
  assert.equal(formatRelative(0), 'never')
  assert.equal(formatRelative(now - 59_999), 'just now')
  assert.equal(formatRelative(now + 50_000), 'in a moment')
  assert.equal(formatRelative(now - MINUTE), '1 minute ago')
  assert.equal(formatRelative(now - 2 * HOUR), '2 hours ago')
  assert.equal(formatRelative(now + 15 * 24 * HOUR), 'in 2 weeks')
  assert.match(formatDate(now), /2026/)
  assert.doesNotMatch(formatDate(now, { year: false }), /2026/)
  assert.equal(formatDate(null), '—')
})

test('a percentage stays between 0 and 100, whatever it is calculated from', () => {
  assert.deepEqual([percent(5, 4), percent(1, 0), percent('x', 3), percent(1, 4)], [1, 0, 0, 0.25])
  assert.deepEqual([clamp('2', 0, 3), clamp('x', 1, 3), clamp(9, 0, 3)], [2, 1, 3])
})

test('setting a value at a path doesn’t change the old record, and shares the rest', () => {
  const before = { look: { theme: 'frost', blur: 22 }, java: { memory: 4096 } }
  const after = setPath(before, 'look.theme', 'dusk')
  assert.deepEqual(after, { look: { theme: 'dusk', blur: 22 }, java: { memory: 4096 } })
  assert.equal(before.look.theme, 'frost')
  assert.equal(after.java, before.java)
  assert.deepEqual(setPath({}, 'a.b', 1), { a: { b: 1 } })
  assert.equal(getPath(after, 'look.blur.deeper', 'none'), 'none')
})
