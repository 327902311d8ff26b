/** Builds the data-flow graph of a method from its bytecode. */

import type { Constants, MethodCode } from '../bytecode/class-file.js'
import type { DynamicCall, MethodCall } from '../bytecode/class-record.js'
import { isWide, signatureOf } from '../bytecode/descriptor.js'
import { instructionLength, isLast, OP, targetsOf } from '../bytecode/instructions.js'
import { StackMachine } from '../bytecode/stack-machine.js'
import { IN_HOME } from '../facts/personal-folders.js'
import {
  ANY_MEMBER,
  ANY_SESSION,
  GAME_CLASS,
  KEY_MEMBER,
  SESSION_CLASS,
  TELLING_NAME,
} from '../facts/session.js'
import type { FoundTexts } from '../interpreter/index.js'
import { type Behaviour, behaviourOf } from './behaviour.js'
import {
  ALL_FIELDS,
  type Beginning,
  type End,
  type MethodGraph,
  NOTHING,
  type Start,
} from './method-graph.js'
import { calledByName, type Member, memberOf, type Places } from './reflection.js'
import { isSource, REMOVES_FOLDER, type Secret, secretsIn } from './sources-and-sinks.js'

/**
 * Limit for the variables that are remembered for jumps. In larger methods, each variable keeps a single
 * place.
 */
const MAX_REMEMBERED = 200_000

/** What a place can take in: nothing (a text or number), other values (a list) or data (a buffer or file). */
const CLOSED = 0
const OPEN = 1
const BUFFER = 2
/** Whatever is passed on together with it is written to it. */
const OUTPUT = 3
/** A piece of code that is passed on. Values that are put into it become its arguments when it is called. */
const CODE = 4

/** Objects that exist to hold data. All others only hold it in their fields. */
const OPEN_TYPE =
  /^L(?:java\/(?:util\/(?!logging|regex|Locale|ResourceBundle|Timer|concurrent\/locks)|lang\/(?:StringBu|Appendable|Iterable|ProcessBuilder|ThreadLocal)|net\/(?!UR[IL];|Inet))|javax\/net\/|okhttp3\/|org\/(?:apache\/(?:http|hc)|json)\/|com\/(?:google\/gson|fasterxml\/jackson)\/|net\/minecraft\/(?:class_2540|network\/(?:PacketByteBuf|FriendlyByteBuf));)/
