/**
 * Calculates texts in the same way as Java would. It only knows numbers, texts and arrays, and a few harmless
 * methods of Java. The result of everything else is unknown, so nothing from the mod is ever run.
 *
 * Instructions are told apart by the numbers that Java gives them, as in `instructions.ts`.
 */

import type { Constants, MethodCode } from '../bytecode/class-file.js'
import { instructionLength } from '../bytecode/class-file.js'
import type { MethodCall } from '../bytecode/class-record.js'
import { isWide, signatureOf } from '../bytecode/descriptor.js'
import { PUTS, TAKES, targetsOf } from '../bytecode/instructions.js'
import { callJava, commandOf } from './java-library.js'
import {
  Created,
  JavaArray,
  joined,
  MAX_TEXT_LENGTH,
  NOTHING,
  PartialText,
  SECOND_SLOT,
  TextBuffer,
  UNKNOWN,
  type Value,
} from './values.js'

/** What an instruction refers to. */
type Operand =
  | { value: Value }
  | { field: MethodCall }
  | { call: MethodCall }
  | { recipe: string; descriptor: string }
  | { unknown: string }

/** The code of a method with everything that it refers to, so that its class needn't be open. */
export interface Body {
  bytes: Buffer
  start: number
  end: number
  isStatic: boolean
  descriptor: string
  operands: ReadonlyMap<number, Operand>
}

export interface Found {
  text: string
  isWhole: boolean
}

/** What the machine needs from the rest of the jar. */
export interface Surroundings {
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

const MAX_DEPTH = 6
const MAX_ARRAY = 65_536
/** Long texts and arrays count as several steps. */
const ITEMS_IN_STEP = 16
/** How often an instruction is repeated while looking through a method. */
const MAX_REPEATS = 500

export function bodyFrom({ method, bytes, start, end }: MethodCode, constants: Constants): Body {
  const operands = new Map<number, Operand>()
  for (let at = start; at < end; ) {
    const length = instructionLength(bytes, at, start, end)
    if (length === undefined || at + length > end) break
    const opcode = bytes[at] ?? 0
    const operand = operandAt(
      opcode,
      opcode === 18 ? (bytes[at + 1] ?? 0) : length > 2 ? bytes.readUInt16BE(at + 1) : 0,
      constants,
    )
    if (operand) operands.set(at - start, operand)
    at += length
  }
  return { bytes, start, end, isStatic: method.isStatic, descriptor: method.descriptor, operands }
}

function operandAt(opcode: number, index: number, constants: Constants): Operand | undefined {
  if (opcode >= 18 && opcode <= 20) return { value: constants.value(index) ?? UNKNOWN }
  if (opcode >= 178 && opcode <= 181) {
    const field = constants.field(index)
    return field && { field }
  }
  if (opcode === 186) {
    const call = constants.dynamic(index)
    const recipe = constants.recipe(call?.parts[0] ?? 0)
    if (!call) return undefined
    return recipe === undefined ? { unknown: call.descriptor } : { recipe, descriptor: call.descriptor }
  }
  if (opcode < 182 || opcode > 185) return undefined
  const call = constants.method(index, opcode === 184 ? 'static' : 'virtual')
  return call && { call }
}

export class Machine {
  readonly #around: Surroundings

  constructor(around: Surroundings) {
    this.#around = around
  }

  /** Looks through all code of a method, and returns the texts that its calls produce, by their position. */
  textsIn(body: Body): Map<number, Found> {
    const found = new Map<number, Found>()
    const run = new Run(body, this.#around, 0, found)
    run.lookThrough()
    return found
  }
}

/** One execution of a method. */
class Run {
  readonly #body: Body
  readonly #around: Surroundings
  readonly #depth: number
  /** Only set while looking through a method. Otherwise, it ends where its course isn't known. */
  readonly #found: Map<number, Found> | undefined
  readonly #visits: Uint16Array
  readonly #waiting = new Map<number, Frame>()
  #stack: Value[] = []
  #locals: Value[] = []
  #returned: Value = UNKNOWN

  constructor(body: Body, around: Surroundings, depth: number, found?: Map<number, Found>) {
    this.#body = body
    this.#around = around
    this.#depth = depth
    this.#found = found
    this.#visits = new Uint16Array(found ? body.end - body.start : 0)
  }

