/** The launcher's clock at the start of each story: a Friday evening in Helsinki. */
export const START = Date.parse('2026-06-19T18:00:00+03:00')

const DAY_MS = 86_400_000
const READABLE_DAYS = 33
/** Members whose values differ from computer to computer. */
const OF_THE_COMPUTER = [
  'arch',
  'cpu',
  'cpuCount',
  'engineVersion',
  'freeMemoryMb',
  'hostName',
  'hostname',
  'launcherVersionFull',
  'os',
  'pid',
  'runtimeVersion',
  'scriptEngineVersion',
  'totalMemoryMb',
  'uhs',
  'window',
]
/** Ids, digests and tokens. */
const RANDOM =
  /\b[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}\b|\b(?:[0-9a-f]{12}|[0-9a-f]{32,})\b|(?<![\w-])[\w-]{27}(?![\w-])/g
const LINK_CODE = /^[0-9a-z]{12}$/
const SEALED = /\bsealed!\S+/g
/** Those of files may have fractions. */
const TIME = /\b1[78]\d{11}(?:\.\d+)?\b/g

/** Replaces everything that is different in each run, and on each computer, by a readable name. */
export class Names {
  readonly #texts: [text: string, name: string][] = []
  readonly #ports: [port: number, name: string][] = []
  readonly #varying: ReadonlySet<string>
  readonly #ids = new Map<string, string>()
  /** Names of ids that may still change their order. */
  #latest = new Map<string, string>()

  /** Results, because most of what the page knows stays the same. */
  #replaced = new WeakMap<object, object>()

  /** Numbers are ports. */
  constructor(names: Readonly<Record<string, string | number>>, varies: readonly string[] = []) {
    this.#varying = new Set([...OF_THE_COMPUTER, ...varies])
    for (const [name, value] of Object.entries(names)) {
      if (typeof value === 'number') this.#ports.push([value, name])
      else this.add(name, value)
    }
  }

  add(name: string, text: string): void {
    if (this.#texts.some(([known]) => known === text)) return
    this.#texts.push([text, name])
    this.#replaced = new WeakMap()
  }

  /** From now on, the ids that were named last keep their names. */
  keep(): void {
    for (const [id, name] of this.#latest) this.#ids.set(id, name)
    this.again()
  }

  /** Forgets the ids that were named last. */
  again(): void {
    this.#latest = new Map()
  }

  replaceIn<T>(value: T): T
  replaceIn(value: unknown): unknown {
    if (typeof value !== 'object' || value === null) return this.#replace(value, '')
    const known = this.#replaced.get(value)
    if (known) return known
    const clean = this.#replace(value, '')
    // Otherwise it may hold names that still change.
    if (this.#latest.size === 0 && typeof clean === 'object' && clean !== null)
      this.#replaced.set(value, clean)
    return clean
  }

  #replace(value: unknown, key: string, parent = ''): unknown {
    if (this.#varying.has(key) || this.#varying.has(`${parent}.${key}`)) return '<of this computer>'
    if (typeof value === 'string') {
      if (key === 'code' && LINK_CODE.test(value)) this.add(`<code ${this.#texts.length}>`, value)
      return this.#inText(value)
    }
    if (typeof value === 'number')
      return this.#ports.find(([port]) => port === value && /port/i.test(key))?.[1] ?? timeOf(value)
    if (Array.isArray(value)) return value.map(member => this.#replace(member, key, parent))
    if (typeof value !== 'object' || value === null) return value
    return Object.fromEntries(
      Object.entries(value).map(([name, member]) => [this.#inText(name), this.#replace(member, name, key)]),
    )
  }

  #inText(text: string): string {
    let clean = text
    for (const [value, name] of this.#texts) clean = clean.replaceAll(value, name)
    for (const [port, name] of this.#ports) clean = clean.replaceAll(`:${port}`, `:${name}`)
    return clean
      .replace(SEALED, '<sealed>')
      .replace(TIME, digits => String(timeOf(Number(digits))))
      .replace(RANDOM, id => {
        const known = this.#ids.get(id) ?? this.#latest.get(id)
        if (known) return known
        const name = `<id ${this.#ids.size + this.#latest.size + 1}>`
        this.#latest.set(id, name)
        return name
      })
  }
}

/** Times are only readable as a date. Those of the computer's real clock come from files that the story wrote. */
function timeOf(value: number): unknown {
  if (value > performance.timeOrigin - 1000 && value <= Date.now() + 1000) return '<time of a file>'
  if (Math.abs(value - START) > READABLE_DAYS * DAY_MS) return value
  return `<${new Date(value).toISOString().slice(5, 16).replace('T', ' ')}>`
}
