/**
 * Taint analysis: follows everything that a jar could steal or run from its source to a sink, where it does harm.
 * Both are listed in `sources-and-sinks.ts`.
 *
 * A value is followed through the data-flow graph of the method that gets it. From there it continues
 * - into the methods that get it as an argument. What each of them does with it is summarised only once;
 * - back to the callers, if it is returned or put into one of their objects;
 * - through fields, files and system properties to all methods that use the same ones.
 * If code reads a secret and then seems to do nothing with it, the rest is hidden, so every sink nearby counts.
 */

import type { ClassRecord, MethodCall } from '../bytecode/class-record.js'
import { type CodeIndex, outermost } from '../bytecode/code-index.js'
import type { HiddenTexts } from '../interpreter/index.js'
import { StringPool } from '../texts/string-pool.js'
import {
  type Beginning,
  type End,
  type MethodGraph,
  NOTHING,
  type OwnCall,
  type Start,
} from './method-graph.js'
import { Methods } from './methods.js'
import { HARM, type Secret, SINKS, type Sink } from './sources-and-sinks.js'

export interface Flow {
  secret: Secret
  start: Start & { className: string; method: string }
  end: Pick<End, 'sink' | 'className' | 'method' | 'call'>
  /** The beginnings of the address that it was read from and the one it goes to; undefined if unknown. */
  from: string | undefined
  to: string | undefined
  /** False if the value seems to be unused, but something leaves nearby. */
  isSeen: boolean
}

/** What happens to a value that a method gets. */
type Outcome =
  | { to: 'return' }
  | { to: 'argument'; place: number }
  | { to: 'shared'; name: string }
  | { to: 'dropped'; className: string }
  | { to: 'use' }
  /** It reaches a sink where it does harm. */
  | { to: 'end'; end: End; address: Beginning }

interface Summary {
  graph: MethodGraph
  start: number
  /** How many more calls deep it may be followed. */
  left: number
  reached: Set<number>
  outcomes: Map<string, Outcome>
  /** The calls that passed the value on as an argument. */
  callers: Map<Summary, Set<OwnCall>>
}

interface Stage {
  graph: MethodGraph
  node: number
  from: Beginning
  /** The number of steps from the source. Each leads to a caller, or through a field or file. */
  depth: number
}

const MAX_OUTCOMES = 300
const WRITES: ReadonlySet<Sink> = new Set(['file', 'change'])
const PROGRAM = /^file .*\.(?:exe|bat|cmd|ps1|vbs|scr|msi|jar)$/i
/**
 * How far each kind of data is followed: calls within calls, steps to callers or through fields and files,
 * and steps in total. Common data soon reaches all of a mod's code, while thieves take the short way.
 */
interface Limit {
  calls: number
  stages: number
  /** For each source. */
  steps: number
  /** How many classes away a sink may be from a value that seems to be unused. */
  around: number
  /** Whether the report must mention it if the limit was reached. */
  isNeeded?: boolean
}
const FAR: Limit = { calls: 12, stages: 8, steps: 500_000, around: 4, isNeeded: true }
const NEAR: Limit = { calls: 3, stages: 2, steps: 50_000, around: 0 }
const LIMITS: Readonly<Partial<Record<Secret, Limit>>> = {
  account: FAR,
  store: FAR,
  person: { calls: 6, stages: 4, steps: 200_000, around: 1 },
  mailbox: { calls: 6, stages: 4, steps: 200_000, around: 1 },
  computer: { calls: 6, stages: 4, steps: 200_000, around: 1 },
  web: { ...NEAR, around: 2 },
  program: { ...NEAR, around: 2 },
  file: { ...NEAR, stages: 0 },
  found: { ...NEAR, stages: 1 },
  picture: { ...NEAR, calls: 2, stages: 1 },
  clipboard: { ...NEAR, stages: 1 },
  keys: { calls: 6, stages: 4, steps: 200_000, around: 1 },
  password: { calls: 6, stages: 4, steps: 200_000, around: 0 },
  microphone: { calls: 6, stages: 4, steps: 200_000, around: 0 },
  script: { ...NEAR, calls: 1, stages: 1 },
  address: { ...NEAR, calls: 0, stages: 0 },
}
/** How many sources may use up all their steps. */
const MAX_STARTS = 10
/** How many places are checked to find out how a text begins. */
const MAX_ASKED = 30