  lookThrough(): void {
    this.#go(0)
    const { bytes, start, end } = this.#body
    for (let at = start; at < end; ) {
      const length = instructionLength(bytes, at, start, end)
      if (length === undefined || !this.#around.count(1)) return
      if (!this.#visits[at - start]) {
        const frame = this.#waiting.get(at - start)
        this.#stack = frame?.stack ?? []
        this.#locals = frame?.locals ?? []
        this.#go(at - start)
      }
      at += length
    }
  }

  call(operands: readonly Value[]): Value {
    const { isStatic, descriptor } = this.#body
    const types = [...(isStatic ? [] : ['L']), ...signatureOf(descriptor).parameters]
    for (const [place, type] of types.entries()) {
      this.#locals.push(operands[place] ?? UNKNOWN)
      if (isWide(type)) this.#locals.push(SECOND_SLOT)
    }
    this.#go(0)
    return this.#returned
  }

  #go(from: number): void {
    const { bytes, start, end } = this.#body
    let place: number | undefined = from
    while (place !== undefined && start + place < end && this.#around.count(1)) {
      const length = instructionLength(bytes, start + place, start, end)
      if (length === undefined || start + place + length > end) return
      if (this.#found) {
        const visits = (this.#visits[place] ?? 0) + 1
        if (visits > MAX_REPEATS) return
        this.#visits[place] = visits
      }
      place = this.#step(place, length)
    }
  }

  #pop(): Value {
    const value = this.#stack.pop() ?? UNKNOWN
    return value instanceof Created && value.value !== UNKNOWN ? value.value : value
  }

  #popWide(): Value {
    this.#stack.pop()
    return this.#pop()
  }

  #push(value: Value, type = ''): void {
    if (type === 'V') return
    this.#stack.push(value)
    if (isWide(type)) this.#stack.push(SECOND_SLOT)
  }

  /** Returns the place of the next instruction; undefined at the end, or if the course isn't known. */
  #step(place: number, length: number): number | undefined {
    const { bytes, start } = this.#body
    const at = start + place
    const opcode = bytes[at] ?? 0
    const isLong = opcode === 196
    const real = isLong ? (bytes[at + 1] ?? 0) : opcode
    const operand =
      length === 2 ? (bytes[at + 1] ?? 0) : length > 2 ? bytes.readUInt16BE(isLong ? at + 2 : at + 1) : 0
    const next = place + length
    if (real <= 17) this.#pushNumber(real, at)
    else if (real <= 20) {
      const constant = this.#body.operands.get(place)
      this.#push(constant && 'value' in constant ? constant.value : UNKNOWN, real === 20 ? 'J' : '')
    } else if (real <= 45) {
      const slot = real <= 25 ? operand : (real - 26) & 3
      const kind = real <= 25 ? real - 21 : (real - 26) >> 2
      this.#push(this.#locals[slot] ?? UNKNOWN, kind === 1 || kind === 3 ? 'J' : '')
    } else if (real <= 53) {
      const index = this.#pop()
      const array = this.#pop()
      const item = array instanceof JavaArray && typeof index === 'number' ? array.items[index] : UNKNOWN
      this.#push(item ?? UNKNOWN, real === 47 || real === 49 ? 'J' : '')
    } else if (real <= 78) {
      const kind = real <= 58 ? real - 54 : (real - 59) >> 2
      const slot = real <= 58 ? operand : (real - 59) & 3
      if (slot > 65_535) return undefined
      while (this.#locals.length < slot) this.#locals.push(UNKNOWN)
      this.#locals[slot] = kind === 1 || kind === 3 ? this.#popWide() : (this.#stack.pop() ?? UNKNOWN)
    } else if (real <= 86) this.#storeInArray(real)
    else if (real <= 95) this.#rearrange(real)
    else if (real === 132) {
      const change = isLong ? bytes.readInt16BE(at + 4) : bytes.readInt8(at + 2)
      const slot = isLong ? operand : (bytes[at + 1] ?? 0)
      const value = this.#locals[slot]
      this.#locals[slot] = typeof value === 'number' ? (value + change) | 0 : UNKNOWN
    } else if (real <= 152) this.#calculate(real)
    else if (real <= 171 || (real >= 198 && real <= 201)) return this.#jump(real, place, length)
    else if (real <= 177) {
      this.#returned = real === 177 ? UNKNOWN : real === 173 || real === 175 ? this.#popWide() : this.#pop()
      return undefined
    } else if (real <= 181) this.#useField(real, place)
    else if (real <= 186) this.#call(place, real === 184)
    else if (real === 187) this.#push(new Created())
    else if (real === 188 || real === 189) {
      const size = this.#pop()
      const isKnown =
        typeof size === 'number' && size >= 0 && size <= MAX_ARRAY && this.#around.count(size / ITEMS_IN_STEP)
      this.#push(isKnown ? new JavaArray(new Array<Value>(size).fill(real === 188 ? 0 : NOTHING)) : UNKNOWN)
    } else if (real === 190) {
      const array = this.#pop()
      this.#push(array instanceof JavaArray ? array.items.length : UNKNOWN)
    } else if (real === 191) return undefined
    else if (real !== 192) this.#takeAndPut(real, real === 197 ? (bytes[at + 3] ?? 0) : undefined)
    return next
  }

