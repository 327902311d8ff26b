/**
 * Finds the texts that a mod only puts together while it runs: unlocked by one of its own methods, written
 * as numbers, or joined from parts. Thieves hide addresses and the names of what they call like this, so a
 * bytecode interpreter calculates them.
 */

import { readCode } from '../bytecode/class-file.js'
import type { ClassRecord, MethodCall, MethodSummary } from '../bytecode/class-record.js'
import type { CodeIndex } from '../bytecode/code-index.js'
import { isLibrary } from '../facts/library-packages.js'
import type { StringPool } from '../texts/string-pool.js'
import { type Body, bodyFrom, type Found, Interpreter } from './interpreter.js'
import { JavaArray, UNKNOWN, type Value } from './values.js'

/** The texts that the calls of a method produce, by their position in its code. */
export type FoundTexts = ReadonlyMap<number, Found>

/** Methods that turn one text into another, or numbers into a text. */
const UNLOCKS = /^\((?:Ljava\/lang\/(?:String|Object);|[IJCZ]|\[[BCI])+\)(?:Ljava\/lang\/String;|\[[BC])$/
const TAKES_APART = new Set(['charAt', 'toCharArray', 'getBytes', 'reverse', 'decode'])
/** Whatever else such a method calls has no effect. */
const HARMLESS = /^(?:java\/(?:lang|util|nio\/charset|security)\/|javax\/crypto\/)/
/** Launchers keep accounts in such files, and thieves often write the path in parts. */
const ACCOUNT_FILE = /accounts\w*\.json$/
/** Calls that put together commands, paths or texts, by their class and by their name. */
const JOINERS = new Set(['java/lang/ProcessBuilder', 'java/lang/Runtime', 'java/util/Base64$Decoder'])
const JOINING = new Set(['reverse', 'concat', 'getenv'])
/** Parts of Java with which hidden texts can do harm. */
const POWERFUL = new Set([
  ...JOINERS,
  'java/lang/reflect/Method',
  'java/lang/invoke/MethodHandle',
  'java/net/URL',
  'java/net/URI',
  'java/net/Socket',
])
/** A text in this many pieces is cut on purpose. */
const MIN_PIECES = 6

/** Steps that may lead to nothing, and steps for each method, so that a long one leaves some for the others. */
const MAX_STEPS = 25_000
const MAX_METHOD_STEPS = 10_000
/** Steps that have unlocked a text don't count, up to this many. */
const MAX_USEFUL_STEPS = 400_000
/** Steps for each static initialiser that unlocks the texts of its class, and for all of them. */
const MAX_START_STEPS = 100_000
const MAX_ALL_START_STEPS = 400_000
const MIN_LENGTH = 4
const MAX_LENGTH = 4000

export class HiddenTexts {
  readonly #code: CodeIndex
  readonly #texts: StringPool
  readonly #interpreter: Interpreter
  readonly #bodies = new Map<ClassRecord, ReadonlyMap<string, Body>>()
  /** What static fields contain, by their class and name. */
  readonly #values = new Map<string, Map<string, Value>>()
  readonly #found = new Map<ClassRecord, ReadonlyMap<string, FoundTexts>>()
  readonly #descriptors = new Map<string, boolean>()
  /** The classes whose static initialisers unlock texts. */
  readonly #unlockedAtStart: readonly ClassRecord[]
  #left = MAX_STEPS
  #leftForMethod = 0
  #useful = 0

  constructor(code: CodeIndex, texts: StringPool) {
    this.#code = code
    this.#texts = texts
    this.#interpreter = new Interpreter({
      bodyOf: call => this.#bodyOf(call),
      valueOf: field => this.#valueOf(field),
      setValue: ({ owner, name }, value) => this.#fieldsOf(owner).set(name, value),
      count: steps => {
        this.#left -= steps
        this.#leftForMethod -= steps
        return this.#left > 0 && this.#leftForMethod > 0
      },
    })
    this.#unlockedAtStart = this.#unlockAtStart()
    const suspects = [...this.#suspects()]
    const own = suspects.filter(([{ name }]) => !isLibrary(name))
    // In a large mod, there may not be enough steps for all, so the most dangerous classes come first.
    const powerful = new Set(code.using(POWERFUL, new Set()))
    const first = own.filter(([record]) => powerful.has(record))
    for (const [record, methods] of new Map([...first, ...own, ...suspects]))
      this.#lookThrough(record, methods)
  }

  in(record: ClassRecord): ReadonlyMap<string, FoundTexts> | undefined {
    return this.#found.get(record)
  }

  /** The methods that unlock or join texts. */
  #suspects(): Map<ClassRecord, ReadonlySet<string>> {
    const readers = new Set([
      ...this.#unlockedAtStart,
      ...this.#code.usingFieldsOf(this.#unlockedAtStart.map(({ name }) => name ?? '')),
    ])
    const unlocking = this.#unlocking()
    const owners = new Set([...unlocking].map(key => key.slice(0, key.indexOf('.'))))
    const classes = [
      ...this.#code.using(owners, JOINING),
      ...this.#code.using(JOINERS, new Set()),
      ...this.#code.classes.filter(({ spells, literals }) => spells || literals.some(isAccountFile)),
      ...readers,
    ]
    const isSuspect = ({ owner, name, descriptor }: MethodCall): boolean =>
      JOINERS.has(owner) ||
      JOINING.has(name) ||
      (owners.has(owner) && unlocking.has(keyOf(owner, name, descriptor)))
    const suspects = new Map<ClassRecord, ReadonlySet<string>>()
    for (const record of new Set(classes)) {
      const methods = record.methods.filter(
        ({ name, calls }) =>
          calls.some(isSuspect) ||
          (record.spells && makesText(calls)) ||
          (readers.has(record) && name !== '<clinit>') ||
          record.literals.some(isAccountFile),
      )
      if (methods.length > 0)
        suspects.set(record, new Set(methods.map(({ name, descriptor }) => name + descriptor)))
    }
    return suspects
  }

  /** Runs the static initialisers that unlock texts, and keeps what they leave in fields. */
  #unlockAtStart(): ClassRecord[] {
    let left = MAX_ALL_START_STEPS
    const classes = this.#code.classes.filter(({ methods }) => methods.some(unlocksAtStart))
    return classes.filter(record => {
      const start = this.#bodiesOf(record).get('<clinit>()V')
      if (!start || left <= 0) return false
      this.#left = left
      this.#leftForMethod = MAX_START_STEPS
      this.#interpreter.run(start)
      left = this.#left
      this.#left = MAX_STEPS
      const texts = this.#textsInFields(record)
      record.built = texts
      return texts.length > 0
    })
  }

  #textsInFields({ name, literals }: ClassRecord): string[] {
    return [...this.#fieldsOf(name ?? '').values()]
      .flatMap(value => (value instanceof JavaArray ? value.items : value))
      .flatMap(value => (typeof value === 'string' && !literals.includes(value) ? value : []))
      .filter(({ length }) => length >= MIN_LENGTH && length <= MAX_LENGTH)
  }

  /** Remembers the answers, because many methods have the same descriptor. */
  #unlocks(descriptor: string): boolean {
    const known = this.#descriptors.get(descriptor)
    if (known !== undefined) return known
    const answer = UNLOCKS.test(descriptor)
    this.#descriptors.set(descriptor, answer)
    return answer
  }

  /** The mod's own methods that could unlock texts. */
  #unlocking(): ReadonlySet<string> {
    const found = new Set<string>()
    for (const { name: owner, methods } of this.#code.classes) {
      for (const { name, descriptor, calls } of methods) {
        if (calls.length === 0 || !this.#unlocks(descriptor)) continue
        const isHarmless = calls.every(call => call.owner === owner || HARMLESS.test(call.owner))
        const isMade = !descriptor.startsWith('(L') || calls.some(call => TAKES_APART.has(call.name))
        if (isHarmless && isMade) found.add(keyOf(owner ?? '', name, descriptor))
      }
    }
    return found
  }

  #lookThrough(record: ClassRecord, methods: ReadonlySet<string>): void {
    if (this.#left <= 0) return
    const found = new Map<string, FoundTexts>()
    const texts = new Set<string>()
    const isNew = ({ text, isWhole }: Found): boolean =>
      isWhole &&
      text.length >= MIN_LENGTH &&
      !record.literals.some(own => own.includes(text) || text.includes(own))
    for (const [name, body] of this.#read(record, methods)) {
      const before = this.#left
      this.#leftForMethod = MAX_METHOD_STEPS
      const inMethod = this.#interpreter.textsIn(body)
      if (this.#useful < MAX_USEFUL_STEPS && [...inMethod.values()].some(isNew)) {
        this.#useful += before - this.#left
        this.#left = before
      }
      if (inMethod.size === 0) continue
      found.set(name, inMethod)
      for (const { text } of inMethod.values())
        if (text.length >= MIN_LENGTH && text.length <= MAX_LENGTH) texts.add(text)
    }
    if (found.size > 0) this.#found.set(record, found)
    for (const text of record.literals) texts.delete(text)
    record.built = [...new Set([...(record.built ?? []), ...texts])]
  }

  #read(record: ClassRecord, methods: ReadonlySet<string>): ReadonlyMap<string, Body> {
    const bodies = new Map<string, Body>()
    if (!record.data) return bodies
    readCode(record.data, this.#texts, (code, constants) => {
      const key = code.method.name + code.method.descriptor
      if (methods.has(key)) bodies.set(key, bodyFrom(record.name ?? '', code, constants))
    })
    return bodies
  }

  /** All methods of a class that others call to unlock texts. */
  #bodiesOf(record: ClassRecord): ReadonlyMap<string, Body> {
    const known = this.#bodies.get(record)
    if (known) return known
    const names = record.methods.filter(
      ({ name, descriptor }) => name === '<clinit>' || this.#unlocks(descriptor),
    )
    const bodies = this.#read(record, new Set(names.map(({ name, descriptor }) => name + descriptor)))
    this.#bodies.set(record, bodies)
    return bodies
  }

  #bodyOf({ owner, name, descriptor }: MethodCall): Body | undefined {
    if (name === '<init>' || !this.#unlocks(descriptor)) return undefined
    for (const record of this.#code.named(owner)) {
      const body = this.#bodiesOf(record).get(name + descriptor)
      if (body) return body
    }
    return undefined
  }

  #valueOf({ owner, name }: MethodCall): Value {
    const fields = this.#fieldsOf(owner)
    if (!fields.has(name)) {
      fields.set(name, UNKNOWN)
      for (const record of this.#code.named(owner)) {
        const start = this.#bodiesOf(record).get('<clinit>()V')
        if (start) this.#interpreter.textsIn(start)
      }
    }
    return fields.get(name) ?? UNKNOWN
  }

  #fieldsOf(className: string): Map<string, Value> {
    const fields = this.#values.get(className) ?? new Map<string, Value>()
    this.#values.set(className, fields)
    return fields
  }
}

