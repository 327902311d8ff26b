import { toBrowser } from './addresses.js'
import { encode } from './in-page/clone.js'

interface Message {
  text: string
  /** The document that asked; an answer is worth nothing to another one. */
  document?: object
}

/** So many messages are handed over at once: fewer cost more in all, more would hold up the page's drawing. */
const BATCH = 200
/** The same for long ones, as lists of a flooding log. */
const BATCH_CHARACTERS = 500_000
/**
 * The browser takes no message above 100 MB, and hangs for good when it is sent one. On its way a character can
 * become six.
 */
const MAX_CHARACTERS = 16_000_000
/** What a page that never comes back can leave behind. */
const MAX_HELD = 50_000

/**
 * Keeps what is on its way to the page, in order. Nothing is sent while no document is there to take it, and
 * a push counts as delivered only once a document has said so.
 */
export class Outbox {
  #queue: Message[] = []
  #underWay: Message[] = []
  #document: object | undefined
  #deliver: ((batch: string) => Promise<unknown>) | undefined
  #held = false
  #scheduled = false

  /** Throws when the payload can't cross. */
  push(channel: string, payload: unknown): void {
    this.#add({ text: messageText('push', channel, payload) })
  }

  answer(document: object, id: number, kind: 'answer' | 'failure', value: unknown): void {
    if (document === this.#document) this.#add({ text: messageText(kind, id, value), document })
  }

  /** A new document has come; `connect` follows once it can take messages. */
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

  /** The document is about to be replaced: what comes now is for the next one. */
  hold(): void {
    this.#held = true
  }

  /** The document stays after all. */
  release(): void {
    this.#held = false
    this.#flush()
  }

  /** The document has gone. */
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
      // The document went before it took them; `close` puts them back, unless that has happened already.
      if (document === this.#document) this.close()
      return
    }
    if (document !== this.#document) return
    this.#underWay = []
    this.#flush()
  }
}

/** How many messages go together; always one at least, however long it is. */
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
  if (text.length > MAX_CHARACTERS) throw new RangeError('This is too much at once for the page.')
  return `["${kind}",${JSON.stringify(key)},${plain},${text}]`
}
