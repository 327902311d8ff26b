/**
 * Reads compiled Java classes without loading them. Malware can mislead other class readers on purpose, so
 * this one looks only at what the JVM itself uses.
 */

import { KEY_IN_MIXIN } from '../facts/session.js'
import { StringPool } from '../texts/string-pool.js'
import type { ClassAccess, ClassRecord, DynamicCall, MethodCall, MethodSummary } from './class-record.js'
import { callKind, instructionLength, OP, OP_LENGTH } from './instructions.js'
import { TextBuilder } from './spelled-text.js'

export interface ReadOptions {
  /** Limit for each list of texts. Three times as many entries of the constant pool are read. */
  maxStrings?: number
  maxMethods?: number
  /** How much code is searched for calls, in all methods together. */
  maxCodeBytes?: number
  /**
   * For reading many classes. Their texts are kept here, and their records leave out the lists that only
   * matter for a single class: `utf8`, `handles`, the classes in `refs` and the class's own fields there.
   */
  texts?: StringPool
}

export interface ClassReadFailure {
  ok: false
  reason: string
}

export interface CallSite {
  /** Index of the called method in the constant pool. */
  index: number
  kind: MethodCall['kind']
}

/** The code of one method. Its constants are only available until the next class is read. */
export interface MethodCode {
  method: MethodSummary
  /** Counted from the first method of the class. */
  place: number
  bytes: Buffer
  /** Where the instructions begin and end. */
  start: number
  end: number
  locals: number
  stack: number
  /** Positions are counted from the start of the code, as in jumps. */
  handlers: { from: number; to: number; at: number }[]
}

export interface Constants {
  /** Undefined if the constant isn't a text. */
  text(index: number): string | undefined
  /** A text with all its characters, or a whole number. */
  value(index: number): string | number | bigint | undefined
  className(index: number): string
  field(index: number): MethodCall | undefined
  /** Returns the same object each time for the same constant. */
  method(index: number, kind: MethodCall['kind']): MethodCall | undefined
  dynamic(index: number): DynamicCall | undefined
}

export const TAG = {
  UTF8: 1,
  INTEGER: 3,
  FLOAT: 4,
  LONG: 5,
  DOUBLE: 6,
  CLASS: 7,
  STRING: 8,
  FIELDREF: 9,
  METHODREF: 10,
  INTERFACE_METHODREF: 11,
  NAME_AND_TYPE: 12,
  METHOD_HANDLE: 15,
  METHOD_TYPE: 16,
  DYNAMIC: 17,
  INVOKE_DYNAMIC: 18,
  MODULE: 19,
  PACKAGE: 20,
} as const

const CLASS_MAGIC = 0xcafebabe
const MIN_CLASS_BYTES = 24
/** Length of each kind of constant in bytes, including its tag. A text adds its own length. */
const ENTRY_LENGTH: readonly (number | undefined)[] = [
  ...[undefined, 3, undefined, 5, 5, 9, 9, 3, 3, 5, 5, 5, 5],
  ...[undefined, undefined, 4, 3, 5, 5, 3, 3],
]

/** Instructions that call a method, load a constant, or store a number, byte or character in an array. */
const REPORTED = new Uint8Array(256)
for (const opcode of [OP.LDC, OP.LDC_W, OP.IASTORE, OP.BASTORE, OP.CASTORE]) REPORTED[opcode] = 1
REPORTED.fill(1, OP.INVOKEVIRTUAL, OP.INVOKEDYNAMIC + 1)

/** Max stack, max locals and the length come before the code. */
const CODE_HEADER_BYTES = 8
const SHORT_HEADER_BYTES = 4

/** Kinds of handles. Lower numbers refer to fields. */
const FIRST_CALL_HANDLE = 5
const STATIC_HANDLE = 6

const MAX_INTERFACES = 20
const MAX_CLASS_REFS = 2000
const MAX_METHOD_REFS = 4000
const MAX_FIELD_REFS = 2000
const MAX_HANDLES = 40
const MAX_BOOTSTRAP_ARGUMENTS = 255
/** In the list of a method's calls. */
export const MAX_CALLS = 120

const NO_CALLS: MethodCall[] = []

/** Ends the reading of a class that is cut off. */
class Cut extends Error {}

