import { isLibrary } from '../facts/library-packages.js'
import { JOINS_SERVER, KEY_HOLDER } from '../facts/session.js'
import { Searchable } from '../texts/search.js'
import type { ClassRecord, MethodCall } from './class-record.js'

export interface CallRecord extends MethodCall {
  /** The calling class and method. */
  className: string
  method: string
}

/** All criteria that are given must match. */
export interface CallMatcher {
  owner?: string
  ownerRe?: RegExp
  name?: string
  nameRe?: RegExp
  methodRe?: RegExp
  /** Also look at calls made by well-known libraries. */
  library?: boolean
}

export interface MethodPair {
  className: string
  method: string
  first: MethodCall
  second: MethodCall
}

const DEFAULT_LIMIT = 6
/** Used in place of the calling method if only the class is known. */
export const BY_REFERENCE = '(reference)'

/** Finds calls without searching all code each time. */
export class CodeIndex {
  readonly classes: readonly ClassRecord[]
  readonly #owners: Callers
  readonly #names: Callers
  /** Earlier results, because several rules look for the same calls. */
  readonly #users = new Map<CallMatcher, ReadonlyMap<string, CallRecord>>()
  #knownFamilies: ReadonlyMap<string, ClassRecord[]> | undefined
  #knownNames: ReadonlyMap<string, ClassRecord[]> | undefined
  #knownFieldUsers: ReadonlyMap<string, ClassRecord[]> | undefined
  #knownExtenders: ReadonlyMap<string, ClassRecord[]> | undefined
  #knownInSession: readonly ClassRecord[] | undefined
  #knownAtJoin: readonly ClassRecord[] | undefined
  #knownTexts: Searchable | undefined

  constructor(classes: readonly ClassRecord[]) {
    this.classes = classes
    this.#owners = new Callers(classes, ({ owner }) => owner)
    this.#names = new Callers(classes, ({ name }) => name)
  }

