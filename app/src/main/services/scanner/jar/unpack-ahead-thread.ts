/** The second thread of a large jar's scan. */
import { workerData } from 'node:worker_threads'
import { ZipArchive } from '../../../util/zip.js'
import { type AheadWork, isUnpackedAhead } from './unpack-ahead.js'

const { archive: bytes, contents, starts, ends, reached }: AheadWork = workerData
const archive = ZipArchive.inside(Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length))
let end = 0

for (const [place, entry] of archive.entryList.entries()) {
  if (place <= Atomics.load(reached, 0) || !isUnpackedAhead(entry)) continue
  try {
    const data = archive.read(entry, contents.length - end)
    contents.set(data, end)
    starts[place] = end
    end += data.length
    Atomics.store(ends, place, end)
  } catch {
    // The scanner tries it again, and notes what is wrong with it.
  }
}