/**
 * Accepts any input. If a class is cut off or exceeds a limit, its record says so and contains what could be
 * read.
 */
export function readClass(bytes: Buffer, options: ReadOptions = {}): ClassRecord | ClassReadFailure {
  if (!Buffer.isBuffer(bytes) || bytes.length < MIN_CLASS_BYTES)
    return failure('It is too short for a class.')
  if (bytes.readUInt32BE() !== CLASS_MAGIC) return failure('It does not begin like a class.')
  if (bytes.readUInt16BE(8) === 0) return failure('It has no constants.')
  return new ClassReader(bytes, options).read()
}

/** Passes on the code of every method. Of a damaged class, only the part before the damage is read. */
export function readCode(
  bytes: Buffer,
  texts: StringPool,
  tell: (code: MethodCode, constants: Constants) => void,
): void {
  if (bytes.length < MIN_CLASS_BYTES || bytes.readUInt16BE(8) === 0) return
  const all = { maxStrings: MAX_POOL, maxMethods: MAX_POOL, maxCodeBytes: 0 }
  new ClassReader(bytes, { ...all, texts }).forEachMethod(tell)
}

/** The calls in the body of a code attribute, in code order. */
export function callsInCode(body: Buffer): CallSite[] {
  if (!Buffer.isBuffer(body) || body.length < CODE_HEADER_BYTES) return []
  const sites: CallSite[] = []
  const start = CODE_HEADER_BYTES
  const end = Math.min(start + body.readUInt32BE(4), body.length)
  for (let at = nextReported(body, start, start, end); at < end; ) {
    const opcode = body[at] ?? 0
    const kind = callKind(opcode)
    if (kind) sites.push({ index: u2(body, at + 1), kind })
    at = nextReported(body, at + (OP_LENGTH[opcode] ?? 1), start, end)
  }
  return sites
}

/** The next instruction that `REPORTED` marks, from this position on; `end` if no complete one follows. */
function nextReported(bytes: Buffer, from: number, start: number, end: number): number {
  for (let at = from; at < end; ) {
    const opcode = bytes[at] ?? 0
    const length = instructionLength(bytes, at, start, end)
    if (length === undefined) return end
    if (REPORTED[opcode]) return at + length > end ? end : at
    at += length
  }
  return end
}

/**
 * The constant pool of the class that is being read, with one item for each index. Reading is never
 * interrupted, so all classes can use the same lists. Creating new ones would take longer than filling them.
 */
const MAX_POOL = 65_536
const scratch = {
  /** How many items the last class filled. */
  used: 0,
  tags: new Uint8Array(MAX_POOL),
  /** The one or two numbers after the tag. For a text: where it begins and ends. */
  first: new Uint32Array(MAX_POOL),
  second: new Uint32Array(MAX_POOL),
  texts: new Array<string | undefined>(MAX_POOL).fill(undefined),
  /** Calls of the method at this index. Most are made many times. */
  calls: new Array<MethodCall | undefined>(MAX_POOL).fill(undefined),
  /** Calls in the current method. */
  method: [] as MethodCall[],
}

class ClassReader {
  readonly #bytes: Buffer
  readonly #maxStrings: number
  readonly #maxMethods: number
  readonly #maxCodeBytes: number
  #at = 8
  #truncated = false

  /** Size of the constant pool. */
  readonly #count: number
  readonly #tags = scratch.tags
  readonly #first = scratch.first
  readonly #second = scratch.second
  readonly #texts = scratch.texts
  readonly #calls = scratch.calls
  readonly #known: StringPool
  readonly #isOneOfMany: boolean
  readonly #built: string[] = []
  readonly #builder = new TextBuilder()
  /** Where the code of each method begins. Only set while `forEachMethod` runs. */
  #bodies: { method: MethodSummary; place: number; body: number; length: number }[] | undefined
  #bootstraps: number[] = []

