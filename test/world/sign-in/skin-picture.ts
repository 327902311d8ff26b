/*
 * Draws a 64 by 64 picture from the hash of a name and encodes it as a PNG by hand, so the same
 * name gives the same pixels.
 */
import { createHash } from 'node:crypto'
import { crc32, deflateSync } from 'node:zlib'

const SIDE = 64

/** A picture with the size of a skin, whose face has different colours for each name. */
export function skinPicture(name: string): Buffer {
  const [red = 0, green = 0, blue = 0] = createHash('sha1').update(name).digest()
  const hair = [red >> 1, green >> 1, blue >> 1]
  const rows = Array.from({ length: SIDE }, (_, y) => {
    const pixels = Array.from({ length: SIDE }, (_, x) => {
      const isFace = x >= 8 && x < 16 && y >= 8 && y < 16
      const isEye = isFace && y === 12 && [9, 10, 13, 14].includes(x)
      if (isEye) return x === 9 || x === 14 ? [255, 255, 255, 255] : [40, 60, 120, 255]
      return isFace && y > 9 ? [224, 176, 140, 255] : [...(y < 16 ? hair : [red, green, blue]), 255]
    })
    // PNG wants a filter byte before each row, and 0 means unfiltered: 1 + 64 × 4 = 257 bytes.
    return Buffer.from([0, ...pixels.flat()])
  })
  const header = Buffer.alloc(13)
  header.writeUInt32BE(SIDE, 0)
  header.writeUInt32BE(SIDE, 4)
  // Eight bits per channel and colour type 6, which is RGBA. The three bytes left at zero select
  // the standard compression and filtering, without interlacing.
  header.set([8, 6], 8)
  return Buffer.concat([
    Buffer.from('\x89PNG\r\n\x1a\n', 'latin1'),
    chunk('IHDR', header),
    chunk('IDAT', deflateSync(Buffer.concat(rows))),
    chunk('IEND', Buffer.alloc(0)),
  ])
}

function chunk(type: string, data: Buffer): Buffer {
  // The checksum covers type and data, but the length counts the data alone: 13 for IHDR.
  const content = Buffer.concat([Buffer.from(type), data])
  const [length, sum] = [Buffer.alloc(4), Buffer.alloc(4)]
  length.writeUInt32BE(data.length)
  sum.writeUInt32BE(crc32(content))
  return Buffer.concat([length, content, sum])
}
