/*
 * Sends values through encode and decode within one process and compares what comes out with what
 * went in. The helper hands on only the text of the encoded value, so all that a copy needs must
 * be in that string. Values that are refused go to encode alone, which has to throw before there
 * is any text.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { decode, encode } from '#app/platform/in-page/clone.js'

const carry = (value: unknown) => decode(encode(value).text)

test('values arrive like those of a structured clone', () => {
  const values: unknown[] = [
    { text: 'a', list: [1, null, true], nested: { deep: [{}] } },
    {
      missing: undefined,
      list: [undefined, Number.NaN, -0, Number.NEGATIVE_INFINITY],
      big: 12345678901234567890n,
    },
    [new Date(5), /a\/b/giu],
    new Map<unknown, unknown>([
      ['a', new Set([1, { b: 2 }])],
      [{ key: 1 }, undefined],
    ]),
    [new Uint8Array([0, 255, 7]), new Float64Array([1.5]), new Uint8Array([1, 2]).buffer],
    { $: ['date', 0], other: { $: 1 } },
    JSON.parse('{"__proto__": {"polluted": true}, "list": [{"__proto__": 1}]}'),
  ]
  // The strict comparison looks at prototypes and own keys and tells -0 from 0, so a field holding
  // undefined must still be there and NaN may not turn into null.
  for (const value of values) assert.deepStrictEqual(carry(value), value)
  assert.equal(Reflect.get({}, 'polluted'), undefined)
  // JSON writes the time of an invalid date as null, and new Date(null) would be a valid day in
  // 1970.
  assert.equal(String(carry(new Date(Number.NaN))), 'Invalid Date')
})

test('only the visible part of a shared buffer is sent', () => {
  const view = new Uint8Array([1, 2, 3, 4]).subarray(1, 3)
  assert.deepEqual(carry(view), new Uint8Array([2, 3]))
  // Node cuts short buffers out of a shared pool, so sending all the memory behind one would carry
  // unrelated bytes along.
  assert.deepEqual(carry(Buffer.from('hello')), new Uint8Array(Buffer.from('hello')))
})

test('an error keeps its name, message and cause', () => {
  const error = carry(new RangeError('too far', { cause: new Error('why') }))
  assert.ok(error instanceof Error && error.cause instanceof Error)
  assert.deepEqual([error.name, error.message, error.cause.message], ['RangeError', 'too far', 'why'])
})

test('objects that are shared or contain themselves keep their structure', () => {
  const shared = { date: new Date(1) }
  const list: unknown[] = [shared, new Map([['it', shared]]), shared.date]
  list.push(list)
  const copy = carry(list)
  assert.ok(Array.isArray(copy) && copy[1] instanceof Map)
  // The list is its own fourth item, so the copy must point to itself there and not to the
  // original or a second copy.
  assert.equal(copy[3], copy)
  assert.equal(copy[1].get('it'), copy[0])
  assert.equal(copy[2], copy[0].date)
})

test('values that can’t be sent are refused before anything is sent', () => {
  for (const value of [() => 1, Symbol('a'), Promise.resolve(), new WeakMap(), { deep: [() => 1] }]) {
    assert.throws(() => encode(value), TypeError)
  }
})

test('plain values are marked, so that the page needn’t look through them', () => {
  assert.equal(encode({ list: [1, 'a', { b: null }] }).plain, true)
  assert.equal(encode({ list: [undefined] }).plain, false)
})
