/**
 * A bytecode interpreter that only knows numbers, texts, arrays and a few harmless methods of Java. The result
 * of everything else is unknown, so nothing from the mod is ever run.
 */

import type { Constants, MethodCode } from '../bytecode/class-file.js'
import type { DynamicCall, MethodCall } from '../bytecode/class-record.js'
import { isWide, signatureOf } from '../bytecode/descriptor.js'
import { instructionLength, isLast, OP, switchTarget, targetsOf } from '../bytecode/instructions.js'
import { StackMachine } from '../bytecode/stack-machine.js'
import { callJava, commandOf } from './java-library.js'
import {
  Created,
  JavaArray,
  joined,
  MAX_TEXT_LENGTH,
  NOTHING,
  PartialText,
  StackEntry,
  TextBuffer,
  UNKNOWN,
  type Value,
} from './values.js'

/** What an instruction refers to. */
type Operand = { value: Value } | { field: MethodCall } | { called: MethodCall } | { dynamic: DynamicCall }

/** The code of a method with everything that it refers to, so that its class needn't be open. */
export interface Body {
  className: string
  method: string
  bytes: Buffer
  start: number
  end: number
  isStatic: boolean
  descriptor: string
  /**
   * Keyed by the distance from `start`, not by the position in `bytes`. The machine calls the same
   * distance `place`, so each lookup by `place` depends on both being measured alike.
   */
  operands: ReadonlyMap<number, Operand>
}

/**
 * `isWhole` is false if the text comes from a `PartialText`: a command, or a text of which some
 * part isn't known.
 */
export interface Found {
  text: string
  isWhole: boolean
}

/** What the machine needs from the rest of the jar. */
export interface Surroundings {
  /**
   * Undefined means that the call isn't followed into the mod's code. It is then answered by
   * `callJava`, except for `getStackTrace`, which the machine answers itself.
   */
  bodyOf: (call: MethodCall) => Body | undefined
  valueOf: (field: MethodCall) => Value
  setValue: (field: MethodCall, value: Value) => void
  /** Returns false when no more steps are allowed. */
  count: (steps: number) => boolean
}

interface Frame {
  stack: Value[]
  locals: Value[]
}

/**
 * A run counts itself among the running methods and follows a call only while there are at most
 * six. So the outermost method can have six others nested in it, and the calls of the seventh
 * aren't followed.
 */
const MAX_DEPTH = 6
const MAX_ARRAY = 65_536
/** Long texts and arrays count as several steps. */
const ITEMS_IN_STEP = 16
/** How often an instruction is repeated while looking through a method. */
const MAX_REPEATS = 500

export function bodyFrom(
  className: string,
  { method, bytes, start, end }: MethodCode,
  constants: Constants,
): Body {
  const operands = new Map<number, Operand>()
  for (let at = start; at < end; ) {
    const length = instructionLength(bytes, at, start, end)
    // An instruction that can't be measured or that passes the end stops the walk, because the
    // start of the next one can't be known. The operands found so far are kept.
    if (length === undefined || at + length > end) break
    const opcode = bytes[at] ?? 0
    // LDC has an index of one byte, the others that matter here have one of two. For jumps and the
    // like, the two bytes aren't an index at all, but `operandAt` goes by the opcode and ignores
    // them.
    const operand = operandAt(
      opcode,
      opcode === OP.LDC ? (bytes[at + 1] ?? 0) : length > 2 ? bytes.readUInt16BE(at + 1) : 0,
      constants,
    )
    if (operand) operands.set(at - start, operand)
    at += length
  }
  const { name, isStatic, descriptor } = method
  return { className, method: name, bytes, start, end, isStatic, descriptor, operands }
}

function operandAt(opcode: number, index: number, constants: Constants): Operand | undefined {
  // The ranges work because related opcodes follow each other in the JVM's numbering. A constant
  // without a usable value is still recorded as unknown, whereas a field or call that can't be
  // resolved gets no entry.
  if (opcode >= OP.LDC && opcode <= OP.LDC2_W) return { value: constants.value(index) ?? UNKNOWN }
  if (opcode >= OP.GETSTATIC && opcode <= OP.PUTFIELD) {
    const field = constants.field(index)
    return field && { field }
  }
  if (opcode === OP.INVOKEDYNAMIC) {
    const dynamic = constants.dynamic(index)
    return dynamic && { dynamic }
  }
  if (opcode < OP.INVOKEVIRTUAL || opcode > OP.INVOKEINTERFACE) return undefined
  const called = constants.method(index, opcode === OP.INVOKESTATIC ? 'static' : 'virtual')
  return called && { called }
}

