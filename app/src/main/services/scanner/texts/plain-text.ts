/** Prepares the texts of a jar for the rules. */

const MIN_TEXT_LENGTH = 4
export const MAX_TEXT_LENGTH = 4000
/** The pieces of a long text overlap by this much, so that no address is cut in two. */
const OVERLAP = 250
const MIN_PRINTABLE = 6
const MAX_PRINTABLE = 4000
const MIN_ENCODED_RUN = 256
/** Has a 1 for each character that Base64 uses. */
const ENCODED = Uint8Array.from({ length: 128 }, (_, code) =>
  /[A-Za-z0-9+/]/.test(String.fromCharCode(code)) ? 1 : 0,
)
const BASE64 = /^[A-Za-z0-9+/_-]{8,4000}={0,2}$/

/** Finds runs of readable characters in any kind of data. */
export function printableStrings(data: Buffer): string[] {
  const found: string[] = []
  let start = 0
  for (let at = 0; at <= data.length && found.length <= MAX_PRINTABLE; at += 1) {
    const byte = data[at] ?? 0
    if ((byte >= 32 && byte <= 126) || byte === 9) continue
    if (at - start >= MIN_PRINTABLE) found.push(data.toString('latin1', start, at))
    start = at + 1
  }
  return found
}

/** Cuts a long text into pieces. If it were skipped instead, malware could hide in it. */
export function piecesOf(value: string): string[] {
  const text = value.trim()
  if (text.length < MIN_TEXT_LENGTH) return []
  if (text.length <= MAX_TEXT_LENGTH) return [text]
  const pieces: string[] = []
  for (let at = 0; at + OVERLAP < text.length; at += MAX_TEXT_LENGTH - OVERLAP) {
    pieces.push(text.slice(at, at + MAX_TEXT_LENGTH))
  }
  return pieces
}

/** Decodes a Base64 text, if the result is readable. */
export function decoded(text: string): string | undefined {
  if (!BASE64.test(text)) return undefined
  const plain = Buffer.from(text, 'base64').toString('latin1')
  return /^[\x20-\x7e]+$/.test(plain) ? plain : undefined
}

/** Length of the longest part that could be Base64 or hexadecimal; 0 if none is long enough to matter. */
export function longestEncodedRun(text: string): number {
  if (text.length < MIN_ENCODED_RUN) return 0
  let longest = 0
  let start = 0
  for (let at = 0; at <= text.length; at += 1) {
    if (ENCODED[text.charCodeAt(at)]) continue
    longest = Math.max(longest, at - start)
    start = at + 1
  }
  return longest >= MIN_ENCODED_RUN ? longest : 0
}
