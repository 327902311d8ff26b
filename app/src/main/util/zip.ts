/**
 * Reads ZIP archives, most of them mods and libraries. Java runs what is in them, so this reader finds the
 * same directory and entries as Java does, even in archives that are built to hide something.
 */
import { isUtf8 } from 'node:buffer'
import { closeSync, existsSync, fstatSync, openSync, readSync } from 'node:fs'
import { posix, resolve, sep } from 'node:path'
import { promisify } from 'node:util'
import { inflateRaw, inflateRawSync } from 'node:zlib'
import { lackOfRoom, makeFolder, writeWhole } from './files.js'
import { isHeld, whenReleased } from './held.js'

export interface ZipEntry {
  /** With forward slashes and without a leading `./`. */
  readonly name: string
  readonly method: number
  /** As recorded in the archive; never checked against the data. */
  readonly crc32: number
  readonly compressedSize: number
  readonly uncompressedSize: number
  /** Position of the entry's own header in the file. */
  readonly headerOffset: number
  readonly flags: number
  /** False for any entry that has data, whatever its name and attributes say. */
  readonly isDirectory: boolean
}

export interface ExtractOptions {
  /** Only entries for which this returns true are unpacked. */
  filter?: (name: string) => boolean
  /** `index` counts from 1. */
  onProgress?: (index: number, total: number, name: string) => void
  /** If false, existing files are kept. */
  overwrite?: boolean
  /** Limit for the declared sizes of all unpacked entries together. */
  maxTotalBytes?: number
}

export class ZipError extends Error {
  override readonly name = 'ZipError'
}

/** The file has no directory at its end: it isn't an archive, or is still being written. */
export class NoArchiveError extends ZipError {}

const END_SIGNATURE = 0x06054b50
const END_BYTES = 22
const LOCATOR_SIGNATURE = 0x07064b50
const LOCATOR_BYTES = 20
const END64_SIGNATURE = 0x06064b50
const END64_BYTES = 56
const CENTRAL_SIGNATURE = 0x02014b50
const CENTRAL_BYTES = 46
const LOCAL_SIGNATURE = 0x04034b50
const LOCAL_BYTES = 30
/** Enough for the longest comment after an end record. */
const TAIL_BYTES = 66_000
const FULL_16 = 0xffff
const FULL_32 = 0xffffffff
const ZIP64_BLOCK = 0x0001
const UTF8_NAME = 0x0800
const STORED = 0
const DEFLATED = 8
/** An empty file takes this much when it is deflated. Some tools write that for every folder. */
const EMPTY_DEFLATE_BYTES = 2
const MIN_INFLATE_BYTES = 1024
const MAX_CHUNK_BYTES = 1024 ** 2
const NOT_ASCII = /[\u0080-\u00ff]/

/** Far above any real mod or game archive. Reading more would block the launcher. */
const MAX_ENTRIES = 250_000
const MAX_DIRECTORY_BYTES = 32 * 1024 * 1024
const MAX_ENTRY_BYTES = 1024 ** 3
const MAX_EXTRACT_BYTES = 8 * 1024 ** 3

const inflateAsync = promisify(inflateRaw)

/** An open file, or an archive in memory. */
type Source = number | Buffer

export class ZipArchive {
  /** In the order of the archive's directory, including repeated names. */
  readonly entryList: readonly ZipEntry[]
  readonly #source: Source
  readonly #size: number
  readonly #renamed: ReadonlySet<ZipEntry>
  /** Built for the first look-up, because many archives are only listed. */
  #index: ReadonlyMap<string, ZipEntry> | undefined
  #closed = false

