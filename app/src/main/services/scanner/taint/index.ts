/**
 * Follows everything that a jar could steal or run, from its source to where it leaves.
 *
 * A value is followed through the method that gets it (see `graph.ts`). From there it continues
 * - into the methods that get it as an argument. What each of them does with it is worked out only once;
 * - back to the callers, if it is returned or put into one of their objects;
 * - through fields, files and system properties to all methods that use the same ones.
 * It ends at one of the exits (see `calls.ts`). If code reads a secret and then seems to do nothing with it,
 * the rest is hidden, so every exit nearby counts.
 */

import type { ClassRecord, MethodCall } from '../bytecode/class-record.js'
import { type CodeIndex, outermost } from '../bytecode/code-index.js'
import type { WorkedOut } from '../interpreter/index.js'
import { Texts } from '../texts/string-pool.js'
import {
  type Beginning,
  type End,
  type MethodGraph,
  NOTHING,
  type OwnCall,
  type Start,
} from './method-graph.js'
import { Methods } from './methods.js'
import { type Exit, HARM, type Secret, WAYS } from './sources-and-sinks.js'

export interface Flow {
  secret: Secret
  start: Start & { className: string; method: string }
  end: Pick<End, 'exit' | 'className' | 'method' | 'call'>
  /** The beginnings of the address that it was read from and the one it goes to; undefined if unknown. */
  from: string | undefined
  to: string | undefined
  /** False if the value seems to be unused, but something leaves nearby. */
  isSeen: boolean
}

/** What happens to a value that a method gets. */
type Fate =
  | { to: 'return' }
  | { to: 'argument'; place: number }
  | { to: 'shared'; name: string }
  | { to: 'dropped'; className: string }
  | { to: 'use' }
  /** It reaches an exit where it does harm. */
  | { to: 'end'; end: End; address: Beginning }

interface Journey {
  graph: MethodGraph
  start: number
  /** How many more calls deep it may be followed. */
  left: number
  reached: Set<number>
  fates: Map<string, Fate>
  /** The calls that passed the value on as an argument. */
  callers: Map<Journey, Set<OwnCall>>
}

interface Stage {
  graph: MethodGraph
  node: number
  from: Beginning
  /** The number of steps from the source. Each leads to a caller, or through a field or file. */
  depth: number
}

const MAX_FATES = 300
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
  /** How many classes away an exit may be from a value that seems to be unused. */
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
  picture: { ...NEAR, calls: 2, stages: 1 },
  clipboard: { ...NEAR, stages: 1 },
  keys: { calls: 6, stages: 4, steps: 200_000, around: 1 },
  script: { ...NEAR, calls: 1, stages: 1 },
  address: { ...NEAR, calls: 0, stages: 0 },
}
/** How many sources may use up all their steps. */
const MAX_STARTS = 10
/** How many places are checked to find out how a text begins. */
const MAX_ASKED = 30

export class Flows {
  readonly #code: CodeIndex
  readonly #methods: Methods
  readonly #journeys = new Map<MethodGraph, Map<number, Journey>>()
  readonly #todo: [Journey, number][] = []
  readonly #answers = new Map<Secret, Flow[]>()
  #steps = 0
  #limit = NEAR
  #exits: readonly Exit[] = []
  #lastStep = 0
  /** The step at which results were last forgotten. */
  #remembered = 0
  #isCut = false

