/** Compares the versions of mods as the loader does, and tells which ones a mod accepts. */

interface Version {
  numbers: readonly number[]
  /** The part after the first hyphen. Without one, the version comes after all that have one. */
  early: readonly string[] | undefined
}

const TERM = /^(>=|<=|[><=~^])?(.*)$/s

/**
 * Whether a mod accepts this version. Each range consists of conditions such as `>=1.2 <2`, and one range is enough.
 * What can't be read counts as fitting.
 */
export function fits(version: string, ranges: readonly string[]): boolean {
  const own = parse(version)
  if (!own || ranges.length === 0) return true
  return ranges.some(range => range.split(/\s+/).every(term => meets(own, term)))
}

/** Negative if the first version is older. */
export function compareVersions(one: string, other: string): number {
  const left = parse(one)
  const right = parse(other)
  return left && right ? compare(left, right) : one.localeCompare(other, 'en', { numeric: true })
}

function meets(version: Version, term: string): boolean {
  const [, sign, text = ''] = TERM.exec(term) ?? []
  if (text === '' || text === '*') return true
  // `1.20.x` accepts everything that begins with 1.20.
  const prefix = /^([\d.]+)\.[xX*]$/.exec(text)?.[1]
  const wanted = parse(prefix ?? text)
  if (!wanted) return true
  const { numbers } = wanted
  if (prefix !== undefined) return isSame(version, numbers)
  const order = compare(version, wanted)
  switch (sign) {
    case '>=':
      return order >= 0
    case '<=':
      return order <= 0
    case '>':
      return order > 0
    case '<':
      return order < 0
    case '~':
      return order >= 0 && isSame(version, [numbers[0] ?? 0, numbers[1] ?? 0])
    case '^':
      return order >= 0 && isSame(version, numbers.slice(0, 1))
    default:
      return order === 0
  }
}

function isSame({ numbers }: Version, beginning: readonly number[]): boolean {
  return beginning.every((number, index) => number === (numbers[index] ?? 0))
}

/** Undefined if it doesn't begin with a number. What follows a plus sign doesn't count. */
function parse(version: string): Version | undefined {
  const [text = ''] = version.split('+', 1)
  const hyphen = text.indexOf('-')
  const main = hyphen < 0 ? text : text.slice(0, hyphen)
  if (!/^\d+(\.\d+)*$/.test(main)) return undefined
  return {
    numbers: main.split('.').map(Number),
    early: hyphen < 0 ? undefined : text.slice(hyphen + 1).split('.'),
  }
}

function compare(one: Version, other: Version): number {
  for (let index = 0; index < Math.max(one.numbers.length, other.numbers.length); index += 1) {
    const difference = (one.numbers[index] ?? 0) - (other.numbers[index] ?? 0)
    if (difference !== 0) return difference
  }
  if (!one.early || !other.early) return Number(Boolean(other.early)) - Number(Boolean(one.early))
  return one.early.join('.').localeCompare(other.early.join('.'), 'en', { numeric: true })
}
