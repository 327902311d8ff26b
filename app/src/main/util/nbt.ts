/**
 * Reads and writes the game's binary tag format: uncompressed, big-endian, with one named compound as its
 * root.
 */

export const TAG = {
  END: 0,
  BYTE: 1,
  SHORT: 2,
  INT: 3,
  LONG: 4,
  FLOAT: 5,
  DOUBLE: 6,
  BYTE_ARRAY: 7,
  STRING: 8,
  LIST: 9,
  COMPOUND: 10,
  INT_ARRAY: 11,
  LONG_ARRAY: 12,
} as const

type Tags = typeof TAG

/**
 * The number alone doesn't tell its width, so `type` has to travel with it: 1 takes one byte as
 * BYTE, two as SHORT and eight as DOUBLE.
 */
export interface NbtNumber {
  type: Tags['BYTE'] | Tags['SHORT'] | Tags['INT'] | Tags['FLOAT'] | Tags['DOUBLE']
  value: number
}
/**
 * A bigint, because a JavaScript number holds integers exactly just up to 2^53, and this tag has
 * 64 bits.
 */
export interface NbtLong {
  type: Tags['LONG']
  value: bigint
}
/**
 * The elements are unsigned here: the byte FF is 255 in this array, but -1 when read as a single
 * BYTE tag.
 */
export interface NbtByteArray {
  type: Tags['BYTE_ARRAY']
  value: Uint8Array
}
export interface NbtString {
  type: Tags['STRING']
  value: string
}
export interface NbtList {
  type: Tags['LIST']
  value: NbtTag[]
  /** Used only if the list is empty; otherwise its elements decide. */
  elementType?: number
}
export interface NbtCompound {
  type: Tags['COMPOUND']
  value: Map<string, NbtTag>
}
export interface NbtIntArray {
  type: Tags['INT_ARRAY']
  value: Int32Array
}
export interface NbtLongArray {
  type: Tags['LONG_ARRAY']
  value: BigInt64Array
}

export type NbtTag =
  NbtNumber | NbtLong | NbtByteArray | NbtString | NbtList | NbtCompound | NbtIntArray | NbtLongArray

export interface NbtDocument {
  /** Empty in most files. */
  name?: string
  root: NbtCompound
}

/**
 * Checked while reading, for lists and arrays alike. It bounds elements, not bytes: a long array
 * of this length takes 8 MiB.
 */
const MAX_COUNT = 1 << 20
/**
 * Limit for all tags of a file: each takes many times the memory of its bytes. Real files of this kind have
 * hundreds.
 */
const MAX_TAGS = 1 << 20
/**
 * The length in front of a text is an unsigned 16-bit number, and this is its largest value.
 */
const MAX_STRING_BYTES = 65_535
/** The game itself reads no deeper. */
const MAX_DEPTH = 512

/** With `allowTrailingBytes`, anything after the data is ignored, as the game does. */
export function parse(
  bytes: Uint8Array,
  { allowTrailingBytes = false } = {},
): NbtDocument & { name: string } {
  // The shortest header has three bytes: the root's type and the two-byte length of its name.
  if (!(bytes instanceof Uint8Array) || bytes.length < 3) throw new Error('This isn’t NBT data: too short.')
  const reader = new Reader(bytes)
  const type = reader.type()
  // Compressed data ends up here as well: gzip begins with the byte 1F, so the message names tag
  // type 31.
  if (type !== TAG.COMPOUND) throw new Error(`This isn’t NBT data: it starts with tag type ${type}.`)
  const name = reader.string()
  const root = reader.compound(0)
  if (reader.left > 0 && !allowTrailingBytes)
    throw new Error(`${reader.left} bytes are left over after the NBT data.`)
  return { name, root }
}

/**
 * The counterpart of `parse`. An empty compound without a name becomes the four bytes 0A 00 00 00:
 * type, two bytes of name length, END.
 */
export function write({ name = '', root }: NbtDocument): Buffer {
  const parts: Buffer[] = [typeByte(root.type), stringPayload(name)]
  writePayload(root, parts)
  return Buffer.concat(parts)
}

export function byte(flag: boolean): NbtNumber {
  return { type: TAG.BYTE, value: flag ? 1 : 0 }
}

/**
 * Converts whatever it gets, so undefined becomes the text "undefined". Callers have to sort out
 * missing values first.
 */
export function string(value: unknown): NbtString {
  return { type: TAG.STRING, value: String(value) }
}

export function list(elementType: number, value: NbtTag[]): NbtList {
  return { type: TAG.LIST, elementType, value }
}

/**
 * Copies the members into a new map. If a name comes twice, the later value wins; the order of the
 * map is the order in which `write` stores them.
 */
export function compound(members: Iterable<readonly [string, NbtTag]> = []): NbtCompound {
  return { type: TAG.COMPOUND, value: new Map(members) }
}

/**
 * Doesn't convert: a number tag gives undefined, just like a missing member.
 */
