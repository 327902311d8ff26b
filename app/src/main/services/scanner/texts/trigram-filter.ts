/**
 * A trigram filter shows quickly that an expression has no match on a page of texts: every match contains one of
 * a few words, and the page lacks a group of three characters from each of them. This takes a hundredth of the
 * time of a search.
 */

/** A Bloom filter with one bit for each group of three characters. Some groups share a bit. */
export type Trigrams = Uint8Array
const GROUP_LENGTH = 3
const GROUP_BITS = 15
const GROUPS_BYTES = 2 ** (GROUP_BITS - 3)
const PAGES_AT_ONCE = 256

/** Memory for the next pages, because asking for it each time takes longer than filling it. */
let spare = new Uint8Array()

export function trigramsIn(texts: readonly string[]): Trigrams {
  if (spare.length === 0) spare = new Uint8Array(PAGES_AT_ONCE * GROUPS_BYTES)
  const groups = spare.subarray(0, GROUPS_BYTES)
  spare = spare.subarray(GROUPS_BYTES)
  let group = 0
  for (const text of texts) {
    for (let at = 0; at < text.length; at += 1) {
      group = nextGroup(group, text.charCodeAt(at))
      groups[group >> 3] = (groups[group >> 3] ?? 0) | (1 << (group & 7))
    }
  }
  return groups
}

/** Adds a character and drops the first of the group. Capitals count as small letters. */
function nextGroup(group: number, code: number): number {
  return ((group << 5) ^ (code | 0x20)) & (2 ** GROUP_BITS - 1)
}

/** Returns a test for pages on which the expression can match. */
export function filterFor({ source, flags }: RegExp): (page: Trigrams) => boolean {
  const needles = /[uv]/.test(flags) ? undefined : requiredWords(source)
  if (!needles) return () => true
  const wanted = needles.map(needle => {
    let group = 0
    const groups = Array.from(needle, letter => {
      group = nextGroup(group, letter.charCodeAt(0))
      return group
    })
    return groups.slice(GROUP_LENGTH - 1)
  })
  const has = (page: Trigrams, group: number): boolean => ((page[group >> 3] ?? 0) & (1 << (group & 7))) !== 0
  return page => wanted.some(groups => groups.every(group => has(page, group)))
}

/** Words of which every match contains at least one. Undefined if there are no such words. */
export function requiredWords(source: string): string[] | undefined {
  let at = 0
  const take = (token: RegExp): string => {
    token.lastIndex = at
    const [found = ''] = token.exec(source) ?? []
    at += found.length
    return found
  }

  /** Reads alternatives up to the end of their group. */
  const alternatives = (): string[] | undefined => {
    const found: (string[] | undefined)[] = []
    do found.push(sequence())
    while (take(/[|)]/y) === '|')
    return found.includes(undefined) ? undefined : found.flatMap(needles => needles ?? [])
  }

  /** The longest word or, if that says more, the words of a group. */
  const sequence = (): string[] | undefined => {
    let best: string[] | undefined
    let word = ''
    const offer = (needles: string[]): void => {
      if (shortest(needles) >= (best ? shortest(best) + 1 : GROUP_LENGTH)) best = needles
    }
    while (at < source.length && !/[|)]/.test(source[at] ?? '')) {
      let letter = ''
      let inner: string[] | undefined
      const opening = take(/\((?:\?(?:[:=!]|<[=!]|<\w+>))?/y)
      if (opening) {
        inner = alternatives()
        if (/[=!]/.test(opening)) inner = undefined
      } else if (!take(ANY_OF_SEVERAL)) {
        take(/\\/y)
        letter = take(/./sy)
      }
      const count = take(/(?:[*+?]|\{\d+(?:,\d*)?\})\??/y)
      const isOptional = /^(?:[*?]|\{0)/.test(count)
      if (!isOptional && letter <= '\x7f') word += letter
      if (letter === '' || letter > '\x7f' || count) {
        offer([word])
        word = ''
      }
      if (inner && !isOptional) offer(inner)
    }
    offer([word])
    return best
  }
  return alternatives()
}

function shortest(needles: readonly string[]): number {
  return Math.min(...needles.map(({ length }) => length))
}

/** Classes, escapes that aren't a plain character, and signs with a meaning of their own. */
const ANY_OF_SEVERAL = /\[(?:\\.|[^\]\\])*\]|\\(?:u[\da-f]{4}|x[\da-f]{2}|c[a-z]|k<\w+>|\w)|[.^$]/iy