export class TaintAnalysis {
  readonly #code: CodeIndex
  readonly #methods: Methods
  readonly #summaries = new Map<MethodGraph, Map<number, Summary>>()
  readonly #todo: [Summary, number][] = []
  readonly #answers = new Map<Secret, Flow[]>()
  #steps = 0
  #limit = NEAR
  #sinks: readonly Sink[] = []
  #lastStep = 0
  /** The step at which results were last forgotten. */
  #remembered = 0
  #isCut = false

  constructor(code: CodeIndex, texts = new StringPool(), hiddenTexts?: HiddenTexts) {
    this.#code = code
    this.#methods = new Methods(code, texts, hiddenTexts, steps => {
      this.#steps += steps
      return !this.#isSpent
    })
  }

  /** Whether there was too much code to follow the player's logins everywhere. */
  get isCut(): boolean {
    return this.#isCut
  }

  find(secret: Secret, sink: Sink): readonly Flow[] {
    const flows = this.#answers.get(secret) ?? this.#follow(secret)
    this.#answers.set(secret, flows)
    return flows.filter(({ end }) => end.sink === sink)
  }

  #follow(secret: Secret): Flow[] {
    const flows: Flow[] = []
    this.#sinks = HARM[secret]
    const leaving = this.#methods.classesThatLeave(this.#sinks)
    if (leaving.size === 0) return flows
    const taking = this.#methods.classesThatTake(secret)
    const close = taking.filter(({ name }) => {
      const own = outermost(name)
      return leaving.has(own) || this.#code.neighbours(own).some(next => leaving.has(next))
    })
    this.#limit = LIMITS[secret] ?? NEAR
    const { steps, isNeeded = false } = this.#limit
    const follow = (classes: readonly ClassRecord[], most: number): boolean => {
      const last = this.#steps + most
      for (const record of classes) {
        this.#lastStep = this.#steps + steps
        for (const graph of this.#methods.in(record)) {
          for (const start of graph.starts) {
            if (start.secret !== secret) continue
            if (this.#steps > last) return false
            this.#lastStep = this.#steps + steps
            flows.push(...this.#followOne(graph, start))
            if (this.#steps > this.#remembered + steps) this.#forget()
          }
        }
      }
      return true
    }
    const isWhole = follow(close, MAX_STARTS * steps)
    const others = taking.filter(record => !close.includes(record))
    const isAll = follow(others, isNeeded ? MAX_STARTS * steps : steps)
    this.#isCut ||= isNeeded && !(isWhole && isAll)
    this.#forget()
    return flows
  }

  /** Frees memory. Also, incomplete results must not be used for other sources. */
  #forget(): void {
    this.#summaries.clear()
    this.#todo.length = 0
    this.#methods.forget()
    this.#remembered = this.#steps
  }

  get #isSpent(): boolean {
    return this.#steps > this.#lastStep
  }

  #followOne(graph: MethodGraph, start: Start): Flow[] {
    const { className, method } = graph
    const flow = { secret: start.secret, start: { ...start, className, method } }
    const flows = new Map<string, Flow>()
    const stages = new Map<string, Stage>()
    const go = (graph: MethodGraph, node: number, from: Beginning, depth: number): void => {
      const key = `${graph.id} ${node} ${keyOf(from)}`
      if (!stages.has(key) && depth <= this.#limit.stages) stages.set(key, { graph, node, from, depth })
    }
    go(graph, start.node, start.address, 0)
    let isUsed = false
    let droppedIn: string | undefined
    // This also visits what is added meanwhile.
    for (const { graph, node, from, depth } of stages.values()) {
      for (const outcome of this.#outcomesOf(graph, node)) {
        if (outcome.to === 'end') {
          const { end } = outcome
          // A value that is only written to a file hasn't been used yet.
          isUsed ||= !WRITES.has(end.sink)
          for (const source of this.#beginningsOf(graph, from)) {
            for (const to of this.#beginningsOf(graph, outcome.address)) {
              flows.set(`${end.sink} ${end.className}.${end.method} ${source} ${to}`, {
                ...flow,
                end,
                from: source,
                to,
                isSeen: true,
              })
            }
          }
        } else if (outcome.to === 'use') isUsed = true
        else if (outcome.to === 'dropped') droppedIn ??= outcome.className
        else if (outcome.to === 'shared') {
          const [text] = this.#beginningsOf(graph, from)
          const source: Beginning = text === undefined ? 'unknown' : { text }
          const places = this.#methods.sharing(outcome.name)
          for (const [other, place] of places) go(other, place, source, depth + 1)
          // A program was saved, and nothing shows what for.
          const isProgram = start.secret === 'program' || start.secret === 'web'
          if (isProgram && PROGRAM.test(outcome.name) && places.every(([other]) => other === graph))
            droppedIn ??= graph.className
        } else {
          for (const [caller, call] of this.#methods.callsOf(graph)) {
            const place = outcome.to === 'return' ? call.result : (call.operands[outcome.place] ?? NOTHING)
            go(caller, place, inCallersTerms(caller, call, from), depth + 1)
          }
        }
      }
      if (this.#isSpent) break
    }
    if (isUsed || droppedIn === undefined) return [...flows.values()]
    const place = droppedIn
    const [from] = this.#beginningsOf(graph, start.address)
    const hidden = this.#sinks
      .flatMap(sink => this.#nearest(place, sink) ?? [])
      .map(end => ({ ...flow, end, from, to: undefined, isSeen: false }))
    return [...flows.values(), ...hidden]
  }

  /** The well-known methods that a class calls by their names. */
  callsByName(record: ClassRecord): readonly MethodCall[] {
    this.#lastStep = this.#steps + NEAR.steps
    return this.#methods.in(record).flatMap(({ named = [] }) => named)
  }

  #outcomesOf(graph: MethodGraph, node: number): Iterable<Outcome> {
    const summary = this.#summaryOf(graph, node, this.#limit.calls)
    for (let next = this.#todo.pop(); next && !this.#isSpent; next = this.#todo.pop())
      this.#followFrom(...next)
    return summary.outcomes.values()
  }

  #summaryOf(graph: MethodGraph, node: number, left: number): Summary {
    const known = this.#summaries.get(graph) ?? new Map<number, Summary>()
    this.#summaries.set(graph, known)
    const found = known.get(node)
    if (found) {
      if (found.left < left) {
        found.left = left
        for (const place of found.reached) this.#todo.push([found, place])
      }
      return found
    }
    const summary: Summary = {
      graph,
      start: node,
      left,
      reached: new Set(),
      outcomes: new Map(),
      callers: new Map(),
    }
    known.set(node, summary)
    this.#reach(summary, node)
    return summary
  }

  #reach(summary: Summary, node: number): void {
    if (node === NOTHING || summary.reached.has(node)) return
    summary.reached.add(node)
    this.#todo.push([summary, node])
  }

  /** Follows a value from one place of a method. */
  #followFrom(summary: Summary, node: number): void {
    const { graph, start } = summary
    const next = graph.next[node] ?? []
    this.#steps += 1 + next.length
    for (const place of next) this.#reach(summary, place)
    const name = graph.shared?.get(node)
    if (name !== undefined) this.#end(summary, { to: 'shared', name })
    if (node === graph.returned) this.#end(summary, { to: 'return' })
    const place = graph.arguments.indexOf(node)
    if (place >= 0 && node !== start) this.#end(summary, { to: 'argument', place })
    const isLast = next.length === 0 && name === undefined && !graph.ends?.has(node) && !graph.uses?.has(node)
    if (graph.dropped?.has(node)) this.#end(summary, { to: 'dropped', className: graph.className })
    else if (isLast && graph.isUsed[node]) this.#end(summary, { to: 'use' })
    for (const end of graph.ends?.get(node) ?? []) {
      if (this.#sinks.includes(end.sink)) this.#end(summary, { to: 'end', end, address: end.address })
      // Contacting an address or writing a file doesn't count as using the value.
      else if (!WRITES.has(end.sink) && end.sink !== 'out') this.#end(summary, { to: 'use' })
    }
    for (const [call, operand] of summary.left > 0 ? (graph.uses?.get(node) ?? []) : []) {
      for (const called of this.#methods.calledBy(call)) {
        const argument = called.arguments[operand]
        if (argument === undefined) continue
        const inside = this.#summaryOf(called, argument, summary.left - 1)
        this.#steps += 1
        const calls = inside.callers.get(summary) ?? new Set()
        if (calls.has(call)) continue
        inside.callers.set(summary, calls.add(call))
        for (const outcome of inside.outcomes.values()) this.#applyToCaller(summary, call, outcome)
      }
    }
  }

  #end(summary: Summary, outcome: Outcome): void {
    const key = outcomeKey(outcome)
    if (summary.outcomes.has(key) || summary.outcomes.size >= MAX_OUTCOMES) return
    summary.outcomes.set(key, outcome)
    for (const [caller, calls] of summary.callers)
      for (const call of calls) this.#applyToCaller(caller, call, outcome)
  }

  /** Applies to the caller what a called method did with its argument. */
  #applyToCaller(caller: Summary, call: OwnCall, outcome: Outcome): void {
    this.#steps += 1
    if (outcome.to === 'return') this.#reach(caller, call.result)
    else if (outcome.to === 'argument') this.#reach(caller, call.operands[outcome.place] ?? NOTHING)
    else if (outcome.to === 'end') {
      this.#end(caller, { ...outcome, address: inCallersTerms(caller.graph, call, outcome.address) })
    } else this.#end(caller, outcome)
  }

  /** All possible beginnings of a text. Undefined means that it could be anything. */
  #beginningsOf(graph: MethodGraph, begins: Beginning): readonly (string | undefined)[] {
    const found = new Set<string | undefined>()
    const asked = new Map<string, [MethodGraph, Beginning]>()
    const ask = (graph: MethodGraph, begins: Beginning): void => {
      if (begins === undefined || begins === 'unknown' || asked.size >= MAX_ASKED) found.add(undefined)
      else if ('text' in begins) found.add(begins.text)
      else asked.set(`${graph.id} ${keyOf(begins)}`, [graph, begins])
    }
    ask(graph, begins)
    // This also visits what is added meanwhile.
    for (const [graph, begins] of asked.values()) {
      if (typeof begins !== 'object' || 'text' in begins) continue
      this.#steps += 1
      if ('argument' in begins) {
        for (const [caller, call] of this.#methods.callsOf(graph))
          ask(caller, inCallersTerms(caller, call, begins))
      } else if ('call' in begins) {
        for (const called of this.#methods.calledBy(begins.call)) {
          const answer = called.begins[called.returned]
          if (typeof answer === 'object' && 'argument' in answer)
            ask(graph, inCallersTerms(graph, begins.call, answer))
          else ask(called, answer)
        }
      } else {
        for (const [other, place] of this.#methods.sharing(begins.field)) {
          const value = other.begins[place]
          // A method that only reads the field doesn't show what is in it.
          if (typeof value !== 'object' || !('field' in value) || value.field !== begins.field)
            ask(other, value)
        }
      }
    }
    return found.size > 0 ? [...found] : [undefined]
  }

  /**
   * The nearest sink: first in the class itself, then in classes that it calls or that call it, and so on.
   */
  #nearest(className: string, sink: Sink): Flow['end'] | undefined {
    const names = new Map([[outermost(className), 0]])
    for (const [name, distance] of names) {
      for (const way of SINKS) {
        const call = way.sink === sink ? this.#code.users(way).get(name) : undefined
        if (call) return { sink, className: call.className, method: call.method, call }
      }
      const named = this.#methods.sinkByName(name, sink)
      if (named) return { sink, className: named.className, method: named.method, call: named }
      if (distance === this.#limit.around) continue
      for (const next of this.#code.neighbours(name)) if (!names.has(next)) names.set(next, distance + 1)
    }
    return undefined
  }
}

/** Expresses what is known about an argument in the caller's terms. */
function inCallersTerms(caller: MethodGraph, call: OwnCall, begins: Beginning): Beginning {
  if (typeof begins !== 'object' || 'text' in begins || 'field' in begins) return begins
  return 'argument' in begins ? caller.begins[call.operands[begins.argument] ?? NOTHING] : 'unknown'
}

function keyOf(begins: Beginning): string {
  if (typeof begins !== 'object') return begins ?? ''
  if ('text' in begins) return `"${begins.text}`
  if ('argument' in begins) return `#${begins.argument}`
  return 'field' in begins
    ? begins.field
    : `${begins.call.called.owner}.${begins.call.called.name} ${begins.call.result}`
}

function outcomeKey(outcome: Outcome): string {
  if (outcome.to === 'end') {
    const { sink, call, className, method } = outcome.end
    return `${sink} ${className}.${method} ${call.owner}.${call.name} ${keyOf(outcome.address)}`
  }
  if (outcome.to === 'argument') return `argument ${outcome.place}`
  return outcome.to === 'shared' ? `shared ${outcome.name}` : outcome.to
}
