import type { BridgeEnvironment, PageBridge } from '../../../preload/bridge.js'
import type {
  EventChannel,
  Events,
  RequestArgs,
  RequestChannel,
  RequestReply,
} from '../../../shared/channels.js'
import { FAILURES } from '../../../shared/failures.js'
import { isPlainObject } from '../../../shared/objects.js'
import type { ChannelCatalog } from '../../../shared/records/shell.js'

declare global {
  var pelto: PageBridge
}

type AreaOf<C extends string> = C extends `${infer Area}:${string}` ? Area : never
type ActionOf<C extends string> = C extends `${string}:${infer Action}` ? Action : never

/** The record of a request whose only parameter is one, else never. */
type SoleRecord<Args> = {
  [K in keyof Args]-?: [Exclude<keyof Args, K>] extends [never] ? Extract<Args[K], object> : never
}[keyof Args]

type Input<Args> = [SoleRecord<Args>] extends [never] ? Args : SoleRecord<Args>

export type ApiMethod<C extends RequestChannel> =
  Record<never, never> extends RequestArgs<C>
    ? (input?: Input<RequestArgs<C>>) => Promise<RequestReply<C>>
    : (input: Input<RequestArgs<C>>) => Promise<RequestReply<C>>

/**
 * Every request as a method: `api.servers.ping({ id })`. Parameters go by name in one record. A request
 * whose only parameter is a record takes that record itself: `api.servers.add({ name, address })`.
 */
export type BridgeApi = {
  readonly [Area in AreaOf<RequestChannel>]: {
    readonly [C in Extract<RequestChannel, `${Area}:${string}`> as ActionOf<C>]: ApiMethod<C>
  }
}

type Parameters = ChannelCatalog['specs'][string]
type ArgumentMapper = (args: readonly unknown[]) => readonly unknown[]

const bridge = findBridge()

/** Null until the back end has listed its channels. */
let channelIndex: ReadonlySet<string> | null = null

export const env: Partial<BridgeEnvironment> = bridge.env ?? {}

/** Asks the back end which requests it answers, and builds the API from them. */
export async function bootstrap(): Promise<BridgeApi> {
  const catalogue = await request('app:channels')
  const names = catalogue?.invoke ?? []
  const api = build(names, catalogue?.specs ?? {})
  channelIndex = new Set(names)
  return api
}

/** Whether the back end answers requests of this name. */
export function hasChannel(name: string): boolean {
  return channelIndex?.has(name) ?? false
}

export function channels(): string[] {
  return [...(channelIndex ?? [])]
}

/** Calls the handler for every event on the channel. Returns a function that unsubscribes. */
export function on<C extends EventChannel>(channel: C, handler: (payload: Events[C]) => void): () => void
export function on(channel: string, handler: (payload: unknown) => void): () => void {
  return bridge.on(channel, handler)
}

export function once<C extends EventChannel>(channel: C, handler: (payload: Events[C]) => void): () => void
export function once(channel: string, handler: (payload: unknown) => void): () => void {
  return bridge.once(channel, handler)
}

/** The path of a file that was dropped or chosen. */
export function getPathForFile(file: File): string | null {
  return bridge.getPathForFile(file)
}

/** The back end's error code for a failed request. */
export function failureCode(error: unknown): unknown {
  return typeof error === 'object' && error !== null && 'code' in error ? error.code : undefined
}

/** Whether a request ended because the player cancelled it. */
export function isCancelled(error: unknown): boolean {
  return failureCode(error) === FAILURES.cancelled
}

function findBridge(): PageBridge {
  if (!globalThis.pelto) throw new Error('This page only works inside the launcher')
  return globalThis.pelto
}

function request<C extends RequestChannel>(channel: C): Promise<RequestReply<C> | null>
function request(channel: string): Promise<unknown> {
  return bridge.invoke(channel)
}

function build(names: readonly string[], specs: Readonly<Record<string, Parameters>>): BridgeApi
function build(names: readonly string[], specs: Readonly<Record<string, Parameters>>): object {
  const areas = new Map<string, Map<string, (...args: unknown[]) => Promise<unknown>>>()
  for (const name of names) {
    const [area, action] = pathFor(name)
    const toPositions = argumentMapper(specs[name] ?? [])
    const methods = areas.get(area) ?? new Map()
    areas.set(area, methods)
    methods.set(action, (...args: unknown[]) => bridge.invoke(name, ...toPositions(args)))
  }
  return Object.fromEntries(Array.from(areas, ([area, methods]) => [area, Object.fromEntries(methods)]))
}

/** `mods:install-project` becomes the method `installProject` of `mods`. */
function pathFor(channel: string): [area: string, action: string] {
  const [area = '', ...rest] = channel.split(':')
  const action = rest.join(':').replace(/[-_](\w)/g, (_, next: string) => next.toUpperCase())
  return [area, action || area]
}

/** The back end takes arguments by position; the page may give them by name in one record. */
function argumentMapper(parameters: Parameters): ArgumentMapper {
  const names = parameters.map(({ name }) => name)
  // A sole record goes as it is, even when one of its keys has the parameter's name.
  if (names.length === 0 || (names.length === 1 && parameters[0]?.type === 'record')) return args => args
  return args => {
    const [record] = args
    if (args.length !== 1 || !isPlainObject(record)) return args
    if (names.some(name => Object.hasOwn(record, name))) {
      return names.map(name => (Object.hasOwn(record, name) ? record[name] : undefined))
    }
    return Object.keys(record).length === 0 ? [] : args
  }
}
