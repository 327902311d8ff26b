/** What a part of an expression needs: one of these texts, or undefined where anything will do. */
type Needed = readonly string[] | undefined

interface Atom {
  /** The character itself, where it is one. */
  character?: string
  needed?: Needed
}

/** A place between characters, such as the edge of a word. */
const PLACE = /[\^$]|\\[bB]/y
const CLASS = /\.|\\[dDwWsS]|\[(?:[^\\\]]|\\.)*\]/y
const AROUND = /\(\?<?[=!]/y
const GROUP = /\((?:\?:|\?<\w+>)?/y
const CHARACTER = /\\\W|[^\\|)]/y
const QUANTIFIER = /(?:([*?]|\{0)|\+|\{)(?:[\d,]*\})?\??/y

/**
 * Texts of which at least one stands in whatever the expression matches, in lower case. Looking for them first
 * saves most of the time. Undefined where there are none or where the expression has parts unknown here.
 */
export function neededText({ source, flags }: RegExp): Needed {
  if (/[uv]/.test(flags) || /[^ -~]/.test(source)) return undefined
  const parser = new Parser(source)
  const needed = parser.alternatives()
  return parser.isAtEnd ? needed : undefined
}

class Parser {
  readonly #source: string
  #at = 0

  constructor(source: string) {
    this.#source = source
  }

  get isAtEnd(): boolean {
    return this.#at === this.#source.length
  }

  alternatives(): Needed {
    const branches = [this.#sequence()]
    while (this.#take(/\|/y)) branches.push(this.#sequence())
    return branches.includes(undefined) ? undefined : branches.flatMap(branch => branch ?? [])
  }

  /** The best of what its parts need: a run of plain characters, or a group. */
  #sequence(): Needed {
    let best: Needed
    let run = ''
    const offer = (texts: Needed): void => {
      if (texts && shortest(texts) > shortest(best ?? [''])) best = texts
    }
    for (;;) {
      while (this.#take(PLACE));
      const atom = this.#atom()
      const quantifier = atom && this.#take(QUANTIFIER)
      const isNeeded = atom && quantifier?.[1] === undefined
      if (isNeeded) run += atom.character ?? ''
      if (atom?.character !== undefined && !quantifier) continue
      offer([run])
      run = ''
      if (!atom) return best
      if (isNeeded) offer(atom.needed)
    }
  }

  #atom(): Atom | undefined {
    if (this.#take(CLASS)) return {}
    const isAround = this.#take(AROUND)
    if (isAround || this.#take(GROUP)) {
      const needed = this.alternatives()
      this.#take(/\)/y)
      return isAround ? {} : { needed }
    }
    const character = this.#take(CHARACTER)
    return character ? { character: character[0].slice(-1).toLowerCase() } : undefined
  }

  #take(pattern: RegExp): RegExpExecArray | null {
    pattern.lastIndex = this.#at
    const found = pattern.exec(this.#source)
    if (found) this.#at = pattern.lastIndex
    return found
  }
}

function shortest(texts: readonly string[]): number {
  return Math.min(...texts.map(({ length }) => length))
}
