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
    if (data.toString('latin1', 0, 4) === 'GIF8')
      return { width: data.readUInt16LE(6), height: data.readUInt16LE(8) }
    if (data.toString('latin1', 0, 4) === 'RIFF' && data.toString('latin1', 8, 12) === 'WEBP')
      return webpSize(data)
  } catch {
    // The content ends within its header.
  }
  return undefined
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