  private constructor(source: Source) {
    this.#source = source
    this.#size = typeof source === 'number' ? fstatSync(source).size : source.length
    const { entries, renamed } = readCentralDirectory(source, this.#size)
    this.entryList = entries
    this.#renamed = renamed
  }

  static open(path: string): ZipArchive {
    const fd = openSync(path, 'r')
    try {
      return new ZipArchive(fd)
    } catch (error) {
      closeSync(fd)
      throw error
    }
  }

  /** Opens an archive that is inside another one. */
  static inside(data: Buffer): ZipArchive {
    return new ZipArchive(data)
  }

  has(name: string): boolean {
    return this.get(name) !== undefined
  }

  /** The last entry with that name, which is also the one that Java uses. */
  get(name: string): ZipEntry | undefined {
    this.#index ??= indexOf(this.entryList, this.#renamed)
    return this.#index.get(normalizeEntryName(name))
  }

  names(): string[] {
    return this.entryList.map(entry => entry.name)
  }

  fileNames(): string[] {
    return this.entryList.filter(entry => !entry.isDirectory).map(entry => entry.name)
  }

  /** The names of all files that end like this, ignoring case. */
  withSuffix(suffix: string): string[] {
    const ending = suffix.toLowerCase()
    return this.fileNames().filter(name => name.toLowerCase().endsWith(ending))
  }

  /**
   * The contents of an entry, given by name or from the list. If its recorded size, packed or unpacked, is
   * above `maxBytes`, nothing is read and an error is thrown.
   */
  read(which: string | ZipEntry, maxBytes = MAX_ENTRY_BYTES): Buffer {
    const entry = this.#find(which)
    const data = this.#packed(entry, maxBytes)
    if (entry.isDirectory || entry.method === STORED) return data
    try {
      return inflateRawSync(data, inflateOptions(entry))
    } catch (cause) {
      throw damaged(entry, cause)
    }
  }

  /** Like `read`, but unpacks outside the main thread. */
  async readAsync(which: string | ZipEntry, maxBytes = MAX_ENTRY_BYTES): Promise<Buffer> {
    const entry = this.#find(which)
    const data = this.#packed(entry, maxBytes)
    if (entry.isDirectory || entry.method === STORED) return data
    try {
      return await inflateAsync(data, inflateOptions(entry))
    } catch (cause) {
      throw damaged(entry, cause)
    }
  }

  readJson(which: string | ZipEntry, maxBytes = MAX_ENTRY_BYTES): unknown {
    return JSON.parse(this.read(which, maxBytes).toString('utf8'))
  }

  /** Closes the file. The list of entries stays, but they can't be read any more. */
  close(): void {
    if (this.#closed) return
    this.#closed = true
    if (typeof this.#source !== 'number') return
    try {
      closeSync(this.#source)
    } catch {
      // Closing can't lose anything, because nothing was written.
    }
  }

  #find(which: string | ZipEntry): ZipEntry {
    if (this.#closed) throw new ZipError('The archive is closed already.')
    const entry = typeof which === 'string' ? this.get(which) : which
    if (!entry) throw new ZipError(`The archive has no entry "${which}".`)
    return entry
  }

  #packed(entry: ZipEntry, maxBytes: number): Buffer {
    const { name, method, compressedSize, uncompressedSize, headerOffset } = entry
    if (entry.isDirectory) return Buffer.alloc(0)
    if (Math.max(compressedSize, uncompressedSize) > maxBytes) {
      throw new ZipError(`The entry "${name}" is too large to be read.`)
    }
    if (method !== STORED && method !== DEFLATED) {
      throw new ZipError(`The entry "${name}" is packed with method ${method}, which can’t be read.`)
    }
    const header = readAt(this.#source, headerOffset, LOCAL_BYTES, this.#size)
    if (header?.readUInt32LE() !== LOCAL_SIGNATURE) {
      throw new ZipError(`The entry "${name}" is not where the archive says.`)
    }
    const start = headerOffset + LOCAL_BYTES + header.readUInt16LE(26) + header.readUInt16LE(28)
    const data = readAt(this.#source, start, compressedSize, this.#size)
    if (!data) throw new ZipError(`The entry "${name}" is cut short.`)
    return data
  }
}

/**
 * Unpacks an archive into a folder and returns the files that were written. Skips entries that would end up
 * outside the folder. Each file appears whole or not at all.
 */
export async function extractZip(
  path: string,
  destination: string,
  { filter, onProgress, overwrite = true, maxTotalBytes = MAX_EXTRACT_BYTES }: ExtractOptions = {},
): Promise<string[]> {
  const archive = await whenReleased(() => ZipArchive.open(path))
  try {
    const kept = archive.fileNames().filter(name => !filter || filter(name))
    const total = kept.reduce((sum, name) => sum + (archive.get(name)?.uncompressedSize ?? 0), 0)
    if (total > maxTotalBytes) throw new ZipError('The archive is too large to be unpacked.')

    const root = resolve(destination)
    const inside = root.endsWith(sep) ? root : root + sep
    const written: string[] = []
    makeFolder(root)
    const lack = await lackOfRoom(root, total)
    if (lack) throw lack
    for (const [index, name] of kept.entries()) {
      const target = resolve(root, name)
      if (isUnsafeEntry(name) || !target.startsWith(inside)) continue
      if (!overwrite && existsSync(target)) continue
      await writeWhole(target, await archive.readAsync(name))
      written.push(target)
      onProgress?.(index + 1, kept.length, name)
    }
    return written
  } finally {
    archive.close()
  }
}

/** The contents of one entry, or undefined if the archive has no such entry. */
export function readZipEntry(path: string, name: string, maxBytes?: number): Buffer | undefined {
  const archive = ZipArchive.open(path)
  try {
    return archive.has(name) ? archive.read(name, maxBytes) : undefined
  } finally {
    archive.close()
  }
}

/**
 * Whether a file has the structure of an archive. Its entries may still be damaged. One that another program
 * holds counts as an archive, because nothing speaks against it.
 */
export function isArchive(path: string): boolean {
  try {
    ZipArchive.open(path).close()
    return true
  } catch (error) {
    return isHeld(error)
  }
}

/** Whether a name must not be written below a folder. A colon means a drive or a hidden stream. */
export function isUnsafeEntry(name: string): boolean {
  const path = name.replaceAll('\\', '/')
  return path.startsWith('/') || /[:\0]/.test(path) || posix.normalize(path).startsWith('..')
}

/**
 * A class without large numbers, because an archive has tens of thousands of entries: any number above 31
 * bits would take up an object.
 */
class Entry implements ZipEntry {
  name = ''
  method = 0
  signedCrc = 0
  compressedSize = 0
  uncompressedSize = 0
  headerOffset = 0
  flags = 0
  isDirectory = false

  get crc32(): number {
    return this.signedCrc >>> 0
  }
}

interface Directory {
  entries: ZipEntry[]
  /** Entries whose name in the archive differs slightly from the one in the list. */
  renamed: Set<ZipEntry>
}

interface DirectoryPlace {
  start: number
  size: number
  /** Bytes before the archive itself. All recorded offsets start after them. */
  shift: number
}

function readCentralDirectory(source: Source, fileSize: number): Directory {
  const { start, size, shift } = findDirectory(source, fileSize)
  if (size > MAX_DIRECTORY_BYTES) throw new ZipError('The archive holds too many entries.')
  const data = readAt(source, start, size, fileSize)
  if (!data) throw new ZipError('The directory of the archive is cut short.')

  // Cutting names out of one long text and reading numbers through a view is twice as fast as the buffer's
  // own methods.
  const text = data.toString('latin1')
  const view = new DataView(data.buffer, data.byteOffset, size)
  const entries: ZipEntry[] = []
  const renamed = new Set<ZipEntry>()
  // The recorded count isn't used, because Java also reads to the end of the directory.
  for (let position = 0; position < size; ) {
    if (position + CENTRAL_BYTES > size || view.getUint32(position, true) !== CENTRAL_SIGNATURE) {
      throw new ZipError('The directory of the archive is damaged.')
    }
    const nameStart = position + CENTRAL_BYTES
    const nameEnd = nameStart + view.getUint16(position + 28, true)
    const extraEnd = nameEnd + view.getUint16(position + 30, true)
    const next = extraEnd + view.getUint16(position + 32, true)
    if (next > size) throw new ZipError('The directory of the archive is damaged.')
    if (entries.length === MAX_ENTRIES) throw new ZipError('The archive holds too many entries.')

    const flags = view.getUint16(position + 8, true)
    const method = view.getUint16(position + 10, true)
    const plainName = text.slice(nameStart, nameEnd)
    const storedName = NOT_ASCII.test(plainName)
      ? decodeName(data.subarray(nameStart, nameEnd), flags)
      : plainName
    let uncompressedSize = view.getUint32(position + 24, true)
    let compressedSize = view.getUint32(position + 20, true)
    let headerOffset = view.getUint32(position + 42, true)
    if (uncompressedSize === FULL_32 || compressedSize === FULL_32 || headerOffset === FULL_32) {
      const long = longValues(data.subarray(nameEnd, extraEnd))
      if (uncompressedSize === FULL_32) uncompressedSize = long()
      if (compressedSize === FULL_32) compressedSize = long()
      if (headerOffset === FULL_32) headerOffset = long()
    }

    const hasData = uncompressedSize > 0 || compressedSize > (method === DEFLATED ? EMPTY_DEFLATE_BYTES : 0)
    const folderAttribute = ((view.getUint32(position + 38, true) >>> 16) & 0xf000) === 0x4000
    let name = normalizeEntryName(storedName)
    // Java finds the class `Some.class/` when it looks for `Some.class`.
    if (hasData && name.endsWith('/')) name = withoutEndingSlashes(name)
    const entry = new Entry()
    entry.name = name
    entry.method = method
    entry.signedCrc = view.getInt32(position + 16, true)
    entry.compressedSize = compressedSize
    entry.uncompressedSize = uncompressedSize
    entry.headerOffset = headerOffset + shift
    entry.flags = flags
    entry.isDirectory = !hasData && (folderAttribute || name.endsWith('/'))
    entries.push(entry)
    if (name !== storedName) renamed.add(entry)
    position = next
  }
  return { entries, renamed }
}

/**
 * Looks up names as Java would: an entry whose name had to be tidied never replaces one that has the name
 * already.
 */
function indexOf(entries: readonly ZipEntry[], renamed: ReadonlySet<ZipEntry>): Map<string, ZipEntry> {
  const index = new Map<string, ZipEntry>()
  for (const entry of renamed) index.set(entry.name, entry)
  for (const entry of entries) if (!renamed.has(entry)) index.set(entry.name, entry)
  return index
}

/**
 * Searches backwards for an end record with its directory right before it. If anything but the comment
 * follows the record, the first entry must be in its place, too.
 */
function findDirectory(source: Source, fileSize: number): DirectoryPlace {
  const tailStart = Math.max(0, fileSize - TAIL_BYTES)
  const tail = readAt(source, tailStart, fileSize - tailStart, fileSize)
  if (!tail || tail.length < END_BYTES) throw new NoArchiveError('This file is no ZIP archive.')
  const signatureAt = (position: number): number | undefined =>
    readAt(source, position, 4, fileSize)?.readUInt32LE()

  for (let i = tail.length - END_BYTES; i >= 0; i -= 1) {
    if (tail[i] !== 0x50 || tail.readUInt32LE(i) !== END_SIGNATURE) continue
    const place = placeOf(source, fileSize, tail.subarray(i, i + END_BYTES), tailStart + i)
    if (place.start < 0 || place.shift < 0) continue
    const commentFits = i + END_BYTES + tail.readUInt16LE(i + 20) === tail.length
    if (place.size === 0 && commentFits) return place
    if (signatureAt(place.start) !== CENTRAL_SIGNATURE) continue
    if (commentFits || signatureAt(place.shift) === LOCAL_SIGNATURE) return place
  }
  throw new NoArchiveError('This file is no ZIP archive, or its end is missing.')
}

function placeOf(source: Source, fileSize: number, end: Buffer, endPosition: number): DirectoryPlace {
  const count = end.readUInt16LE(10)
  const size = end.readUInt32LE(12)
  const offset = end.readUInt32LE(16)
  const short = { start: endPosition - size, size, shift: endPosition - size - offset }

  const locator = readAt(source, endPosition - LOCATOR_BYTES, LOCATOR_BYTES, fileSize)
  if (locator?.readUInt32LE() !== LOCATOR_SIGNATURE) return short
  const end64Position = Number(locator.readBigUInt64LE(8))
  const end64 = readAt(source, end64Position, END64_BYTES, fileSize)
  if (end64?.readUInt32LE() !== END64_SIGNATURE) return short
  const count64 = Number(end64.readBigUInt64LE(32))
  const size64 = Number(end64.readBigUInt64LE(40))
  const offset64 = Number(end64.readBigUInt64LE(48))
  // The 64-bit record counts only if the short one agrees with it or leaves the value to it.
  const agrees =
    (count === FULL_16 || count === count64) &&
    (size === FULL_32 || size === size64) &&
    (offset === FULL_32 || offset === offset64)
  if (!agrees) return short
  return { start: end64Position - size64, size: size64, shift: end64Position - size64 - offset64 }
}

/**
 * Returns the 64-bit values of an entry's extra field one after the other, one for each 32-bit field that is
 * full.
 */
function longValues(extra: Buffer): () => number {
  const block = findExtraField(extra, ZIP64_BLOCK)
  let position = 0
  return () => {
    if (!block) return FULL_32
    if (position + 8 > block.length) throw new ZipError('The directory of the archive is damaged.')
    position += 8
    return Number(block.readBigUInt64LE(position - 8))
  }
}

function findExtraField(extra: Buffer, id: number): Buffer | undefined {
  for (let position = 0; position + 4 <= extra.length; ) {
    const end = position + 4 + extra.readUInt16LE(position + 2)
    if (extra.readUInt16LE(position) === id) return extra.subarray(position + 4, end)
    position = end
  }
  return undefined
}

/** Done without a regular expression, which would take time that grows with the square of the slashes. */
function withoutEndingSlashes(name: string): string {
  let end = name.length
  while (name[end - 1] === '/') end -= 1
  return name.slice(0, end)
}

function normalizeEntryName(name: string): string {
  const path = name.includes('\\') ? name.replaceAll('\\', '/') : name
  return path.startsWith('./') ? path.slice(2) : path
}

/** Old archives write names in code page 437: ASCII, and these characters. */
const UPPER_HALF =
  'ÇüéâäàåçêëèïîìÄÅÉæÆôöòûùÿÖÜ¢£¥₧ƒáíóúñÑªº¿⌐¬½¼¡«»░▒▓│┤╡╢╖╕╣║╗╝╜╛┐└┴┬├─┼╞╟╚╔╩╦╠═╬╧╨╤╥╙╘╒╓╫╪┘┌█▄▌▐▀αßΓπΣσµτΦΘΩδ∞φε∩≡±≥≤⌠⌡÷≈°∙·√ⁿ²■\u00a0'
const CODE_PAGE_437 = Uint16Array.from({ length: 0x100 }, (_, byte) =>
  byte < 0x80 ? byte : UPPER_HALF.charCodeAt(byte - 0x80),
)

/** Java reads every name as UTF-8. A name that isn't UTF-8 and doesn't claim to be comes from an old tool. */
function decodeName(bytes: Buffer, flags: number): string {
  if (flags & UTF8_NAME || isUtf8(bytes)) return bytes.toString('utf8')
  const units = new Uint16Array(bytes.length)
  for (let i = 0; i < bytes.length; i += 1) units[i] = CODE_PAGE_437[bytes[i] ?? 0] ?? 0
  return Buffer.from(units.buffer).toString('utf16le')
}

/** Exactly `length` bytes, or undefined if the file is too short. */
function readAt(source: Source, position: number, length: number, fileSize: number): Buffer | undefined {
  if (position < 0 || position + length > fileSize) return undefined
  if (typeof source !== 'number') return source.subarray(position, position + length)
  const data = Buffer.allocUnsafe(length)
  let done = 0
  while (done < length) {
    const count = readSync(source, data, done, length - done, position + done)
    if (count === 0) return undefined
    done += count
  }
  return data
}

/**
 * Limits the output to the declared size, so that a false one can't fill the memory. Buffers one byte longer
 * than the contents return them in one piece, and small entries don't take 16 KB each.
 */
function inflateOptions({ uncompressedSize }: ZipEntry): { maxOutputLength: number; chunkSize: number } {
  const maxOutputLength = Math.max(uncompressedSize, MIN_INFLATE_BYTES)
  return { maxOutputLength, chunkSize: Math.min(maxOutputLength + 1, MAX_CHUNK_BYTES) }
}

function damaged({ name }: ZipEntry, cause: unknown): ZipError {
  return new ZipError(`The entry "${name}" is damaged or larger than the archive says.`, { cause })
}
