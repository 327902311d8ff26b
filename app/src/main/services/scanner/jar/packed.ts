/** Finds code that is packed or encoded, so that it doesn't look like code. */
import { constants, gunzipSync } from 'node:zlib'
import { isProgram, magicOf } from './file-kinds.js'

/** Enough to recognise the content. */
const SAMPLE_BYTES = 256
const MIN_CODED = 64
const MAX_CODED_BYTES = 64 * 1024 * 1024
const GZIP = 0x1f
/** The beginning of a class, an archive or a packed file in Base64, mostly with line breaks. */
const CODED = /(?<![A-Za-z0-9+/])(?:yv66vg|UEsDB|H4sI)(?:[A-Za-z0-9+/]|\\?[\r\n]|\\n)*={0,2}/g
const BEGINNINGS = ['yv66vg', 'UEsDB', 'H4sI']
/** The first bytes of a class, an archive and a Windows program. */
const PROGRAMS = [
  [0xca, 0xfe, 0xba, 0xbe],
  [0x50, 0x4b, 0x03, 0x04],
  [0x4d, 0x5a, 0x90, 0x00],
]

/** Unpacks a file if it contains a program. The game's own files are packed like this, too. */
export function unpacked(data: Buffer, maxBytes: number): Buffer | undefined {
  if (data[0] !== GZIP || data[1] !== 0x8b) return undefined
  try {
    const start = gunzipSync(data.subarray(0, SAMPLE_BYTES), { finishFlush: constants.Z_SYNC_FLUSH })
    const kind = magicOf(start)
    return kind && isProgram(kind) ? gunzipSync(data, { maxOutputLength: maxBytes }) : undefined
  } catch {
    return undefined
  }
}

/** Restores a program in which every byte was changed with the same key. */
export function unlocked(data: Buffer): Buffer | undefined {
  for (const program of PROGRAMS) {
    const key = (data[0] ?? 0) ^ (program[0] ?? 0)
    if (key !== 0 && program.every((byte, place) => ((data[place] ?? 0) ^ key) === byte)) {
      return Buffer.from(data.map(byte => byte ^ key))
    }
  }
  return undefined
}

/** Finds programs that are encoded in a text. */
export function codedIn(text: string): Buffer[] {
  if (text.length < MIN_CODED || !BEGINNINGS.some(beginning => text.includes(beginning))) return []
  return [...text.matchAll(CODED)].flatMap(([coded]) => {
    if (coded.length < MIN_CODED) return []
    const data = Buffer.from(coded.replace(/\\n|[^A-Za-z0-9+/=]/g, ''), 'base64')
    return data[0] === GZIP && !unpacked(data, MAX_CODED_BYTES) ? [] : data
  })
}
