/**
 * A client for the browser's debugging protocol. It exchanges JSON messages, each followed by a NUL
 * character, over the two pipes with which the browser was started.
 */
import type { Readable, Writable } from 'node:stream'
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js'
import type { Unsubscribe } from './types.js'

export type Command = keyof ProtocolMapping.Commands
export type CommandParameters<M extends Command> = ProtocolMapping.Commands[M]['paramsType'] extends [
  (infer P)?,
]
  ? P
  : never
export type CommandResult<M extends Command> = ProtocolMapping.Commands[M]['returnType']
export type EventName = keyof ProtocolMapping.Events
export type EventParameters<E extends EventName> = ProtocolMapping.Events[E] extends [(infer P)?] ? P : never

/**
 * Sends commands to a browser and receives its events. Without a session, they concern the browser itself.
 */
export interface Channel {
  send<M extends Command>(
    method: M,
    params?: CommandParameters<M>,
    sessionId?: string,
  ): Promise<CommandResult<M>>
  on<E extends EventName>(
    event: E,
    listener: (params: EventParameters<E>, sessionId: string | undefined) => void,
  ): Unsubscribe
}

interface Message {
  id?: number
  method?: string
  params?: unknown
  sessionId?: string
  result?: unknown
  error?: { message: string; data?: string }
}

// Declared as methods, so that callbacks with the protocol's own types fit without casts.
interface Pending {
  method: string
  resolve(result: unknown): void
  reject(error: Error): void
}

interface Subscriber {
  receive(params: unknown, sessionId: string | undefined): void
}

const END = 0

export class ProtocolClient implements Channel {
  readonly #input: Writable
  readonly #pending = new Map<number, Pending>()
  readonly #subscribers = new Map<string, Set<Subscriber>>()
  #parts: Buffer[] = []
  #lastId = 0
  #closed = false
  #close: () => void = () => {}
  /** Resolves when the connection has ended. */
  readonly closed = new Promise<void>(resolve => {
    this.#close = resolve
  })

  /** The browser reads from `input` and writes to `output`. */
  constructor(input: Writable, output: Readable) {
    this.#input = input
    input.on('error', () => this.#end())
    output.on('error', () => this.#end())
    output.on('close', () => this.#end())
    output.on('data', (chunk: Buffer) => this.#read(chunk))
  }

  get isOpen(): boolean {
    return !this.#closed
  }

  send<M extends Command>(
    method: M,
    params?: CommandParameters<M>,
    sessionId?: string,
  ): Promise<CommandResult<M>> {
    return this.sendRaw(method, params, sessionId)
  }

  /** For commands whose names are only known at run time. */
  sendRaw<R>(method: string, params: unknown, sessionId?: string): Promise<R> {
    const answer = new Promise<R>((resolve, reject) => {
      if (this.#closed) return reject(hasEnded(method))
      const id = ++this.#lastId
      this.#pending.set(id, { method, resolve, reject })
      this.#input.write(`${JSON.stringify({ id, method, params, sessionId })}\0`)
    })
    // Many commands are sent without waiting for them: their failure must not count as unhandled.
    answer.catch(() => {})
    return answer
  }

  on<E extends EventName>(
    event: E,
    listener: (params: EventParameters<E>, sessionId: string | undefined) => void,
  ): Unsubscribe {
    return this.#subscribe(event, { receive: listener })
  }

  onRaw(event: string, listener: (params: unknown, sessionId: string | undefined) => void): Unsubscribe {
    return this.#subscribe(event, { receive: listener })
  }

  #subscribe(event: string, subscriber: Subscriber): Unsubscribe {
    let subscribers = this.#subscribers.get(event)
    if (!subscribers) {
      subscribers = new Set()
      this.#subscribers.set(event, subscribers)
    }
    subscribers.add(subscriber)
    return () => subscribers.delete(subscriber)
  }

  #read(chunk: Buffer): void {
    let start = 0
    for (let end = chunk.indexOf(END); end >= 0; end = chunk.indexOf(END, start)) {
      this.#parts.push(chunk.subarray(start, end))
      start = end + 1
      const text = Buffer.concat(this.#parts).toString('utf8')
      this.#parts = []
      this.#receive(JSON.parse(text))
    }
    if (start < chunk.length) this.#parts.push(chunk.subarray(start))
  }

  #receive(message: Message): void {
    if (message.id === undefined) {
      const subscribers = this.#subscribers.get(message.method ?? '')
      for (const subscriber of [...(subscribers ?? [])]) {
        subscriber.receive(message.params, message.sessionId)
      }
      return
    }
    const pending = this.#pending.get(message.id)
    if (!pending) return
    this.#pending.delete(message.id)
    if (message.error) {
      const { message: text, data } = message.error
      pending.reject(new Error(`${pending.method}: ${data ? `${text} (${data})` : text}`))
    } else {
      pending.resolve(message.result)
    }
  }

  #end(): void {
    if (this.#closed) return
    this.#closed = true
    this.#close()
    for (const { method, reject } of this.#pending.values()) {
      reject(hasEnded(method))
    }
    this.#pending.clear()
  }
}

function hasEnded(method: string): Error {
  return new Error(`${method}: the browser has ended`)
}
