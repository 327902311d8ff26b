import type { DynamicCall, MethodCall } from './class-record.js'
import { isWide, signatureOf } from './descriptor.js'
import { EFFECTS, OP, TYPES } from './instructions.js'

/**
 * Moves values between the stack, the variables and the operands of instructions, as Java does. What a value is
 * and what becomes of it is up to the subclass: one calculates texts, another only follows where a value goes.
 * `index` is that of a constant, and `place` the position of the instruction, counted from the start of the code.
 */
export abstract class StackMachine<Value> {
  protected stack: Value[] = []
  protected locals: Value[] = []
  readonly #bytes: Buffer
  readonly #start: number
  /** Stands for what isn't known, and fills the second slot of numbers that take two. */
  readonly #unknown: Value

  constructor({ bytes, start }: { bytes: Buffer; start: number }, unknown: Value) {
    this.#bytes = bytes
    this.#start = start
    this.#unknown = unknown
  }

  /** Gets every value that an instruction works with, and not only moves. */
  protected abstract use(value: Value): Value
  /** A number that is part of the instruction, or `null`. */
  protected abstract literal(value: number | bigint | null): Value
  protected abstract constant(index: number, place: number): Value
  /** What a variable contains after a value was stored in it. */
  protected abstract stored(value: Value, old: Value): Value
  protected abstract dropped(value: Value): void
  protected abstract increased(value: Value, by: number): Value
  protected abstract element(array: Value, index: Value): Value
  /** Gets what comes out of an array or field, and returns what is known about it. */
  protected abstract loaded(value: Value, place: number): Value
  protected abstract setElement(opcode: number, array: Value, index: Value, value: Value): void
  /** Also gets what a jump depends on. A jump has no result. */
  protected abstract calculate(opcode: number, operands: readonly Value[]): Value
  protected abstract field(index: number, place: number): MethodCall | undefined
  protected abstract readField(field: MethodCall | undefined, isStatic: boolean): Value
  protected abstract writeField(field: MethodCall | undefined, isStatic: boolean, value: Value): void
  /** A new object, or an array of these sizes. */
  protected abstract created(opcode: number, index: number, sizes: readonly Value[]): Value
  protected abstract method(index: number, place: number, isStatic: boolean): MethodCall | undefined
  /** The operands begin with the object of the call, if there is one. */
  protected abstract call(called: MethodCall, operands: readonly Value[], place: number): Value
  protected abstract dynamic(index: number, place: number): DynamicCall | undefined
  protected abstract callDynamic(called: DynamicCall, operands: readonly Value[], place: number): Value
  protected abstract returned(value: Value): void
  protected abstract thrown(value: Value): void

  protected pop(): Value {
    return this.stack.pop() ?? this.#unknown
  }

