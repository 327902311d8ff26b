/** The width and height that a picture's header declares. Drawing it would take the memory for all its points. */

export interface ImageSize {
  width: number
  height: number
}

/** Undefined if the content isn't a PNG, JPEG, GIF or WebP picture. */
export function imageSize(bytes: Uint8Array): ImageSize | undefined {
  const data = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  try {
    if (data.readUInt32BE(0) === 0x89504e47)
      return { width: data.readUInt32BE(16), height: data.readUInt32BE(20) }
    if (data.readUInt16BE(0) === 0xffd8) return jpegSize(data)
    if (data.toString('latin1', 0, 4) === 'GIF8') return gifSize(data)
    if (data.toString('latin1', 0, 4) === 'RIFF' && data.toString('latin1', 8, 12) === 'WEBP')
      return webpSize(data)
  } catch {
    // The content ends within its header.
  }
  return undefined
}

/** A browser makes the whole picture as large as its first frame, whatever the header says. */
function gifSize(data: Buffer): ImageSize | undefined {
  const flags = data.readUInt8(10)
  const colours = flags & 0x80 ? 3 * 2 ** ((flags & 7) + 1) : 0
  let at = 13 + colours
  // Before the frame come comments and delays, each in blocks that begin with their length.
  while (data.readUInt8(at) === 0x21) {
    for (at += 2; data.readUInt8(at) > 0; ) at += 1 + data.readUInt8(at)
    at += 1
  }
  if (data.readUInt8(at) !== 0x2c) return undefined
  return {
    width: Math.max(data.readUInt16LE(6), data.readUInt16LE(at + 1) + data.readUInt16LE(at + 5)),
    height: Math.max(data.readUInt16LE(8), data.readUInt16LE(at + 3) + data.readUInt16LE(at + 7)),
  }
}

/** The size is in the first frame header. Before it come segments of any length. */
function jpegSize(data: Buffer): ImageSize | undefined {
  for (let at = 2; data.readUInt8(at) === 0xff; ) {
    const marker = data.readUInt8(at + 1)
    // C4, C8 and CC are tables, not frames. A segment may begin with several FF.
    const isFrame = marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker)
    if (isFrame) return { width: data.readUInt16BE(at + 7), height: data.readUInt16BE(at + 5) }
    at += marker === 0xff ? 1 : 2 + data.readUInt16BE(at + 2)
  }
  return undefined
}

function webpSize(data: Buffer): ImageSize | undefined {
  switch (data.toString('latin1', 12, 16)) {
    case 'VP8 ':
      return { width: data.readUInt16LE(26) & 0x3fff, height: data.readUInt16LE(28) & 0x3fff }
    case 'VP8L': {
      const bits = data.readUInt32LE(21)
      return { width: (bits & 0x3fff) + 1, height: ((bits >>> 14) & 0x3fff) + 1 }
    }
    case 'VP8X':
      return { width: data.readUIntLE(24, 3) + 1, height: data.readUIntLE(27, 3) + 1 }
    default:
      return undefined
  }
}
