/** Finds the methods that a value can reach. A class is only read when something leads there. */

import { MAX_CALLS, readCode } from '../bytecode/class-file.js'
import type { ClassRecord, MethodCall, MethodSummary } from '../bytecode/class-record.js'
import { BY_REFERENCE, type CallRecord, type CodeIndex, outermost, textsOf } from '../bytecode/code-index.js'
import { HOME_SETTING } from '../facts/personal-folders.js'
import { GAME_CLASS, KEY_MEMBER, NAMES_SESSION, SESSION_CLASS } from '../facts/session.js'
import type { HiddenTexts } from '../interpreter/index.js'
import type { StringPool } from '../texts/string-pool.js'
import { behaviourOf } from './behaviour.js'
import { graphOf, WRITES_OBJECT } from './graph-builder.js'
import { ALL_FIELDS, type MethodGraph, type OwnCall } from './method-graph.js'
import { LISTS_MEMBERS, namesIn } from './reflection.js'
import {
  DEFINES_CLASS,
  isSource,
  KNOWN_NAME,
  KNOWN_OWNER,
  LOGIN_COMMAND,
  patternOf,
  type Secret,
  type Sink,
} from './sources-and-sinks.js'

/** Steps for each method, in addition to its code. */
const METHOD_STEPS = 100

const LISTS_DRIVES = new Set(['listRoots'])
const READS_OWN_FILE = new Set(['getResourceAsStream', 'getResource'])
/** Classes whose methods are called with what others send or type. */
const LISTENERS: Readonly<Partial<Record<Secret, RegExp>>> = {
  web: /\/WebSocket(?:\$?Listener|Client)$/,
  keys: /\/(?:NativeKeyListener|WinUser\$LowLevelKeyboardProc)$/,
}

interface Overview {
  taking: ReadonlyMap<Secret, ReadonlySet<ClassRecord>>
  leaving: ReadonlyMap<Sink, ReadonlySet<string>>
  named: ReadonlyMap<Sink, ReadonlyMap<string, CallRecord>>
}

interface KnownClass {
  /** In the places of their methods. */
  graphs: MethodGraph[]
  reads: number
}

/** First, only the wanted methods of a class are followed. If others are wanted later, the rest is as well. */
const MAX_READS = 2

/** Whoever calls a method by its name uses one of these. */
const LOOKUP_RESULTS = new Set([
  'java/lang/reflect/Method',
  'java/lang/reflect/Field',
  'java/lang/reflect/Constructor',
  'java/lang/invoke/MethodHandle',
])

export class Methods {
  readonly #code: CodeIndex
  readonly #texts: StringPool
  readonly #hiddenTexts: HiddenTexts | undefined
  #knownOverview: Overview | undefined
  #knownWriters: readonly MethodGraph[] | undefined
  readonly #count: (steps: number) => boolean
  readonly #known = new Map<ClassRecord, KnownClass>()
  /** Names and descriptors of the methods that have code. */
  readonly #names = new Map<ClassRecord, ReadonlySet<string>>()
  /** By the method and how it is called, because many classes make the same calls. */
  readonly #holders = new Map<string, readonly ClassRecord[]>()
  readonly #called = new Map<OwnCall, readonly MethodGraph[]>()
  readonly #callers = new Map<MethodGraph, readonly [MethodGraph, OwnCall][]>()
  readonly #sharing = new Map<string, readonly [MethodGraph, number][]>()

  /** `count` gets the number of bytes of code that were read, and returns whether more may be read. */
  constructor(
    code: CodeIndex,
    texts: StringPool,
    hiddenTexts: HiddenTexts | undefined,
    count: (steps: number) => boolean,
  ) {
    this.#code = code
    this.#texts = texts
    this.#hiddenTexts = hiddenTexts
    this.#count = count
  }

