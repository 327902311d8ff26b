/** Reads the documents that mods describe themselves with, as leniently as the mod loaders do. */
import json5 from 'json5'
import { parse as parseTomlDocument } from 'smol-toml'
import { isPlainObject } from '../../util/objects.js'

/** Both may lack their end, so that none of them is searched for twice. */
const STRING_OR_COMMENT = /"[^"\\]*(?:\\(?:.|$)[^"\\]*)*(?:"|$)|\/\/[^\n]*|\/\*.*?(?:\*\/|$)/gs

/** Far deeper than any description. A text of nothing but brackets takes the parsers seconds. */
const MAX_DEPTH = 100

/** Also with comments, bare names, a comma too many and line breaks inside texts. Undefined when unreadable. */
export function parseLenientJson(data: Buffer): unknown {
  const text = decode(data)
  if (isTooDeep(text)) return undefined
  try {
    return JSON.parse(text)
  } catch {
    // Rare, and slower.
  }
  try {
    // The parser warns of each of these separators on the terminal, which takes longer than all the rest.
    const plain = text.replace(/[\u2028\u2029]/g, ' ')
    return json5.parse(plain.replace(STRING_OR_COMMENT, escapeLineBreaks))
  } catch {
    return undefined
  }
}

/** Undefined when unreadable. */
export function parseToml(data: Buffer): Record<string, unknown> | undefined {
  try {
    const document: unknown = parseTomlDocument(decode(data))
    return isPlainObject(document) ? document : undefined
  } catch {
    return undefined
  }
}

/** A member of the main part of a jar's manifest. Long lines go on after a line break and one blank. */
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
