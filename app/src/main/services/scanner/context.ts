/** What a rule may ask about a jar. */
import type {
  CallMatcher,
  CallRecord,
  ClassRecord,
  JarDigest,
  MethodCall,
  MethodPair,
  RuleContext,
} from '../../../shared/records/scan.js'
import { LIBRARY_NAMESPACES } from './rules/tables.js'
import { searchIn } from './text-search.js'

/**
 * Used by `hidden`, `calls` and `sameMethod` when a rule names no limit. `strings` and `marks`
 * hand the limit on as it came, even if it is undefined.
 */
const DEFAULT_HIT_LIMIT = 6
/**
 * Both bounds are inclusive and count the characters left after trimming.
 */
const MIN_TEXT_LENGTH = 3
const MAX_TEXT_LENGTH = 4000
/** Stands for the calling method where only the class is known. */
export const BY_REFERENCE = '(reference)'
/** Behind what no constant of the jar says as a whole. */
const IN_PIECES = ' (hidden in pieces)'

/** Any part of the digest may be missing. The queries change nothing, so rules may run in any order. */
export function makeContext(digest: Partial<JarDigest>): RuleContext {
  // A missing list becomes an empty one here, so the queries below need no checks of their own.
  const classes: ClassRecord[] = digest.classes ?? []
  const code = new CodeIndex(classes)
  const entryNames = (digest.entries ?? []).map(({ name }) => name).filter(name => name !== '')
  const entries = searchIn(entryNames)
  // Constants that stand in the code as they are and texts joined from pieces are searched apart,
  // because `marks` and `hidden` have to tell a hit in one from a hit in the other.
  const plain = searchIn(usefulTexts([...(digest.literals ?? []), ...(digest.strings ?? [])]))
  const built = searchIn(usefulTexts(digest.built ?? []))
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
    strings: plain,
    // Built texts are searched only if the plain ones gave nothing, so a single call never mixes
    // the two kinds of hits.
    marks: (patterns, limit) =>
      plain(patterns, limit) ?? built(patterns, limit)?.map(hit => hit + IN_PIECES) ?? null,
    // Both searches run without a limit, and the limit is applied at the end. A limited plain
    // search could miss a known text, which would then be reported as hidden.
    hidden: (patterns, limit = DEFAULT_HIT_LIMIT) => {
      const open = plain(patterns, Number.POSITIVE_INFINITY) ?? []
      // A built hit that begins with a plain hit is dropped: if `user.home` is found openly, a
      // built `user.home/Documents` doesn't count as hidden.
      const hidden = (built(patterns, Number.POSITIVE_INFINITY) ?? []).filter(
        hit => !open.some(known => hit.startsWith(known)),
      )
      // Nothing found is `null` and not an empty list, so that callers can go on with `??`.
      return hidden.length > 0 ? hidden.slice(0, limit).map(hit => hit + IN_PIECES) : null
    },
    pools: searchIn(usefulTexts(digest.utf8 ?? [])),
    entries,
    paths: entries,
    classes: searchIn(classes.flatMap(({ name }) => name ?? [])),
    isLibrary,
    calls: (matcher, limit) => code.calls(matcher, limit),
    sameMethod: (first, second, limit) => code.sameMethod(first, second, limit),
    users: matcher => code.users(matcher),
    textsIn: className => code.textsIn(className),
    neighbours: className => code.neighbours(className),
  }
}

/**
 * A missing name is tested as an empty string.
 */
export function isLibrary(name: string | null | undefined): boolean {
  return LIBRARY_NAMESPACES.some(root => root.test(name ?? ''))
}

/** What is there twice stays so: a search names each hit once anyway. */
function usefulTexts(texts: readonly string[]): string[] {
  // Trimming comes first, so two letters with spaces around them are too short.
  return texts
    .map(text => text.trim())
    .filter(({ length }) => length >= MIN_TEXT_LENGTH && length <= MAX_TEXT_LENGTH)
}