  #pushNumber(opcode: number, at: number): void {
    const { bytes } = this.#body
    if (opcode === 0) return
    if (opcode === 1) this.#push(NOTHING)
    else if (opcode <= 8) this.#push(opcode - 3)
    else if (opcode <= 10) this.#push(BigInt(opcode - 9), 'J')
    else if (opcode <= 15) this.#push(UNKNOWN, opcode >= 14 ? 'D' : 'F')
    else this.#push(opcode === 16 ? bytes.readInt8(at + 1) : bytes.readInt16BE(at + 1))
  }

  #storeInArray(opcode: number): void {
    const value = opcode === 80 || opcode === 82 ? this.#popWide() : this.#pop()
    const index = this.#pop()
    const array = this.#pop()
    if (!(array instanceof JavaArray) || typeof index !== 'number' || !(index in array.items)) return
    const isByte = opcode === 84 && typeof value === 'number'
    array.items[index] = isByte
      ? (value << 24) >> 24
      : opcode === 85 && typeof value === 'number'
        ? value & 0xffff
        : value
  }

  #rearrange(opcode: number): void {
    const stack = this.#stack
    if (opcode === 87) stack.pop()
    else if (opcode === 88) stack.splice(-2)
    else if (opcode === 95) stack.push(stack.pop() ?? UNKNOWN, stack.pop() ?? UNKNOWN)
    else {
      const count = opcode < 92 ? 1 : 2
      const below = (opcode - 89) % 3
      stack.splice(Math.max(0, stack.length - count - below), 0, ...stack.slice(-count))
    }
  }

  #calculate(opcode: number): void {
    const isShift = opcode >= 120 && opcode <= 125
    if (opcode >= 133) this.#convert(opcode)
    else if (opcode === 116) {
      const value = this.#pop()
      this.#push(typeof value === 'number' ? -value | 0 : UNKNOWN)
    } else if (opcode === 117) {
      const value = this.#popWide()
      this.#push(typeof value === 'bigint' ? BigInt.asIntN(64, -value) : UNKNOWN, 'J')
    } else if (opcode % 4 === 0 || (opcode >= 120 && opcode % 2 === 0)) {
      const other = this.#pop()
      const value = this.#pop()
      this.#push(
        typeof value === 'number' && typeof other === 'number' ? whole(opcode, value, other) : UNKNOWN,
      )
    } else if (opcode % 4 === 1 || opcode >= 120) {
      const other = isShift ? this.#pop() : this.#popWide()
      const value = this.#popWide()
      const isKnown = typeof value === 'bigint' && (typeof other === 'bigint' || typeof other === 'number')
      this.#push(isKnown ? long(opcode, value, BigInt(other)) : UNKNOWN, 'J')
    } else this.#takeAndPut(opcode)
  }

  #convert(opcode: number): void {
    if (opcode === 133) {
      const value = this.#pop()
      this.#push(typeof value === 'number' ? BigInt(value) : UNKNOWN, 'J')
    } else if (opcode === 136) {
      const value = this.#popWide()
      this.#push(typeof value === 'bigint' ? Number(BigInt.asIntN(32, value)) : UNKNOWN)
    } else if (opcode >= 145 && opcode <= 147) {
      const value = this.#pop()
      const bits = opcode === 145 ? 24 : 16
      this.#push(
        typeof value !== 'number' ? UNKNOWN : opcode === 146 ? value & 0xffff : (value << bits) >> bits,
      )
    } else if (opcode === 148) {
      const other = this.#popWide()
      const value = this.#popWide()
      const isKnown = typeof value === 'bigint' && typeof other === 'bigint'
      this.#push(isKnown ? (value > other ? 1 : value < other ? -1 : 0) : UNKNOWN)
    } else this.#takeAndPut(opcode)
  }

  #takeAndPut(opcode: number, takes = TAKES[opcode] ?? 0): void {
    for (let i = takes; i > 0; i -= 1) this.#stack.pop()
    const puts = opcode === 197 ? 1 : (PUTS[opcode] ?? 0)
    if (puts > 0) this.#push(UNKNOWN, puts > 1 ? 'J' : '')
  }

  #jump(opcode: number, place: number, length: number): number | undefined {
    const { bytes, start } = this.#body
    const [target = 0, ...others] = targetsOf(bytes, start + place, start, length)
    const next = place + length
    if (opcode === 167 || opcode === 200) return target
    if (opcode === 170 || opcode === 171) {
      const value = this.#pop()
      if (typeof value === 'number') return chosen(bytes, start, place, opcode, value) ?? target
      for (const other of others) this.#wait(other)
      return this.#found ? target : undefined
    }
    // Only very old compilers write subroutines.
    if (opcode === 168 || opcode === 169 || opcode === 201) return undefined
    const isTrue = this.#decide(opcode)
    if (isTrue !== undefined) return isTrue ? target : next
    if (!this.#found) return undefined
    // Once is enough if nobody knows how often the code is repeated.
    if ((this.#visits[place] ?? 0) > 1) return undefined
    this.#wait(target)
    return next
  }

  /** Remembers the values for code that is looked through later. */
  #wait(place: number): void {
    if (!this.#waiting.has(place))
      this.#waiting.set(place, { stack: [...this.#stack], locals: [...this.#locals] })
  }

  #decide(opcode: number): boolean | undefined {
    if (opcode === 198 || opcode === 199) {
      const value = this.#pop()
      return value === UNKNOWN || value instanceof Created
        ? undefined
        : (value === NOTHING) === (opcode === 198)
    }
    const isPair = opcode >= 159
    const other = isPair ? this.#pop() : 0
    const value = this.#pop()
    if (typeof value !== 'number' || typeof other !== 'number') return undefined
    const test = isPair ? opcode - 159 : opcode - 153
    return [value === other, value !== other, value < other, value >= other, value > other, value <= other][
      test
    ]
  }

  #useField(opcode: number, place: number): void {
    const operand = this.#body.operands.get(place)
    const field = operand && 'field' in operand ? operand.field : undefined
    const type = field?.descriptor ?? 'I'
    if (opcode === 178) this.#push(field ? this.#around.valueOf(field) : UNKNOWN, type)
    else if (opcode === 179) {
      const value = isWide(type) ? this.#popWide() : this.#pop()
      if (field) this.#around.setValue(field, value)
    } else if (opcode === 180) {
      this.#pop()
      this.#push(UNKNOWN, type)
    } else {
      if (isWide(type)) this.#popWide()
      else this.#pop()
      this.#pop()
    }
  }

  #take(descriptor: string): Value[] {
    return signatureOf(descriptor)
      .parameters.toReversed()
      .map(type => (isWide(type) ? this.#popWide() : this.#pop()))
      .reverse()
  }

  #call(place: number, isStatic: boolean): void {
    const operand = this.#body.operands.get(place)
    if (operand && 'recipe' in operand) {
      const given = this.#take(operand.descriptor)
      const types = signatureOf(operand.descriptor).parameters
      const parts = operand.recipe.split('\u0001').flatMap((piece, i): Value[] => {
        const value = given[i]
        if (i >= types.length) return [piece]
        return [
          piece,
          typeof value === 'number'
            ? types[i] === 'C'
              ? String.fromCharCode(value)
              : String(value)
            : (value ?? UNKNOWN),
        ]
      })
      const text = joined(parts)
      this.#note(place, text)
      this.#push(text)
    } else if (operand && 'unknown' in operand) {
      this.#take(operand.unknown)
      this.#push(UNKNOWN, signatureOf(operand.unknown).result)
    } else if (operand && 'call' in operand) {
      const { call } = operand
      const operands = this.#take(call.descriptor)
      // The object itself is needed to set its value.
      if (!isStatic) operands.unshift(call.name === '<init>' ? (this.#stack.pop() ?? UNKNOWN) : this.#pop())
      const result = this.#resultOf(call, operands)
      const command = commandOf(call, operands)
      this.#note(place, command === undefined ? result : new PartialText(command))
      this.#push(result, signatureOf(call.descriptor).result)
    }
  }

  #resultOf(call: MethodCall, operands: readonly Value[]): Value {
    const size = operands.reduce<number>((sum, value) => sum + sizeOf(value), 0)
    if (!this.#around.count(size / ITEMS_IN_STEP)) return UNKNOWN
    const body = this.#depth < MAX_DEPTH ? this.#around.bodyOf(call) : undefined
    if (body) return new Run(body, this.#around, this.#depth + 1).call(operands)
    const result = callJava(call, operands)
    return sizeOf(result) > MAX_TEXT_LENGTH && !(result instanceof JavaArray) ? UNKNOWN : result
  }

  #note(place: number, value: Value): void {
    if (typeof value === 'string') this.#found?.set(place, { text: value, isWhole: true })
    else if (value instanceof PartialText) this.#found?.set(place, { text: value.text, isWhole: false })
  }
}

function sizeOf(value: Value): number {
  if (typeof value === 'string') return value.length
  if (value instanceof JavaArray) return value.items.length
  return value instanceof PartialText || value instanceof TextBuffer ? value.text.length : 0
}

function whole(opcode: number, value: number, other: number): Value {
  if ((opcode === 108 || opcode === 112) && other === 0) return UNKNOWN
  const results: Readonly<Record<number, number>> = {
    96: value + other,
    100: value - other,
    104: Math.imul(value, other),
    108: value / other,
    112: value % other,
    120: value << other,
    122: value >> other,
    124: value >>> other,
    126: value & other,
    128: value | other,
    130: value ^ other,
  }
  const result = results[opcode]
  return result === undefined ? UNKNOWN : result | 0
}

function long(opcode: number, value: bigint, other: bigint): Value {
  if ((opcode === 109 || opcode === 113) && other === 0n) return UNKNOWN
  const result = calculated(opcode, value, other)
  return result === undefined ? UNKNOWN : BigInt.asIntN(64, result)
}

function calculated(opcode: number, value: bigint, other: bigint): bigint | undefined {
  switch (opcode) {
    case 97:
      return value + other
    case 101:
      return value - other
    case 105:
      return value * other
    case 109:
      return value / other
    case 113:
      return value % other
    case 121:
      return value << (other & 63n)
    case 123:
      return value >> (other & 63n)
    case 125:
      return BigInt.asUintN(64, value) >> (other & 63n)
    case 127:
      return value & other
    case 129:
      return value | other
    case 131:
      return value ^ other
    default:
      return undefined
  }
}

/** Where a switch leads for a value; undefined for all others. */
function chosen(
  bytes: Buffer,
  start: number,
  place: number,
  opcode: number,
  value: number,
): number | undefined {
  const operands = start + place + 4 - (place % 4)
  const first = bytes.readInt32BE(operands + 4)
  if (opcode === 170) {
    const isListed = value >= first && value <= bytes.readInt32BE(operands + 8)
    return isListed ? place + bytes.readInt32BE(operands + 12 + 4 * (value - first)) : undefined
  }
  for (let i = 0; i < first; i += 1) {
    const entry = operands + 8 + 8 * i
    if (bytes.readInt32BE(entry) === value) return place + bytes.readInt32BE(entry + 4)
  }
  return undefined
}
