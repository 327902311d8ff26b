import { toBrowser } from './addresses.js'
import { encode } from './in-page/clone.js'

interface Message {
  text: string
  /** The document that asked. Its answer is useless to any other. */
  document?: object
}

/**
 * How many messages are sent together. Fewer would cost more in total, and more would delay the page's
 * drawing.
 */
const BATCH = 200
/** The same limit for long messages, such as lists of log lines. */
const BATCH_CHARACTERS = 500_000
/** The browser hangs for good if it gets a message above 100 MB. On its way, one character can become six. */
const MAX_CHARACTERS = 16_000_000
/** Limit for messages that wait for a page that may never return. */
const MAX_HELD = 50_000

/**
 * Sends messages to the page in order. They wait while no document can receive them, and count as delivered
 * only when a document has confirmed them.
 */
export class Outbox {
  #queue: Message[] = []
  #underWay: Message[] = []
  #document: object | undefined
  #deliver: ((batch: string) => Promise<unknown>) | undefined
  #held = false
  #scheduled = false

  /** Throws if the payload can't be sent. */
  push(channel: string, payload: unknown): void {
    this.#add({ text: messageText('push', channel, payload) })
  }

  answer(document: object, id: number, kind: 'answer' | 'failure', value: unknown): void {
    if (document === this.#document) this.#add({ text: messageText(kind, id, value), document })
  }

  /** Call it when there is a new document. `connect` follows once it can receive messages. */
  open(document: object): void {
    this.close()
    this.#document = document
    this.#held = false
  }

  connect(document: object, deliver: (batch: string) => Promise<unknown>): void {
    if (document !== this.#document) return
    this.#deliver = deliver
    this.#flush()
  }

  /** Call it when the document is about to be replaced. New messages then wait for the next one. */
  hold(): void {
    this.#held = true
  }

  /** Call it if the document stays after all. */
  release(): void {
    this.#held = false
    this.#flush()
  }

  close(): void {
    this.#queue = [...this.#underWay, ...this.#queue].filter(({ document }) => document === undefined)
    this.#underWay = []
    this.#document = undefined
    this.#deliver = undefined
  }

  #add(message: Message): void {
    this.#queue.push(message)
    if (this.#queue.length > MAX_HELD) this.#queue.shift()
    if (this.#scheduled) return
    this.#scheduled = true
    queueMicrotask(() => {
      this.#scheduled = false
      this.#flush()
    })
  }

  async #flush(): Promise<void> {
    const document = this.#document
    if (!this.#deliver || this.#held || this.#underWay.length > 0 || this.#queue.length === 0) return
    this.#underWay = this.#queue.splice(0, batchSize(this.#queue))
    try {
      await this.#deliver(`[${this.#underWay.map(({ text }) => text).join()}]`)
    } catch {
      // The document disappeared before it received them. `close` puts them back into the queue, unless it
      // has been called already.
      if (document === this.#document) this.close()
      return
    }
    if (document !== this.#document) return
    this.#underWay = []
    this.#flush()
  }
}

/** How many messages to send together: at least one, no matter how long it is. */
function batchSize(queue: readonly Message[]): number {
  let characters = 0
  const end = queue.findIndex(({ text }, index) => {
    characters += text.length
    return index >= BATCH || characters > BATCH_CHARACTERS
  })
  return end < 0 ? queue.length : Math.max(1, end)
}

function messageText(kind: 'push' | 'answer' | 'failure', key: string | number, value: unknown): string {
  const { text, plain } = encode(value, toBrowser)
  if (text.length > MAX_CHARACTERS) throw new RangeError('This message is too large for the page.')
  return `["${kind}",${JSON.stringify(key)},${plain},${text}]`
}
