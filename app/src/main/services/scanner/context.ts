/** What a rule may ask about a jar. */
import type {
  CallMatcher,
  CallRecord,
  ClassRecord,
  JarDigest,
  MethodCall,
  MethodPair,
  RuleContext,
  TextPattern,
  TextSearch,
} from '../../../shared/records/scan.js'
import { LIBRARY_NAMESPACES } from './rules/tables.js'

const DEFAULT_HIT_LIMIT = 6
const MIN_TEXT_LENGTH = 3
const MAX_TEXT_LENGTH = 4000
const MAX_HIT_LENGTH = 200
/** Stands for the calling method where only the class is known. */
const BY_REFERENCE = '(reference)'

/** Any part of the digest may be missing. The queries change nothing, so rules may run in any order. */
export function makeContext(digest: Partial<JarDigest>): RuleContext {
  const classes: ClassRecord[] = digest.classes ?? []
  const entryNames = (digest.entries ?? []).map(({ name }) => name).filter(name => name !== '')
  const entries = searchIn(entryNames)
  return {
    digest,
    counts: digest.counts ?? {},
    manifest: digest.manifest ?? null,
    obfuscation: digest.obfuscation ?? { mangledRatio: 0 },
    meta: digest.meta ?? {},
    disguised: digest.disguised ?? [],
    libraries: digest.libraries ?? [],
    analysedClasses: classes,
    githubPackages: digest.packages?.github ?? [],
    strings: searchIn(usefulTexts([...(digest.literals ?? []), ...(digest.strings ?? [])])),
    pools: searchIn(usefulTexts(digest.utf8 ?? [])),
    entries,
    paths: entries,
    classes: searchIn(classes.flatMap(({ name }) => name ?? [])),
    isLibrary,
    calls: (matcher, limit) => callsIn(classes, matcher, limit),
    sameMethod: (first, second, limit) => pairsIn(classes, first, second, limit),
  }
}

export function isLibrary(name: string | null | undefined): boolean {
  return LIBRARY_NAMESPACES.some(root => root.test(name ?? ''))
}

/** What is there twice stays so: a search names each hit once anyway. */
function usefulTexts(texts: readonly string[]): string[] {
  return texts
    .map(text => text.trim())
    .filter(({ length }) => length >= MIN_TEXT_LENGTH && length <= MAX_TEXT_LENGTH)
}

function searchIn(texts: readonly string[]): TextSearch {
  return (patterns, limit = DEFAULT_HIT_LIMIT) => {
    const hits = new Set<string>()
    for (const hit of hitsIn(texts, [patterns].flat())) {
      if (hits.size >= limit) break
      hits.add(hit)
    }
    return hits.size > 0 ? [...hits] : null
  }
}

function* hitsIn(texts: readonly string[], patterns: readonly TextPattern[]): Generator<string> {
  const whole = new Set(patterns.filter(pattern => typeof pattern === 'string'))
  // Copies, since an expression that finds every match keeps its place in the text.
  const expressions = patterns
    .filter(pattern => pattern instanceof RegExp)
    .map(({ source, flags }) => new RegExp(source, flags.includes('g') ? flags : `${flags}g`))
  for (const text of texts) {
    if (whole.has(text)) yield text
    else {
      for (const expression of expressions) {
        // Most texts have no match, and this is the fastest way to tell.
        if (!expression.test(text)) continue
        expression.lastIndex = 0
        for (const [match] of text.matchAll(expression)) yield match.slice(0, MAX_HIT_LENGTH)
      }
    }
  }
}

function callsIn(
  classes: readonly ClassRecord[],
  matcher: CallMatcher = {},
  limit = DEFAULT_HIT_LIMIT,
): CallRecord[] {
  const found: CallRecord[] = []
  const matches = testOf(matcher)
  for (const { name, methods, uncalled } of classes) {
    const className = name ?? ''
    if (!matcher.library && isLibrary(className)) continue
    for (const { name: method, calls } of methods) {
      if (matcher.methodRe && !matcher.methodRe.test(method)) continue
      for (const call of calls) {
        if (found.length >= limit) return found
        if (matches(call)) found.push({ className, method, ...call })
      }
    }
    for (const call of matcher.methodRe ? [] : uncalled) {
      if (found.length >= limit) return found
      if (matches(call)) found.push({ className, method: BY_REFERENCE, ...call })
    }
  }
  return found
}

/** Looks at libraries too. */
function pairsIn(
  classes: readonly ClassRecord[],
  first: CallMatcher,
  second: CallMatcher,
  limit = DEFAULT_HIT_LIMIT,
): MethodPair[] {
  const pairs: MethodPair[] = []
  const isFirst = testOf(first)
  const isSecond = testOf(second)
  for (const { name, methods } of classes) {
    for (const { name: method, calls } of methods) {
      if (pairs.length >= limit) return pairs
      const one = calls.find(isFirst)
      const other = one && calls.find(isSecond)
      if (other) pairs.push({ className: name ?? '', method, first: one, second: other })
    }
  }
  return pairs
}

/** Tests a call by itself; an owner is tested once, however many calls it gets. */
function testOf({ owner, ownerRe, name, nameRe }: CallMatcher): (call: MethodCall) => boolean {
  const owners = new Map<string, boolean>()
  const isOwner = (called: string): boolean => {
    const known = owners.get(called)
    if (known !== undefined) return known
    const fits = (!owner || called === owner) && (!ownerRe || ownerRe.test(called))
    owners.set(called, fits)
    return fits
  }
  return call => isOwner(call.owner) && (!name || call.name === name) && (!nameRe || nameRe.test(call.name))
}
