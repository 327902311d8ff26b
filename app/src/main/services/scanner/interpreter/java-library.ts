/** Java's own methods that malware uses to put texts together, and what they return. */

import { createDecipheriv, createHash } from 'node:crypto'
import type { MethodCall } from '../bytecode/class-record.js'
import {
  Cipher,
  Created,
  Digest,
  JavaArray,
  joined,
  NOTHING,
  PartialText,
  StackEntry,
  Table,
  TextBuffer,
  textOf,
  UNKNOWN,
  type Value,
} from './values.js'

/**
 * Operands come in the order of the bytecode call: the object first, if the call has one, then the
 * arguments. Static calls have no object, so the same position can mean different things in
 * METHODS and NEW.
 */
type Method = (operands: readonly Value[], descriptor: string) => Value

/**
 * Limits copies and the growth of lists, so that a loop or a huge length in the scanned code can't
 * fill the memory.
 */
const MAX_ARRAY = 65_536
/** How long a text can get if all of it is replaced. */
const MAX_REPLACED = 1_000_000

/**
 * Java's bytes are signed and Node's are not. The shifts turn 200 into -56, and `& 0xff` in
 * `bufferOf` turns -56 back into 200, so arithmetic on the items gives what Java would calculate.
 */
const bytesOf = (data: Buffer): JavaArray => new JavaArray([...data].map(byte => (byte << 24) >> 24))
const bufferOf = (items: readonly number[]): Buffer => Buffer.from(items.map(item => item & 0xff))
/** The numbers in an array, if all of them are known. */
function numbersIn(value: Value | undefined): number[] | undefined {
  if (!(value instanceof JavaArray)) return undefined
  // Unknown items vanish here, so [1, UNKNOWN, 3] becomes [1, 3] and the lengths differ. An empty
  // array is fully known and gives an empty list, not undefined.
  const numbers = value.items.flatMap(item => (typeof item === 'number' ? item : []))
  return numbers.length === value.items.length ? numbers : undefined
}
const number = (value: Value | undefined, otherwise = Number.NaN): number =>
  typeof value === 'number' ? value : otherwise

/** Converts a value to text in the way that its type in the descriptor asks for. */
function written(value: Value | undefined, type: string): Value {
  if (value === undefined) return UNKNOWN
  // A char is only a number here, so the descriptor has to tell it from an int: 65 becomes "A" for
  // type C, but "65" for type I.
  if (type === 'C' && typeof value === 'number') return String.fromCharCode(value)
  if (type === '[C') return charactersIn(numbersIn(value)) ?? UNKNOWN
  if (typeof value === 'number' || typeof value === 'bigint') return String(value)
  // A buffer can still change later, so its present content is taken. Anything else, even UNKNOWN,
  // passes through, and whoever joins it sees that it is no string and marks the result as
  // partial.
  return value instanceof TextBuffer ? value.take() : value
}

function charactersIn(codes: readonly number[] | undefined): string | undefined {
  return codes?.map(code => String.fromCharCode(code)).join('')
}

function characterAt(text: string, place: Value | undefined): Value {
  // `charCodeAt` gives NaN for a place outside the text, which then counts as unknown. Java would
  // throw an exception there.
  const code = typeof place === 'number' ? text.charCodeAt(place) : Number.NaN
  return Number.isNaN(code) ? UNKNOWN : code
}

/** Looks methods up by name. A plain object would also know names that aren't in it. */
function named<T>(methods: Readonly<Record<string, T>>): ReadonlyMap<string, T> {
  return new Map(Object.entries(methods))
}

function replaced(text: string, old: string, other: string): Value {
  // Checked before anything is built, because repeated replacements could make a text explode.
  // 2,000 characters and a replacement of 600 could give 1,200,000, so the result is UNKNOWN.
  return text.length * other.length > MAX_REPLACED ? UNKNOWN : text.replaceAll(old, other)
}

/**
 * Takes the first parameter type from a descriptor: `(Ljava/lang/String;I)V` gives
 * `Ljava/lang/String;`, and `([CII)V` gives `[C`.
 */
