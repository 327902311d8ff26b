/*
 * Decodes ranges of bytes through one shared pool and checks both the returned strings and the
 * list that the pool collects.
 */
import assert from 'node:assert/strict'
import { describe, it } from 'node:test'
import { StringPool } from '#app/main/services/scanner/texts/string-pool.js'

describe('the texts of classes', () => {
  it('are kept once each, however many there are and whatever characters they have', () => {
    const texts = new StringPool()
    const wanted = Array.from(
      { length: 5000 },
      (_, place) => `${place % 3 ? 'name' : 'größe\n'}${place * 7919}`,
    )
    for (const text of [...wanted, ...wanted]) {
      // The range from 1 includes the control character, which the decoded text lacks; the
      // brackets lie outside both ranges. Letters like `ö` take two bytes, so the end is counted
      // in bytes.
      const bytes = Buffer.from(`<\u0001${text}>`)
      assert.equal(texts.decode(bytes, 1, bytes.length - 1), text)
      assert.equal(texts.decode(bytes, 2, bytes.length - 1), text)
    }
    // Each was there with a control character and without one.
    assert.deepEqual(
      texts.all,
      wanted.flatMap(text => [text, text]),
    )
  })
})
