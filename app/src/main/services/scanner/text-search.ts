import type { TextSearch } from './types.js'

/** Added to a text that no constant of the jar contains as a whole. */
export const IN_PIECES = ' (hidden in pieces)'
const DEFAULT_HIT_LIMIT = 6
const MAX_HIT_LENGTH = 200

/** Lists each hit once, in the order of the texts. */
export function searchIn(texts: readonly string[]): TextSearch {
  return (patterns, limit = DEFAULT_HIT_LIMIT) => {
    const hits = new Set<string>()
    const all = [patterns].flat()
    const whole = new Set(all.filter(pattern => typeof pattern === 'string'))
    const expressions = all.filter(pattern => pattern instanceof RegExp).map(withoutPlace)
    for (const text of texts) {
      if (hits.size >= limit) break
      if (whole.size > 0 && whole.has(text)) hits.add(text)
      else {
        for (const expression of expressions) {
          // Most texts have no match, and this is the fastest way to rule them out.
          if (expression.test(text)) addMatches(text, expression, hits, limit)
        }
      }
    }
    return hits.size > 0 ? [...hits] : null
  }
}

/** A global expression would continue at its position in the previous text. */
function withoutPlace({ source, flags }: RegExp): RegExp {
  return new RegExp(source, flags.replace('g', ''))
}

function addMatches(text: string, { source, flags }: RegExp, hits: Set<string>, limit: number): void {
  for (const [match] of text.matchAll(new RegExp(source, `${flags}g`))) {
    if (hits.size >= limit) return
    hits.add(match.slice(0, MAX_HIT_LENGTH))
  }
}
