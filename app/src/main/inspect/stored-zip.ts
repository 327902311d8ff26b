/** Writes the simplest possible ZIP archives, without compression. */
import { crc32 } from 'node:zlib'

const LOCAL_SIGNATURE = 0x04034b50
const CENTRAL_SIGNATURE = 0x02014b50
const END_SIGNATURE = 0x06054b50
const VERSION = 20

/** An archive with these entries, in the same order. */
export function buildStoredZip(entries: Record<string, string | Buffer>): Buffer {
  const locals: Buffer[] = []
  const centrals: Buffer[] = []
  let offset = 0
  // Names that look like whole numbers come first here, in ascending order, as in any object: "b"
  // and then "1" are written as "1", "b".
  for (const [entry, content] of Object.entries(entries)) {
    const name = Buffer.from(entry)
    // Text becomes bytes first, because the checksum and the lengths below count bytes: "é" is one
    // character but two bytes.
    const data = typeof content === 'string' ? Buffer.from(content) : content
    // Both headers are identical from the version to the length of the extra field.
    const common = Buffer.alloc(26)
    // The offsets count from the version field, after the signature. What isn't written stays
    // zero, including the compression method, where zero means stored.
    common.writeUInt16LE(VERSION, 0)
    common.writeUInt32LE(crc32(data), 10)
    // Compressed and plain size are equal, since the data is stored as it is. A size beyond 32
    // bits makes the write throw.
    common.writeUInt32LE(data.length, 14)
    common.writeUInt32LE(data.length, 18)
    common.writeUInt16LE(name.length, 22)
    locals.push(signature(LOCAL_SIGNATURE), common, name, data)

    const madeBy = Buffer.alloc(2)
    madeBy.writeUInt16LE(VERSION)
    const rest = Buffer.alloc(14)
    // Points to where the local header of this entry begins, so it has to be written before the
    // offset moves on.
    rest.writeUInt32LE(offset, 10)
    centrals.push(signature(CENTRAL_SIGNATURE), madeBy, common, rest, name)
    // The 4 is the signature. An entry "a.txt" with the content "hi" takes 4 + 26 + 5 + 2 = 37
    // bytes, so the next one begins at 37.
    offset += 4 + common.length + name.length + data.length
  }
  const count = Object.keys(entries).length
  const directory = Buffer.concat(centrals)
  const end = Buffer.alloc(18)
  // The count appears twice, for this disk and for the whole archive. More than 65535 entries make
  // the write throw.
  end.writeUInt16LE(count, 4)
  end.writeUInt16LE(count, 6)
  end.writeUInt32LE(directory.length, 8)
  // After the loop the offset is the length of all local parts, which is where the directory
  // begins.
  end.writeUInt32LE(offset, 12)
  return Buffer.concat([...locals, directory, signature(END_SIGNATURE), end])
}

function signature(value: number): Buffer {
  const bytes = Buffer.alloc(4)
  bytes.writeUInt32LE(value)
  return bytes
}
