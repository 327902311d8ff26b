/** What rules write about the calls they found, how sure they are, and the calls that several of them look for. */

import { BY_REFERENCE } from '../code-index.js'
import type { CallMatcher, CallRecord, RuleEvidence } from '../types.js'

export const WRITE_FILE: CallMatcher = {
  ownerRe:
    /^(?:java\/(?:io\/(?:FileOutputStream|FileWriter|RandomAccessFile)|nio\/file\/Files|nio\/channels\/FileChannel|net\/http\/HttpResponse\$BodyHandlers)|org\/apache\/commons\/io\/FileUtils)$/,
  nameRe: /^(?:<init>|write|newOutputStream|newByteChannel|copy|copyURLToFile|transferFrom|ofFile\w*)$/,
}

/** Starting another program. */
export const START: CallMatcher = {
  ownerRe: /^java\/lang\/(?:Runtime|ProcessBuilder)$/,
  nameRe: /^(?:exec|start|startPipeline)$/,
}

/** Making code out of data. */
export const DEFINE: CallMatcher = { nameRe: /^define(?:Hidden|Anonymous)?Class$/ }

/** Opening a jar from anywhere as a part of the program. */
export const LOAD_JAR: CallMatcher = {
  ownerRe: /^java\/net\/URLClassLoader$/,
  nameRe: /^(?:<init>|newInstance)$/,
}

export function dotted(name: string): string {
  return name.replaceAll('/', '.')
}

/** Where a call stands. */
export function place({ className, method }: { className: string; method: string }): string {
  return method === BY_REFERENCE ? dotted(className) : `${dotted(className)}.${method}`
}

/** The last part of the called class's name, and the method. */
export function shortCall({ owner, name }: Pick<CallRecord, 'owner' | 'name'>): string {
  return `${owner.slice(owner.lastIndexOf('/') + 1)}.${name}`
}

/** For what honest mods do just as often: it is listed in calm words and weighs nothing. */
export function faint(evidence: string[], name: string, why: string): RuleEvidence {
  return { evidence, severity: 'info', confidence: 'low', kind: 'informational', name, why }
}

/** For what fits nothing else than what the rule is named for. */
export function sure(evidence: string[]): RuleEvidence {
  return { evidence, confidence: 'high', kind: 'confirmed' }
}

/** The same for things that a mod is able to do: what it surely does wrong counts beside theft. */
export function harmful(evidence: string[]): RuleEvidence {
  return { ...sure(evidence), cap: 'theft' }
}