const OUTPUT_TYPE = /^Ljava\/io\/\w*(?:OutputStream|Writer);/
const BUFFER_TYPE = /^(?:\[|L(?:java\/(?:io|nio)\/|io\/netty\/buffer\/))/
/** Names of methods that mods add to the game's session to read its key. */
const KEY_WORD = /token|session|key|auth/i
const NOT_KEY = /name|uuid|type|profile|^set/i

export const WRITES_OBJECT = /^(?:toJson\w*|toJSON\w*|writeValue\w*|writeObject|serialize|marshal)$/

/** Data that honest code often asks for without using it. */
const UNTOLD: ReadonlySet<Secret> = new Set([
  'web',
  'file',
  'settings',
  'found',
  'address',
  'program',
  'script',
  'picture',
  'self',
  'class',
  'locked',
])

/** The session gets the player's name and id first, and then the key. */
const KEY_PLACE = 2
const TEXT_TYPE = 'Ljava/lang/String;'
/** Such a call writes to something that is already open, and doesn't name a file. */
const TAKES_STREAM = /^\(Ljava\/io\/(?:\w*OutputStream|\w*Writer|FileDescriptor);/
const STREAM = 'Ljava/io/InputStream;'
const SOCKET = 'java/net/Socket'
/** Arguments of methods that are called when something arrives. */
const WEB_LINE = /\/WebSocket;$/
const SENDS_CHAT = /chat|message|command|send/i
const CHAT_LISTENER = /\/ClientSendMessageEvents\$\w+;$/
const KEY_EVENT = /\/(?:NativeKeyEvent|WinUser\$KBDLLHOOKSTRUCT);$/

const VISITS_FILE = {
  name: 'visitFile',
  descriptor:
    '(Ljava/lang/Object;Ljava/nio/file/attribute/BasicFileAttributes;)Ljava/nio/file/FileVisitResult;',
  kind: 'virtual',
} as const

const MAX_TYPES = 20_000

const PROGRAM_NAME = /(?<=^|[\\/ ])[\w.-]*\w\.(?:exe|bat|cmd|ps1|vbs|scr|msi|jar)$/i

const NETWORK_TOOL = /^(?:\S*[\\/])?(?:nslookup|dig|ping|nc|ncat|telnet|s?ftp|scp|ssh)(?:\.exe)?(?:\s|$)/i
const WEB_ADDRESS = /\bhttps?:\/\//i

let nextId = 0

interface Frame {
  stack: number[]
  locals: number[]
}

/** What the reader of a method needs to know about the rest of the jar. */
export interface Surroundings {
  /** Whether the jar contains the code of this method. */
  isOwn: (call: MethodCall) => boolean
  /** Whether the class is added to the game's code for joining a server, which gets the key. */
  isAtJoin: (className: string) => boolean
  /** Whether the class changes the game's session, which contains the key. */
  isInSession: (className: string) => boolean
  /** Whether it contains the name of the game's main class as a text. */
  knowsGame: (className: string) => boolean
  /** Whether it names the method of the session that returns the key. */
  asksForKey: (className: string) => boolean
}

export function graphOf(
  className: string,
  code: MethodCode,
  constants: Constants,
  around: Surroundings,
  found?: FoundTexts,
): MethodGraph {
  return new GraphBuilder(className, code, constants, around, found).read()
}

class GraphBuilder extends StackMachine<number> {
  readonly #code: MethodCode
  readonly #constants: Constants
  readonly #around: Surroundings
  /** Texts that the code puts together, by the position of the call. */
  readonly #found: FoundTexts | undefined
  /** Classes and methods that are looked up by name. */
  readonly #members = new Map<number, Member>()
  readonly #places: Places = {
    memberAt: node => this.#members.get(node),
    typeOf: node => this.#types[node] ?? '',
    textOf: node => {
      const begins = this.#graph.begins[node]
      return typeof begins === 'object' && 'text' in begins ? begins.text : undefined
    },
  }
  readonly #graph: MethodGraph
  readonly #holds: number[] = [CLOSED]
  readonly #types: string[] = ['']
  /** How a text ends, if it ends with a constant. */
  readonly #endings: (string | undefined)[] = [undefined]
  readonly #kept = new Set<number>()
  /** Results of the calculation that locks and unlocks data. */
  readonly #mixed = new Set<number>()
  /** All settings at once. What is looked up there by its name is only one of them. */
  readonly #settings = new Set<number>()
  /** The places of fields, files and properties, by name. */
  readonly #shared = new Map<string, number>()
  /** Places that can receive several values. */
  readonly #joints = new Set<number>()
  /** The possible values on the stack and in the variables after a jump, by its target. */
  readonly #frames = new Map<number, Frame>()
  /** The targets of jumps, and whether one of the jumps leads backwards. */
  readonly #targets = new Map<number, boolean>()
  /** Takes in every error that the method throws, so that it reaches the code that catches it. */
  readonly #thrown: number
  /** Whether the last instruction never continues with the next one. */
  #hasLeft = false
  #isHuge = false

  constructor(
    className: string,
    code: MethodCode,
    constants: Constants,
    around: Surroundings,
    found?: FoundTexts,
  ) {
    super(code, NOTHING)
    this.#found = found
    this.#code = code
    this.#constants = constants
    this.#around = around
    const { name, descriptor, isStatic } = code.method
    this.#graph = {
      id: nextId++,
      className,
      method: name,
      descriptor,
      next: [undefined],
      arguments: [],
      returned: NOTHING,
      calls: [],
      starts: [],
      isUsed: [true],
      begins: [undefined],
    }
    const { parameters } = signatureOf(descriptor)
    if (!isStatic) this.#addArgument(`L${className};`)
    const isInSession = around.isInSession(className)
    const isInjected = parameters.some(type => type.includes('/CallbackInfo'))
    // Code that is added to the session's constructor gets the key as an argument.
    const getsKey = isInSession && isInjected
    // Whoever joins a server says who they are, and then gives the key and the server, both as texts.
    const joins =
      isInjected && around.isAtJoin(className) && parameters[1] === TEXT_TYPE && parameters[2] === TEXT_TYPE
    // Code that changes one of the values gets only that.
    const isChange = isInSession && descriptor === '(Ljava/lang/String;)Ljava/lang/String;'
    let giver = ''
    for (const [place, type] of parameters.entries()) {
      const node = this.#addArgument(type)
      if (
        isChange ||
        (joins && place === 1) ||
        (getsKey && (type === '[Ljava/lang/String;' || (place === KEY_PLACE && type === TEXT_TYPE)))
      )
        this.#start('account', node, { owner: className, name, descriptor })
      // What others send arrives as the next argument after the line that it came through.
      if (WEB_LINE.test(giver) && !isWide(type)) this.#start('web', node, { owner: SOCKET, name, descriptor })
      // What is typed into the chat is the first argument of the game's methods that send it.
      if (isInjected && place === 0 && type === TEXT_TYPE && SENDS_CHAT.test(name))
        this.#start('password', node, { owner: className, name, descriptor })
      if (name === 'onMessage' && place === 0) this.#start('web', node, { owner: SOCKET, name, descriptor })
      if (KEY_EVENT.test(type)) this.#start('keys', node, { owner: className, name, descriptor })
      giver = type
    }
    this.#thrown = this.#node()
    this.#graph.returned = this.#node('Ljava/lang/Object;')
    this.#graph.isUsed[this.#graph.returned] = true
  }

  #addArgument(type: string): number {
    const node = this.#node(type, { argument: this.#graph.arguments.length })
    this.#graph.arguments.push(node)
    this.locals.push(node)
    if (isWide(type)) this.locals.push(NOTHING)
    return node
  }

  read(): MethodGraph {
    const { bytes, start, end, handlers, locals, stack } = this.#code
    this.#isHuge = this.#findTargets() * (locals + stack) > MAX_REMEMBERED
    for (let at = start; at < end; ) {
      const length = instructionLength(bytes, at, start, end)
      if (length === undefined || at + length > end) break
      if (!this.#isHuge) this.#arrive(at - start, handlers)
      this.step(at, length)
      if (!this.#isHuge) this.#leave(at, length)
      // Java refuses such code, and following it would take far too long.
      if (this.stack.length > stack + 2 || this.locals.length > locals + 2) break
      at += length
    }
    const dropped = new Set<number>()
    for (const node of this.#kept) if (!this.#isNeeded(node)) dropped.add(node)
    if (dropped.size > 0) this.#graph.dropped = dropped
    return this.#graph
  }

  /** Whether a value is used, either directly or at a joint. */
  #isNeeded(node: number): boolean {
    const places = new Set([node])
    for (const place of places) {
      if (this.#graph.isUsed[place]) return true
      for (const next of this.#graph.next[place] ?? []) if (this.#joints.has(next)) places.add(next)
    }
    return false
  }

  /** Returns the number of jumps. */
  #findTargets(): number {
    const { bytes, start, end, handlers } = this.#code
    let jumps = 2 * handlers.length
    for (let at = start; at < end; ) {
      const length = instructionLength(bytes, at, start, end)
      if (length === undefined) break
      for (const target of targetsOf(bytes, at, start, length)) {
        this.#targets.set(target, this.#targets.get(target) || target <= at - start)
        jumps += 1
      }
      at += length
    }
    for (const { at } of handlers) if (!this.#targets.has(at)) this.#targets.set(at, false)
    return jumps
  }

  /** Merges the values from the previous instruction with those from jumps. */
  #arrive(place: number, handlers: MethodCode['handlers']): void {
    const isFromBehind = this.#targets.get(place)
    if (isFromBehind !== undefined) {
      if (!this.#hasLeft) this.#jump(place)
      const frame = this.#frames.get(place)
      if (frame) {
        this.stack = [...frame.stack]
        this.locals = [...frame.locals]
      }
      if (isFromBehind) {
        // A later jump may bring other values, so each variable gets a place that can receive several.
        this.locals = this.locals.map(node => this.#joint(node))
        this.#frames.set(place, { stack: [...this.stack], locals: [...this.locals] })
      }
    }
    this.#hasLeft = false
    for (const { from, to, at } of handlers) {
      if (from === place || to === place) this.#jump(at, [this.#thrown])
    }
  }

  #jump(place: number, stack: readonly number[] = this.stack): void {
    const frame = this.#frames.get(place)
    if (!frame) {
      this.#frames.set(place, { stack: [...stack], locals: [...this.locals] })
      return
    }
    const merge = (known: number[], added: readonly number[]): void => {
      for (const [place, node] of added.entries()) {
        const other = known[place] ?? NOTHING
        if (node === other || node === NOTHING) continue
        known[place] = this.#joint(other)
        this.#flowInto(node, known[place])
      }
    }
    merge(frame.stack, stack)
    merge(frame.locals, this.locals)
  }

  /** Returns a place that can receive this value and others. */
  #joint(node: number): number {
    if (this.#joints.has(node)) return node
    const joint = this.#node()
    this.#joints.add(joint)
    this.#flowInto(node, joint)
    return joint
  }

  #flowInto(node: number, joint: number): void {
    if (node === NOTHING) return
    const { begins } = this.#graph
    const isFirst = begins[joint] === undefined && !this.#holds[joint]
    begins[joint] = isFirst || isSame(begins[joint], begins[node]) ? begins[node] : 'unknown'
    this.#endings[joint] = this.#endings[node]
    this.#holds[joint] ||= this.#holds[node] ?? CLOSED
    const member = this.#members.get(node)
    if (member && !this.#members.has(joint)) this.#members.set(joint, member)
    if (this.#settings.has(node)) this.#settings.add(joint)
    this.#flow(node, joint)
    // Both are the same object, so whatever is put into one is in the other.
    if (this.#holds[node]) this.#flow(joint, node)
  }

  #node(type = '', begins?: Beginning): number {
    const { next } = this.#graph
    next.push(undefined)
    this.#holds.push(holdsOf(type))
    this.#types.push(type)
    this.#endings.push(undefined)
    this.#graph.isUsed.push(false)
    this.#graph.begins.push(begins)
    return next.length - 1
  }

  #flow(from: number, to: number): void {
    if (from === NOTHING || to === NOTHING || from === to) return
    const list = this.#graph.next[from]
    if (!list) this.#graph.next[from] = [to]
    // A duplicate edge does no harm, and searching long lists would take too long.
    else if (list.length > 50 || !list.includes(to)) list.push(to)
  }

  #start(secret: Secret, node: number, from: Start['from'], address?: Beginning): void {
    this.#graph.starts.push({ secret, node, from, address })
  }

  /** Continues wherever the instruction jumps. */
  #leave(at: number, length: number): void {
    const { bytes, start } = this.#code
    for (const target of targetsOf(bytes, at, start, length)) this.#jump(target)
    const opcode = bytes[at] ?? 0
    if (!isLast(opcode === OP.WIDE ? (bytes[at + 1] ?? 0) : opcode)) return
    this.#hasLeft = true
    this.stack = []
  }

  protected override use(node: number): number {
    this.#graph.isUsed[node] = true
    return node
  }

  protected override literal(): number {
    return NOTHING
  }

  protected override stored(node: number, old: number): number {
    if (node !== NOTHING) this.#kept.add(node)
    if (!this.#isHuge) return node
    const joint = this.#joint(old)
    this.#flowInto(node, joint)
    return joint
  }

  /** A secret that is asked for and thrown away counts as one that is stored and never used. */
  protected override dropped(node: number): void {
    if (this.#graph.starts.some(start => start.node === node && !UNTOLD.has(start.secret)))
      this.#kept.add(node)
  }

  protected override increased(node: number): number {
    return node
  }

  /** An element of an array counts as the array itself. */
  protected override element(array: number): number {
    return array
  }

  protected override loaded(node: number, place: number): number {
    const found = this.#found?.get(place)
    return found?.isWhole ? this.#madeOf([node], found.text) : node
  }

  /** Putting a value into an array doesn't count as using the array. */
  protected override setElement(opcode: number, array: number, _index: number, value: number): void {
    this.#flow(value, array)
    if (opcode === OP.BASTORE && this.#mixed.has(value)) this.#start('locked', array, 'bytes')
    if (array !== NOTHING) this.#graph.begins[array] ??= this.#graph.begins[value]
    this.#endings[array] = this.#endings[value]
  }

  protected override calculate(opcode: number, operands: readonly number[]): number {
    // What comes after these only tells something about their operands.
    if (opcode >= OP.LCMP) return NOTHING
    const result = this.#mix(new Set(operands))
    if (opcode === OP.IXOR && result !== NOTHING) this.#mixed.add(result)
    return result
  }

  protected override created(opcode: number, index: number): number {
    return this.#node(opcode === OP.NEW ? `L${this.#constants.className(index)};` : '[')
  }

  protected override returned(node: number): void {
    this.#flowInto(node, this.#graph.returned)
  }

  protected override thrown(node: number): void {
    this.#flow(node, this.#thrown)
  }

  #mix(values: Set<number>): number {
    values.delete(NOTHING)
    const [only = NOTHING] = values
    if (values.size < 2) return only
    const node = this.#node()
    for (const value of values) this.#flow(value, node)
    return node
  }

  protected override constant(index: number): number {
    const text = this.#constants.text(index)
    const owner = text === undefined ? this.#constants.className(index) : ''
    const node =
      text === undefined ? (owner ? this.#node('Ljava/lang/Class;') : NOTHING) : this.#textNode(text)
    if (owner) this.#members.set(node, { owner })
    return node
  }

  #textNode(text: string): number {
    const node = this.#node(TEXT_TYPE, { text })
    this.#learn(node, text)
    return node
  }

  /** Whether a program sends on what it is given: it contacts any address, or is started with one. */
  #isOnline(operands: readonly number[], command = ''): boolean {
    return (
      [command, ...operands.map(node => this.#endings[node] ?? '')].some(text => WEB_ADDRESS.test(text)) ||
      [command, ...operands.map(node => this.#places.textOf(node) ?? '')].some(text =>
        NETWORK_TOOL.test(text),
      )
    )
  }

  /** A text that is known, and what it was made of. */
  #madeOf(operands: readonly number[], text: string): number {
    const node = this.#textNode(text)
    for (const operand of operands) this.#flow(operand, node)
    return node
  }

  /** Notes what a text says about the value in this place. */
  #learn(node: number, text: string): void {
    this.#endings[node] = text
    for (const secret of secretsIn(text)) this.#start(secret, node, text)
    // Programs are started by name, so the name connects this place with others.
    const name = PROGRAM_NAME.exec(text)?.[0]
    if (name) this.#share(node, `file ${name}`)
  }

  protected override field(index: number): MethodCall | undefined {
    return this.#constants.field(index)
  }

  protected override readField(field: MethodCall | undefined): number {
    return field ? this.#fieldNode(field) : NOTHING
  }

  protected override writeField(field: MethodCall | undefined, _isStatic: boolean, value: number): void {
    if (!field) return
    const node = this.#fieldNode(field)
    const begins = this.#graph.begins[node]
    if (typeof begins === 'object' && 'field' in begins) this.#graph.begins[node] = undefined
    this.#flowInto(value, node)
    const all = this.#sharedNode(field.owner + ALL_FIELDS, '')
    this.#flow(value, all)
    // Whoever writes the whole object into a text writes the key, too.
    if (SESSION_CLASS.test(field.descriptor.slice(1, -1))) this.#start('account', all, field)
    this.#graph.begins[node] ??= 'unknown'
  }

  #fieldNode(field: MethodCall): number {
    const { owner, name, descriptor } = field
    // For example the console, which every class may write to.
    if (/^javax?\//.test(owner)) return this.#node()
    const node = this.#sharedNode(`${owner}.${name}`, descriptor)
    if (this.#graph.begins[node] !== undefined) return node
    this.#graph.begins[node] = { field: `${owner}.${name}` }
    const isKey = this.#around.isInSession(owner) && descriptor === TEXT_TYPE
    const secrets = isKey && KEY_MEMBER.test(name) ? (['account'] as const) : behaviourOf(field).secrets
    for (const secret of secrets) this.#start(secret, node, field)
    return node
  }

  #sharedNode(key: string, type: string): number {
    const node = this.#shared.get(key) ?? this.#node(type)
    this.#shared.set(key, node)
    this.#share(node, key)
    return node
  }

  #share(node: number, name: string): void {
    this.#graph.shared ??= new Map()
    this.#graph.shared.set(node, name)
  }

  protected override method(index: number, _place: number, isStatic: boolean): MethodCall | undefined {
    return this.#constants.method(index, isStatic ? 'static' : 'virtual')
  }

  protected override call(called: MethodCall, operands: readonly number[], place: number): number {
    const { result: type } = signatureOf(called.descriptor)
    const isMade = called.name === '<init>'
    const [object = NOTHING] = operands
    if (isMade) this.use(object)
    // A copy of all settings.
    if (isMade && this.#settings.has(operands[1] ?? NOTHING)) this.#settings.add(object)
    const isEmpty = type === 'V' || type === 'Z' || (type.length === 1 && behaviourOf(called).isCount)
    const found = this.#found?.get(place)
    if (found?.isWhole && type === TEXT_TYPE) return this.#madeOf(operands, found.text)
    const result = isEmpty ? NOTHING : this.#node(type)
    const { bytes, start } = this.#code
    const isTrue = bytes[start + place - 1] === OP.ICONST_0 + 1
    this.#connect(called, operands, result, isTrue, found?.text)
    const target = isMade ? object : result
    if (found && target !== NOTHING) {
      if (found.isWhole) this.#graph.begins[target] = { text: found.text }
      // The constructor took it, but that doesn't use the text.
      if (isMade) this.#graph.isUsed[target] = false
      this.#learn(target, found.text)
    }
    return result
  }

  protected override dynamic(index: number): DynamicCall | undefined {
    return this.#constants.dynamic(index)
  }

  /** Joins texts, or creates a piece of code that is called later. */
  protected override callDynamic(
    { descriptor, recipe, target }: DynamicCall,
    operands: readonly number[],
    place: number,
  ): number {
    if (recipe === undefined) {
      const node = this.#codeNode(operands, target)
      if (target && CHAT_LISTENER.test(descriptor)) this.#start('password', node, target)
      return node
    }
    const found = this.#found?.get(place)
    return found?.isWhole ? this.#madeOf(operands, found.text) : this.#joined(recipe, operands)
  }

  #joined(recipe: string, operands: readonly number[]): number {
    const parts = recipe.split('\u0001')
    const [first = ''] = parts
    const last = parts[parts.length - 1]
    const { begins } = this.#graph
    const node = this.#textNode(parts.join(''))
    begins[node] = first === '' ? (begins[operands[0] ?? NOTHING] ?? 'unknown') : { text: first }
    this.#endings[node] = last === '' ? this.#endings[operands[operands.length - 1] ?? NOTHING] : last
    for (const operand of operands) this.#flow(operand, node)
    return node
  }

  #codeNode(captured: readonly number[], called: MethodCall | undefined): number {
    const node = this.#node('Ljava/lang/Object;')
    this.#holds[node] = CODE
    if (!called) {
      // A record writes all its fields into a text.
      for (const value of captured) this.#flowFields(value, node)
      return node
    }
    const given = signatureOf(called.descriptor).parameters.length + (called.kind === 'static' ? 0 : 1)
    const later = Array.from({ length: Math.max(0, given - captured.length) }, () => node)
    this.#connect(called, [...captured, ...later], node, false)
    return node
  }

  /** Hands on whatever is in the fields of an object. */
  #flowFields(object: number, to: number): void {
    const type = this.#types[object] ?? ''
    if (type.startsWith('L')) this.#flow(this.#sharedNode(type.slice(1, -1) + ALL_FIELDS, ''), to)
  }

  #connect(
    called: MethodCall,
    operands: readonly number[],
    result: number,
    isTrue: boolean,
    command?: string,
  ): void {
    const graph = this.#graph
    const member = memberOf(called, operands, this.#places)
    if (member) this.#members.set(result, member)
    const named = this.#members.get(operands[0] ?? NOTHING)
    const meant = named && calledByName(called, operands, result, named)
    if (meant) {
      graph.named = [...(graph.named ?? []), meant.called]
      this.#connect(meant.called, meant.operands, result, isTrue)
      const { owner, name } = meant.called
      if (GAME_CLASS.test(owner) && name === ANY_MEMBER) this.#types[result] = `L${ANY_SESSION};`
      // Nothing shows the class of an object that was itself fetched by name.
      const isAnyObject = owner === '' || owner === 'java/lang/Object'
      if (isAnyObject && KEY_MEMBER.test(name) && this.#around.knowsGame(this.#graph.className))
        this.#start('account', result, meant.called)
    }
    const isOwn = this.#around.isOwn(called)
    if (WRITES_OBJECT.test(called.name)) {
      for (const node of operands) {
        this.#flowFields(node, node)
        if (SESSION_CLASS.test((this.#types[node] ?? '').slice(1, -1))) this.#start('account', result, called)
      }
    }
    if (isOwn) {
      const call = { called, operands, result }
      graph.calls.push(call)
      if (result !== NOTHING) graph.begins[result] = { call }
      for (const [place, node] of operands.entries()) {
        if (node !== NOTHING) graph.uses = added(graph.uses, node, [call, place])
      }
    }
    const behaviour = behaviourOf(called)
    // A method of the same name in the jar is followed instead.
    const sinks = behaviour.sinks.filter(
      ({ sink, ownerRe }) =>
        (!isOwn || ownerRe) && !(sink === 'file' && TAKES_STREAM.test(called.descriptor)),
    )
    const { secrets } = behaviour
    // It's known what the well-known libraries do, even if the jar contains their code and that is too long
    // to follow.
    if (!isOwn || behaviour.isKnown) this.#pass(called, behaviour, operands, result)
    if (!isOwn) this.#noteBeginnings(called, behaviour, operands, result)
    const object = operands[0] ?? NOTHING
    const sought = behaviour.looksUp
      ? this.#endings[operands[called.kind === 'static' ? 0 : 1] ?? NOTHING]
      : undefined
    // A table with the game's names contains those of the key, but not the key itself.
    for (const secret of sought && !TELLING_NAME.test(sought) ? secretsIn(sought) : [])
      if (secret === 'picture' || secret === 'account') this.#start(secret, result, sought ?? '')
    // Programs also ask for the address of a class, to find the folder that they are in.
    const read = called.name === 'openStream' ? this.#endings[object] : sought
    if (read?.endsWith('.class') && this.#types[result] === STREAM) this.#start('class', result, read)
    const isKey =
      this.#around.isInSession(called.owner) && (KEY_WORD.test(called.name) || KEY_MEMBER.test(called.name))
    const isAnswer = called.name === 'getReturnValue' && this.#around.asksForKey(graph.className)
    const isAsked = this.#around.asksForKey(called.owner) && !NOT_KEY.test(called.name)
    if (isKey || isAnswer || isAsked) this.#start('account', result, called)
    // Data that is unlocked byte by byte, on its way into a stream.
    if (called.name === 'write' && this.#mixed.has(operands[1] ?? NOTHING))
      this.#start('locked', object, called)
    for (const secret of secrets) {
      // If its argument is true, it leaves out the key.
      if (called.name === 'getLaunchArguments' && isTrue) continue
      if (!isSource(secret, called)) continue
      const from = graph.begins[object]
      if (secret === 'settings') this.#settings.add(result)
      const isObject = called.name === '<init>' || REMOVES_FOLDER.test(called.name)
      this.#start(secret, isObject ? object : result, called, from)
      for (const node of filledBy(called, operands))
        if (this.#holds[node] === BUFFER) this.#start(secret, node, called, from)
      if (behaviour.hasReceiver)
        this.#start(secret, operands[2] ?? NOTHING, called, graph.begins[operands[1] ?? NOTHING])
    }
    if (called.name === 'walkFileTree') this.#visit(operands[operands.length - 1] ?? NOTHING, result)
    for (const { sink, by, address = 0 } of sinks) {
      const { className, method } = graph
      const end: End = {
        sink,
        call: called,
        className,
        method,
        address: graph.begins[operands[address] ?? NOTHING],
      }
      const given = called.kind === 'static' ? operands : operands.slice(1)
      const isOnline = sink === 'start' && by === 'given' && this.#isOnline(given, command)
      const places = by === 'object' ? [object] : by === 'given' ? given : [operands[by] ?? NOTHING]
      for (const node of places) {
        if (node === NOTHING) continue
        graph.ends = added(graph.ends, node, end)
        if (isOnline) graph.ends = added(graph.ends, node, { ...end, sink: 'out', address: 'unknown' })
      }
    }
  }

  /** Hands what was found to the mod's own object that looks at each file. */
  #visit(visitor: number, found: number): void {
    const owner = (this.#types[visitor] ?? '').replace(/^L|;$/g, '')
    this.#connect({ ...VISITS_FILE, owner }, [visitor, found, NOTHING], NOTHING, false)
  }

  /** Assumes that a call to code outside the jar puts its arguments wherever it could. */
  #pass(
    { owner, name, kind }: MethodCall,
    behaviour: Behaviour,
    operands: readonly number[],
    result: number,
  ): void {
    const isStatic = kind === 'static'
    const object = isStatic ? NOTHING : (operands[0] ?? NOTHING)
    // When a constructor calls the one of its superclass, no other object is created.
    const isMade = name === '<init>' && object !== this.#graph.arguments[0]
    const isFilled = isMade || (this.#holds[object] && !behaviour.isGame)
    for (const [place, value] of operands.entries()) {
      if (value === NOTHING || (!isStatic && place === 0)) continue
      if (behaviour.isSearch && place === (isStatic ? 0 : 1)) continue
      this.#flow(value, result)
      if (isFilled) this.#flow(value, object)
      // A buffer is filled from the other operands, and code gets them as its arguments.
      const isCopied = this.#holds[value] === OUTPUT || (this.#holds[value] === BUFFER && behaviour.reads)
      if (!isCopied && this.#holds[value] !== CODE) continue
      for (const other of operands) this.#flow(other, value)
      if (this.#holds[value] === CODE)
        this.#graph.begins[value] ??= this.#graph.begins[operands[0] ?? NOTHING]
    }
    if (behaviour.fillsFile) for (const value of operands) this.#flow(isMade ? object : result, value)
    if (behaviour.writesFile) for (const value of operands.slice(1)) this.#flow(value, operands[0] ?? NOTHING)
    if (!behaviour.isGame && !(behaviour.looksUp && this.#settings.has(object))) this.#flow(object, result)
    if (this.#holds[result]) {
      // Methods that return their own class mostly return the object itself.
      const type = this.#types[result] ?? ''
      const isSame = type.length === owner.length + 2 && type.startsWith(owner, 1)
      if (behaviour.returnsParts || isSame) this.#flow(result, object)
    }
  }

  /** Keeps track of how addresses begin, and of the names of files and properties. */
  #noteBeginnings(
    { owner, name, kind }: MethodCall,
    behaviour: Behaviour,
    operands: readonly number[],
    result: number,
  ): void {
    const { begins } = this.#graph
    const isMade = name === '<init>'
    const object = kind === 'static' ? NOTHING : (operands[0] ?? NOTHING)
    const given = kind === 'static' ? operands : operands.slice(1)
    const first = given.find(node => node !== NOTHING)
    // A name may be followed by an empty list of further ones.
    const last = given.findLast(node => begins[node] !== undefined) ?? NOTHING
    const target = isMade ? object : result
    if (name === 'createTempFile') begins[target] = 'unknown'
    else if (isMade || kind === 'static') {
      if (target !== NOTHING && first !== undefined) begins[target] = begins[first] ?? 'unknown'
    } else {
      const isFirst = begins[object] === undefined
      if (first !== undefined && (behaviour.setsAddress || (behaviour.addsText && isFirst))) {
        begins[object] = isFirst ? (begins[first] ?? 'unknown') : 'unknown'
      }
      begins[result] = begins[object]
    }
    this.#endings[target] = this.#endings[last] ?? this.#endings[object]
    if (name === 'listRoots') begins[target] = { text: '/' }
    if (behaviour.addsText) this.#endings[object] = this.#endings[last]
    if (behaviour.namesFile) {
      this.#enterFolder(target, given)
      const ending = this.#endings[target]?.split(/[\\/]/).pop() ?? ''
      if (/^[\w-]{2,}\.\w+$/.test(ending)) this.#share(target, `file ${ending}`)
    }
    const isStore = owner === 'java/util/prefs/Preferences' && /^(?:get|put)/.test(name)
    if (!isStore && (owner !== 'java/lang/System' || !name.endsWith('Property'))) return
    const [keyPlace = NOTHING, value = NOTHING] = given
    const key = begins[keyPlace]
    if (typeof key !== 'object' || !('text' in key)) return
    const property = this.#sharedNode(`property ${key.text}`, TEXT_TYPE)
    this.#flow(property, result)
    if (/^(?:set|put)/.test(name)) this.#flow(value, property)
  }

  /** Notes which folder of the player's own a path leads to, if it begins in the home folder. */
  #enterFolder(path: number, parts: readonly number[]): void {
    const { begins } = this.#graph
    // Code that goes through all drives only calculates their letters.
    if (this.#endings[path] === ':\\') begins[path] = { text: ':\\' }
    const start = begins[path]
    if (typeof start !== 'object' || !('text' in start) || !IN_HOME.test(start.text)) return
    const last = parts.findLast(node => node !== NOTHING && (begins[node] || this.#types[node] !== '['))
    const ending = this.#endings[last ?? NOTHING]
    if (ending !== start.text)
      begins[path] = { text: `${start.text}/${(ending ?? '?').replace(/^[\\/]+/, '')}` }
  }
}

/** Methods that only return a number, or nothing, put their data into the buffers that they are given. */
function filledBy({ name, kind, descriptor }: MethodCall, operands: readonly number[]): readonly number[] {
  if (name === '<init>' || signatureOf(descriptor).result.length > 1) return []
  return kind === 'static' ? operands : operands.slice(1)
}

/** Adds a value to a list. Most methods need no such lists, so they are only created when necessary. */
function added<T>(lists: Map<number, T[]> = new Map(), key: number, value: T): Map<number, T[]> {
  const known = lists.get(key)
  if (known) known.push(value)
  else lists.set(key, [value])
  return lists
}

/** Cached, because there are few types and every step needs one. */
const kinds = new Map<string, number>()

function holdsOf(type: string): number {
  const known = kinds.get(type)
  if (known !== undefined) return known
  const kind = OUTPUT_TYPE.test(type)
    ? OUTPUT
    : BUFFER_TYPE.test(type)
      ? BUFFER
      : OPEN_TYPE.test(type)
        ? OPEN
        : CLOSED
  if (kinds.size > MAX_TYPES) kinds.clear()
  kinds.set(type, kind)
  return kind
}

function isSame(one: Beginning, other: Beginning): boolean {
  if (one === other) return true
  if (typeof one !== 'object' || typeof other !== 'object') return false
  if ('text' in one) return 'text' in other && one.text === other.text
  if ('field' in one) return 'field' in other && one.field === other.field
  return 'argument' in one && 'argument' in other && one.argument === other.argument
}
