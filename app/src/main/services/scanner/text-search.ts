import { neededText } from './needed-text.js'
import type { TextPattern, TextSearch } from './types.js'

const DEFAULT_HIT_LIMIT = 6
const MAX_HIT_LENGTH = 200
const BLOCK_LENGTH = 4096
/** How many different marks there are, as a power of two. */
const MARK_BITS = 15

/** Some texts, and a bit for every mark in them. */
interface Block {
  texts: readonly string[]
  marks: Uint32Array
}

interface Search {
  first: RegExp
  every: RegExp
  /** For each text that a match needs one of, its marks. */
  needed: readonly (readonly number[])[] | undefined
}

/** Finds each hit once, in the order of the texts. */
export function searchIn(texts: readonly string[]): TextSearch {
  let blocks: readonly Block[] | undefined
  return (patterns, limit = DEFAULT_HIT_LIMIT) => {
    blocks ??= blocksOf(texts)
    const hits = new Set<string>()
    for (const hit of hitsIn(blocks, [patterns].flat())) {
      if (hits.size >= limit) break
      hits.add(hit)
    }
    return hits.size > 0 ? [...hits] : null
  }
}

/** Finds the texts that an expression fits. */
export function chooseFrom(texts: readonly string[]): (expression: RegExp) => string[] {
  const blocks = blocksOf(texts)
  return expression => {
    const needed = neededText(expression)?.map(marksOf)
    return blocks
      .filter(({ marks }) => !needed || mayHold(marks, needed))
      .flatMap(block => block.texts.filter(text => expression.test(text)))
  }
}

function* hitsIn(blocks: readonly Block[], patterns: readonly TextPattern[]): Generator<string> {
  const whole = patterns.filter(pattern => typeof pattern === 'string')
  const wholeMarks = whole.map(marksOf)
  const searches = patterns.filter(pattern => pattern instanceof RegExp).map(searchFor)
  for (const { texts, marks } of blocks) {
    // Nearly all blocks hold nothing, and their marks tell so at once.
    const possible = searches.filter(({ needed }) => !needed || mayHold(marks, needed))
    if (possible.length === 0 && !mayHold(marks, wholeMarks)) continue
    for (const text of texts) {
      if (whole.includes(text)) yield text
      else {
        for (const { first, every } of possible) {
          // Most texts have no match, and this is the fastest way to tell.
          if (!first.test(text)) continue
          for (const [match] of text.matchAll(every)) yield match.slice(0, MAX_HIT_LENGTH)
        }
      }
    }
  }
}

/** Copies, since an expression that finds every match keeps its place in the text. */
function searchFor(pattern: RegExp): Search {
  const flags = pattern.flags.replace('g', '')
  return {
    first: new RegExp(pattern.source, flags),
    every: new RegExp(pattern.source, `${flags}g`),
    needed: neededText(pattern)?.map(marksOf),
  }
}

function mayHold(marks: Uint32Array, needed: readonly (readonly number[])[]): boolean {
  return needed.some(text => text.every(mark => hasMark(marks, mark)))
}

function hasMark(marks: Uint32Array, mark: number): boolean {
  return (((marks[mark >>> 5] ?? 0) >>> (mark & 31)) & 1) === 1
}

function marksOf(text: string): number[] {
  const marks: number[] = []
  eachMark(text, mark => marks.push(mark))
  return marks
}

function blocksOf(texts: readonly string[]): Block[] {
  const blocks: Block[] = []
  for (let start = 0, end = 0; start < texts.length; start = end) {
    const marks = new Uint32Array(2 ** MARK_BITS / 32)
    const note = (mark: number): void => {
      marks[mark >>> 5] = (marks[mark >>> 5] ?? 0) | (1 << (mark & 31))
    }
    for (let length = 0; end < texts.length && length < BLOCK_LENGTH; end += 1) {
      const text = texts[end] ?? ''
      length += text.length
      eachMark(text, note)
    }
    blocks.push({ texts: texts.slice(start, end), marks })
  }
  return blocks
}

/** One for every three characters in a row, without regard to case. */
function eachMark(text: string, tell: (mark: number) => void): void {
  let last = 0
  for (let at = 0; at < text.length; at += 1) {
    const code = text.charCodeAt(at)
    // Six bits each: capitals differ from small letters in a bit that is left out.
    last = ((last << 6) | (code < 64 ? 32 : 0) | (code & 31)) & 0x3ffff
    if (at >= 2) tell((last ^ (last >>> 5)) & (2 ** MARK_BITS - 1))
  }
}
