/*
 * Checks that the size of a picture is found in its first bytes, with PNG and GIF headers built by
 * hand and with a JPEG and a WebP from the app's assets. Bytes that end too early or belong to no
 * picture have to give undefined, not an error.
 */
import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { imageSize } from '#app/main/util/image-size.js'

const assets = join(import.meta.dirname, '../../../../app/assets')

test('the size of a picture is read from its header', () => {
  const png = Buffer.alloc(33)
  Buffer.from('89504e470d0a1a0a0000000d49484452', 'hex').copy(png)
  // The signature, the length and the type of the first chunk take 16 bytes, so the width is at 16
  // and the height at 20.
  png.writeUInt32BE(23_000, 16)
  png.writeUInt32BE(64, 20)
  // Two colours, a delay, then a frame.
  const gif = (frame: string) =>
    Buffer.from(
      `GIF89a\x40\0\x20\0\x80\0\0${'\0'.repeat(6)}\x21\xf9\x04\0\0\0\0\0\x2c\0\0\0\0${frame}\0`,
      'latin1',
    )
  // In the GIF with a larger frame, 20 4e is 20,000 in little-endian order and wins over the
  // canvas width of 64. The cut PNG ends after 18 bytes, in the middle of its width.
  const cases: [string, Uint8Array, ReturnType<typeof imageSize>][] = [
    ['PNG', png, { width: 23_000, height: 64 }],
    ['GIF', gif('\x40\0\x20\0'), { width: 64, height: 32 }],
    ['GIF with a larger frame', gif('\x20\x4e\x20\0'), { width: 20_000, height: 32 }],
    ['cut PNG', png.subarray(0, 18), undefined],
    ['text', Buffer.from('<svg width="1"/>'), undefined],
  ]
  for (const [name, bytes, size] of cases) assert.deepEqual(imageSize(bytes), size, name)

  const jpeg = imageSize(readFileSync(join(assets, 'pelto_smp_banner.jpg')))
  const webp = imageSize(readFileSync(join(assets, 'wallpapers/aurora-lake.webp')))
  assert.ok(jpeg && jpeg.width > jpeg.height, 'a wide JPEG')
  assert.ok(webp && webp.width > webp.height, 'a wide WebP')
})