  protected push(value: Value, type = ''): void {
    if (type === 'V') return
    this.stack.push(value)
    if (isWide(type)) this.stack.push(this.#unknown)
  }

  /** Runs one instruction, but never jumps. */
  protected step(at: number, length: number): void {
    const bytes = this.#bytes
    // `wide` is followed by an instruction with longer operands.
    const isLong = bytes[at] === OP.WIDE
    const opcode = bytes[isLong ? at + 1 : at] ?? 0
    const isShort = length === 2
    const operand = isShort
      ? (bytes[at + 1] ?? 0)
      : length > 2
        ? bytes.readUInt16BE(isLong ? at + 2 : at + 1)
        : 0
    const place = at - this.#start
    const effect = EFFECTS[opcode]
    if (effect) {
      const result = this.calculate(opcode, this.#take(effect.takes))
      if (effect.puts) this.push(result, effect.puts)
    } else if (opcode <= OP.SIPUSH) this.#pushLiteral(opcode, at)
    else if (opcode <= OP.LDC2_W) this.push(this.constant(operand, place), opcode === OP.LDC2_W ? 'J' : '')
    else if (opcode < OP.IALOAD) {
      const { slot, type } = variableOf(opcode, operand, OP.ILOAD, OP.ILOAD_0)
      this.push(this.locals[slot] ?? this.#unknown, type)
    } else if (opcode < OP.ISTORE) {
      const index = this.use(this.pop())
      this.push(this.loaded(this.element(this.use(this.pop()), index), place), TYPES[opcode - OP.IALOAD])
    } else if (opcode < OP.IASTORE) {
      const { slot, type } = variableOf(opcode, operand, OP.ISTORE, OP.ISTORE_0)
      if (isWide(type)) this.pop()
      while (this.locals.length <= slot) this.locals.push(this.#unknown)
      this.locals[slot] = this.stored(this.pop(), this.locals[slot] ?? this.#unknown)
    } else if (opcode < OP.POP) {
      const value = this.#takeOne(TYPES[opcode - OP.IASTORE])
      const index = this.use(this.pop())
      this.setElement(opcode, this.pop(), index, value)
    } else if (opcode <= OP.SWAP) this.#rearrange(opcode)
    else if (opcode === OP.IINC) {
      const slot = isLong ? operand : (bytes[at + 1] ?? 0)
      const by = isLong ? bytes.readInt16BE(at + 4) : bytes.readInt8(at + 2)
      if (slot < this.locals.length)
        this.locals[slot] = this.increased(this.locals[slot] ?? this.#unknown, by)
    } else if (opcode <= OP.RETURN) {
      if (opcode < OP.RETURN) this.returned(this.#takeOne(TYPES[opcode - OP.IRETURN]))
    } else if (opcode <= OP.PUTFIELD) this.#useField(opcode, operand, place)
    else if (opcode === OP.INVOKEDYNAMIC) {
      const called = this.dynamic(operand, place)
      if (!called) return
      const { parameters, result } = signatureOf(called.descriptor)
      this.push(this.callDynamic(called, this.#take(parameters), place), result)
    } else if (opcode < OP.NEW) this.#call(opcode === OP.INVOKESTATIC, operand, place)
    else if (opcode === OP.ATHROW) this.thrown(this.use(this.pop()))
    else if (opcode !== OP.CHECKCAST && opcode <= OP.MULTIANEWARRAY) {
      const sizes = opcode === OP.NEW ? 0 : opcode === OP.MULTIANEWARRAY ? (bytes[at + 3] ?? 0) : 1
      const taken = Array.from({ length: sizes }, () => this.use(this.pop()))
      this.push(this.created(opcode, operand, taken))
    }
  }

  #pushLiteral(opcode: number, at: number): void {
    if (opcode === OP.NOP) return
    if (opcode === OP.ACONST_NULL) this.push(this.literal(null))
    else if (opcode < OP.LCONST_0) this.push(this.literal(opcode - OP.ICONST_0))
    else if (opcode < OP.FCONST_0) this.push(this.literal(BigInt(opcode - OP.LCONST_0)), 'J')
    else if (opcode < OP.BIPUSH) this.push(this.#unknown, opcode < OP.DCONST_0 ? 'F' : 'D')
    else
      this.push(
        this.literal(opcode === OP.BIPUSH ? this.#bytes.readInt8(at + 1) : this.#bytes.readInt16BE(at + 1)),
      )
  }

  #takeOne(type = ''): Value {
    if (isWide(type)) this.stack.pop()
    return this.use(this.pop())
  }

  #take(types: readonly string[]): Value[] {
    const values = new Array<Value>(types.length).fill(this.#unknown)
    for (let place = types.length - 1; place >= 0; place -= 1) values[place] = this.#takeOne(types[place])
    return values
  }

  #rearrange(opcode: number): void {
    const { stack } = this
    if (opcode === OP.POP) this.dropped(this.pop())
    else if (opcode === OP.POP2) stack.splice(-2)
    else if (opcode === OP.SWAP) stack.push(this.pop(), this.pop())
    else {
      // Three instructions copy one slot, and three copy two. The copy goes below zero, one or two other
      // slots.
      const count = opcode < OP.DUP2 ? 1 : 2
      const below = (opcode - OP.DUP) % 3
      stack.splice(Math.max(0, stack.length - count - below), 0, ...stack.slice(-count))
    }
  }

  #useField(opcode: number, index: number, place: number): void {
    const field = this.field(index, place)
    const type = field?.descriptor ?? 'I'
    const isStatic = opcode <= OP.PUTSTATIC
    if (opcode === OP.GETSTATIC || opcode === OP.GETFIELD) {
      if (!isStatic) this.use(this.pop())
      this.push(this.loaded(this.readField(field, isStatic), place), type)
    } else {
      const value = this.#takeOne(type)
      if (!isStatic) this.use(this.pop())
      this.writeField(field, isStatic, value)
    }
  }

  #call(isStatic: boolean, index: number, place: number): void {
    const called = this.method(index, place, isStatic)
    if (!called) return
    const { parameters, result } = signatureOf(called.descriptor)
    const operands = this.#take(parameters)
    // A constructor changes the object itself.
    if (!isStatic) operands.unshift(called.name === '<init>' ? this.pop() : this.use(this.pop()))
    this.push(this.call(called, operands, place), result)
  }
}

/** Some instructions have the variable as an operand. After them, each type has four of its own. */
function variableOf(
  opcode: number,
  operand: number,
  first: number,
  firstFixed: number,
): { slot: number; type: string } {
  if (opcode < firstFixed) return { slot: operand, type: TYPES[opcode - first] ?? '' }
  return { slot: (opcode - firstFixed) & 3, type: TYPES[(opcode - firstFixed) >> 2] ?? '' }
}