function keyOf(owner: string, name: string, descriptor: string): string {
  return `${owner}.${name}${descriptor}`
}

function isAccountFile(text: string): boolean {
  return text.endsWith('.json') && ACCOUNT_FILE.test(text)
}

/** Whether it is a static initialiser that changes texts letter by letter, as some obfuscators add it. */
function unlocksAtStart({ name, calls }: MethodSummary): boolean {
  return (
    name === '<clinit>' &&
    calls.some(call => TAKES_APART.has(call.name)) &&
    calls.some(call => makesTextOfNumbers(call) || call.descriptor.startsWith('(C)Ljava/lang/StringBu'))
  )
}

function makesTextOfNumbers({ owner, name, descriptor }: MethodCall): boolean {
  return owner === 'java/lang/String' && name === '<init>' && descriptor.startsWith('([')
}

/** Whether a method makes a text out of numbers or many pieces. */
function makesText(calls: readonly MethodCall[]): boolean {
  const isMade = calls.some(
    call =>
      makesTextOfNumbers(call) ||
      (call.owner === 'java/lang/String' && (call.name === 'join' || call.name === 'format')) ||
      (call.owner !== 'java/lang/String' && UNLOCKS.test(call.descriptor) && /\[[BCI]/.test(call.descriptor)),
  )
  return isMade || calls.filter(({ name }) => name === 'append').length >= MIN_PIECES
}