  constructor(bytes: Buffer, options: ReadOptions) {
    this.#bytes = bytes
    this.#maxStrings = options.maxStrings ?? 4000
    this.#maxMethods = options.maxMethods ?? 600
    this.#maxCodeBytes = options.maxCodeBytes ?? 512 * 1024
    this.#count = bytes.readUInt16BE(8)
    // A damaged class may refer to constants beyond its own.
    const used = Math.max(this.#count, scratch.used)
    scratch.used = this.#count
    this.#tags.fill(0, 0, used)
    this.#texts.fill(undefined, 0, used)
    this.#calls.fill(undefined, 0, used)
    this.#known = options.texts ?? new StringPool()
    this.#isOneOfMany = options.texts !== undefined
  }

  read(): ClassRecord | ClassReadFailure {
    const pool = this.#readPool()
    if (typeof pool === 'object') return pool
    const major = this.#bytes.readUInt16BE(6)
    const { refs, utf8, handles } = this.#lists()
    const record: ClassRecord = {
      ok: true,
      minor: this.#bytes.readUInt16BE(4),
      major,
      javaVersion: major >= 45 ? major - 44 : null,
      name: null,
      superName: null,
      interfaces: [],
      sourceFile: null,
      access: accessOf(0),
      fields: 0,
      methods: [],
      literals: this.#bodies ? [] : this.#literals(),
      refs,
      utf8,
      handles,
      built: this.#built,
      spells: false,
      uncalled: [],
      passed: [],
      bootstrapMethods: 0,
      changes: [],
      truncated: false,
      callsTruncated: false,
    }
    if (pool === 'whole') {
      try {
        this.#readBody(record)
      } catch (error) {
        if (!(error instanceof Cut)) throw error
        this.#truncated = true
      }
    }
    record.truncated = this.#truncated
    record.callsTruncated = record.methods.some(({ hasCode, callsRead }) => hasCode && !callsRead)
    return record
  }

  #readPool(): 'whole' | 'partial' | ClassReadFailure {
    const bytes = this.#bytes
    const count = this.#count
    const end = bytes.length
    let at = 10
    let entries = 0
    let index = 1
    while (index < count) {
      const tag = bytes[at]
      let length = tag === undefined ? 0 : ENTRY_LENGTH[tag]
      if (tag === TAG.UTF8 && at + 3 <= end) length = 3 + u2(bytes, at + 1)
      if (tag !== undefined && !length) return failure(`It has a constant of unknown kind ${tag}`)
      if (tag === undefined || !length || at + length > end) {
        this.#truncated = true
        return 'partial'
      }
      this.#keep(index, tag, at, length)
      at += length
      index += tag === TAG.LONG || tag === TAG.DOUBLE ? 2 : 1
      entries += 1
      if (entries > 3 * this.#maxStrings) {
        this.#truncated = true
        if (index < count) return 'partial'
      }
    }
    this.#at = at
    return 'whole'
  }