export function asString(tag: NbtTag | undefined): string | undefined {
  return tag?.type === TAG.STRING ? tag.value : undefined
}

/**
 * A cursor over the bytes. Each read moves `#position` on, so calls must follow the order of the
 * format. The tag counter covers the whole document, which is why one reader serves one `parse`.
 */
class Reader {
  readonly #bytes: Buffer
  #position = 0
  #tags = 0

  constructor(bytes: Uint8Array) {
    // A view of the same memory, not a copy. The offset matters when `bytes` is itself a part of a
    // larger buffer.
    this.#bytes = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length)
  }

  get left(): number {
    return this.#bytes.length - this.#position
  }

  type(): number {
    return this.#take(1).readUInt8()
  }

  string(): string {
    // The inner call runs first and takes the length, which counts encoded bytes rather than
    // characters.
    return decodeText(this.#take(this.#take(2).readUInt16BE()))
  }

  /**
   * Expects that the compound's own type and name have been read already. Members follow as type,
   * name, payload until END, which has neither name nor payload. A repeated name keeps the last
   * value.
   */
  compound(depth: number): NbtCompound {
    const value = new Map<string, NbtTag>()
    for (let type = this.type(); type !== TAG.END; type = this.type()) {
      const name = this.string()
      value.set(name, this.#payload(type, depth + 1))
    }
    return { type: TAG.COMPOUND, value }
  }

  #payload(type: number, depth: number): NbtTag {
    // Lists count as levels, too. Members of the root have depth 1, so depth 512 is still read and
    // 513 throws, before the recursion could exhaust the stack.
    if (depth > MAX_DEPTH) throw new Error(`The NBT data is nested more than ${MAX_DEPTH} levels deep.`)
    this.#tags += 1
    if (this.#tags > MAX_TAGS) throw new Error(`The NBT data holds more than ${MAX_TAGS} tags.`)
    switch (type) {
      case TAG.BYTE:
        return { type, value: this.#take(1).readInt8() }
      case TAG.SHORT:
        return { type, value: this.#take(2).readInt16BE() }
      case TAG.INT:
        return { type, value: this.#take(4).readInt32BE() }
      case TAG.LONG:
        return { type, value: this.#take(8).readBigInt64BE() }
      case TAG.FLOAT:
        return { type, value: this.#take(4).readFloatBE() }
      case TAG.DOUBLE:
        return { type, value: this.#take(8).readDoubleBE() }
      case TAG.BYTE_ARRAY:
        // Copies the bytes, since `#take` returns a view that would keep the whole input in
        // memory.
        return { type, value: Uint8Array.from(this.#take(this.#count())) }
      case TAG.STRING:
        return { type, value: this.string() }
      case TAG.LIST:
        return this.#list(depth)
      case TAG.COMPOUND:
        return this.compound(depth)
      case TAG.INT_ARRAY: {
        // Taking the bytes first means that an exaggerated count fails here, before an array of
        // that size is created.
        const data = this.#take(this.#count() * 4)
        return {
          type,
          value: Int32Array.from({ length: data.length / 4 }, (_, i) => data.readInt32BE(i * 4)),
        }
      }
      case TAG.LONG_ARRAY: {
        const data = this.#take(this.#count() * 8)
        const value = new BigInt64Array(data.length / 8)
        for (const i of value.keys()) value[i] = data.readBigInt64BE(i * 8)
        return { type, value }
      }
      default:
        throw new Error(`The NBT data holds the unknown tag type ${type}.`)
    }
  }

  /**
   * Elements have neither type nor name of their own; one type byte in front serves them all. An
   * empty list keeps its element type, whatever it is, so that writing it again gives the same
   * bytes. With elements, the type END is rejected by `#payload`.
   */
  #list(depth: number): NbtList {
    const elementType = this.type()
    const count = this.#count()
    const value: NbtTag[] = []
    while (value.length < count) value.push(this.#payload(elementType, depth + 1))
    return { type: TAG.LIST, elementType, value }
  }

  #count(): number {
    const count = this.#take(4).readInt32BE()
    if (count < 0 || count > MAX_COUNT) throw new Error(`The NBT data claims a list of ${count} elements.`)
    return count
  }

  /**
   * The one place that moves the cursor. The check comes first, because `subarray` would silently
   * return fewer bytes at the end of the data.
   */
  #take(length: number): Buffer {
    if (length > this.left) throw new Error('The NBT data ends too early.')
    this.#position += length
    return this.#bytes.subarray(this.#position - length, this.#position)
  }
}

/**
 * Writes the payload alone. The type byte comes from the caller, as its place differs: before the
 * name for the root and members, once for a whole list.
 */
function writePayload(tag: NbtTag, parts: Buffer[]): void {
  // Read before the switch, because in its default branch the compiler has ruled out every type
  // and `tag` has no properties left.
  const code: number = tag.type
  switch (tag.type) {
    case TAG.BYTE:
      // Node.js throws for a number outside the tag's range, such as 200 for a BYTE, so it isn't
      // cut off silently.
      parts.push(fixed(1, data => data.writeInt8(tag.value)))
      return
    case TAG.SHORT:
      parts.push(fixed(2, data => data.writeInt16BE(tag.value)))
      return
    case TAG.INT:
      parts.push(fixed(4, data => data.writeInt32BE(tag.value)))
      return
    case TAG.LONG:
      parts.push(fixed(8, data => data.writeBigInt64BE(tag.value)))
      return
    case TAG.FLOAT:
      parts.push(fixed(4, data => data.writeFloatBE(tag.value)))
      return
    case TAG.DOUBLE:
      parts.push(fixed(8, data => data.writeDoubleBE(tag.value)))
      return
    case TAG.BYTE_ARRAY:
      parts.push(count(tag.value.length), Buffer.from(tag.value))
      return
    case TAG.STRING:
      parts.push(stringPayload(tag.value))
      return
    case TAG.LIST:
      writeList(tag, parts)
      return
    case TAG.COMPOUND:
      for (const [name, member] of tag.value) {
        parts.push(typeByte(member.type), stringPayload(name))
        writePayload(member, parts)
      }
      parts.push(typeByte(TAG.END))
      return
    case TAG.INT_ARRAY:
      parts.push(count(tag.value.length))
      for (const value of tag.value) parts.push(fixed(4, data => data.writeInt32BE(value)))
      return
    case TAG.LONG_ARRAY:
      parts.push(count(tag.value.length))
      for (const value of tag.value) parts.push(fixed(8, data => data.writeBigInt64BE(value)))
      return
    default:
      throw new Error(`There is no value of NBT tag type ${code}.`)
  }
}

/**
 * The type of the elements decides which one is written. The game stores empty lists with the element type
 * END; if something were then added under that type, it would lose the whole file.
 */
function writeList({ value, elementType = TAG.END }: NbtList, parts: Buffer[]): void {
  // With elements, a differing `elementType` is ignored. An empty list of compounds becomes 0A 00
  // 00 00 00.
  const type = value[0]?.type ?? elementType
  if (value.some(element => element.type !== type)) throw new Error('An NBT list mixes several tag types.')
  parts.push(typeByte(type), count(value.length))
  for (const element of value) writePayload(element, parts)
}

function fixed(length: number, fill: (data: Buffer) => void): Buffer {
  const data = Buffer.alloc(length)
  fill(data)
  return data
}

function typeByte(type: number): Buffer {
  return Buffer.of(type)
}

function count(value: number): Buffer {
  return fixed(4, data => data.writeInt32BE(value))
}

function stringPayload(text: string): Buffer {
  const bytes = encodeText(text)
  // Measured after encoding: 30,000 euro signs are few enough characters, but take 90,000 bytes.
  if (bytes.length > MAX_STRING_BYTES) throw new Error('A text is too long for the NBT format.')
  return Buffer.concat([fixed(2, data => data.writeUInt16BE(bytes.length)), bytes])
}

/**
 * Java's own variant of UTF-8: each half of a surrogate pair takes three bytes, and NUL takes two. Plain
 * UTF-8 would destroy every emoji.
 */
function encodeText(text: string): Buffer {
  const bytes: number[] = []
  for (let i = 0; i < text.length; i += 1) {
    const unit = text.charCodeAt(i)
    // Zero is excluded here and falls to the next branch, which turns it into C0 80. There, "é"
    // (E9) becomes C3 A9. Half of a surrogate pair needs the last branch: D83D becomes ED A0 BD.
    if (unit > 0 && unit < 0x80) bytes.push(unit)
    else if (unit < 0x800) bytes.push(0xc0 | (unit >> 6), 0x80 | (unit & 0x3f))
    else bytes.push(0xe0 | (unit >> 12), 0x80 | ((unit >> 6) & 0x3f), 0x80 | (unit & 0x3f))
  }
  return Buffer.from(bytes)
}

/**
 * Reverses `encodeText` one UTF-16 unit at a time; two halves of a surrogate pair join again by
 * standing side by side. The four-byte form of plain UTF-8, which starts with F0, counts as
 * damaged.
 */
function decodeText(bytes: Buffer): string {
  let text = ''
  let position = 0
  const following = (): number => {
    const next = bytes[position++]
    // Undefined means that the text ends inside a character.
    if (next === undefined || next >> 6 !== 0b10) throw new Error('The NBT data holds a damaged text.')
    return next & 0x3f
  }
  while (position < bytes.length) {
    const first = bytes[position++] ?? 0
    if (first < 0x80) text += String.fromCharCode(first)
    else if (first >> 5 === 0b110) text += String.fromCharCode(((first & 0x1f) << 6) | following())
    else if (first >> 4 === 0b1110) {
      // The operands run from left to right, so the first call gets the middle byte. E2 82 AC
      // gives 2000 | 80 | 2C, which is 20AC, the euro sign.
      text += String.fromCharCode(((first & 0x0f) << 12) | (following() << 6) | following())
    } else throw new Error('The NBT data holds a damaged text.')
  }
  return text
}
