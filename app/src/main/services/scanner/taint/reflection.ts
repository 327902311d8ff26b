/** Recognises calls that are made by reflection, so that they can be followed like plain ones. */

import type { MethodCall } from '../bytecode/class-record.js'
import { ANY_MEMBER, GAME_CLASS, SESSION_CLASS } from '../facts/session.js'
import { KNOWN_OWNER } from './sources-and-sinks.js'

/** A class that was looked up, or one of its methods or fields. */
export interface Member {
  /** Empty if the class isn't known. */
  owner: string
  name?: string
}

/** What is known about the places of a method. */
export interface Places {
  memberAt: (node: number) => Member | undefined
  typeOf: (node: number) => string
  textOf: (node: number) => string | undefined
}

const LOOKUP = 'java/lang/invoke/MethodHandles$Lookup'
export const LISTS_MEMBERS = /^get(?:Declared)?(?:Fields|Methods)$/
const CLASS_NAME = /^(?:[a-z][\w$]*[./])+[\w$]+$/
const METHOD_NAME = /^[a-z_][\w$]*$/i
const MAX_NAMES = 60

/** What a call looks up by name. */
export function memberOf(
  { owner, name }: MethodCall,
  operands: readonly number[],
  known: Places,
): Member | undefined {
  const [object = 0, first = 0, second = 0] = operands
  if (name === 'getClass' && operands.length === 1)
    return { owner: known.typeOf(object).replace(/^L|;$/g, '') }
  if (owner === LOOKUP && name.startsWith('find')) {
    const found = name === 'findConstructor' ? '<init>' : known.textOf(second)
    return found === undefined ? undefined : { owner: known.memberAt(first)?.owner ?? '', name: found }
  }
  // Functions of the system itself.
  if (name === 'getFunction' && owner.startsWith('com/sun/jna/')) {
    const found = known.textOf(operands.findLast(node => known.textOf(node) !== undefined) ?? 0)
    return found === undefined ? undefined : { owner: 'native', name: found }
  }
  if (owner !== 'java/lang/Class' && owner !== 'java/lang/ClassLoader' && name !== 'loadClass')
    return undefined
  if (name === 'forName' || name === 'loadClass') {
    const text = known.textOf(name === 'forName' ? object : first)
    return text === undefined ? undefined : { owner: text.replaceAll('.', '/') }
  }
  if (LISTS_MEMBERS.test(name)) {
    const listed = known.memberAt(object)?.owner ?? ''
    const isListed = SESSION_CLASS.test(listed) || GAME_CLASS.test(listed)
    return isListed ? { owner: listed, name: ANY_MEMBER } : undefined
  }
  const found = /^get(?:Declared)?Constructor$/.test(name) ? '<init>' : known.textOf(first)
  const isMember = /^get(?:Declared)?(?:Method|Field|Constructor)$/.test(name)
  return isMember && found !== undefined
    ? { owner: known.memberAt(object)?.owner ?? '', name: found }
    : undefined
}

/** The call that is meant, if this one only calls by name. */
export function calledByName(
  { owner, name }: MethodCall,
  operands: readonly number[],
  result: number,
  member: Member,
): { called: MethodCall; operands: readonly number[] } | undefined {
  if (!member.name) return undefined
  const called = {
    owner: member.owner,
    name: member.name,
    descriptor: '()Ljava/lang/Object;',
    kind: 'virtual' as const,
  }
  if (owner === 'java/lang/reflect/Constructor' && name === 'newInstance')
    return { called, operands: [result, ...operands.slice(1)] }
  // These have no object.
  if (owner === 'com/sun/jna/Function' && name.startsWith('invoke'))
    return { called, operands: [0, ...operands.slice(1)] }
  const isUse =
    (owner === 'java/lang/reflect/Method' && name === 'invoke') ||
    (owner === 'java/lang/reflect/Field' && name === 'get') ||
    (owner === 'java/lang/invoke/MethodHandle' && name.startsWith('invoke'))
  return isUse ? { called, operands: operands.slice(1) } : undefined
}

/** The well-known methods whose class and name are both among these texts. */
export function namesIn(texts: readonly string[]): MethodCall[] {
  const owners = texts
    .filter(text => CLASS_NAME.test(text))
    .map(text => text.replaceAll('.', '/'))
    .filter(text => KNOWN_OWNER.test(text))
  const names = owners.length > 0 ? texts.filter(text => METHOD_NAME.test(text)) : []
  return owners
    .slice(0, MAX_NAMES)
    .flatMap(owner =>
      names
        .slice(0, MAX_NAMES)
        .map(name => ({ owner, name, descriptor: '()Ljava/lang/Object;', kind: 'virtual' as const })),
    )
}
