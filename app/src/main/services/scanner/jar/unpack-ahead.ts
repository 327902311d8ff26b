/**
 * Unpacks the classes of a large jar in a second thread, while the scanner still reads those before them. It
 * never waits for that thread: whatever isn't ready, it unpacks itself.
 */
import { Worker } from 'node:worker_threads'
import type { ZipArchive, ZipEntry } from '../../../util/zip.js'

/** Below this, starting the thread takes longer than it saves. */
const MIN_ARCHIVE_BYTES = 8 * 1024 ** 2
/** The rest of the classes is unpacked by the scanner itself. */
const MAX_SHARED_BYTES = 256 * 1024 ** 2
/** Larger classes are rare, and may be above the scanner's limits. */
const MAX_CLASS_BYTES = 1024 ** 2

/** Memory that both threads use. All numbers belong to the entry at the same place in the archive's list. */
export interface AheadWork {
  archive: Uint8Array
  contents: Uint8Array
  /** Where an entry's contents start. */
  starts: Int32Array
  /** Where they end. Written last; 0 until the entry is ready. */
  ends: Int32Array
  /** A single number: the place that the scanner has reached. */
  reached: Int32Array
}

export const isUnpackedAhead = ({ name, compressedSize, uncompressedSize }: ZipEntry): boolean =>
  name.endsWith('.class') && Math.max(compressedSize, uncompressedSize) <= MAX_CLASS_BYTES

export class UnpackAhead {
  readonly #archive: ZipArchive
  readonly #work: AheadWork
  readonly #thread: Worker

  /**
   * `data` is what the archive was opened from. Returns undefined if it is too small for a second thread, or if there
   * is no memory for one.
   */
  static start(archive: ZipArchive, data: Buffer): UnpackAhead | undefined {
    if (data.length < MIN_ARCHIVE_BYTES) return undefined
    try {
      return new UnpackAhead(archive, data)
    } catch {
      return undefined
    }
  }

  private constructor(archive: ZipArchive, data: Buffer) {
    const classes = archive.entryList.filter(isUnpackedAhead)
    const size = classes.reduce((sum, { uncompressedSize }) => sum + uncompressedSize, 0)
    const count = archive.entryList.length
    const numbers = (length: number) => new Int32Array(new SharedArrayBuffer(4 * length))
    this.#archive = archive
    this.#work = {
      archive: data,
      contents: new Uint8Array(new SharedArrayBuffer(Math.min(size, MAX_SHARED_BYTES))),
      starts: numbers(count),
      ends: numbers(count),
      reached: numbers(1),
    }
    this.#thread = new Worker(new URL('./unpack-ahead-thread.js', import.meta.url), {
      workerData: this.#work,
    })
    // Without it, the scan is merely slower.
    this.#thread.on('error', () => undefined)
  }

  get entryList(): readonly ZipEntry[] {
    return this.#archive.entryList
  }

  /** Like the archive's own `read`, for entries in the order of their list. */
  read(entry: ZipEntry, maxBytes: number): Buffer {
    const { contents, starts, ends, reached } = this.#work
    const place = this.entryList.indexOf(entry, reached[0])
    Atomics.store(reached, 0, place)
    const end = Atomics.load(ends, place)
    if (end === 0) return this.#archive.read(entry, maxBytes)
    const start = starts[place] ?? 0
    return Buffer.from(contents.buffer, start, end - start)
  }

  stop(): void {
    void this.#thread.terminate()
  }
}
