/** Java's instructions: their numbers and lengths, what they do to the stack, and where they jump. */

import type { MethodCall } from './class-record.js'

/** Those that have a meaning of their own here. The others lie between them, in the order of the standard. */
// biome-ignore format: one line for each group is easier to compare with the standard.
export const OP = {
  NOP: 0, ACONST_NULL: 1, ICONST_0: 3, LCONST_0: 9, FCONST_0: 11, DCONST_0: 14, BIPUSH: 16, SIPUSH: 17,
  LDC: 18, LDC_W: 19, LDC2_W: 20,
  ILOAD: 21, ILOAD_0: 26, IALOAD: 46, ISTORE: 54, ISTORE_0: 59, IASTORE: 79, BASTORE: 84, CASTORE: 85,
  POP: 87, POP2: 88, DUP: 89, DUP2: 92, SWAP: 95,
  IADD: 96, LADD: 97, ISUB: 100, LSUB: 101, IMUL: 104, LMUL: 105, IDIV: 108, LDIV: 109, IREM: 112, LREM: 113,
  INEG: 116, LNEG: 117, ISHL: 120, LSHL: 121, ISHR: 122, LSHR: 123, IUSHR: 124, LUSHR: 125,
  IAND: 126, LAND: 127, IOR: 128, LOR: 129, IXOR: 130, LXOR: 131, IINC: 132,
  I2L: 133, I2F: 134, L2I: 136, L2D: 138, F2I: 139, D2L: 143, I2B: 145, I2C: 146, I2S: 147, LCMP: 148,
  IFEQ: 153, IF_ICMPEQ: 159, IF_ACMPEQ: 165, GOTO: 167, JSR: 168, RET: 169, TABLESWITCH: 170, LOOKUPSWITCH: 171,
  IRETURN: 172, RETURN: 177, GETSTATIC: 178, PUTSTATIC: 179, GETFIELD: 180, PUTFIELD: 181,
  INVOKEVIRTUAL: 182, INVOKESTATIC: 184, INVOKEINTERFACE: 185, INVOKEDYNAMIC: 186,
  NEW: 187, NEWARRAY: 188, ANEWARRAY: 189, ARRAYLENGTH: 190, ATHROW: 191, CHECKCAST: 192, INSTANCEOF: 193,
  MONITORENTER: 194, MONITOREXIT: 195, WIDE: 196, MULTIANEWARRAY: 197, IFNULL: 198, IFNONNULL: 199,
  GOTO_W: 200, JSR_W: 201,
} as const

/** Types of values, in the order of the instructions that load and store them. */
export const TYPES = ['I', 'J', 'F', 'D', 'L', 'B', 'C', 'S']

/** The types that an instruction takes from the stack, and the one that it puts there. */
export interface Effect {
  takes: readonly string[]
  puts: string
}

/** Calculations, comparisons and jumps. Everything else depends on its operand. */
export const EFFECTS: readonly (Effect | undefined)[] = effectsOf([
  [OP.IADD, ...repeated(5, 'II>I', 'JJ>J', 'FF>F', 'DD>D')],
  [OP.INEG, 'I>I', 'J>J', 'F>F', 'D>D'],
  [OP.ISHL, ...repeated(3, 'II>I', 'JI>J')],
  [OP.IAND, ...repeated(3, 'II>I', 'JJ>J')],
  [OP.I2L, 'I>J', 'I>F', 'I>D', 'J>I', 'J>F', 'J>D', 'F>I', 'F>J', 'F>D', 'D>I', 'D>J', 'D>F'],
  [OP.I2B, ...repeated(3, 'I>I')],
  [OP.LCMP, 'JJ>I', 'FF>I', 'FF>I', 'DD>I', 'DD>I'],
  [OP.IFEQ, ...repeated(6, 'I>')],
  [OP.IF_ICMPEQ, ...repeated(8, 'II>')],
  [OP.GOTO, '>', '>L', '>', 'I>', 'I>'],
  [OP.ARRAYLENGTH, 'L>I'],
  [OP.INSTANCEOF, 'L>I', 'L>', 'L>'],
  [OP.IFNULL, 'L>', 'L>', '>', '>L'],
])

function repeated(times: number, ...effects: string[]): string[] {
  return Array.from({ length: times }, () => effects).flat()
}

function effectsOf(
  rows: readonly (readonly [first: number, ...effects: string[]])[],
): (Effect | undefined)[] {
  const all: (Effect | undefined)[] = new Array(256).fill(undefined)
  for (const [first, ...effects] of rows) {
    for (const [place, effect] of effects.entries()) {
      const [takes = '', puts = ''] = effect.split('>')
      all[first + place] = { takes: [...takes], puts }
    }
  }
  return all
}

const CALL_KINDS = ['virtual', 'special', 'static', 'interface', 'dynamic'] as const

/** Undefined if the instruction isn't a call. */
export function callKind(opcode: number): MethodCall['kind'] | undefined {
  return opcode < OP.INVOKEVIRTUAL ? undefined : CALL_KINDS[opcode - OP.INVOKEVIRTUAL]
}

