/** Recognises files by their content, whatever their names say. */
import { ZipArchive } from '../../../util/zip.js'

export interface FileKind {
  id: string
  label: string
}

export interface ZipListing {
  name: string
  size: number
}

/** What the name of an entry claims to be, and the kinds of content that fit. */
export interface ClaimedType {
  re: RegExp
  ids: readonly string[]
  label: string
}

export const FILE_TYPES: readonly ClaimedType[] = [
  { re: /\.(png|jpg|jpeg|gif|webp|bmp|ico)$/i, ids: ['png', 'jpeg', 'riff'], label: 'picture' },
  { re: /\.(ogg|wav|mp3|m4a)$/i, ids: ['id3', 'ogg', 'riff'], label: 'sound' },
  { re: /\.(ttf|otf|fnt)$/i, ids: ['font'], label: 'font' },
  { re: /\.(json|toml|yml|yaml|txt|cfg|ini|properties|md|xml|html|mf|list)$/i, ids: ['text'], label: 'text' },
]

/** Entries that are read as text. */
export const TEXT_ENTRY =
  /\.(json|txt|properties|cfg|ini|yml|yaml|toml|xml|md|mf|list|conf|log|html|htm|sh|bat|cmd|ps1|vbs|js|env)$/i

interface FileSignature extends FileKind {
  bytes: readonly number[]
}

/** The first bytes of programs and archives. */
const PROGRAMS: readonly FileSignature[] = [
  { id: 'zip', bytes: [0x50, 0x4b, 0x03, 0x04], label: 'ZIP or jar archive' },
  { id: 'pe', bytes: [0x4d, 0x5a], label: 'Windows program' },
  { id: 'elf', bytes: [0x7f, 0x45, 0x4c, 0x46], label: 'Linux program' },
  { id: 'macho', bytes: [0xcf, 0xfa, 0xed, 0xfe], label: 'macOS program' },
  { id: 'classfile', bytes: [0xca, 0xfe, 0xba, 0xbe], label: 'Java class' },
]

const HARMLESS: readonly FileSignature[] = [
  { id: 'png', bytes: [0x89, 0x50, 0x4e, 0x47], label: 'PNG picture' },
  { id: 'jpeg', bytes: [0xff, 0xd8], label: 'JPEG picture' },
  { id: 'id3', bytes: [0x49, 0x44, 0x33], label: 'MP3 sound' },
  { id: 'ogg', bytes: [0x4f, 0x67, 0x67, 0x53], label: 'Ogg sound' },
  { id: 'riff', bytes: [0x52, 0x49, 0x46, 0x46], label: 'WebP picture or WAV sound' },
  { id: 'png', bytes: [0x47, 0x49, 0x46, 0x38], label: 'GIF picture' },
  { id: 'png', bytes: [0x42, 0x4d], label: 'BMP picture' },
  { id: 'png', bytes: [0x00, 0x00, 0x01, 0x00], label: 'icon' },
  { id: 'png', bytes: [0x49, 0x49, 0x2a, 0x00], label: 'TIFF picture' },
  { id: 'png', bytes: [0x4d, 0x4d, 0x00, 0x2a], label: 'TIFF picture' },
  { id: 'id3', bytes: [0xff, 0xfb], label: 'MP3 sound' },
  { id: 'id3', bytes: [0xff, 0xf3], label: 'MP3 sound' },
  { id: 'id3', bytes: [0x66, 0x4c, 0x61, 0x43], label: 'FLAC sound' },
  { id: 'font', bytes: [0x4f, 0x54, 0x54, 0x4f], label: 'font' },
  { id: 'font', bytes: [0x74, 0x74, 0x63, 0x66], label: 'font' },
  { id: 'font', bytes: [0x00, 0x01], label: 'font' },
]
/** Libraries for several processors begin like Java classes, but have a small number in place of the version. */
const UNIVERSAL: FileKind = { id: 'macho', label: 'macOS program' }
const FIRST_CLASS_VERSION = 45
const SIGNATURES = [...PROGRAMS, ...HARMLESS]
const TEXT: FileKind = { id: 'text', label: 'plain text' }
const SAMPLE_BYTES = 512
const TEXT_SHARE = 0.95
/** The end record of every archive, and how far from the end of the file it may be. */
const END_SIGNATURE = Buffer.from('PK\x05\x06', 'latin1')
const MAX_TAIL_BYTES = 66_000

/** Null if the first bytes match no known kind. */
export function magicOf(bytes: Buffer): FileKind | null {
  if (!Buffer.isBuffer(bytes) || bytes.length < 4) return null
  const kind = SIGNATURES.find(row => row.bytes.every((byte, place) => bytes[place] === byte))
  if (kind?.id === 'classfile' && bytes.length > 7 && bytes.readUInt16BE(6) < FIRST_CLASS_VERSION)
    return UNIVERSAL
  if (kind) return kind
  const sample = bytes.subarray(0, SAMPLE_BYTES)
  let printable = 0
  for (const byte of sample) {
    if ((byte >= 32 && byte <= 126) || byte === 9 || byte === 10 || byte === 13) printable += 1
  }
  return printable / sample.length > TEXT_SHARE ? TEXT : null
}

/** Whether files of this kind can be run, or may contain programs. */
export function isProgram({ id }: FileKind): boolean {
  return PROGRAMS.some(row => row.id === id)
}

/** The entries of an archive in memory; null if it isn't one. */
export function listZipBuffer(bytes: Buffer): ZipListing[] | null {
  return archiveIn(bytes)?.entryList.map(({ name, uncompressedSize: size }) => ({ name, size })) ?? null
}

/** Also finds an archive behind other content, as Java does. */
export function archiveIn(bytes: Buffer): ZipArchive | undefined {
  // A quick test first: most files don't contain these bytes.
  if (!Buffer.isBuffer(bytes) || !bytes.subarray(-MAX_TAIL_BYTES).includes(END_SIGNATURE)) return undefined
  try {
    return ZipArchive.inside(bytes)
  } catch {
    return undefined
  }
}
