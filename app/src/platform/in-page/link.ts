/*
 * Carries messages between the page and the back end. Outgoing ones pass through `tell`, which
 * encodes them for the function given to `connect`; incoming batches reach `receive`, which hands
 * events to the listeners of their channel and replies to the promise waiting under their number.
 * `connect` has to run first, because until then `post` drops what it gets. Events on a channel
 * that has never had a listener wait in `early` until one subscribes or `forgetEarly` runs.
 */
import { encode, restore } from './clone.js'
import type { ToBackEnd, ToPage } from './protocol.js'

type Listener = (payload: unknown) => void

/** If a channel has no listener yet, its messages are kept until this long after the page has loaded. */
const LATE_LISTENER_MS = 10_000

let post: (text: string) => void = () => {}
let lastRequest = 0
let keepsEarly = true
const requests = new Map<number, { resolve(value: unknown): void; reject(error: unknown): void }>()
const listeners = new Map<string, Listener[]>()
const early = new Map<string, unknown[]>()

/**
 * Puts the functions that the back end calls into a global named `receiver`, which the back end deletes when
 * it fetches them.
 */
export function connect(send: (text: string) => void, receiver: string, calls: object): void {
  post = send
  Object.defineProperty(globalThis, receiver, { value: { ...calls, receive }, configurable: true })
  tell({ type: 'connect' })
  addEventListener('load', () => setTimeout(forgetEarly, LATE_LISTENER_MS))
}

export function tell(message: ToBackEnd): void {
  post(encode(message).text)
}

export function invoke(channel: string, args: unknown[]): Promise<unknown> {
  return new Promise((resolve, reject) => {
    const id = ++lastRequest
    tell({ type: 'invoke', id, channel, args })
    // If encoding the arguments throws, the promise rejects and no entry stays behind.
    requests.set(id, { resolve, reject })
  })
}

export function on(channel: string, listener: Listener): void {
  const known = listeners.get(channel)
  if (known) {
    known.push(listener)
    return
  }
  listeners.set(channel, [listener])
  const missed = early.get(channel)
  if (!missed) return
  early.delete(channel)
  // Waits until the caller has finished subscribing, but delivers before anything newer arrives.
  queueMicrotask(() => {
    for (const payload of missed) deliver(channel, payload)
  })
}

export function off(channel: string, listener: Listener): void {
  const known = listeners.get(channel) ?? []
  const index = known.indexOf(listener)
  // The copy keeps a delivery in progress from skipping a listener. An emptied list stays in the
  // map, so later messages on the channel are dropped, not kept as early ones.
  if (index >= 0) listeners.set(channel, known.toSpliced(index, 1))
}

function receive(batch: string): void {
  const messages: ToPage[] = JSON.parse(batch)
  for (const [kind, key, plain, value] of messages) {
    const payload = plain ? value : restore(value)
    if (typeof key === 'string') deliver(key, payload)
    else settle(key, kind === 'answer', payload)
  }
}

function settle(id: number, succeeded: boolean, payload: unknown): void {
  const request = requests.get(id)
  // A reply whose number is unknown, or was settled before, has no effect.
  requests.delete(id)
  if (succeeded) request?.resolve(payload)
  else request?.reject(new Error(String(payload)))
}

function deliver(channel: string, payload: unknown): void {
  const known = listeners.get(channel)
  if (!known) {
    if (!keepsEarly) return
    const kept = early.get(channel)
    if (kept) kept.push(payload)
    else early.set(channel, [payload])
    return
  }
  for (const listener of known) {
    try {
      listener(payload)
    } catch (error) {
      // One failing listener doesn't keep the payload from the others.
      reportError(error)
    }
  }
}

function forgetEarly(): void {
  keepsEarly = false
  early.clear()
}
