/** Finds classes that hide their texts and calls. Among a thousand honest libraries, only a handful do that. */

import type { ClassRecord, MethodCall } from '../bytecode/class-record.js'
import { type CallMatcher, outermost } from '../bytecode/code-index.js'
import type { RuleContext } from './context.js'

const LOOKUP = {
  ownerRe: /^java\/lang\/(?:Class|ClassLoader|invoke\/MethodHandles\$Lookup)$/,
  nameRe:
    /^(?:forName|loadClass|get(?:Declared)?(?:Method|Field|Constructor)|find(?:Virtual|Static|Constructor|Class))$/,
} satisfies CallMatcher
/** Java's own ways to start programs and use the network. Honest code simply calls them. */
const POWERFUL =
  /^java\.(?:lang\.ProcessBuilder|net\.(?:HttpURLConnection|URLClassLoader|Socket|http\.HttpClient)|awt\.(?:Toolkit|Robot|datatransfer\.Clipboard|image\.BufferedImage))$/
const MIN_HIDDEN_LOOKUPS = 3

const UNLOCKS = /^\((?:Ljava\/lang\/(?:String|Object);|[IJ]|\[[BC])+\)Ljava\/lang\/String;$/
const MIN_LENGTH = 8
/** A single locked text must be at least this long, because short ones can be anything. */
const MIN_SINGLE_LENGTH = 16
const MAX_LENGTH = 2000
const MIN_CHANGES = 0.45

/** The classes that look up code by name, and those beside them. */
export function classesWithLookups({ analysedClasses, users }: RuleContext): ClassRecord[] {
  const lookingUp = users(LOOKUP)
  return analysedClasses.filter(({ name }) => lookingUp.has(outermost(name)))
}

/** Looks up Java's most powerful parts by name, although it could simply call them. */
export function avoidsPlainCalls({ literals, methods }: ClassRecord): boolean {
  // Tables of types also contain these two names, but not the names of their methods.
  const has = (name: string, ...uses: string[]): boolean =>
    literals.includes(name) && uses.some(use => literals.includes(use))
  const knowsNames =
    literals.some(text => POWERFUL.test(text)) ||
    has('java.lang.Runtime', 'exec') ||
    has('java.net.URL', 'openStream', 'openConnection')
  return knowsNames && methods.some(({ calls }) => calls.some(isLookup))
}

/** Whether a call goes to one of Java's most powerful parts. */
export function isPowerful({ owner }: MethodCall): boolean {
  return POWERFUL.test(owner.replaceAll('/', '.')) || /^java\/(?:lang\/Runtime|net\/URL)$/.test(owner)
}

/**
 * Again and again, the names that it looks up come from one of the mod's own methods, or are put together
 * from numbers.
 */
export function hidesLookups(record: ClassRecord): boolean {
  let hidden = 0
  for (const { calls } of record.methods) {
    for (const [place, call] of calls.entries()) {
      const before = calls[place - 1]
      if (before && isLookup(call) && makesText(before)) hidden += 1
    }
  }
  return hidden >= MIN_HIDDEN_LOOKUPS || (hidden > 0 && locksTexts(record))
}

/** Whether it looks up a name that is written in numbers. */
export function spellsLookups({ methods }: ClassRecord): boolean {
  return methods.some(({ calls }) =>
    calls.some((call, place) => {
      const before = calls[place - 1]
      return before?.owner === 'java/lang/String' && isLookup(call) && makesText(before)
    }),
  )
}

/** Most of its texts are gibberish, and one method converts them. */
export function locksTexts({ literals, methods, refs }: ClassRecord): boolean {
  if (!refs.methods.some(unlocksTexts)) return false
  const long = literals.filter(({ length }) => length >= MIN_LENGTH && length <= MAX_LENGTH)
  const locked = long.filter(isGibberish)
  const [first = ''] = locked
  if (locked.length < long.length / 2 || (locked.length < 2 && first.length < MIN_SINGLE_LENGTH)) return false
  const uses = new Map<string, number>()
  for (const call of methods.flatMap(({ calls }) => calls)) {
    if (call.kind !== 'static' || !unlocksTexts(call)) continue
    const key = `${call.owner}.${call.name}`
    uses.set(key, (uses.get(key) ?? 0) + 1)
  }
  return Math.max(0, ...uses.values()) >= locked.length
}

function unlocksTexts({ owner, descriptor }: MethodCall): boolean {
  return descriptor.endsWith(')Ljava/lang/String;') && !owner.startsWith('java/') && UNLOCKS.test(descriptor)
}

function isLookup({ owner, name }: MethodCall): boolean {
  return owner.startsWith('java/lang/') && LOOKUP.ownerRe.test(owner) && LOOKUP.nameRe.test(name)
}

function makesText({ kind, owner, descriptor }: MethodCall): boolean {
  if (owner === 'java/lang/String') return /^\(\[[BC]/.test(descriptor)
  return kind === 'static' && !/^javax?\//.test(owner) && descriptor.endsWith(')Ljava/lang/String;')
}

/**
 * In words, most letters are followed by the same kind of letter. In locked texts, letters, digits and signs
 * are mixed.
 */
function isGibberish(text: string): boolean {
  // Single words, patterns for numbers and dates, and players' skins look just as mixed.
  if (/^[a-z]+$|%[\d$.,-]*[a-z]|\\|\[|^eyJ/i.test(text)) return false
  if (text.replace(/[A-Z]?[a-z]{3,}/g, '').length <= text.length / 2) return false
  let changes = 0
  let last = kindOf(text.charCodeAt(0))
  for (let at = 1; at < text.length; at += 1) {
    const sort = kindOf(text.charCodeAt(at))
    if (sort !== last && sort !== 0 && last !== 0) changes += 1
    last = sort
  }
  return changes / (text.length - 1) > MIN_CHANGES
}

/** The kind of a character; 0 for anything between words. */
function kindOf(code: number): number {
  if (code >= 97 && code <= 122) return 1
  if (code >= 65 && code <= 90) return 2
  if (code >= 48 && code <= 57) return 3
  if (' ./_-:,;<>'.includes(String.fromCharCode(code))) return 0
  return code < 127 ? 4 : 5
}