/** Length of each instruction in bytes, by its opcode; 0 if it depends on the operands. */
export const OP_LENGTH: Readonly<Uint8Array> = lengths()

function lengths(): Uint8Array {
  const all = new Uint8Array(256).fill(1)
  const set = (length: number, ...ranges: [from: number, to: number][]): void => {
    for (const [from, to] of ranges) all.fill(length, from, to + 1)
  }
  set(2, [OP.BIPUSH, OP.BIPUSH], [OP.LDC, OP.LDC], [OP.ILOAD, OP.ILOAD_0 - 1], [OP.ISTORE, OP.ISTORE_0 - 1])
  set(2, [OP.RET, OP.RET], [OP.NEWARRAY, OP.NEWARRAY])
  set(3, [OP.SIPUSH, OP.SIPUSH], [OP.LDC_W, OP.LDC2_W], [OP.IINC, OP.IINC], [OP.IFEQ, OP.JSR])
  set(3, [OP.GETSTATIC, OP.INVOKESTATIC], [OP.NEW, OP.NEW], [OP.ANEWARRAY, OP.ANEWARRAY])
  set(3, [OP.CHECKCAST, OP.INSTANCEOF], [OP.IFNULL, OP.IFNONNULL])
  set(4, [OP.MULTIANEWARRAY, OP.MULTIANEWARRAY])
  set(5, [OP.INVOKEINTERFACE, OP.INVOKEDYNAMIC], [OP.GOTO_W, OP.JSR_W])
  set(0, [OP.TABLESWITCH, OP.LOOKUPSWITCH], [OP.WIDE, OP.WIDE])
  return all
}

/** Undefined if the instruction goes beyond the end of the code. */
export function instructionLength(bytes: Buffer, at: number, start: number, end: number): number | undefined {
  const opcode = bytes[at] ?? 0
  return OP_LENGTH[opcode] || lengthWithOperands(bytes, opcode, at, start, end)
}

function lengthWithOperands(
  bytes: Buffer,
  opcode: number,
  at: number,
  start: number,
  end: number,
): number | undefined {
  if (opcode === OP.WIDE) return at + 1 < end && bytes[at + 1] === OP.IINC ? 6 : 4
  const operands = switchOperands(at, at - start)
  const fixed = opcode === OP.TABLESWITCH ? 12 : 8
  if (operands + fixed > end) return undefined
  const first = bytes.readInt32BE(operands + 4)
  const size = opcode === OP.TABLESWITCH ? 4 * (bytes.readInt32BE(operands + 8) - first + 1) : 8 * first
  if (size < 0 || operands + fixed + size > end) return undefined
  return operands + fixed + size - at
}

/** The operands of a switch begin at a multiple of four, counted from the start of the code. */
function switchOperands(at: number, place: number): number {
  return at + 4 - (place % 4)
}

/** After these, the next instruction isn't reached: jumps, switches, returns and errors. */
export function isLast(opcode: number): boolean {
  return (
    opcode === OP.GOTO ||
    (opcode >= OP.RET && opcode <= OP.RETURN) ||
    opcode === OP.ATHROW ||
    opcode === OP.GOTO_W
  )
}

const NO_TARGETS: readonly number[] = []

/** The possible targets of a jump, counted from the start of the code. A switch begins with its default. */
export function targetsOf(bytes: Buffer, at: number, start: number, length: number): readonly number[] {
  const opcode = bytes[at] ?? 0
  const place = at - start
  const isJump = (opcode >= OP.IFEQ && opcode <= OP.JSR) || opcode === OP.IFNULL || opcode === OP.IFNONNULL
  if (isJump) return [place + bytes.readInt16BE(at + 1)]
  if (opcode === OP.GOTO_W || opcode === OP.JSR_W) return [place + bytes.readInt32BE(at + 1)]
  if (opcode !== OP.TABLESWITCH && opcode !== OP.LOOKUPSWITCH) return NO_TARGETS
  const operands = switchOperands(at, place)
  const targets = [place + bytes.readInt32BE(operands)]
  const step = opcode === OP.TABLESWITCH ? 4 : 8
  for (let entry = operands + 12; entry + 4 <= at + length; entry += step)
    targets.push(place + bytes.readInt32BE(entry))
  return targets
}

/** Where a switch leads for a value, counted from the start of the code. */
export function switchTarget(bytes: Buffer, at: number, start: number, value: number): number {
  const place = at - start
  const operands = switchOperands(at, place)
  const otherwise = place + bytes.readInt32BE(operands)
  const first = bytes.readInt32BE(operands + 4)
  if (bytes[at] === OP.TABLESWITCH) {
    const isListed = value >= first && value <= bytes.readInt32BE(operands + 8)
    return isListed ? place + bytes.readInt32BE(operands + 12 + 4 * (value - first)) : otherwise
  }
  for (let entry = operands + 8; entry < operands + 8 + 8 * first; entry += 8)
    if (bytes.readInt32BE(entry) === value) return place + bytes.readInt32BE(entry + 4)
  return otherwise
}
