/*
 * Runs `confirmed` on pairs of small hand-made findings and compares the lasting faults and those
 * seen once.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { confirmed, type Findings, NO_RESULT } from './findings.js'

const found = (...areas: [string, ...string[]][]): Findings =>
  new Map(areas.map(([area, ...failures]) => [area, failures]))

test('a fault counts if a second look finds it too, or ends without a result', () => {
  const first = found(['page home', 'Play is missing', 'a text is 9.5px too wide'], ['menu'])
  const crashed = found([NO_RESULT, 'The launcher ended'])
  // Numbers are levelled before comparing, so 9.5px and 8px both become 0px and match, and the
  // first look's wording is kept. `new`, found only by the second look, lands in neither list.
  const cases: [first: Findings, second: Findings, lasting: string[], once: string[]][] = [
    [
      first,
      found(['page home', 'a text is 8px too wide'], ['menu', 'new']),
      ['a text is 9.5px too wide'],
      ['Play is missing'],
    ],
    [first, crashed, ['Play is missing', 'a text is 9.5px too wide', 'The launcher ended'], []],
    [crashed, found(['menu']), ['The launcher ended'], []],
  ]
  for (const [one, other, expected, expectedOnce] of cases) {
    const { lasting, once } = confirmed(one, other)
    // Flattening drops the area names, so only the texts and their order are checked.
    assert.deepEqual([[...lasting.values()].flat(), once], [expected, expectedOnce])
  }
})