/** Finds calls without going through the whole code for every question. */
class CodeIndex {
  /**
   * The position of a class in this list is its number in `#callers`, so the list has to keep its
   * order.
   */
  readonly #classes: readonly ClassRecord[]
  /** By what was asked for: several rules ask the same. */
  readonly #users = new Map<CallMatcher, ReadonlyMap<string, CallRecord>>()
  /**
   * Both maps stay undefined until a query first needs them, since building either goes through
   * all classes.
   */
  #knownCallers: ReadonlyMap<string, readonly number[]> | undefined
  #knownFamilies: ReadonlyMap<string, ClassRecord[]> | undefined

  constructor(classes: readonly ClassRecord[]) {
    this.#classes = classes
  }

  /**
   * Hits come in the order of the classes, and within a class in the order of its methods, with
   * those from `uncalled` last. Library classes are left out unless the matcher asks for them.
   */
  calls(matcher: CallMatcher = {}, limit = DEFAULT_HIT_LIMIT): CallRecord[] {
    const found: CallRecord[] = []
    const matches = testOf(matcher)
    for (const { name, methods, uncalled } of this.#callersOf(matcher)) {
      const className = name ?? ''
      if (!matcher.library && isLibrary(className)) continue
      for (const { name: method, calls } of methods) {
        // `methodRe` is about the method that makes the call, while `name` and `nameRe` are about
        // the one that is called.
        if (matcher.methodRe && !matcher.methodRe.test(method)) continue
        for (const call of calls) {
          // Checked before each push, so there are never more hits than the limit, and a limit of
          // zero gives none.
          if (found.length >= limit) return found
          if (matches(call)) found.push({ className, method, ...call })
        }
      }
      // These calls have no known calling method, so they can't satisfy a `methodRe` and are
      // skipped if there is one.
      for (const call of matcher.methodRe ? [] : uncalled) {
        if (found.length >= limit) return found
        if (matches(call)) found.push({ className, method: BY_REFERENCE, ...call })
      }
    }
    return found
  }

  /** Looks at libraries too. */
  sameMethod(first: CallMatcher, second: CallMatcher, limit = DEFAULT_HIT_LIMIT): MethodPair[] {
    const pairs: MethodPair[] = []
    const isFirst = testOf(first)
    const isSecond = testOf(second)
    // A method without the first call can't give a pair, so the callers of the first owner are
    // enough.
    for (const { name, methods } of this.#callersOf(first)) {
      for (const { name: method, calls } of methods) {
        if (pairs.length >= limit) return pairs
        // Each method gives at most one pair, made of its first fitting calls. Their order in the
        // code doesn't matter, and one call that fits both matchers fills both places.
        const one = calls.find(isFirst)
        const other = one && calls.find(isSecond)
        if (other) pairs.push({ className: name ?? '', method, first: one, second: other })
      }
    }
    return pairs
  }

  /** Looks at libraries too. */
  users(matcher: CallMatcher): ReadonlyMap<string, CallRecord> {
    // The matcher object itself is the key. An equal but separate object is searched anew, so
    // rules profit only if they share one.
    const known = this.#users.get(matcher)
    if (known) return known
    const users = new Map<string, CallRecord>()
    this.#users.set(matcher, users)
    for (const call of this.calls({ ...matcher, library: true }, Number.POSITIVE_INFINITY)) {
      const user = outermost(call.className)
      // Inner classes count as their outermost class, which keeps just the first call found.
      if (!users.has(user)) users.set(user, call)
    }
    return users
  }

  /**
   * Expects the name of an outermost class. For `a/B$C` the result is empty, because its texts are
   * filed under `a/B`.
   */
  textsIn(className: string): readonly string[] {
    return this.#family(className).flatMap(({ literals }) => literals)
  }