  constructor(code: CodeIndex, texts = new Texts(), workedOut?: WorkedOut) {
    this.#code = code
    this.#methods = new Methods(code, texts, workedOut, steps => {
      this.#steps += steps
      return !this.#isSpent
    })
  }

  /** Whether there was too much code to follow the player's logins everywhere. */
  get isCut(): boolean {
    return this.#isCut
  }

  find(secret: Secret, exit: Exit): readonly Flow[] {
    const flows = this.#answers.get(secret) ?? this.#follow(secret)
    this.#answers.set(secret, flows)
    return flows.filter(({ end }) => end.exit === exit)
  }

  #follow(secret: Secret): Flow[] {
    const flows: Flow[] = []
    this.#exits = HARM[secret]
    const leaving = this.#methods.classesThatLeave(this.#exits)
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
    this.#journeys.clear()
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
      for (const fate of this.#fatesOf(graph, node)) {
        if (fate.to === 'end') {
          const { end } = fate
          // A value that is only written to a file hasn't been used yet.
          isUsed ||= end.exit !== 'file'
          const [source] = this.#beginningsOf(graph, from)
          for (const to of this.#beginningsOf(graph, fate.address)) {
            flows.set(`${end.exit} ${end.className}.${end.method} ${to}`, {
              ...flow,
              end,
              from: source,
              to,
              isSeen: true,
            })
          }
        } else if (fate.to === 'use') isUsed = true
        else if (fate.to === 'dropped') droppedIn ??= fate.className
        else if (fate.to === 'shared') {
          const [text] = this.#beginningsOf(graph, from)
          const source: Beginning = text === undefined ? 'unknown' : { text }
          const places = this.#methods.sharing(fate.name)
          for (const [other, place] of places) go(other, place, source, depth + 1)
          // A program was saved, and nothing shows what for.
          const isProgram = start.secret === 'program' || start.secret === 'web'
          if (isProgram && PROGRAM.test(fate.name) && places.every(([other]) => other === graph))
            droppedIn ??= graph.className
        } else {
          for (const [caller, call] of this.#methods.callsOf(graph)) {
            const place = fate.to === 'return' ? call.result : (call.operands[fate.place] ?? NOTHING)
            go(caller, place, inCallersTerms(caller, call, from), depth + 1)
          }
        }
      }
      if (this.#isSpent) break
    }
    if (isUsed || droppedIn === undefined) return [...flows.values()]
    const place = droppedIn
    const [from] = this.#beginningsOf(graph, start.address)
    const hidden = this.#exits
      .flatMap(exit => this.#nearest(place, exit) ?? [])
      .map(end => ({ ...flow, end, from, to: undefined, isSeen: false }))
    return [...flows.values(), ...hidden]
  }

  /** The well-known methods that a class calls by their names. */
  callsByName(record: ClassRecord): readonly MethodCall[] {
    this.#lastStep = this.#steps + NEAR.steps
    return this.#methods.in(record).flatMap(({ named = [] }) => named)
  }

  #fatesOf(graph: MethodGraph, node: number): Iterable<Fate> {
    const journey = this.#journeyOf(graph, node, this.#limit.calls)
    for (let next = this.#todo.pop(); next && !this.#isSpent; next = this.#todo.pop())
      this.#followFrom(...next)
    return journey.fates.values()
  }

  #journeyOf(graph: MethodGraph, node: number, left: number): Journey {
    const known = this.#journeys.get(graph) ?? new Map<number, Journey>()
    this.#journeys.set(graph, known)
    const found = known.get(node)
    if (found) {
      if (found.left < left) {
        found.left = left
        for (const place of found.reached) this.#todo.push([found, place])
      }
      return found
    }
    const journey: Journey = {
      graph,
      start: node,
      left,
      reached: new Set(),
      fates: new Map(),
      callers: new Map(),
    }
    known.set(node, journey)
    this.#reach(journey, node)
    return journey
  }

  #reach(journey: Journey, node: number): void {
    if (node === NOTHING || journey.reached.has(node)) return
    journey.reached.add(node)
    this.#todo.push([journey, node])
  }

  /** Follows a value from one place of a method. */
  #followFrom(journey: Journey, node: number): void {
    const { graph, start } = journey
    const next = graph.next[node] ?? []
    this.#steps += 1 + next.length
    for (const place of next) this.#reach(journey, place)
    const name = graph.shared?.get(node)
    if (name !== undefined) this.#end(journey, { to: 'shared', name })
    if (node === graph.returned) this.#end(journey, { to: 'return' })
    const place = graph.arguments.indexOf(node)
    if (place >= 0 && node !== start) this.#end(journey, { to: 'argument', place })
    const isLast = next.length === 0 && name === undefined && !graph.ends?.has(node) && !graph.uses?.has(node)
    if (graph.dropped?.has(node)) this.#end(journey, { to: 'dropped', className: graph.className })
    else if (isLast && graph.isUsed[node]) this.#end(journey, { to: 'use' })
    for (const end of graph.ends?.get(node) ?? []) {
      if (this.#exits.includes(end.exit)) this.#end(journey, { to: 'end', end, address: end.address })
      // Contacting an address or writing a file doesn't count as using the value.
      else if (end.exit !== 'file' && end.exit !== 'out') this.#end(journey, { to: 'use' })
    }
    for (const [call, operand] of journey.left > 0 ? (graph.uses?.get(node) ?? []) : []) {
      for (const called of this.#methods.calledBy(call)) {
        const argument = called.arguments[operand]
        if (argument === undefined) continue
        const inside = this.#journeyOf(called, argument, journey.left - 1)
        this.#steps += 1
        const calls = inside.callers.get(journey) ?? new Set()
        if (calls.has(call)) continue
        inside.callers.set(journey, calls.add(call))
        for (const fate of inside.fates.values()) this.#applyToCaller(journey, call, fate)
      }
    }
  }

  #end(journey: Journey, fate: Fate): void {
    const key = fateKey(fate)
    if (journey.fates.has(key) || journey.fates.size >= MAX_FATES) return
    journey.fates.set(key, fate)
    for (const [caller, calls] of journey.callers)
      for (const call of calls) this.#applyToCaller(caller, call, fate)
  }

  /** Applies to the caller what a called method did with its argument. */
  #applyToCaller(caller: Journey, call: OwnCall, fate: Fate): void {
    this.#steps += 1
    if (fate.to === 'return') this.#reach(caller, call.result)
    else if (fate.to === 'argument') this.#reach(caller, call.operands[fate.place] ?? NOTHING)
    else if (fate.to === 'end') {
      this.#end(caller, { ...fate, address: inCallersTerms(caller.graph, call, fate.address) })
    } else this.#end(caller, fate)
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
   * The nearest exit: first in the class itself, then in classes that it calls or that call it, and so on.
   */
  #nearest(className: string, exit: Exit): Flow['end'] | undefined {
    const names = new Map([[outermost(className), 0]])
    for (const [name, distance] of names) {
      for (const way of WAYS) {
        const call = way.exit === exit ? this.#code.users(way).get(name) : undefined
        if (call) return { exit, className: call.className, method: call.method, call }
      }
      const named = this.#methods.exitByName(name, exit)
      if (named) return { exit, className: named.className, method: named.method, call: named }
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

function fateKey(fate: Fate): string {
  if (fate.to === 'end') {
    const { exit, call, className, method } = fate.end
    return `${exit} ${className}.${method} ${call.owner}.${call.name} ${keyOf(fate.address)}`
  }
  if (fate.to === 'argument') return `argument ${fate.place}`
  return fate.to === 'shared' ? `shared ${fate.name}` : fate.to
}
