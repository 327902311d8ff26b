/** The data-flow graph of one method: where each value comes from, and where it goes. */

import type { MethodCall } from '../bytecode/class-record.js'
import type { Secret, Sink } from './sources-and-sinks.js'

/** A call to code in the jar. */
export interface OwnCall {
  called: MethodCall
  /** Begins with the object of the call, if there is one. */
  operands: readonly number[]
  result: number
}

export interface Start {
  secret: Secret
  node: number
  /** The text, call or field that it comes from. */
  from: string | Pick<MethodCall, 'owner' | 'name' | 'descriptor'>
  /** The address that it was read from. */
  address: Beginning
}

export interface End {
  sink: Sink
  call: MethodCall
  /** The class and method that make the call. */
  className: string
  method: string
  /** The address that it goes to. */
  address: Beginning
}

/**
 * How a text begins, as far as the code shows: with a constant, an argument, the value of a field or the
 * result of a call. Anything else is `unknown`, and undefined means that nothing has been found yet.
 */
export type Beginning =
  { text: string } | { argument: number } | { field: string } | { call: OwnCall } | 'unknown' | undefined

export const NOTHING = 0
/** Used as the name of a field when an object is written as a whole. */
export const ALL_FIELDS = '.*'

/**
 * Each place that can hold a value has a number: variables, fields and results of calls. An edge leads to a
 * place where the value is stored, or becomes part of another one.
 */
export interface MethodGraph {
  id: number
  className: string
  method: string
  descriptor: string
  next: (number[] | undefined)[]
  /** The places of the arguments, beginning with the object itself. */
  arguments: number[]
  returned: number
  calls: OwnCall[]
  /** The calls that use the value of a place, and as which operand. */
  uses?: Map<number, [call: OwnCall, operand: number][]>
  /** Places that other methods use as well, by name: fields, files and system properties. */
  shared?: Map<number, string>
  starts: Start[]
  ends?: Map<number, End[]>
  /** Calls that are made by name. */
  named?: MethodCall[]
  /** Whether the value of each place is used for anything. */
  isUsed: boolean[]
  /** Places whose value was stored, but never used. */
  dropped?: Set<number>
  begins: Beginning[]
}