  calls(matcher: CallMatcher = {}, limit = DEFAULT_LIMIT): CallRecord[] {
    const found: CallRecord[] = []
    const { callers, matches } = this.#prepare(matcher)
    for (const { name, methods, uncalled } of callers) {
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

  /** Finds methods that make both calls, in libraries too. */
  sameMethod(first: CallMatcher, second: CallMatcher, limit = DEFAULT_LIMIT): MethodPair[] {
    const pairs: MethodPair[] = []
    const { callers, matches } = this.#prepare(first)
    const other = this.#prepare(second)
    for (const { name, methods } of callers) {
      for (const { name: method, calls } of methods) {
        if (pairs.length >= limit) return pairs
        const one = calls.find(matches)
        const two = one && calls.find(other.matches)
        if (two) pairs.push({ className: name ?? '', method, first: one, second: two })
      }
    }
    return pairs
  }

  /** The first such call of each outermost class, in libraries too. */
  users(matcher: CallMatcher): ReadonlyMap<string, CallRecord> {
    const known = this.#users.get(matcher)
    if (known) return known
    const users = new Map<string, CallRecord>()
    this.#users.set(matcher, users)
    for (const call of this.calls({ ...matcher, library: true }, Number.POSITIVE_INFINITY)) {
      const user = outermost(call.className)
      if (!users.has(user)) users.set(user, call)
    }
    return users
  }

  /** Everything that the classes use from an owner that matches, and every method with a matching name. */
  *references(ownerRe: RegExp, nameRe: RegExp): Generator<[ClassRecord, Omit<MethodCall, 'kind'>]> {
    const owners = this.#owners.find(undefined, ownerRe) ?? new Set()
    const names = this.#names.find(undefined, nameRe) ?? new Set()
    const places = new Set([...this.#owners.ofAll(owners), ...this.#names.ofAll(names)])
    for (const place of places) {
      const record = this.classes[place]
      for (const method of record?.refs.methods ?? []) {
        if (record && (owners.has(method.owner) || names.has(method.name))) yield [record, method]
      }
    }
    for (const owner of this.#fieldUsers.keys()) {
      if (!ownerRe.test(owner)) continue
      for (const record of this.#fieldUsers.get(owner) ?? []) {
        for (const field of record.refs.fields) if (field.owner === owner) yield [record, field]
      }
    }
  }

  /** The classes that use a field, and the one it belongs to. `key` is `owner.name`. */
  usingField(key: string): readonly ClassRecord[] {
    const dot = key.lastIndexOf('.')
    const [owner, name] = [key.slice(0, dot), key.slice(dot + 1)]
    const others = (this.#fieldUsers.get(owner) ?? []).filter(({ refs }) =>
      refs.fields.some(field => field.owner === owner && field.name === name),
    )
    return [...(this.#named.get(owner) ?? []), ...others]
  }

  /** The classes that use any field of one of these classes, except for their own. */
  usingFieldsOf(classNames: readonly string[]): readonly ClassRecord[] {
    return classNames.flatMap(name => this.#fieldUsers.get(name) ?? [])
  }

  withText(pattern: RegExp): readonly ClassRecord[] {
    this.#knownTexts ??= new Searchable([...new Set(this.classes.flatMap(textsOf))])
    const found = new Set(this.#knownTexts.matching(pattern))
    return found.size === 0
      ? []
      : this.classes.filter(record => textsOf(record).some(text => found.has(text)))
  }

  /** The classes with a text that ends like this. */
  withEnding(ending: string): readonly ClassRecord[] {
    return this.classes.filter(record => textsOf(record).some(text => text.endsWith(ending)))
  }

  /** The classes that use one of these classes, or any method with one of these names. */
  using(owners: ReadonlySet<string>, names: ReadonlySet<string>): readonly ClassRecord[] {
    const places = new Set([...this.#owners.ofAll(owners), ...this.#names.ofAll(names)])
    return [...places].flatMap(place => this.classes[place] ?? [])
  }

  /** The classes that use any method with such a name. */
  usingNames(pattern: RegExp): readonly ClassRecord[] {
    return this.using(new Set(), this.#names.find(undefined, pattern) ?? new Set())
  }

  named(className: string): readonly ClassRecord[] {
    return this.#named.get(className) ?? []
  }

  /** Mixins of the game's session, which can read its key from inside. */
  get inSession(): readonly ClassRecord[] {
    this.#knownInSession ??= this.classes.filter(({ changes = [] }) =>
      changes.some(name => KEY_HOLDER.test(name)),
    )
    return this.#knownInSession
  }

  /** Mixins that are there when the player joins a server. */
  get atJoin(): readonly ClassRecord[] {
    this.#knownAtJoin ??= this.classes.filter(({ changes = [] }) =>
      changes.some(name => JOINS_SERVER.test(name)),
    )
    return this.#knownAtJoin
  }

  holds(className: string): boolean {
    return this.#named.has(className)
  }

  callersOf(classes: readonly ClassRecord[]): readonly ClassRecord[] {
    const names = new Set(classes.map(({ name }) => name ?? ''))
    return this.#owners.ofAll(names).flatMap(place => this.classes[place] ?? [])
  }

  /** The class with everything it extends or implements, as far as the jar contains it. */
  ancestorsOf(className: string): readonly (readonly ClassRecord[])[] {
    const names = new Set([className])
    const found: (readonly ClassRecord[])[] = []
    for (const name of names) {
      const records = this.#named.get(name)
      if (!records) continue
      found.push(records)
      for (const { superName, interfaces = [] } of records) {
        for (const above of [superName, ...interfaces]) if (above) names.add(above)
      }
    }
    return found
  }

  descendantsOf(className: string): readonly ClassRecord[] {
    const found = new Set(this.#extenders.get(className))
    for (const { name } of found)
      for (const record of this.#extenders.get(name ?? '') ?? []) found.add(record)
    return [...found]
  }

  get #extenders(): ReadonlyMap<string, ClassRecord[]> {
    this.#knownExtenders ??= grouped(this.classes, ({ superName, interfaces = [] }) =>
      [superName, ...interfaces].flatMap(name => name ?? []),
    )
    return this.#knownExtenders
  }

  /** The classes that directly extend or implement one with such a name. */
  extending(pattern: RegExp): readonly ClassRecord[] {
    return [...this.#extenders].flatMap(([name, records]) => (pattern.test(name) ? records : []))
  }

  textsIn(className: string): readonly string[] {
    return this.#family(className).flatMap(textsOf)
  }

  neighbours(className: string): readonly string[] {
    const own = this.#family(className)
    const called = own.flatMap(({ methods }) =>
      methods.flatMap(({ calls }) => calls.map(({ owner }) => outermost(owner))),
    )
    const callers = own
      .flatMap(({ name }) => this.#owners.of(name ?? ''))
      .map(place => outermost(this.classes[place]?.name))
    const all = new Set([...called, ...callers].filter(name => this.#families.has(name)))
    all.delete(className)
    return [...all]
  }

  /** A class and the classes inside it, which have files of their own. */
  #family(className: string): readonly ClassRecord[] {
    return this.#families.get(className) ?? []
  }

  get #families(): ReadonlyMap<string, ClassRecord[]> {
    this.#knownFamilies ??= grouped(this.classes, ({ name }) => [outermost(name)])
    return this.#knownFamilies
  }

  get #named(): ReadonlyMap<string, ClassRecord[]> {
    this.#knownNames ??= grouped(this.classes, ({ name }) => [name ?? ''])
    return this.#knownNames
  }

  get #fieldUsers(): ReadonlyMap<string, ClassRecord[]> {
    this.#knownFieldUsers ??= grouped(this.classes, ({ refs }) => refs.fields.map(({ owner }) => owner))
    return this.#knownFieldUsers
  }

  /** The classes that may make such a call, in order, and a test for the calls themselves. */
  #prepare({ owner, ownerRe, name, nameRe }: CallMatcher): {
    callers: readonly ClassRecord[]
    matches: (call: MethodCall) => boolean
  } {
    const owners = this.#owners.find(owner, ownerRe)
    // Most rules look for calls to few classes. Searching all method names as well isn't worthwhile then.
    const names = owners ? undefined : this.#names.find(name, nameRe)
    const places = owners ? this.#owners.ofAll(owners) : names && this.#names.ofAll(names)
    return {
      callers: places?.flatMap(place => this.classes[place] ?? []) ?? this.classes,
      matches: call =>
        (owners?.has(call.owner) ?? true) &&
        (names?.has(call.name) ?? ((!name || call.name === name) && (!nameRe || nameRe.test(call.name)))),
    }
  }
}

/** For each called class or method name, the indexes of the classes that call it. */
class Callers {
  readonly #classes: readonly ClassRecord[]
  readonly #keyOf: (call: MethodCall) => string
  #known: ReadonlyMap<string, readonly number[]> | undefined
  #keys: Searchable | undefined

  constructor(classes: readonly ClassRecord[], keyOf: (call: MethodCall) => string) {
    this.#classes = classes
    this.#keyOf = keyOf
  }

  of(key: string): readonly number[] {
    this.#known ??= callersIn(this.#classes, this.#keyOf)
    return this.#known.get(key) ?? []
  }

  ofAll(keys: ReadonlySet<string>): number[] {
    return [...new Set([...keys].flatMap(key => this.of(key)))].sort((a, b) => a - b)
  }

  /** The keys that match both; undefined if neither is given. */
  find(exact: string | undefined, expression: RegExp | undefined): ReadonlySet<string> | undefined {
    if (!expression) return exact ? new Set([exact]) : undefined
    this.#known ??= callersIn(this.#classes, this.#keyOf)
    this.#keys ??= new Searchable([...this.#known.keys()])
    return new Set(this.#keys.matching(expression).filter(key => !exact || key === exact))
  }
}

/** `a/B` for `a/B$C`. */
export function outermost(className: string | null | undefined): string {
  if (!className) return ''
  let end = className.indexOf('$', 1)
  while (className[end - 1] === '/') end = className.indexOf('$', end + 1)
  return end < 0 ? className : className.slice(0, end)
}

/** The texts in the code of a class, and those that it puts together. */
export function textsOf({ literals, built = [] }: ClassRecord): readonly string[] {
  return built.length === 0 ? literals : [...literals, ...built]
}

/** Groups classes by their keys. */
function grouped(
  classes: readonly ClassRecord[],
  keysOf: (record: ClassRecord) => readonly string[],
): Map<string, ClassRecord[]> {
  const groups = new Map<string, ClassRecord[]>()
  for (const record of classes) {
    for (const key of keysOf(record)) {
      const group = groups.get(key)
      if (!group) groups.set(key, [record])
      else if (group[group.length - 1] !== record) group.push(record)
    }
  }
  return groups
}

function callersIn(
  classes: readonly ClassRecord[],
  keyOf: (call: MethodCall) => string,
): Map<string, number[]> {
  const callers = new Map<string, number[]>()
  for (const [place, { refs }] of classes.entries()) {
    for (const method of refs.methods) {
      const key = keyOf(method)
      const known = callers.get(key)
      if (!known) callers.set(key, [place])
      else if (known[known.length - 1] !== place) known.push(place)
    }
  }
  return callers
}
