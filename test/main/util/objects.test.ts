/*
 * Checks how one document is laid over another and how the paths that differ between two are
 * found. Neither may alter a prototype, and merging leaves its input as it was.
 */
import assert from 'node:assert/strict'
import { describe, it } from 'node:test'
import { deepMerge, diffPaths } from '#app/main/util/objects.js'

describe('merging and comparing documents', () => {
  it('replaces lists, merges objects and removes what is undefined', () => {
    const base = { a: { x: 1, y: [1, 2] }, b: 1, c: 2 }
    const overlay = { a: { y: [3] }, b: { z: 1 }, c: undefined }
    assert.deepEqual(deepMerge<object>(base, overlay), { a: { x: 1, y: [3] }, b: { z: 1 } })
    assert.deepEqual(base, { a: { x: 1, y: [1, 2] }, b: 1, c: 2 })
  })

  it("never changes an object's prototype", () => {
    // JSON.parse creates a real member named __proto__, unlike an object literal. Copying it by
    // plain assignment would replace the prototype of the result.
    const merged = deepMerge<object>({}, JSON.parse('{"__proto__":{"admin":true},"a":1}'))
    assert.equal('admin' in merged, false)
  })

  it('lists a value that was an object before, and not its members', () => {
    // The lists in b are different objects with equal contents, so b isn't reported.
    assert.deepEqual(
      [...diffPaths({ a: { x: 1 }, b: [{ y: 1 }] }, { a: 5, b: [{ y: 1 }], c: null })],
      ['a', 'c'],
    )
  })
})
