import { filterFor, type Trigrams, trigramsIn } from './trigram-filter.js'

/** A string has to match a whole text, an expression any part of it. */
export type TextPattern = RegExp | string

/** Null if nothing was found. */
export type TextSearch = (patterns: TextPattern | TextPattern[], limit?: number) => string[] | null

/** Added to a text that no constant of the jar contains as a whole. */
export const IN_PIECES = ' (hidden in pieces)'
const DEFAULT_HIT_LIMIT = 6
const MAX_HIT_LENGTH = 200

/** Lists each hit once, in the order of the texts. */
export function searchIn(texts: readonly string[]): TextSearch {
  let pages: readonly Page[] | undefined
  return (patterns, limit = DEFAULT_HIT_LIMIT) => {
    pages ??= pagesOf(texts)
    const hits = new Set<string>()
    const searches = [patterns].flat().map(pattern => searchFor(expressionFor(pattern)))
    for (const page of pages) {
      const expressions = searches.flatMap(({ expression, canMatch }) =>
        canMatch(page.groups) ? expression : [],
      )
      if (expressions.length === 0) continue
      for (const text of page.texts) {
        if (hits.size >= limit) return [...hits]
        for (const expression of expressions) {
          // Most texts have no match, and this is the fastest way to rule them out.
          if (expression.test(text)) addMatches(text, expression, hits, limit)
        }
      }
    }
    return hits.size > 0 ? [...hits] : null
  }
}

/** Like `filter`, for a long list that is searched many times. */
export class Searchable {
  readonly #texts: readonly string[]
  #pages: readonly Page[] | undefined

  constructor(texts: readonly string[]) {
    this.#texts = texts
  }

  matching(pattern: RegExp): string[] {
    this.#pages ??= pagesOf(this.#texts)
    const { expression, canMatch } = searchFor(pattern)
    return this.#pages.flatMap(({ texts, groups }) =>
      canMatch(groups) ? texts.filter(text => expression.test(text)) : [],
    )
  }
}

/** Texts that are ruled out together. */
interface Page {
  texts: readonly string[]
  groups: Trigrams
}
/** On longer pages, nearly every group of letters would appear. */
const PAGE_LENGTH = 8000

function pagesOf(texts: readonly string[]): Page[] {
  const pages: Page[] = []
  let start = 0
  let length = 0
  for (const [place, text] of texts.entries()) {
    length += text.length
    if (length < PAGE_LENGTH && place < texts.length - 1) continue
    const own = texts.slice(start, place + 1)
    pages.push({ texts: own, groups: trigramsIn(own) })
    start = place + 1
    length = 0
  }
  return pages
}

interface Search {
  expression: RegExp
  canMatch: (page: Trigrams) => boolean
}

function expressionFor(pattern: TextPattern): RegExp {
  if (pattern instanceof RegExp) return pattern
  return new RegExp(`^${pattern.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&')}$`)
}

/** The rules always use the same expressions, and preparing one takes as long as searching a small mod. */
const known = new Map<string, Search>()

function searchFor({ source, flags }: RegExp): Search {
  const key = `${flags}/${source}`
  const found = known.get(key)
  if (found) return found
  // A global expression would continue at its position in the previous text.
  const expression = new RegExp(source, flags.replace('g', ''))
  const search = { expression, canMatch: filterFor(expression) }
  known.set(key, search)
  return search
}

function addMatches(text: string, { source, flags }: RegExp, hits: Set<string>, limit: number): void {
  for (const [match] of text.matchAll(new RegExp(source, `${flags}g`))) {
    if (hits.size >= limit) return
    hits.add(match.slice(0, MAX_HIT_LENGTH))
  }
}
