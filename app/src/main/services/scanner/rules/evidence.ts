/**
 * Shared by several rules: the calls that they look for, how they describe them, and how certain they are.
 */

import type { ClassRecord } from '../bytecode/class-record.js'
import { BY_REFERENCE, type CallMatcher, type CallRecord } from '../bytecode/code-index.js'
import { DEFINES_CLASS } from '../taint/sources-and-sinks.js'
import type { RuleEvidence } from './rule.js'

/** Calls that start another program. */
export const START: CallMatcher = {
  ownerRe: /^java\/lang\/(?:Runtime|ProcessBuilder)$/,
  nameRe: /^(?:exec|start|startPipeline)$/,
}

/** Calls that turn data into code. */
export const DEFINE: CallMatcher = { nameRe: DEFINES_CLASS }

/** Calls that open a jar from anywhere as part of the program. */
export const LOAD_JAR: CallMatcher = {
  ownerRe: /^java\/net\/URLClassLoader$/,
  nameRe: /^(?:<init>|newInstance)$/,
}

/** For what an honest mod hardly ever does: the player reads not to use it, unless its author can explain. */
export const UNEXPLAINED = 60

/** Whether a text is in the code itself, and not only in a file such as a list of web pages. */
export function isInCode(texts: readonly string[], classes: readonly ClassRecord[]): boolean {
  return texts.some(text => classes.some(({ literals }) => literals.some(own => own.includes(text))))
}

export function dotted(name: string): string {
  return name.replaceAll('/', '.')
}

/** Describes where a call is made. */
export function place({ className, method }: { className: string; method: string }): string {
  return method === BY_REFERENCE ? dotted(className) : `${dotted(className)}.${method}`
}

/** The last part of the called class's name, and the method. */
export function shortCall({ owner, name }: Pick<CallRecord, 'owner' | 'name'>): string {
  return `${owner.slice(owner.lastIndexOf('/') + 1)}.${name}`
}

/** For things that honest mods do just as often. They are listed in calm words and add no points. */
export function faint(evidence: string[], name: string, why: string): RuleEvidence {
  return { evidence, severity: 'info', confidence: 'low', kind: 'informational', name, why }
}

/** For evidence that has no harmless explanation. */
export function sure(evidence: string[]): RuleEvidence {
  return { evidence, confidence: 'high', kind: 'confirmed' }
}

/**
 * Like `sure`, for things that a mod can do: if it certainly does harm with them, they count as much as
 * theft.
 */
export function harmful(evidence: string[]): RuleEvidence {
  return { ...sure(evidence), cap: 'theft' }
}