  /**
   * Looks in both directions: at what the family calls, and at who calls any class of it.
   */
  neighbours(className: string): readonly string[] {
    const own = this.#family(className)
    const called = own.flatMap(({ methods }) =>
      methods.flatMap(({ calls }) => calls.map(({ owner }) => outermost(owner))),
    )
    const callers = own
      .flatMap(({ name }) => this.#callers.get(name ?? '') ?? [])
      .map(place => outermost(this.#classes[place]?.name))
    // Called classes that aren't in the jar, such as those of Java, have no family and drop out
    // here.
    const all = new Set([...called, ...callers].filter(name => this.#families.has(name)))
    // Classes of one family often call each other, which would make the class its own neighbour.
    all.delete(className)
    return [...all]
  }

  /** A class with all those inside it, which have files of their own. */
  #family(className: string): readonly ClassRecord[] {
    return this.#families.get(className) ?? []
  }

  get #families(): ReadonlyMap<string, ClassRecord[]> {
    this.#knownFamilies ??= familiesIn(this.#classes)
    return this.#knownFamilies
  }

  /** For each called class, the places of the classes that call it. */
  get #callers(): ReadonlyMap<string, readonly number[]> {
    this.#knownCallers ??= callersIn(this.#classes)
    return this.#knownCallers
  }

  /** The classes that may make a call of the kind, in their order. */
  #callersOf({ owner, ownerRe }: CallMatcher): readonly ClassRecord[] {
    // Without a condition on the owner nothing can be ruled out, so all classes are searched.
    if (!owner && !ownerRe) return this.#classes
    const places = new Set<number>()
    for (const [called, callers] of this.#callers) {
      if ((owner && called !== owner) || (ownerRe && !ownerRe.test(called))) continue
      for (const place of callers) places.add(place)
    }
    // Sorting by number restores the order of the classes, on which the choice of hits under a
    // limit depends. Without the comparison, 10 would come before 9.
    return [...places].sort((a, b) => a - b).flatMap(place => this.#classes[place] ?? [])
  }
}

/** The class itself, unless it stands inside another. */
export function outermost(className: string | null | undefined): string {
  // Cuts at the first `$` that has a character other than a slash before it: `a/B$C$1` becomes
  // `a/B`, but `a/$B` stays whole, as its name merely begins with the sign.
  return className?.replace(/(?<=[^/])\$.*/, '') ?? ''
}

function familiesIn(classes: readonly ClassRecord[]): Map<string, ClassRecord[]> {
  const families = new Map<string, ClassRecord[]>()
  for (const record of classes) {
    const name = outermost(record.name)
    const family = families.get(name)
    if (family) family.push(record)
    else families.set(name, [record])
  }
  return families
}

/**
 * The places in each list are ascending and without duplicates.
 */
function callersIn(classes: readonly ClassRecord[]): Map<string, number[]> {
  const callers = new Map<string, number[]>()
  for (const [place, { methods, uncalled }] of classes.entries()) {
    const note = ({ owner }: MethodCall): void => {
      const known = callers.get(owner)
      // Classes are visited in order, so a repeated place can only be the last one. If class 3
      // calls the same owner twice, the second call finds 3 at the end and adds nothing.
      if (!known) callers.set(owner, [place])
      else if (known[known.length - 1] !== place) known.push(place)
    }
    for (const { calls } of methods) for (const call of calls) note(call)
    for (const call of uncalled) note(call)
  }
  return callers
}

/** Tests a call by itself; an owner is tested once, however many calls it gets. */
function testOf({ owner, ownerRe, name, nameRe }: CallMatcher): (call: MethodCall) => boolean {
  // Lives as long as the returned test, so `calls` and `sameMethod` make the test once and use it
  // for all classes.
  const owners = new Map<string, boolean>()
  const isOwner = (called: string): boolean => {
    const known = owners.get(called)
    // `false` is a known answer too, so only undefined leads to a new test.
    if (known !== undefined) return known
    const fits = (!owner || called === owner) && (!ownerRe || ownerRe.test(called))
    owners.set(called, fits)
    return fits
  }
  // Conditions that are left out accept everything. The plain comparison of names comes first
  // because it costs least.
  return call => (!name || call.name === name) && isOwner(call.owner) && (!nameRe || nameRe.test(call.name))
}