  #keep(index: number, tag: number, at: number, length: number): void {
    const bytes = this.#bytes
    if (tag === TAG.UTF8) {
      this.#first[index] = at + 3
      this.#second[index] = at + length
      if (!this.#bodies) this.#texts[index] = this.#known.decode(bytes, at + 3, at + length)
    } else if (tag >= TAG.INTEGER && tag <= TAG.DOUBLE) {
      if (!this.#bodies) return
      this.#first[index] = at + 1
    } else if (tag === TAG.METHOD_HANDLE) {
      this.#first[index] = bytes[at + 1] ?? 0
      this.#second[index] = u2(bytes, at + 2)
    } else {
      this.#first[index] = u2(bytes, at + 1)
      if (length === 5) this.#second[index] = u2(bytes, at + 3)
    }
    this.#tags[index] = tag
  }

  #literals(): string[] {
    const literals = new Set<string>()
    for (let index = 1; index < this.#count; index += 1) {
      if (this.#tags[index] === TAG.STRING) literals.add(this.#text(index) ?? '')
    }
    return firstOf(literals, this.#maxStrings)
  }

  #lists(): Pick<ClassRecord, 'refs' | 'utf8' | 'handles'> {
    if (this.#isOneOfMany) return { refs: { classes: [], methods: [], fields: [] }, utf8: [], handles: [] }
    const utf8 = new Set<string>()
    const classes = new Set<string>()
    const methods: MethodCall[] = []
    const fields: Omit<MethodCall, 'kind'>[] = []
    const handles: ClassRecord['handles'] = []
    for (let index = 1; index < this.#count; index += 1) {
      const tag = this.#tags[index] ?? 0
      const isMember = tag >= TAG.FIELDREF && tag <= TAG.INTERFACE_METHODREF
      const kind = tag === TAG.INTERFACE_METHODREF ? 'interface' : 'virtual'
      const member = isMember ? this.#reference(index, kind) : undefined
      if (tag === TAG.UTF8) utf8.add(this.#text(index) ?? '')
      else if (tag === TAG.CLASS) classes.add(this.#text(index) ?? '')
      else if (tag === TAG.METHOD_HANDLE) {
        handles.push({ kind: this.#first[index] ?? 0, ref: this.#second[index] ?? 0 })
      } else if (member && tag === TAG.FIELDREF) {
        fields.push({ owner: member.owner, name: member.name, descriptor: member.descriptor })
      } else if (member) methods.push(member)
    }
    return {
      refs: {
        classes: firstOf(classes, MAX_CLASS_REFS),
        methods: methods.slice(0, MAX_METHOD_REFS),
        fields: fields.slice(0, MAX_FIELD_REFS),
      },
      utf8: firstOf(utf8, this.#maxStrings),
      handles: handles.slice(0, MAX_HANDLES),
    }
  }

  /** Fills in the record while reading, so that a class that is cut off keeps what was read. */
  #readBody(record: ClassRecord): void {
    record.access = accessOf(this.#u2())
    record.name = this.#text(this.#u2())
    record.superName = this.#text(this.#u2())
    const interfaces = this.#u2()
    for (let i = 0; i < interfaces && this.#at + 2 <= this.#bytes.length; i += 1) {
      const name = this.#text(this.#u2())
      if (i < MAX_INTERFACES) record.interfaces.push(name)
    }
    record.fields = this.#skipFields()
    record.methods = this.#readMethods()
    record.spells = this.#builder.spells
    if (!this.#bodies) this.#listMembers(record)
    const attributes = this.#u2()
    for (let i = 0; i < attributes; i += 1) {
      const name = this.#u2()
      const length = this.#u4()
      const body = this.#skip(length)
      if (length < 2) continue
      if (this.#isNamed(name, 'SourceFile')) record.sourceFile = this.#text(this.#bytes.readUInt16BE(body))
      if (this.#isNamed(name, 'RuntimeInvisibleAnnotations')) {
        record.changes = this.#changed(body, body + length)
        if (record.changes.length > 0 && !this.#bodies) record.asksForKey = this.#asksForKey()
      }
      if (this.#isNamed(name, 'BootstrapMethods')) {
        record.bootstrapMethods = this.#bytes.readUInt16BE(body)
        if (this.#bodies) this.#bootstraps = this.#readBootstraps(body + 2, record.bootstrapMethods)
      }
    }
  }

  #asksForKey(): boolean {
    for (let index = 1; index < this.#count; index += 1)
      if (this.#tags[index] === TAG.UTF8 && KEY_IN_MIXIN.test(this.#text(index) ?? '')) return true
    return false
  }

  /** The classes of the game that this mixin changes, according to its annotations. */
  #changed(start: number, end: number): string[] {
    const bytes = this.#bytes
    const changed: string[] = []
    let at = start + 2
    for (let annotations = u2(bytes, start); annotations > 0; annotations -= 1) {
      const isMixin = this.#text(u2(bytes, at)) === 'Lorg/spongepowered/asm/mixin/Mixin;'
      let values = u2(bytes, at + 2)
      at += 4
      for (; values > 0 && at + 5 <= end; values -= 1) {
        const isList = bytes[at + 2] === 0x5b
        at += isList ? 5 : 2
        for (let items = isList ? u2(bytes, at - 2) : 1; items > 0 && at + 3 <= end; items -= 1) {
          const tag = String.fromCharCode(bytes[at] ?? 0)
          // None of the annotations that matter here contains others.
          if (tag === '@' || tag === '[') return changed
          const text = this.#text(u2(bytes, at + 1)) ?? ''
          if (isMixin && (tag === 'c' || tag === 's'))
            changed.push(text.replace(/^L|;$/g, '').replaceAll('.', '/'))
          at += tag === 'e' ? 5 : 3
        }
      }
    }
    return changed
  }

  forEachMethod(tell: (code: MethodCode, constants: Constants) => void): void {
    this.#bodies = []
    this.read()
    const bytes = this.#bytes
    const constants: Constants = {
      text: index => (this.#tags[index] === TAG.STRING ? (this.#text(index) ?? '') : undefined),
      value: index => this.#value(index),
      className: index => this.#text(index) ?? '',
      field: index => this.#reference(index, 'virtual'),
      method: (index, kind) => this.#call(index, kind),
      dynamic: index => this.#dynamic(index),
    }
    for (const { method, place, body, length } of this.#bodies) {
      const code = this.#codeIn(body, length)
      if (!code) continue
      const { start, end } = code
      const stack = this.#hasShortHeaders ? (bytes[body] ?? 0) : u2(bytes, body)
      const locals = this.#hasShortHeaders ? (bytes[body + 1] ?? 0) : u2(bytes, body + 2)
      tell(
        { method, place, bytes, start, end, locals, stack, handlers: handlersAt(bytes, end, body + length) },
        constants,
      )
    }
  }

  #handle(index: number): MethodCall | undefined {
    const kind = this.#first[index] ?? 0
    if (this.#tags[index] !== TAG.METHOD_HANDLE || kind < FIRST_CALL_HANDLE) return undefined
    return this.#reference(this.#second[index] ?? 0, kind === STATIC_HANDLE ? 'static' : 'virtual')
  }

  #value(index: number): string | number | bigint | undefined {
    const tag = this.#tags[index]
    const place = this.#first[index] ?? 0
    if (tag === TAG.INTEGER) return this.#bytes.readInt32BE(place)
    if (tag === TAG.LONG) return this.#bytes.readBigInt64BE(place)
    if (tag !== TAG.STRING || this.#tags[place] !== TAG.UTF8) return undefined
    return exactText(this.#bytes, this.#first[place] ?? 0, this.#second[place] ?? 0)
  }

  /** The very first Java classes, which Java still runs, have shorter headers before their code. */
  get #hasShortHeaders(): boolean {
    return this.#bytes.readUInt16BE(6) === 45 && this.#bytes.readUInt16BE(4) <= 2
  }

  /** Where the instructions of a method begin and end; undefined if there is no room for them. */
  #codeIn(body: number, length: number): { start: number; end: number } | undefined {
    const isShort = this.#hasShortHeaders
    const header = isShort ? SHORT_HEADER_BYTES : CODE_HEADER_BYTES
    if (length < header) return undefined
    const start = body + header
    const size = isShort ? u2(this.#bytes, body + 2) : this.#bytes.readUInt32BE(body + 4)
    return { start, end: Math.min(start + size, body + length) }
  }

  #readBootstraps(start: number, count: number): number[] {
    const places: number[] = []
    for (let i = 0, at = start; i < count && at + 4 <= this.#bytes.length; i += 1) {
      places.push(at)
      at += 4 + 2 * u2(this.#bytes, at + 2)
    }
    return places
  }

  #dynamic(index: number): DynamicCall | undefined {
    const pair = this.#second[index] ?? 0
    const place = this.#bootstraps[this.#first[index] ?? 0]
    if (this.#tags[index] !== TAG.INVOKE_DYNAMIC || place === undefined) return undefined
    const bytes = this.#bytes
    const count = Math.min(u2(bytes, place + 2), MAX_BOOTSTRAP_ARGUMENTS)
    const given = Array.from({ length: count }, (_, i) => u2(bytes, place + 4 + 2 * i))
    return {
      name: this.#text(this.#first[pair] ?? 0) ?? '',
      descriptor: this.#text(this.#second[pair] ?? 0) ?? '',
      recipe: this.#recipe(given[0] ?? 0),
      target: given.flatMap(constant => this.#handle(constant) ?? [])[0],
    }
  }

  /** With its control characters, which stand for the values. */
  #recipe(index: number): string | undefined {
    const place = this.#first[index] ?? 0
    if (this.#tags[index] !== TAG.STRING || this.#tags[place] !== TAG.UTF8) return undefined
    return this.#bytes.toString('utf8', this.#first[place], this.#second[place])
  }

  #skipFields(): number {
    const count = this.#u2()
    for (let i = 0; i < count; i += 1) {
      this.#skip(6)
      const attributes = this.#u2()
      for (let j = 0; j < attributes; j += 1) {
        this.#skip(2)
        this.#skip(this.#u4())
      }
    }
    return count
  }

  #readMethods(): MethodSummary[] {
    const methods: MethodSummary[] = []
    const count = this.#u2()
    let codeBytes = 0
    for (let i = 0; i < count; i += 1) {
      const access = this.#u2()
      const method: MethodSummary = {
        name: this.#text(this.#u2()) ?? '',
        descriptor: this.#text(this.#u2()) ?? '',
        isStatic: (access & 0x0008) !== 0,
        isNative: (access & 0x0100) !== 0,
        isAbstract: (access & 0x0400) !== 0,
        isSynthetic: (access & 0x1000) !== 0,
        hasCode: false,
        codeSize: 0,
        callsRead: false,
        calls: NO_CALLS,
      }
      const attributes = this.#u2()
      for (let j = 0; j < attributes; j += 1) {
        const name = this.#u2()
        const length = this.#u4()
        const body = this.#skip(length)
        if (!this.#isNamed(name, 'Code')) continue
        method.hasCode = true
        this.#bodies?.push({ method, place: i, body, length })
        method.codeSize = length
        codeBytes += length
        if (codeBytes > this.#maxCodeBytes || method.callsRead) continue
        method.callsRead = true
        method.calls = this.#callsIn(body, length)
      }
      if (i < this.#maxMethods) methods.push(method)
    }
    return methods
  }

  #callsIn(body: number, length: number): MethodCall[] {
    const bytes = this.#bytes
    const code = this.#codeIn(body, length)
    if (!code) return NO_CALLS
    const { start, end } = code
    const calls = scratch.method
    const texts = this.#builder
    let count = 0
    for (let at = nextReported(bytes, start, start, end); at < end; ) {
      const opcode = bytes[at] ?? 0
      const kind = callKind(opcode)
      if (kind) {
        const call = count < MAX_CALLS ? this.#call(u2(bytes, at + 1), kind) : undefined
        if (call) calls[count++] = call
      } else if (opcode === OP.LDC || opcode === OP.LDC_W) {
        const index = opcode === OP.LDC ? (bytes[at + 1] ?? 0) : u2(bytes, at + 1)
        if (this.#tags[index] === TAG.STRING) texts.add(this.#text(index) ?? '')
      } else texts.addElement(storedValue(bytes, at), at)
      at = nextReported(bytes, at + (OP_LENGTH[opcode] ?? 1), start, end)
    }
    const built = texts.take()
    if (built) this.#built.push(built)
    // A list that grows reserves extra memory, which adds up over all methods of a large mod.
    return count === 0 ? NO_CALLS : calls.slice(0, count)
  }

  #call(index: number, kind: MethodCall['kind']): MethodCall | undefined {
    const known = this.#calls[index]
    if (known?.kind === kind) return known
    const tag = this.#tags[index]
    if (tag !== TAG.METHODREF && tag !== TAG.INTERFACE_METHODREF) return undefined
    const call = this.#reference(index, kind)
    this.#calls[index] = call
    return call
  }

  /** Lists what the class refers to. The calls in its code must be known before. */
  #listMembers({ name, refs, uncalled, passed }: ClassRecord): void {
    for (let index = 1; index < this.#count; index += 1) {
      const tag = this.#tags[index]
      if (tag === TAG.FIELDREF && this.#isOneOfMany && this.#text(this.#first[index] ?? 0) !== name) {
        const field = this.#reference(index, 'virtual')
        if (field) refs.fields.push(field)
      }
      if (tag === TAG.METHOD_HANDLE && this.#isOneOfMany) {
        const method = this.#handle(index)
        if (method) passed.push(method)
      }
      if (tag !== TAG.METHODREF && tag !== TAG.INTERFACE_METHODREF) continue
      const called = this.#calls[index]
      const method = called ?? this.#call(index, 'dynamic')
      if (method && !called) uncalled.push(method)
      if (method && this.#isOneOfMany) refs.methods.push(method)
    }
  }

  /** The method or field that a constant refers to. */
  #reference(index: number, kind: MethodCall['kind']): MethodCall | undefined {
    const owner = this.#text(this.#first[index] ?? 0)
    const pair = this.#second[index] ?? 0
    if (!owner || !this.#tags[pair]) return undefined
    const isPair = this.#tags[pair] === TAG.NAME_AND_TYPE
    const name = isPair ? this.#text(this.#first[pair] ?? 0) : null
    const descriptor = isPair ? this.#text(this.#second[pair] ?? 0) : null
    return { owner, name: name ?? '', descriptor: descriptor ?? '', kind }
  }

  /** The text of a constant. In a valid class, a name is one step away. Longer chains are ignored. */
  #text(index: number): string | null {
    const tag = this.#tags[index]
    const isNamed = tag === TAG.CLASS || tag === TAG.STRING || tag === TAG.MODULE || tag === TAG.PACKAGE
    const place = isNamed ? (this.#first[index] ?? 0) : index
    const text = this.#texts[place]
    if (text !== undefined || !this.#bodies || this.#tags[place] !== TAG.UTF8) return text ?? null
    // When a class is read again for its code, only few constants matter.
    this.#texts[place] = this.#known.decode(this.#bytes, this.#first[place] ?? 0, this.#second[place] ?? 0)
    return this.#texts[place] ?? null
  }

  /**
   * Compares the bytes, as Java does. Without its control characters, another attribute's name could look the
   * same.
   */
  #isNamed(index: number, name: string): boolean {
    const isText = this.#text(index) === name
    // A plain text is as long as its bytes, unless control characters were removed.
    return isText && (this.#second[index] ?? 0) - (this.#first[index] ?? 0) === name.length
  }

  #u2(): number {
    return u2(this.#bytes, this.#skip(2))
  }

  #u4(): number {
    return this.#bytes.readUInt32BE(this.#skip(4))
  }

  /** Returns where the skipped bytes begin. */
  #skip(length: number): number {
    const start = this.#at
    if (start + length > this.#bytes.length) throw new Cut()
    this.#at = start + length
    return start
  }
}

/** Java stores the character 0 and those beyond the first 65,536 in its own way. */
function exactText(bytes: Buffer, start: number, end: number): string {
  const codes: number[] = []
  for (let at = start; at < end; ) {
    const [first = 0, second = 0, third = 0] = [bytes[at], bytes[at + 1], bytes[at + 2]]
    const length = first < 0x80 ? 1 : first < 0xe0 ? 2 : 3
    if (length === 1) codes.push(first)
    else if (length === 2) codes.push(((first & 0x1f) << 6) | (second & 0x3f))
    else codes.push(((first & 0x0f) << 12) | ((second & 0x3f) << 6) | (third & 0x3f))
    at += length
  }
  return codes.map(code => String.fromCharCode(code)).join('')
}

/** Faster than the buffer's own method, which checks the position every time. */
function u2(bytes: Buffer, at: number): number {
  return ((bytes[at] ?? 0) << 8) | (bytes[at + 1] ?? 0)
}

function handlersAt(bytes: Buffer, start: number, end: number): MethodCode['handlers'] {
  const count = start + 2 <= end ? u2(bytes, start) : 0
  const handlers: MethodCode['handlers'] = []
  for (let at = start + 2; handlers.length < count && at + 8 <= end; at += 8) {
    handlers.push({ from: u2(bytes, at), to: u2(bytes, at + 2), at: u2(bytes, at + 4) })
  }
  return handlers
}

/** The value that an instruction stores, if the instruction before it loads a constant; 0 otherwise. */
function storedValue(bytes: Buffer, at: number): number {
  const [third = 0, second = 0, first = 0] = [bytes[at - 3], bytes[at - 2], bytes[at - 1]]
  if (second === OP.BIPUSH) return first
  if (third === OP.SIPUSH) return (second << 8) | first
  return 0
}

function accessOf(flags: number): ClassAccess {
  return {
    isPublic: (flags & 0x0001) !== 0,
    isInterface: (flags & 0x0200) !== 0,
    isAbstract: (flags & 0x0400) !== 0,
    isEnum: (flags & 0x4000) !== 0,
    isSynthetic: (flags & 0x1000) !== 0,
    isAnnotation: (flags & 0x2000) !== 0,
    isModule: (flags & 0x8000) !== 0,
  }
}

function firstOf(texts: Set<string>, limit: number): string[] {
  texts.delete('')
  return texts.size > limit ? [...texts].slice(0, limit) : [...texts]
}

function failure(reason: string): ClassReadFailure {
  return { ok: false, reason }
}