const firstType = (descriptor: string): string => /^\((\[?(?:L[^;]*;|.))/.exec(descriptor)?.[1] ?? ''

/** The result of `new String(…)`. */
const newText: Method = ([, data, from, count], descriptor) => {
  if (typeof data === 'string' || data instanceof PartialText) return data
  if (data instanceof TextBuffer) return data.take()
  if (data === undefined) return ''
  const numbers = numbersIn(data)
  if (!numbers) return UNKNOWN
  // Only the form with an array, an offset and a count takes a part. With offset 2 and count 3,
  // the items from 2 up to but not including 5 are used. Other arguments after the array, such as
  // a charset, must not be read as an offset.
  const isPart = /^\(\[.II/.test(descriptor)
  const start = isPart ? number(from, 0) : 0
  const items = numbers.slice(start, isPart ? start + number(count, 0) : undefined)
  return descriptor.startsWith('([B') ? bufferOf(items).toString('utf8') : (charactersIn(items) ?? '')
}

/** Methods of a text that is known. The text itself is the first operand. */
type TextMethod = (text: string, given: readonly Value[], descriptor: string) => Value
const TEXT = named<TextMethod>({
  length: text => text.length,
  charAt: (text, [place]) => characterAt(text, place),
  // Goes by UTF-16 units, as Java's chars do. Iterating over the text itself would merge surrogate
  // pairs and shift every later place.
  toCharArray: text =>
    new JavaArray(Array.from({ length: text.length }, (_, place) => text.charCodeAt(place))),
  getBytes: text => bytesOf(Buffer.from(text, 'utf8')),
  // Without a second argument the text runs to its end: "abcdef" gives "cdef" for 2, and "cd" for
  // 2 and 4.
  substring: (text, [from, to]) => text.slice(number(from, 0), to === undefined ? undefined : number(to)),
  concat: (text, [other]) => joined([text, other ?? UNKNOWN]),
  trim: text => text.trim(),
  strip: text => text.trim(),
  intern: text => text,
  toString: (text: string) => text,
  toLowerCase: text => text.toLowerCase(),
  toUpperCase: text => text.toUpperCase(),
  isEmpty: text => (text === '' ? 1 : 0),
  // As in bytecode, a boolean is 1 or 0. A comparison with something that isn't fully known stays
  // UNKNOWN, since 0 would send the interpreter down a branch that may be wrong.
  equals: (text, [other]) => (typeof other === 'string' ? (text === other ? 1 : 0) : UNKNOWN),
  contains: (text, [other]) => (typeof other === 'string' ? (text.includes(other) ? 1 : 0) : UNKNOWN),
  hashCode: text => {
    let hash = 0
    // `Math.imul` and `| 0` keep the sum within 32 bits, so it overflows like Java's int. "ab"
    // gives 97 * 31 + 98 = 3105.
    for (let place = 0; place < text.length; place += 1)
      hash = (Math.imul(hash, 31) + text.charCodeAt(place)) | 0
    return hash
  },
  indexOf: (text, [other], descriptor) => {
    // Java passes a single character to `indexOf` as an int, so 47 must become "/" here rather
    // than "47".
    const sought = written(other, firstType(descriptor) === 'I' ? 'C' : '')
    return typeof sought === 'string' ? text.indexOf(sought) : UNKNOWN
  },
  replace: (text, [from, to], descriptor) => {
    // Both parameters have the same type, either two chars or two texts, so the first one is
    // enough to convert both.
    const type = firstType(descriptor)
    const [old, other] = [written(from, type), written(to, type)]
    return typeof old === 'string' && typeof other === 'string' ? replaced(text, old, other) : UNKNOWN
  },
  // Java treats the first argument as a regular expression. It is only carried out if no character
  // in it has a special meaning and the replacement contains no `\\` or `$`. "#@" is replaced,
  // while "a+" gives UNKNOWN.
  replaceAll: (text, [from, to]) =>
    typeof from === 'string' &&
    typeof to === 'string' &&
    /^[\w ,:;@#%&=~"'<>/-]+$/.test(from) &&
    !/[\\$]/.test(to)
      ? replaced(text, from, to)
      : UNKNOWN,
  // The separator is a regular expression too. Plain characters and escaped punctuation are
  // accepted, so `\|` splits at "|", but a bare "|" or a class such as `\d` gives UNKNOWN.
  split: (text, [separator]) =>
    typeof separator === 'string' && /^(?:[^\\.$|()[{^?*+]|\\[^\w])*$/.test(separator)
      ? new JavaArray(text.split(separator.replaceAll('\\', '')))
      : UNKNOWN,
})

type BufferMethod = (buffer: TextBuffer, given: readonly Value[], descriptor: string) => Value
const BUFFER = named<BufferMethod>({
  // Returns the buffer itself, because Java code chains these calls and expects each one to change
  // the same object.
  append: (buffer, [value], descriptor) => {
    buffer.add(written(value, firstType(descriptor)))
    return buffer
  },
  insert: (buffer, [place, value], descriptor) => {
    // The place is the first parameter, so its type is cut off to reach that of the value: `(IC)…`
    // becomes `(C)…`, and the type is C.
    buffer.add(written(value, firstType(`(${descriptor.slice(2)}`)), number(place, 0))
    return buffer
  },
  reverse: buffer => {
    // Spreading the text keeps surrogate pairs together, as Java's `reverse` does.
    buffer.text = [...buffer.text].reverse().join('')
    return buffer
  },
  setCharAt: (buffer, [place, value]) => {
    const at = number(place, 0)
    // An unknown character is replaced by a space (32), so that the places after it stay right,
    // and the buffer is marked as incomplete.
    if (typeof value !== 'number') buffer.isWhole = false
    buffer.text =
      buffer.text.slice(0, at) + String.fromCharCode(number(value, 32)) + buffer.text.slice(at + 1)
    return UNKNOWN
  },
  deleteCharAt: (buffer, [place]) => {
    buffer.text = buffer.text.slice(0, number(place, 0)) + buffer.text.slice(number(place, 0) + 1)
    return buffer
  },
  setLength: (buffer, [length]) => {
    buffer.text = buffer.text.slice(0, number(length, 0))
    return UNKNOWN
  },
  toString: (buffer: TextBuffer) => buffer.take(),
  // Unknown parts are left out of the text, so its length and places only mean something while the
  // buffer is whole.
  length: buffer => (buffer.isWhole ? buffer.text.length : UNKNOWN),
  charAt: (buffer, [place]) => (buffer.isWhole ? characterAt(buffer.text, place) : UNKNOWN),
})

const parse: Method = ([text, radix], descriptor) => {
  // `valueOf` also boxes numbers, which need no change. A text is read with its radix, so "ff"
  // with 16 gives 255. If the result is a long, it stays unknown.
  if (typeof text === 'number' || typeof text === 'bigint') return text
  const found = typeof text === 'string' ? Number.parseInt(text, number(radix, 10)) : Number.NaN
  return Number.isNaN(found) || descriptor.endsWith('J') ? UNKNOWN : found
}
/**
 * Boxed values are the same as plain ones here, and files and paths are just their texts, so
 * converting between them changes nothing.
 */
const same: Method = ([value = UNKNOWN]) => value
const listed: Method = operands => {
  const [first = UNKNOWN] = operands
  // Variable arguments arrive as one array, which is used as it is, so later changes to it show in
  // the list. Separate arguments, as in `List.of(a, b)`, are collected in a new one.
  return operands.length === 1 && first instanceof JavaArray ? first : new JavaArray([...operands])
}
const decoded: Method = operands => {
  // The coded data comes last whether the method is static or is called on a decoder. If it is an
  // array, its bytes are the characters of the Base64 text.
  const coded = operands.at(-1)
  if (typeof coded === 'string') return bytesOf(Buffer.from(coded, 'base64'))
  const numbers = numbersIn(coded)
  return numbers ? bytesOf(Buffer.from(bufferOf(numbers).toString('latin1'), 'base64')) : UNKNOWN
}
/** Joins the parts of a path, some of which may be in a list. */
const path: Method = operands =>
  joined(
    operands.flatMap(part => (part instanceof JavaArray ? part.items : part)),
    '/',
  )
const copied: Method = ([from, start, end], descriptor) => {
  if (!(from instanceof JavaArray)) return UNKNOWN
  const [first, last] = descriptor.includes('II)')
    ? [number(start, 0), number(end, 0)]
    : [0, number(start, 0)]
  if (last - first > MAX_ARRAY) return UNKNOWN
  // Places beyond the source become 0, the way Java pads arrays of numbers: 3 items copied to
  // length 5 end with two zeros.
  return new JavaArray(
    Array.from({ length: Math.max(0, last - first) }, (_, place) => from.items[first + place] ?? 0),
  )
}
const arraycopy: Method = ([from, start, to, place, count]) => {
  if (from instanceof JavaArray && to instanceof JavaArray) {
    // The part is copied before anything is written, so source and target may be the same array
    // and overlap. Items that would land behind the end of the target are dropped, so it never
    // grows.
    const part = from.items.slice(number(start, 0), number(start, 0) + Math.min(number(count, 0), MAX_ARRAY))
    for (const [at, item] of part.entries())
      if (number(place, 0) + at < to.items.length) to.items[number(place, 0) + at] = item
  }
  return UNKNOWN
}

const filled: Method = ([array, value = UNKNOWN], descriptor) => {
  if (array instanceof JavaArray && !descriptor.includes('II')) array.items.fill(value)
  return UNKNOWN
}

/**
 * Calls of `init` with another mode leave the cipher untouched. Without a key, `opened` gives
 * UNKNOWN.
 */
const DECRYPT = 2

/** Unlocks data with the methods that every Java has. */
function opened({ way, key, start }: Cipher, data: readonly number[]): Value {
  const [, mode = 'ECB'] = /^AES(?:\/(ECB|CBC)\/PKCS5Padding)?$/i.exec(way) ?? []
  if (!key || !way.toUpperCase().startsWith('AES')) return UNKNOWN
  // Node throws if the key or the start has a wrong length or if the padding doesn't fit. That
  // must not end the scan, so the result is merely unknown.
  try {
    // The length of the key selects the variant: 16 bytes with CBC give `aes-128-cbc`. Node
    // removes the padding on its own.
    const name = `aes-${key.length * 8}-${mode.toLowerCase()}`
    const decipher = createDecipheriv(name, bufferOf(key), start ? bufferOf(start) : null)
    return bytesOf(Buffer.concat([decipher.update(bufferOf(data)), decipher.final()]))
  } catch {
    return UNKNOWN
  }
}

/**
 * The keys have no descriptor, so all overloads of a method share an entry, which tells them apart
 * by its operands or the descriptor.
 */
const METHODS = named<Method>({
  'javax/crypto/Cipher.getInstance': ([way]) => (typeof way === 'string' ? new Cipher(way) : UNKNOWN),
  'javax/crypto/Cipher.init': ([cipher, mode, key, start]) => {
    if (cipher instanceof Cipher && mode === DECRYPT) {
      // NEW turns key and start objects into the arrays they were made from, so they can be read
      // like any other array.
      cipher.key = numbersIn(key)
      cipher.start = numbersIn(start)
    }
    return UNKNOWN
  },
  'javax/crypto/Cipher.doFinal': ([cipher, data]) => {
    const numbers = numbersIn(data)
    return cipher instanceof Cipher && numbers ? opened(cipher, numbers) : UNKNOWN
  },
  'java/security/MessageDigest.getInstance': ([way]) => (typeof way === 'string' ? new Digest(way) : UNKNOWN),
  'java/security/MessageDigest.update': ([digest, data]) => {
    // One unknown piece makes `digest.data` undefined for good, since a checksum of the rest would
    // be a wrong key.
    if (digest instanceof Digest) digest.add(numbersIn(data))
    return UNKNOWN
  },
  'java/security/MessageDigest.digest': ([digest, data]) => {
    if (!(digest instanceof Digest)) return UNKNOWN
    if (data !== undefined) digest.add(numbersIn(data))
    // "SHA-256" becomes "sha256", the name that Node uses. Names outside the list never reach
    // `createHash`, which throws for those it doesn't know.
    const way = digest.way.toLowerCase().replace('-', '')
    if (!digest.data || !/^(?:md5|sha(?:1|256|512))$/.test(way)) return UNKNOWN
    return bytesOf(createHash(way).update(bufferOf(digest.data)).digest())
  },
  'java/lang/String.valueOf': ([value], descriptor) => written(value, firstType(descriptor)),
  'java/lang/String.copyValueOf': ([value], descriptor) => written(value, firstType(descriptor)),
  'java/lang/String.join': ([separator, parts]) =>
    typeof separator === 'string' && parts instanceof JavaArray ? joined(parts.items, separator) : UNKNOWN,
  'java/lang/String.format': ([format, parts]) => {
    if (typeof format !== 'string' || !(parts instanceof JavaArray)) return UNKNOWN
    // There is one more piece than there are placeholders: "%s/%s" gives "", "/" and "", and each
    // piece after the first follows its argument.
    const pieces = format.split(/%[sd]/)
    return joined(
      pieces.flatMap((piece, place): Value[] =>
        place === 0 ? [piece] : [written(parts.items[place - 1], ''), piece],
      ),
    )
  },
  'java/lang/Integer.parseInt': parse,
  'java/lang/Integer.toString': ([value]) => written(value, ''),
  'java/lang/Integer.valueOf': parse,
  'java/lang/Byte.valueOf': parse,
  'java/lang/Character.valueOf': same,
  'java/lang/Integer.intValue': same,
  'java/lang/Byte.byteValue': same,
  'java/lang/Character.charValue': same,
  'java/lang/Character.toString': ([value]) => written(value, 'C'),
  'java/lang/Math.abs': ([value]) => (typeof value === 'number' ? Math.abs(value) : UNKNOWN),
  'java/lang/System.arraycopy': arraycopy,
  'java/util/Arrays.copyOf': copied,
  'java/util/Arrays.fill': filled,
  'java/util/Arrays.copyOfRange': copied,
  'java/util/Arrays.asList': listed,
  'java/util/List.of': listed,
  'java/util/Base64$Decoder.decode': decoded,
  'javax/xml/bind/DatatypeConverter.parseBase64Binary': decoded,
  'org/apache/commons/codec/binary/Base64.decodeBase64': decoded,
  'java/nio/file/Paths.get': path,
  'java/nio/file/Path.of': path,
  'java/nio/file/Path.resolve': path,
  'java/nio/file/Path.toFile': same,
  'java/nio/file/Path.toString': same,
  'java/io/File.toPath': same,
  'java/io/File.toString': same,
  'java/io/File.getPath': same,
  'java/io/File.getAbsolutePath': same,
})

const NEW = named<Method>({
  'java/lang/String': newText,
  'java/lang/StringBuilder': ([, text]) => new TextBuffer(typeof text === 'string' ? text : ''),
  'java/lang/StringBuffer': ([, text]) => new TextBuffer(typeof text === 'string' ? text : ''),
  'java/util/HashMap': () => new Table(),
  'java/util/concurrent/ConcurrentHashMap': () => new Table(),
  'java/util/ArrayList': ([, list]) => new JavaArray(list instanceof JavaArray ? [...list.items] : []),
  'javax/crypto/spec/SecretKeySpec': ([, key = UNKNOWN]) => key,
  'javax/crypto/spec/IvParameterSpec': ([, start = UNKNOWN]) => start,
  'java/io/File': ([, ...parts]) => path(parts, ''),
})

/** The object of a call comes first. Calls that aren't listed have an unknown result, and no effect. */
export function callJava({ owner, name, descriptor }: MethodCall, operands: readonly Value[]): Value {
  const [object, ...given] = operands
  if (name === '<init>') {
    const made = NEW.get(owner)?.(operands, descriptor) ?? UNKNOWN
    // The code may already hold copies of the reference from before the constructor ran. They all
    // share this `Created`, so setting its value completes them too.
    if (object instanceof Created) object.value = made
    return made
  }
  // This lookup comes first because files and paths are texts here, and their methods would
  // otherwise be taken for those of a string.
  const method = METHODS.get(`${owner}.${name}`)
  if (method) return method(operands, descriptor)
  if (typeof object === 'string' && owner !== 'java/util/Base64$Encoder')
    return TEXT.get(name)?.(object, given, descriptor) ?? UNKNOWN
  if (object instanceof TextBuffer) return BUFFER.get(name)?.(object, given, descriptor) ?? UNKNOWN
  if (object instanceof StackEntry) {
    if (name === 'getClassName') return object.className.replaceAll('/', '.')
    return name === 'getMethodName' ? object.method : UNKNOWN
  }
  if (object instanceof Table) {
    const [key = UNKNOWN, value = UNKNOWN] = given
    if (name === 'put') object.items.set(key, value)
    // A known key without an entry gives Java's null, so code that checks whether a text is
    // already remembered takes the right branch. An unknown key can't be looked up.
    return key !== UNKNOWN && name === 'get' ? (object.items.get(key) ?? NOTHING) : UNKNOWN
  }
  if (object instanceof JavaArray) {
    if (name === 'add' && object.items.length < MAX_ARRAY) object.items.push(given.at(-1) ?? UNKNOWN)
    // A clone has items of its own, so writing to one array leaves the other as it was.
    if (name === 'clone') return new JavaArray([...object.items])
    return name === 'toArray' ? object : UNKNOWN
  }
  return UNKNOWN
}

/** The words of a command, if the call starts a program. */
export function commandOf({ owner, name }: MethodCall, operands: readonly Value[]): string | undefined {
  // The first operand is the object, so the words are the second. Only an array or list of words
  // counts, and words that aren't known are left out of the text.
  const words = operands[1]
  const isStart = owner === 'java/lang/ProcessBuilder' || (owner === 'java/lang/Runtime' && name === 'exec')
  return isStart && words instanceof JavaArray ? textOf(joined(words.items, ' ')) : undefined
}