export class Interpreter {
  readonly #around: Surroundings

  constructor(around: Surroundings) {
    this.#around = around
  }

  /**
   * The result is dropped. What matters is what the code leaves behind through `setValue`. As
   * nothing is collected, the run ends at the first jump whose condition isn't known.
   */
  run(body: Body): void {
    new Run(body, this.#around).run([])
  }

  /** Looks through all code of a method, and returns the texts that its calls produce, by their position. */
  textsIn(body: Body): Map<number, Found> {
    const found = new Map<number, Found>()
    const run = new Run(body, this.#around, [], found)
    run.lookThrough()
    return found
  }
}

/** One execution of a method. */
class Run extends StackMachine<Value> {
  readonly #body: Body
  readonly #around: Surroundings
  /** The methods that are running, beginning with this one. */
  readonly #running: readonly StackEntry[]
  /** Only set while looking through a method. Otherwise, it ends where its course isn't known. */
  readonly #found: Map<number, Found> | undefined
  /**
   * One counter for each byte of code, used only at the places where an instruction starts. A
   * plain run has none, so only `count` ends its endless loops.
   */
  readonly #visits: Uint16Array
  /**
   * The state in which a place was first reached by a branch that wasn't followed at once.
   */
  readonly #waiting = new Map<number, Frame>()
  /** Whether the condition of the last jump is met, as far as that is known. */
  #isMet: boolean | undefined
  /** What the last switch depends on. */
  #chosen: Value = UNKNOWN
  #result: Value = UNKNOWN

  constructor(
    body: Body,
    around: Surroundings,
    callers: readonly StackEntry[] = [],
    found?: Map<number, Found>,
  ) {
    super(body, UNKNOWN)
    this.#body = body
    this.#around = around
    // The innermost method comes first, as in a Java stack trace. `#resultOf` relies on that order
    // when the code asks for its own trace.
    this.#running = [new StackEntry(body.className, body.method), ...callers]
    this.#found = found
    this.#visits = new Uint16Array(found ? body.end - body.start : 0)
  }

  lookThrough(): void {
    // The likely course is followed first. The sweep below then starts at each instruction that
    // wasn't visited, in the order of the code. It uses the values that waited for that place, or
    // an empty stack and no locals if no branch led there, as with an exception handler.
    this.#go(0)
    const { bytes, start, end } = this.#body
    for (let at = start; at < end; ) {
      const length = instructionLength(bytes, at, start, end)
      if (length === undefined || !this.#around.count(1)) return
      if (!this.#visits[at - start]) {
        const frame = this.#waiting.get(at - start)
        this.stack = frame?.stack ?? []
        this.locals = frame?.locals ?? []
        this.#go(at - start)
      }
      at += length
    }
  }

  run(operands: readonly Value[]): Value {
    const { isStatic, descriptor } = this.#body
    // An instance method has its object in the first slot, so the operands must begin with it too.
    // Long and double take two slots: for a static method with `(JI)V`, the long is in slot 0, a
    // filler in slot 1 and the int in slot 2. Without the filler, later parameters would be read
    // from wrong slots.
    const types = [...(isStatic ? [] : ['L']), ...signatureOf(descriptor).parameters]
    for (const [place, type] of types.entries()) {
      this.locals.push(operands[place] ?? UNKNOWN)
      if (isWide(type)) this.locals.push(UNKNOWN)
    }
    this.#go(0)
    return this.#result
  }

  #go(from: number): void {
    const { bytes, start, end } = this.#body
    let place: number | undefined = from
    // Each instruction costs a step, also in nested runs, as they share the same `count`. That is
    // what ends a loop whose condition is always met.
    while (place !== undefined && start + place < end && this.#around.count(1)) {
      const length = instructionLength(bytes, start + place, start, end)
      if (length === undefined || start + place + length > end) return
      if (this.#found) {
        const visits = (this.#visits[place] ?? 0) + 1
        if (visits > MAX_REPEATS) return
        this.#visits[place] = visits
      }
      this.step(start + place, length)
      place = this.#next(place, length)
    }
  }

  /** The place of the next instruction; undefined at the end, or if the course isn't known. */
  #next(place: number, length: number): number | undefined {
    const { bytes, start } = this.#body
    const opcode = bytes[start + place] ?? 0
    const next = place + length
    const [target, ...others] = targetsOf(bytes, start + place, start, length)
    if (target === undefined) return isLast(opcode) ? undefined : next
    if (opcode === OP.GOTO || opcode === OP.GOTO_W) return target
    // Only very old compilers write subroutines.
    if (opcode === OP.JSR || opcode === OP.JSR_W) return undefined
    if (opcode === OP.TABLESWITCH || opcode === OP.LOOKUPSWITCH) {
      // `#chosen` was set by `calculate` in the step just made. If it isn't known, one target is
      // followed now and the others wait, but a plain run gives up.
      if (typeof this.#chosen === 'number') return switchTarget(bytes, start + place, start, this.#chosen)
      for (const other of others) this.#wait(other)
      return this.#found ? target : undefined
    }
    if (this.#isMet !== undefined) return this.#isMet ? target : next
    // Once is enough if nobody knows how often the code is repeated.
    if (!this.#found || (this.#visits[place] ?? 0) > 1) return undefined
    // In a loop with an unknown limit, the first visit of the check leaves the exit waiting and
    // goes on into the body. The second visit ends this course, so the body has run once, and
    // `lookThrough` continues at the exit later.
    this.#wait(target)
    return next
  }

  /** Remembers the values for code that is looked through later. */
  #wait(place: number): void {
    // The first state to arrive wins. The lists are copied because the current course goes on
    // changing them, but the arrays and buffers in them stay shared.
    if (!this.#waiting.has(place))
      this.#waiting.set(place, { stack: [...this.stack], locals: [...this.locals] })
  }

  /**
   * NEW yields a `Created` before a constructor has run. As soon as its value is known, that value
   * stands in for it.
   */
  protected override use(value: Value): Value {
    return value instanceof Created && value.value !== UNKNOWN ? value.value : value
  }

  protected override literal(value: number | bigint | null): Value {
    return value ?? NOTHING
  }

  protected override constant(_index: number, place: number): Value {
    const operand = this.#body.operands.get(place)
    return operand && 'value' in operand ? operand.value : UNKNOWN
  }

  protected override stored(value: Value): Value {
    return value
  }

  protected override dropped(): void {}

  protected override increased(value: Value, by: number): Value {
    // Wraps like a Java int: 2147483647 increased by 1 becomes -2147483648.
    return typeof value === 'number' ? (value + by) | 0 : UNKNOWN
  }

  protected override element(array: Value, index: Value): Value {
    const item = array instanceof JavaArray && typeof index === 'number' ? array.items[index] : UNKNOWN
    return item ?? UNKNOWN
  }

  protected override loaded(value: Value, place: number): Value {
    this.#note(place, value)
    return value
  }

  protected override setElement(opcode: number, target: Value, index: Value, value: Value): void {
    const array = this.use(target)
    // A write to an unknown index or outside the array changes nothing. Bytes and chars are cut to
    // their size as in Java: 200 is kept as the byte -56, and -1 as the char 65535. Decoding loops
    // depend on this.
    if (!(array instanceof JavaArray) || typeof index !== 'number' || !(index in array.items)) return
    const isNumber = typeof value === 'number'
    if (isNumber && opcode === OP.BASTORE) array.items[index] = (value << 24) >> 24
    else if (isNumber && opcode === OP.CASTORE) array.items[index] = value & 0xffff
    else array.items[index] = value
  }

  protected override calculate(opcode: number, operands: readonly Value[]): Value {
    const [value = UNKNOWN, other] = operands
    // This must come before the checks for `IFEQ`, since the opcode of ARRAYLENGTH is higher too.
    // The jumps and switches below yield no value. They leave their outcome in `#isMet` or
    // `#chosen`, which `#next` reads right after the step.
    if (opcode === OP.ARRAYLENGTH) return value instanceof JavaArray ? value.items.length : UNKNOWN
    if (opcode === OP.TABLESWITCH || opcode === OP.LOOKUPSWITCH) this.#chosen = value
    if (opcode >= OP.IFEQ) this.#isMet = isMet(opcode, value, other)
    if (opcode >= OP.IFEQ) return UNKNOWN
    if (typeof value === 'bigint') return calculatedLong(opcode, value, other)
    return typeof value === 'number' ? calculated(opcode, value, other) : UNKNOWN
  }

  protected override field(_index: number, place: number): MethodCall | undefined {
    const operand = this.#body.operands.get(place)
    return operand && 'field' in operand ? operand.field : undefined
  }

  /**
   * Objects of the mod aren't modelled, so only static fields have values. They are kept outside
   * the run, which lets one method see what another has written.
   */
  protected override readField(field: MethodCall | undefined, isStatic: boolean): Value {
    return field && isStatic ? this.#around.valueOf(field) : UNKNOWN
  }

  protected override writeField(field: MethodCall | undefined, isStatic: boolean, value: Value): void {
    if (field && isStatic) this.#around.setValue(field, value)
  }

  protected override created(opcode: number, _index: number, [size]: readonly Value[]): Value {
    if (opcode === OP.NEW) return new Created()
    const isKnown = typeof size === 'number' && size >= 0 && size <= MAX_ARRAY && opcode !== OP.MULTIANEWARRAY
    // The steps are charged before the memory is taken: an array of 65536 items costs 4096.
    if (!isKnown || !this.#around.count(size / ITEMS_IN_STEP)) return UNKNOWN
    return new JavaArray(new Array<Value>(size).fill(opcode === OP.NEWARRAY ? 0 : NOTHING))
  }

  protected override returned(value: Value): void {
    this.#result = value
  }

  protected override thrown(): void {}

  protected override dynamic(_index: number, place: number): DynamicCall | undefined {
    const operand = this.#body.operands.get(place)
    return operand && 'dynamic' in operand ? operand.dynamic : undefined
  }

  /** Only texts that are joined are known. */
  protected override callDynamic(
    { recipe, descriptor }: DynamicCall,
    operands: readonly Value[],
    place: number,
  ): Value {
    if (recipe === undefined) return UNKNOWN
    const types = signatureOf(descriptor).parameters
    // The recipe has a mark wherever an operand goes, so there is one more piece than operands,
    // and the last piece stands alone. With the pieces "a", "b" and "", an int 5 and a char 65,
    // the result is "a5bA".
    const parts = recipe.split('\u0001').flatMap((piece, i): Value[] => {
      const value = operands[i] ?? UNKNOWN
      if (i >= types.length) return [piece]
      if (typeof value !== 'number') return [piece, value]
      return [piece, types[i] === 'C' ? String.fromCharCode(value) : String(value)]
    })
    const text = joined(parts)
    this.#note(place, text)
    return text
  }

  protected override method(_index: number, place: number): MethodCall | undefined {
    const operand = this.#body.operands.get(place)
    return operand && 'called' in operand ? operand.called : undefined
  }

  protected override call(called: MethodCall, operands: readonly Value[], place: number): Value {
    const result = this.#resultOf(called, operands)
    const command = commandOf(called, operands)
    // A command is noted in place of the result, and as partial, but the code that follows still
    // gets the real result.
    this.#note(place, command === undefined ? result : new PartialText(command))
    return result
  }

  #resultOf(call: MethodCall, operands: readonly Value[]): Value {
    const size = operands.reduce<number>((sum, value) => sum + sizeOf(value), 0)
    if (!this.#around.count(size / ITEMS_IN_STEP)) return UNKNOWN
    const body = this.#running.length <= MAX_DEPTH ? this.#around.bodyOf(call) : undefined
    // The nested run gets no map for texts, because its places belong to another method. Only what
    // it returns can be noted, at the place of this call.
    if (body) return new Run(body, this.#around, this.#running).run(operands)
    if (call.name === 'getStackTrace') {
      // A thread begins with the call itself, and an error with the method that has created it.
      const first = call.owner === 'java/lang/Thread' ? [new StackEntry(call.owner, call.name)] : []
      return new JavaArray([...first, ...this.#running])
    }
    const result = callJava(call, operands)
    // Without this limit, a loop that doubles a text would soon exhaust the memory.
    return sizeOf(result) > MAX_TEXT_LENGTH && !(result instanceof JavaArray) ? UNKNOWN : result
  }

  #note(place: number, value: Value): void {
    // If an instruction is repeated, its latest text replaces the earlier ones.
    if (typeof value === 'string') this.#found?.set(place, { text: value, isWhole: true })
    else if (value instanceof PartialText) this.#found?.set(place, { text: value.text, isWhole: false })
  }
}

function sizeOf(value: Value): number {
  if (typeof value === 'string') return value.length
  if (value instanceof JavaArray) return value.items.length
  return value instanceof PartialText || value instanceof TextBuffer ? value.text.length : 0
}

/** Whether a jump is made; undefined if that isn't known. */
function isMet(opcode: number, value: Value, other: Value = 0): boolean | undefined {
  if (opcode === OP.IFNULL || opcode === OP.IFNONNULL) {
    // A `Created` gives no answer here, while texts and arrays count as not null.
    if (value === UNKNOWN || value instanceof Created) return undefined
    return (value === NOTHING) === (opcode === OP.IFNULL)
  }
  if (typeof value !== 'number' || typeof other !== 'number') return undefined
  // In the order of the opcodes, which is the same for comparisons with zero and for those of two
  // ints. IF_ICMPGE is three after IF_ICMPEQ and so picks the fourth test. Comparisons of
  // references lie beyond the list and stay unknown.
  const tests = [
    value === other,
    value !== other,
    value < other,
    value >= other,
    value > other,
    value <= other,
  ]
  return tests[opcode < OP.IF_ICMPEQ ? opcode - OP.IFEQ : opcode - OP.IF_ICMPEQ]
}

function calculated(opcode: number, value: number, operand: Value | undefined): Value {
  switch (opcode) {
    case OP.INEG:
      return -value | 0
    case OP.I2L:
      return BigInt(value)
    case OP.I2B:
      return (value << 24) >> 24
    case OP.I2C:
      return value & 0xffff
    case OP.I2S:
      return (value << 16) >> 16
    // Fractions aren't known, but a whole number stays the same.
    case OP.I2F:
    case OP.F2I:
      return value
  }
  if (typeof operand !== 'number') return UNKNOWN
  switch (opcode) {
    case OP.IADD:
      return (value + operand) | 0
    case OP.ISUB:
      return (value - operand) | 0
    case OP.IMUL:
      // An ordinary product can exceed what a JavaScript number holds exactly, and would then lose
      // its lowest bits.
      return Math.imul(value, operand)
    case OP.IDIV:
      // Java throws on a division by zero, so there is no result. Otherwise `| 0` cuts towards
      // zero, as Java does: -7 / 2 gives -3.
      return operand === 0 ? UNKNOWN : (value / operand) | 0
    case OP.IREM:
      return operand === 0 ? UNKNOWN : (value % operand) | 0
    case OP.ISHL:
      return value << operand
    case OP.ISHR:
      return value >> operand
    case OP.IUSHR:
      // `>>>` gives an unsigned number, and `| 0` makes it an int again: -1 shifted by 0 would
      // otherwise be 4294967295.
      return (value >>> operand) | 0
    case OP.IAND:
      return value & operand
    case OP.IOR:
      return value | operand
    case OP.IXOR:
      return value ^ operand
    default:
      return UNKNOWN
  }
}

function calculatedLong(opcode: number, value: bigint, operand: Value | undefined): Value {
  if (opcode === OP.L2I) return Number(BigInt.asIntN(32, value))
  if (opcode === OP.L2D || opcode === OP.D2L) return value
  if (opcode === OP.LNEG) return BigInt.asIntN(64, -value)
  // The second operand may be an ordinary number, because longs are shifted by an int.
  if (typeof operand !== 'bigint' && typeof operand !== 'number') return UNKNOWN
  const other = BigInt(operand)
  if (opcode === OP.LCMP) return value > other ? 1 : value < other ? -1 : 0
  // A BigInt division by zero would throw and end the whole run.
  if ((opcode === OP.LDIV || opcode === OP.LREM) && other === 0n) return UNKNOWN
  const result = longResult(opcode, value, other)
  return result === undefined ? UNKNOWN : BigInt.asIntN(64, result)
}

function longResult(opcode: number, value: bigint, other: bigint): bigint | undefined {
  switch (opcode) {
    case OP.LADD:
      return value + other
    case OP.LSUB:
      return value - other
    case OP.LMUL:
      return value * other
    case OP.LDIV:
      return value / other
    case OP.LREM:
      return value % other
    case OP.LSHL:
      // Java uses only the lowest six bits of the distance, so 65 shifts by 1. A BigInt has no
      // such limit: it would grow with the distance, and a negative one would shift the other way.
      return value << (other & 63n)
    case OP.LSHR:
      return value >> (other & 63n)
    case OP.LUSHR:
      // A BigInt has no unsigned shift, so the value is first read as 64 unsigned bits: -1 shifted
      // by 60 gives 15.
      return BigInt.asUintN(64, value) >> (other & 63n)
    case OP.LAND:
      return value & other
    case OP.LOR:
      return value | other
    case OP.LXOR:
      return value ^ other
    default:
      return undefined
  }
}
