/** Finds the methods that a value can come to, and reads each class only when something leads there. */

import { readCode } from '../class-file.js'
import type { CodeIndex } from '../code-index.js'
import type { ClassRecord, MethodCall } from '../types.js'
import { type Secret, SOURCES, textOf } from './calls.js'
import { ALL_FIELDS, graphOf, type MethodGraph, type OwnCall } from './graph.js'

/**
 * Follows calls in both directions, and places that share a name. All answers are kept, so the
 * classes must not change while an instance is in use.
 */
export class Methods {
  readonly #code: CodeIndex
  readonly #count: (steps: number) => void
  /**
   * Keeps one graph object per method. `callsOf` compares graphs by identity and uses them as
   * keys, so building them twice would break it.
   */
  readonly #graphs = new Map<ClassRecord, readonly MethodGraph[]>()
  /** Names and descriptors of the methods that have code. */
  readonly #names = new Map<ClassRecord, ReadonlySet<string>>()
  readonly #holders = new Map<string, readonly ClassRecord[]>()
  readonly #called = new Map<string, readonly MethodGraph[]>()
  readonly #callers = new Map<MethodGraph, readonly [MethodGraph, OwnCall][]>()
  readonly #sharing = new Map<string, readonly [MethodGraph, number][]>()

  /** `count` hears of the bytes of code that were read. */
  constructor(code: CodeIndex, count: (steps: number) => void) {
    this.#code = code
    this.#count = count
  }

  /**
   * Gives candidates without reading their code: classes that contain the text of the secret,
   * those that use one of its sources and, for the account, those in the session and their
   * callers.
   */
  classesThatTake(secret: Secret): ClassRecord[] {
    const text = textOf(secret)
    const classes = new Set<ClassRecord>(text ? this.#code.saying(text) : [])
    for (const source of SOURCES) {
      if (source.secret === secret) for (const record of this.#code.using(source)) classes.add(record)
    }
    const { inSession } = this.#code
    const insiders = secret === 'account' ? [...inSession, ...this.#code.callersOf(inSession)] : []
    for (const record of insiders) classes.add(record)
    return [...classes]
  }

  /**
   * One call can lead to several methods, because a subclass may have its own version. The result
   * is empty if no class here has code for it.
   */
  calledBy({ called }: OwnCall): readonly MethodGraph[] {
    const key = keyOf(called)
    const known = this.#called.get(key)
    if (known) return known
    const { name, descriptor } = called
    // The descriptor has to fit as well as the name, or overloaded methods would be mixed up.
    const graphs = this.#holdersOf(called).flatMap(record =>
      this.in(record).filter(graph => graph.method === name && graph.descriptor === descriptor),
    )
    this.#called.set(key, graphs)
    return graphs
  }

  /**
   * The reverse of `calledBy`. A call may name a class above or below the one that has the code,
   * so callers of all of these are considered. Their references are checked before `in`, which
   * spares reading classes that can't contain such a call. In the end, `calledBy` decides whether
   * a call really leads to this graph.
   */
  callsOf(graph: MethodGraph): readonly [MethodGraph, OwnCall][] {
    const known = this.#callers.get(graph)
    if (known) return known
    const { className, method, descriptor } = graph
    const callers = this.#code
      .callersOf([...this.#code.ancestorsOf(className).flat(), ...this.#code.descendantsOf(className)])
      .filter(({ refs }) =>
        refs.methods.some(called => called.name === method && called.descriptor === descriptor),
      )
      .flatMap(record => this.in(record))
      .flatMap(caller =>
        caller.calls
          .filter(({ called }) => called.name === method && called.descriptor === descriptor)
          .filter(call => this.calledBy(call).includes(graph))
          .map((call): [MethodGraph, OwnCall] => [caller, call]),
      )
    this.#callers.set(graph, callers)
    return callers
  }

  /** Every place of a field, file or property. */
  sharing(name: string): readonly [MethodGraph, number][] {
    const known = this.#sharing.get(name)
    if (known) return known
    // Splits at the first space only: `x a b` gives `x` and `a b`, even if the text has line
    // breaks. A name without a space leaves `text` undefined and means a field.
    const [kind = '', text] = name.split(/ (.*)/s)
    // All fields of a class together are where an object of it is.
    const holders = kind.endsWith(ALL_FIELDS)
      ? this.#code.ancestorsOf(kind.slice(0, -ALL_FIELDS.length)).flat()
      : []
    const classes =
      text === undefined
        ? [...this.#code.usingField(kind), ...this.#code.callersOf(holders)]
        : this.#code.naming(text)
    // The classes are only candidates. A place counts if its shared name is exactly the same, and
    // one graph can appear several times, once for each node.
    const places = classes
      .flatMap(record => this.in(record))
      .flatMap(graph =>
        [...graph.shared]
          .filter(([, other]) => other === name)
          .map(([node]): [MethodGraph, number] => [graph, node]),
      )
    this.#sharing.set(name, places)
    return places
  }

  /** The methods of a class. */
  in(record: ClassRecord): readonly MethodGraph[] {
    const known = this.#graphs.get(record)
    if (known) return known
    const graphs: MethodGraph[] = []
    // A class without data also gets its empty list stored, so it isn't looked at again.
    this.#graphs.set(record, graphs)
    if (!record.data) return graphs
    const around = {
      // Looks up names and descriptors but no graphs, so building one graph never starts reading
      // another class.
      isOwn: (call: MethodCall) => this.#holdersOf(call).length > 0,
      isInSession: (name: string) => this.#code.inSession.some(({ name: other }) => other === name),
    }
    readCode(record.data, (code, constants) => {
      // Because graphs are kept, the code of a class is counted once, however often it is asked
      // for.
      this.#count(code.end - code.start)
      graphs.push(graphOf(record.name ?? '', code, constants, around))
    })
    return graphs
  }

  /** The classes whose code can answer a call: the one named or one it extends, and those that extend it. */
  #holdersOf(call: MethodCall): readonly ClassRecord[] {
    const key = keyOf(call)
    const known = this.#holders.get(key)
    if (known) return known
    const method = call.name + call.descriptor
    const has = (record: ClassRecord): boolean => this.#namesIn(record).has(method)
    const ancestors = this.#code.ancestorsOf(call.owner)
    // Takes the first group of ancestors in which a class has the method, so later groups are
    // ignored, as an inherited method is hidden by a nearer one.
    const above = ancestors.find(records => records.some(has)) ?? []
    // Static methods and constructors can't be overridden, and without a known owner there is
    // nothing to go down from. For a call of `A.run` where both `A` and its subclass `C` have
    // `run`, both are holders, but only `A` if the call is static.
    const isFixed = call.kind === 'static' || call.name === '<init>' || ancestors.length === 0
    const below = isFixed ? [] : this.#code.descendantsOf(call.owner)
    // A group is chosen if one of its classes has the method, so the others must still be filtered
    // out.
    const holders = [...new Set([...above, ...below].filter(has))]
    this.#holders.set(key, holders)
    return holders
  }

  /**
   * Abstract methods have no code and are left out, so a call goes on to the classes that
   * implement them.
   */
  #namesIn(record: ClassRecord): ReadonlySet<string> {
    const known = this.#names.get(record)
    if (known) return known
    const names = new Set(
      record.methods.filter(({ hasCode }) => hasCode).map(({ name, descriptor }) => name + descriptor),
    )
    this.#names.set(record, names)
    return names
  }
}

/**
 * Gives texts such as `a/B.run()V`, which tell overloaded methods apart.
 */
function keyOf({ owner, name, descriptor }: MethodCall): string {
  return `${owner}.${name}${descriptor}`
}
