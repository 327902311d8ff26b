/** How Java's instructions change the stack, and where they jump. */

/**
 * How many slots each instruction takes from the stack and puts on it, and whether it passes on what it
 * takes.
 */
export const TAKES = new Uint8Array(256)
export const PUTS = new Uint8Array(256)
export const PASSES = new Uint8Array(256)
const set = (takes: number, puts: number, passes: boolean, ...opcodes: number[]): void => {
  for (const opcode of opcodes) {
    TAKES[opcode] = takes
    PUTS[opcode] = puts
    PASSES[opcode] = passes ? 1 : 0
  }
}
const range = (from: number, to: number, step = 1): number[] =>
  Array.from({ length: Math.floor((to - from) / step) + 1 }, (_, place) => from + place * step)
set(0, 1, false, ...range(1, 8), 11, 12, 13, 16, 17, 168, 201)
set(0, 2, false, 9, 10, 14, 15, 20)
// Calculations with one-slot and two-slot numbers alternate.
set(2, 1, true, ...range(96, 114, 2), 120, 122, 124, 126, 128, 130)
set(4, 2, true, ...range(97, 115, 2), 127, 129, 131)
set(3, 2, true, 121, 123, 125)
set(1, 2, true, 133, 135, 140, 141)
set(2, 1, true, 136, 137, 142, 144)
set(4, 1, false, 148, 151, 152)
set(2, 1, false, 149, 150)
set(1, 0, false, ...range(153, 158), 170, 171, 191, 194, 195, 198, 199)
set(2, 0, false, ...range(159, 166))
set(1, 1, false, 190, 193)

/** Types of values, in the order of their instructions. */
export const KINDS = ['I', 'J', 'F', 'D', 'L', 'B', 'C', 'S']
/** After these, the next instruction isn't reached: jumps, switches, returns and errors. */
export const LEAVES = new Uint8Array(256)
for (const opcode of [167, ...range(169, 177), 191, 200]) LEAVES[opcode] = 1

const NO_TARGETS: readonly number[] = []
/** The possible targets of a jump, counted from the start of the code. */
export function targetsOf(bytes: Buffer, at: number, start: number, length: number): readonly number[] {
  const opcode = bytes[at] ?? 0
  const place = at - start
  const isJump = (opcode >= 153 && opcode <= 168) || opcode === 198 || opcode === 199
  if (isJump) return [place + bytes.readInt16BE(at + 1)]
  if (opcode === 200 || opcode === 201) return [place + bytes.readInt32BE(at + 1)]
  if (opcode !== 170 && opcode !== 171) return NO_TARGETS
  const operands = at + 4 - (place % 4)
  const targets = [place + bytes.readInt32BE(operands)]
  const step = opcode === 170 ? 4 : 8
  for (let entry = operands + 12; entry + 4 <= at + length; entry += step)
    targets.push(place + bytes.readInt32BE(entry))
  return targets
}