  classesThatTake(secret: Secret): ClassRecord[] {
    // Mods that translate or filter the chat see all of it, but don't look for passwords.
    if (secret === 'password') return [...this.#code.withText(LOGIN_COMMAND)]
    const text = patternOf(secret)
    if (secret === 'found') return this.#lookingAround()
    const { inSession } = this.#code
    return [
      ...new Set([
        ...(this.#overview.taking.get(secret) ?? []),
        ...(text ? this.#code.withText(text) : []),
        ...(secret === 'account'
          ? [
              ...inSession,
              ...this.#code.atJoin,
              ...this.#code.callersOf(inSession),
              ...this.#lookingUpKey(),
              ...this.#writingSession(),
            ]
          : []),
        ...(LISTENERS[secret] ? this.#code.extending(LISTENERS[secret]) : []),
        ...(secret === 'locked' ? this.#unlocking() : []),
        ...(secret === 'class' ? this.#readingClasses() : []),
      ]),
    ]
  }

  /** Classes that may look up the key by its name, or among everything in the session. */
  #lookingUpKey(): readonly ClassRecord[] {
    const asking = this.#code
      .using(LOOKUP_RESULTS, new Set())
      .filter(record => textsOf(record).some(text => KEY_MEMBER.test(text)))
    return [...asking, ...this.#code.usingNames(LISTS_MEMBERS).filter(hasSession)]
  }

  /** Classes that may write the whole session into a text. */
  #writingSession(): readonly ClassRecord[] {
    return this.#code
      .usingNames(WRITES_OBJECT)
      .filter(({ refs }) =>
        [...refs.methods, ...refs.fields].some(({ descriptor }) => NAMES_SESSION.test(descriptor)),
      )
  }

  /**
   * Classes that look through folders, if they or those near them know the player's home folder, or read their own
   * code.
   */
  #lookingAround(): ClassRecord[] {
    const knowing = [
      ...this.#code.withText(HOME_SETTING),
      ...this.#code.using(new Set(), LISTS_DRIVES),
      ...this.#readingClasses(),
    ]
    const homes = new Set(knowing.map(({ name }) => outermost(name)))
    return [...(this.#overview.taking.get('found') ?? [])].filter(({ name }) => {
      const own = outermost(name)
      return homes.has(own) || this.#code.neighbours(own).some(next => homes.has(next))
    })
  }

  #readingClasses(): readonly ClassRecord[] {
    return this.#code
      .using(new Set(), READS_OWN_FILE)
      .filter(({ literals }) => literals.some(text => text.endsWith('.class')))
  }

  /** Classes that may unlock the mod's own files or a download: those that make code out of data, and those near them. */
  #unlocking(): readonly ClassRecord[] {
    const making = this.classesThatLeave(['code'])
    const reading = [
      ...this.#code.using(new Set(), READS_OWN_FILE),
      ...(this.#overview.taking.get('web') ?? []),
    ]
    return reading.filter(({ name }) => {
      const own = outermost(name)
      return making.has(own) || this.#code.neighbours(own).some(next => making.has(next))
    })
  }

  /** The names of the outermost classes that use one of the sinks. */
  classesThatLeave(sinks: readonly Sink[]): ReadonlySet<string> {
    // Nearly every program writes files, so that says little.
    const telling = sinks.length > 1 ? sinks.filter(sink => sink !== 'file') : sinks
    return new Set(telling.flatMap(sink => [...(this.#overview.leaving.get(sink) ?? [])]))
  }

  /** Which classes use which sources and sinks. */
  get #overview(): Overview {
    if (this.#knownOverview) return this.#knownOverview
    const taking = new Map<Secret, Set<ClassRecord>>()
    const leaving = new Map<Sink, Set<string>>()
    for (const [record, member] of this.#code.references(KNOWN_OWNER, KNOWN_NAME)) {
      const { secrets, sinks } = behaviourOf(member)
      for (const secret of secrets) if (isSource(secret, member)) addTo(taking, secret, record)
      for (const { sink } of sinks) {
        addTo(leaving, sink, outermost(record.name))
        // A program that is started can also send something out.
        if (sink === 'start') addTo(leaving, 'out', outermost(record.name))
      }
    }
    const named = new Map<Sink, Map<string, CallRecord>>()
    for (const record of this.#code.using(LOOKUP_RESULTS, new Set())) {
      const user = outermost(record.name)
      // This name says enough without its class.
      if (record.literals.some(text => DEFINES_CLASS.test(text))) addTo(leaving, 'code', user)
      for (const member of namesIn(textsOf(record))) {
        const { secrets, sinks } = behaviourOf(member)
        for (const secret of secrets) addTo(taking, secret, record)
        for (const { sink } of sinks) {
          addTo(leaving, sink, user)
          const call = { ...member, className: record.name ?? '', method: BY_REFERENCE }
          named.set(sink, (named.get(sink) ?? new Map<string, CallRecord>()).set(user, call))
        }
      }
    }
    this.#knownOverview = { taking, leaving, named }
    return this.#knownOverview
  }

  /** A call through this sink that a class makes by name. */
  sinkByName(className: string, sink: Sink): CallRecord | undefined {
    return this.#overview.named.get(sink)?.get(className)
  }

  calledBy(call: OwnCall): readonly MethodGraph[] {
    const known = this.#called.get(call)
    if (known) return known
    const { name, descriptor } = call.called
    const graphs = this.#holdersOf(call.called).flatMap(record =>
      this.in(record, method => method.name === name && method.descriptor === descriptor),
    )
    this.#called.set(call, graphs)
    return graphs
  }

  callsOf(graph: MethodGraph): readonly [MethodGraph, OwnCall][] {
    const known = this.#callers.get(graph)
    if (known) return known
    const { className, method, descriptor } = graph
    const isCall = (call: MethodCall): boolean => call.name === method && call.descriptor === descriptor
    const callers = this.#code
      .callersOf([...this.#code.ancestorsOf(className).flat(), ...this.#code.descendantsOf(className)])
      .filter(({ refs }) => refs.methods.some(isCall))
      .flatMap(record => this.in(record, mayCall(record, isCall)))
      .flatMap(caller =>
        caller.calls
          .filter(({ called }) => isCall(called))
          .filter(call => this.calledBy(call).includes(graph))
          .map((call): [MethodGraph, OwnCall] => [caller, call]),
      )
    this.#callers.set(graph, callers)
    return callers
  }

  /** All places of a field, file or property. */
  sharing(name: string): readonly [MethodGraph, number][] {
    const known = this.#sharing.get(name)
    if (known) return known
    const [kind = '', text] = name.split(/ (.*)/s)
    const classes = text === undefined ? this.#code.usingField(kind) : this.#code.withEnding(text)
    const graphs = classes.flatMap(record => this.in(record))
    // Any class that writes whole objects may write this one.
    const writers = kind.endsWith(ALL_FIELDS) ? this.#writers : []
    const places: [MethodGraph, number][] = []
    for (const graph of new Set([...graphs, ...writers]))
      for (const [node, other] of graph.shared ?? []) if (other === name) places.push([graph, node])
    this.#sharing.set(name, places)
    return places
  }

  /** The methods that write whole objects. */
  get #writers(): readonly MethodGraph[] {
    const isWriting = ({ name }: MethodCall): boolean => WRITES_OBJECT.test(name)
    this.#knownWriters ??= this.#code
      .usingNames(WRITES_OBJECT)
      .flatMap(record => this.in(record, mayCall(record, isWriting)))
    return this.#knownWriters
  }

  /** Forgets results that are incomplete because the limit was reached. */
  forget(): void {
    this.#called.clear()
    this.#callers.clear()
    this.#sharing.clear()
    this.#knownWriters = undefined
  }

  /** The methods of a class, or only those that are wanted. */
  in(record: ClassRecord, isWanted: (method: MethodSummary) => boolean = () => true): readonly MethodGraph[] {
    const { methods } = record
    const known = this.#known.get(record) ?? { graphs: [], reads: 0 }
    const { graphs } = known
    const isMissing = (): boolean =>
      // Nothing is listed of a damaged class.
      methods.length === 0 ||
      methods.some((method, place) => method.hasCode && !graphs[place] && isWanted(method))
    if (known.reads < MAX_READS && isMissing() && this.#count(0)) this.#read(record, known, isWanted)
    return graphs.filter((_, place) => {
      const method = methods[place]
      return !method || isWanted(method)
    })
  }

  #read(record: ClassRecord, known: KnownClass, isWanted: (method: MethodSummary) => boolean): void {
    if (!record.data) return
    const { graphs } = known
    const isFirst = known.reads === 0
    known.reads += 1
    this.#known.set(record, known)
    const around = {
      isOwn: (call: MethodCall) => this.#holdersOf(call).length > 0,
      isAtJoin: (name: string) => this.#code.atJoin.some(({ name: other }) => other === name),
      isInSession: (name: string) => this.#code.inSession.some(({ name: other }) => other === name),
      knowsGame: (name: string) =>
        this.#code.named(name).some(record => textsOf(record).some(text => GAME_CLASS.test(text))),
      asksForKey: (name: string) =>
        this.#code.inSession.some(({ name: other, asksForKey }) => asksForKey && other === name),
    }
    readCode(record.data, this.#texts, (code, constants) => {
      // All methods count, so that the limits don't depend on what is wanted first.
      if (isFirst) this.#count(METHOD_STEPS + code.end - code.start)
      const method = record.methods[code.place]
      if (graphs[code.place] || (isFirst && method && !isWanted(method))) return
      const found = this.#hiddenTexts?.in(record)?.get(code.method.name + code.method.descriptor)
      graphs[code.place] = graphOf(record.name ?? '', code, constants, around, found)
    })
  }

  /** The classes whose code a call can run: the nearest ancestor that has the method, and any subclass. */
  #holdersOf(call: MethodCall): readonly ClassRecord[] {
    if (!this.#code.holds(call.owner)) return []
    const method = call.name + call.descriptor
    const isFixed = call.kind === 'static' || call.name === '<init>'
    const key = `${call.owner}${isFixed ? '!' : '.'}${method}`
    const known = this.#holders.get(key)
    if (known) return known
    const has = (record: ClassRecord): boolean => this.#namesIn(record).has(method)
    const ancestors = this.#code.ancestorsOf(call.owner)
    const above = ancestors.find(records => records.some(has)) ?? []
    const below = isFixed ? [] : this.#code.descendantsOf(call.owner)
    const holders = [...new Set([...above, ...below].filter(has))]
    this.#holders.set(key, holders)
    return holders
  }

  #namesIn(record: ClassRecord): ReadonlySet<string> {
    const known = this.#names.get(record)
    if (known) return known
    const names = new Set(
      record.methods.filter(({ hasCode }) => hasCode).map(({ name, descriptor }) => name + descriptor),
    )
    this.#names.set(record, names)
    return names
  }
}

function addTo<Key, Value>(sets: Map<Key, Set<Value>>, key: Key, value: Value): void {
  const set = sets.get(key)
  if (set) set.add(value)
  else sets.set(key, new Set([value]))
}

/** Whether a class gets the game's session from anywhere. Only then can it go through its members. */
function hasSession(record: ClassRecord): boolean {
  const { refs, methods } = record
  return (
    refs.methods.some(
      ({ owner, descriptor }) =>
        SESSION_CLASS.test(owner) || GAME_CLASS.test(owner) || NAMES_SESSION.test(descriptor),
    ) ||
    [...refs.fields, ...methods].some(({ descriptor }) => NAMES_SESSION.test(descriptor)) ||
    textsOf(record).some(text => SESSION_CLASS.test(text.replaceAll('.', '/')))
  )
}

/** Returns a test for the methods of a class that could make such a call, in whatever way. */
function mayCall(
  { passed }: ClassRecord,
  isCall: (call: MethodCall) => boolean,
): (method: MethodSummary) => boolean {
  if (passed.some(isCall)) return () => true
  return ({ calls, callsRead }) =>
    !callsRead ||
    calls.length === MAX_CALLS ||
    calls.some(call => isCall(call) || LOOKUP_RESULTS.has(call.owner))
}
