/** Reads the files in which mods describe themselves, as tolerantly as the mod loaders do. */
import json5 from 'json5'
import { parse as parseTomlDocument } from 'smol-toml'
import { isPlainObject } from '../../util/objects.js'

/** The closing quote or comment mark may be missing, so that a broken text isn't searched again and again. */
const STRING_OR_COMMENT = /"[^"\\]*(?:\\(?:.|$)[^"\\]*)*(?:"|$)|\/\/[^\n]*|\/\*.*?(?:\*\/|$)/gs

/** Far deeper than any real description. Parsers need seconds for a text of nothing but brackets. */
const MAX_DEPTH = 100

/**
 * Also allows comments, names without quotes, trailing commas, and line breaks inside texts. Undefined if it
 * can't be read.
 */
export function parseLenientJson(data: Buffer): unknown {
  const text = decode(data)
  if (isTooDeep(text)) return undefined
  try {
    return JSON.parse(text)
  } catch {
    // Tolerant parsing is slower, and rarely needed.
  }
  try {
    // The parser prints a warning for each of these separators, which takes longer than everything else.
    const plain = text.replace(/[\u2028\u2029]/g, ' ')
    return json5.parse(plain.replace(STRING_OR_COMMENT, escapeLineBreaks))
  } catch {
    return undefined
  }
}

/** Undefined if it can't be read. */
export function parseToml(data: Buffer): Record<string, unknown> | undefined {
  try {
    const document: unknown = parseTomlDocument(decode(data))
    return isPlainObject(document) ? document : undefined
  } catch {
    return undefined
  }
}

/** A value from the main section of a jar's manifest. Long lines continue after a line break and a space. */
export function manifestValue(data: Buffer, name: string): string | undefined {
  const [main = ''] = decode(data).replace(/\r\n?/g, '\n').replace(/\n /g, '').split('\n\n', 1)
  const start = `${name.toLowerCase()}:`
  const line = main.split('\n').find(line => line.toLowerCase().startsWith(start))
  return line?.slice(start.length).trim()
}

function decode(data: Buffer): string {
  return data.toString('utf8').replace(/^\uFEFF/, '')
}

function isTooDeep(text: string): boolean {
  let depth = 0
  for (const [bracket] of text.matchAll(/[[\]{}]/g)) {
    if (bracket === '[' || bracket === '{') depth += 1
    else if (depth > 0) depth -= 1
    if (depth > MAX_DEPTH) return true
  }
  return false
}

function escapeLineBreaks(part: string): string {
  return part.startsWith('"') ? part.replace(/\\?\r?\n/g, '\\n') : part
}
