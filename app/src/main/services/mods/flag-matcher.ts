/** Recognises banned clients among mod jars, and known packages that are never flagged. */
import type { FlaggedClient, FlagHit, TrustedHit, TrustedPackage } from '../../../shared/records/mods.js'

/** What is known about a jar. Any of it may be missing. */
export interface JarNames {
  /** Without the ending that marks a disabled mod. */
  fileName?: string | null
  modId?: string | null
  modName?: string | null
  authors?: readonly string[]
  entryNames?: readonly string[]
}

/**
 * Words that are often attached to a name, before or after it, as in `wurstclient`. Empty entries are
 * skipped.
 */
const FLAG_AFFIXES: readonly string[] = [
  '',
  ...['v1', 'v2', 'v3', 'v4', 'v5', 'v6', 'v7', 'v8'],
  ...['client', 'clients', 'hack', 'hacks', 'hacked', 'cheat', 'cheats', 'mod', 'mods', 'addon', 'addons'],
  ...['mc', 'minecraft', 'fabric', 'forge', 'quilt', 'neoforge', 'loader', 'launcher', 'injector', 'cracked'],
]
/** Words that are only attached before a name. */
const FLAG_PREFIXES: readonly string[] = [
  '',
  ...['the', 'new', 'old', 'my', 'get', 'open', 'free', 'best', 'real', 'official', 'unofficial'],
  ...['ghost', 'legit', 'private', 'premium', 'beta'],
]

const MAX_ENTRIES = 3000
const MAX_FOLDERS = 600
/** No file system allows longer names. Only a jar that is built to slow the launcher down has them. */
const MAX_NAME_LENGTH = 255

/** Whether any of the patterns is in the text from `buildHaystack`. */
export function matchesPattern(haystack: string, patterns: readonly string[]): boolean {
  const text = new TokenText(haystack)
  return patterns.some(pattern => text.has(pattern))
}

/** The first row that matches. */
export function detectFlagged(rows: readonly FlaggedClient[], haystack: string): FlagHit | null {
  const text = new TokenText(haystack)
  for (const { id, label, patterns, kind, severity = 'block' } of rows) {
    const evidence = patterns.find(pattern => text.has(pattern))
    if (evidence !== undefined) return { id, label, evidence, kind, severity }
  }
  return null
}

/**
 * Joins a jar's names and its folders, down to the third level, into one text. The slashes stay, so that two
 * folder names aren't taken for two words of one name.
 */
export function buildHaystack({ fileName, modId, modName, authors = [], entryNames = [] }: JarNames): string {
  const names = [fileName, modId, modName, ...authors].filter(Boolean)
  const folders = new Set<string>()
  let last = ''
  for (const entry of entryNames.slice(0, MAX_ENTRIES)) {
    const folder = entry.slice(0, entry.lastIndexOf('/') + 1)
    // Most entries are in the same folder as the one before.
    if (folder === last || entry.length > 4 * MAX_NAME_LENGTH) continue
    last = folder
    const [first = '', second, third, fourth] = folder.split('/', 4)
    if (second === undefined) continue
    folders.add(first)
    if (third !== undefined) folders.add(`${first}/${second}`)
    if (fourth !== undefined) folders.add(`${first}/${second}/${third}`)
    if (folders.size > MAX_FOLDERS) break
  }
  return [...names, ...[...folders].map(folder => `${folder}/`)].join(' ')
}

/** Every run of letters a to z and digits in a text, in lower case. */
export function tokenize(value: unknown): string[] {
  return (
    String(value ?? '')
      .toLowerCase()
      .match(/[a-z0-9]+/g) ?? []
  )
}

export function isBlocking(hit: FlagHit | null): boolean {
  return hit !== null && hit.severity !== 'advisory'
}

/** The package with the same mod id as the jar, but only if all classes are in that package's own folders. */
export function isTrustedPackage(
  rows: readonly TrustedPackage[],
  jar: { id: string | null; entryNames: readonly string[] },
  { sha1 }: { sha1?: string } = {},
): TrustedHit | null {
  const id = (jar.id ?? '').trim().toLowerCase()
  const known = id === '' ? [] : rows.filter(row => row.modId.toLowerCase() === id)
  if (known.length === 0) return null
  const classes = jar.entryNames.filter(name => /\.class$/i.test(name))
  if (classes.length === 0) return null
  const row = known.find(
    ({ namespaces }) =>
      namespaces.length > 0 &&
      classes.every(name => namespaces.some(namespace => name.startsWith(`${namespace}/`))),
  )
  if (!row) return null
  const count = `${classes.length} ${classes.length === 1 ? 'class' : 'classes'}`
  return {
    id: row.id,
    label: row.label,
    what: row.what,
    homepage: row.homepage,
    license: row.license,
    evidence: `${count} below ${row.namespaces.join(', ')}`,
    exact: sha1 !== undefined && row.sha1.includes(sha1.toLowerCase()),
  }
}

class TokenText {
  readonly #tokens: ReadonlySet<string>
  readonly #text: string

  constructor(haystack: string) {
    this.#tokens = new Set(tokenize(haystack))
    this.#text = haystack.toLowerCase().replace(/[^a-z0-9/]+/g, ' ')
  }

  /** A single word has to match a whole word in the text, alone or with one of the usual words attached. */
  has(wanted: string): boolean {
    const pattern = wanted.trim().toLowerCase()
    // The quickest test comes first: nearly every pattern fails it.
    if (pattern === '' || !this.#text.includes(pattern)) return false
    if (pattern.includes(' ') || this.#tokens.has(pattern)) return true
    return (
      FLAG_AFFIXES.some(
        word => word && (this.#tokens.has(pattern + word) || this.#tokens.has(word + pattern)),
      ) || FLAG_PREFIXES.some(word => word && this.#tokens.has(word + pattern))
    )
  }
}
