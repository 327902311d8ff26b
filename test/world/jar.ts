import { crc32, deflateRawSync } from 'node:zlib'

/** A compressed file. It can be put into several archives without being compressed again. */
export interface PackedFile {
  packed: Buffer
  size: number
  sum: number
}

export function pack(content: Buffer): PackedFile {
  return { packed: deflateRawSync(content), size: content.length, sum: crc32(content) }
}

/** Creates a ZIP archive, uncompressed except for packed files. The same files always give the same bytes. */
export function jar(files: Record<string, Buffer | string | PackedFile>): Buffer {
  const bodies: Buffer[] = []
  const directory: Buffer[] = []
  let offset = 0
  for (const [name, content] of Object.entries(files)) {
    const isPacked = typeof content === 'object' && 'packed' in content
    const data = isPacked ? content.packed : Buffer.from(content)
    const path = Buffer.from(name)
    // Both headers are identical from the version to the length of the extra field.
    const common = Buffer.alloc(26)
    common.writeUInt16LE(10, 0)
    common.writeUInt16LE(isPacked ? 8 : 0, 4)
    common.writeUInt16LE(0x0021, 8) // 1 January 1980
    common.writeUInt32LE(isPacked ? content.sum : crc32(data), 10)
    common.writeUInt32LE(data.length, 14)
    common.writeUInt32LE(isPacked ? content.size : data.length, 18)
    common.writeUInt16LE(path.length, 22)
    bodies.push(Buffer.from('PK\x03\x04'), common, path, data)
    const position = Buffer.alloc(14)
    position.writeUInt32LE(offset, 10)
    directory.push(Buffer.from('PK\x01\x02\x0a\x00'), common, position, path)
    offset += 30 + path.length + data.length
  }
  const entries = Object.keys(files).length
  const end = Buffer.alloc(18)
  end.writeUInt16LE(entries, 4)
  end.writeUInt16LE(entries, 6)
  end.writeUInt32LE(Buffer.concat(directory).length, 8)
  end.writeUInt32LE(offset, 12)
  return Buffer.concat([...bodies, ...directory, Buffer.from('PK\x05\x06'), end])
}
