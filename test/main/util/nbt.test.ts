/*
 * Checks the reader and writer of the game's binary tag format against bytes written out by hand.
 * Most tests parse bytes into a tree of tags and write that tree again, which has to give the same
 * bytes. Damaged or excessive input must be refused with a message that names the reason, and the
 * writer must refuse values that the format can't hold.
 */
import assert from 'node:assert/strict'
import { describe, it } from 'node:test'
import { gzipSync } from 'node:zlib'
import * as nbt from '#app/main/util/nbt.js'
import { TAG } from '#app/main/util/nbt.js'

/**
 * Only spaces are removed here. Decoding hex stops at any other foreign character, so text over
 * several lines must lose its line breaks first.
 */
const hex = (text: string): Buffer => Buffer.from(text.replaceAll(' ', ''), 'hex')

describe('the tag format of the game', () => {
  it('reads and writes every kind of value', () => {
    // One member of each type, with the largest or smallest value that it allows.
    const bytes = hex(
      `0a 0000
      01 0001 61 ff   02 0001 62 8000   03 0001 63 7fffffff   04 0001 64 8000000000000000
      05 0001 65 3fc00000   06 0001 66 3ff8000000000000   07 0001 67 00000002 01ff
      08 0001 68 0002 6869   09 0001 69 01 00000002 0102   0a 0001 6a 00
      0b 0001 6b 00000001 80000000   0c 0001 6c 00000001 7fffffffffffffff   09 0001 6d 0d 00000000 00`.replaceAll(
        '\n',
        '',
      ),
    )
    const { name, root } = nbt.parse(bytes)
    assert.equal(name, '')
    const values = [...root.value.values()].map(tag => tag.value)
    // The list and the compound at positions 8 and 9 aren't compared here, but writing everything
    // back below covers them. The last member is an empty list whose element type 13 is unknown:
    // it is accepted because it has no elements, and its type is kept.
    assert.deepEqual(values.slice(0, 8), [
      -1,
      -32768,
      2147483647,
      -(2n ** 63n),
      1.5,
      1.5,
      Uint8Array.of(1, 255),
      'hi',
    ])
    assert.deepEqual(values.slice(10, 12), [Int32Array.of(-(2 ** 31)), BigInt64Array.of(2n ** 63n - 1n)])
    assert.deepEqual(nbt.write({ root }), bytes)
  })

  it('keeps emoji as the game writes them', () => {
    // What Java's DataOutputStream.writeUTF writes for the name "é☃🐄" and a NUL.
    const text = 'c3a9 e29883 eda0bd edb084 c080'
    // The length 000d counts bytes, not characters: 2 for é, 3 for ☃, 3 for each half of the
    // emoji's surrogate pair and 2 for NUL make 13.
    const bytes = hex(`0a 0000 08 0004 6e616d65 000d ${text} 00`)
    const document = nbt.parse(bytes)
    assert.equal(nbt.asString(document.root.value.get('name')), 'é☃🐄\0')
    assert.deepEqual(nbt.write(document), bytes)
  })

  it('allows adding to a list that the game has saved empty', () => {
    // The empty list has element type 0, under which no element could be read again. The writer
    // has to take the type from the elements that were added.
    const document = nbt.parse(hex('0a 0000 09 0007 73657276657273 00 00000000 00'))
    const servers = document.root.value.get('servers')
    assert.ok(servers?.type === TAG.LIST)
    servers.value.push(
      nbt.compound([
        ['name', nbt.string('Pelto SMP')],
        ['hidden', nbt.byte(false)],
      ]),
    )
    assert.deepEqual(nbt.parse(nbt.write(document)).root.value.get('servers'), {
      ...servers,
      elementType: TAG.COMPOUND,
    })
  })

  // These 500,000 bytes are 100,000 lists, each in the one before. The limit on depth must stop
  // them before the call stack overflows.
  const deep = Buffer.concat([hex('0a 0000 09 0001 61'), Buffer.alloc(500_000, hex('09 00000001'))])
  // 000927c0 is 600,000, which a single list may have. Two of them make 1,200,000 elements, above
  // the limit of 1,048,576 for the whole document.
  const many = Buffer.concat([hex('09 0001 61 01 000927c0'), Buffer.alloc(600_000)])
  const refused: [string, Uint8Array, RegExp][] = [
    ['nothing', hex(''), /too short/],
    ['a compressed file', gzipSync(hex('0a000000')), /tag type 31/],
    ['a compound without an end', hex('0a 0000'), /ends too early/],
    ['bytes after the end', hex('0a 0000 00 00'), /1 bytes are left over/],
    ['a text longer than the data', hex('0a 0000 08 0001 61 ffff 00'), /ends too early/],
    ['a damaged text', hex('0a 0000 08 0001 61 0001 e2 00'), /damaged text/],
    ['a negative count', hex('0a 0000 09 0001 61 01 ffffffff 00'), /-1 elements/],
    ['a huge count', hex('0a 0000 0b 0001 61 00100001 00'), /1048577 elements/],
    ['elements of no type', hex('0a 0000 09 0001 61 00 00000001 00'), /unknown tag type 0/],
    ['an unknown type', hex('0a 0000 0d 0001 61 00'), /unknown tag type 13/],
    ['endless nesting', deep, /nested more than 512/],
    ['lists that are too much together', Buffer.concat([hex('0a 0000'), many, many]), /more than 1048576/],
  ]
  for (const [what, bytes, message] of refused) {
    it(`refuses ${what}`, () => assert.throws(() => nbt.parse(bytes), message))
  }

  it("writes nothing that can't be read again", () => {
    const write = (tag: nbt.NbtTag) => () => nbt.write({ root: nbt.compound([['a', tag]]) })
    // The length of a text is stored in 16 bits, so at most 65,535 bytes fit. An é takes two:
    // 32,767 of them make 65,534 bytes, and one more makes 65,536.
    assert.doesNotThrow(write(nbt.string('é'.repeat(32_767))))
    assert.throws(write(nbt.string('é'.repeat(32_768))), /too long/)
    assert.throws(write(nbt.list(TAG.BYTE, [nbt.byte(true), nbt.string('x')])), /mixes/)
    assert.throws(write({ type: TAG.BYTE, value: 300 }), RangeError)
  })
})
