/** The contract between page and back end as data: which requests exist, what each takes, what is pushed. */
import type { EventChannel, RequestArgs, RequestChannel } from './contract.js'
import { REPORT_KINDS } from './records/telemetry.js'

export type ArgKind = 'text' | 'numeric' | 'flag' | 'record' | 'list'

export interface ArgSpec {
  name: string
  type: ArgKind
  optional?: boolean
  /** `text`: most characters allowed. */
  maxLength?: number
  /** `text`: the only values allowed. */
  values?: readonly string[]
  /** `numeric`: bounds, both allowed. */
  min?: number
  max?: number
  /** `record` and `list`: most characters of the value's JSON text; `LIMITS.ipcPayloadBytes` when absent. */
  maxSize?: number
}

type Options = Omit<ArgSpec, 'name' | 'type'>

/** Keeps the name and whether it may be left out as types, so that the compiler can compare them. */
const spec =
  <const Kind extends ArgKind>(type: Kind) =>
  <const Name extends string, const Given extends Options = Record<never, never>>(
    name: Name,
    options?: Given,
  ): { name: Name; type: Kind } & Given =>
    Object.assign({ name, type }, options)

const text = spec('text')
const numeric = spec('numeric')
const flag = spec('flag')
const record = spec('record')
const list = spec('list')

const LOG_LEVELS = ['debug', 'info', 'warn', 'error'] as const

/** Every request with its parameters in order; the required ones come first. */
const REQUESTS = {
  'app:info': [],
  'app:channels': [],
  'app:openExternal': [text('url', { maxLength: 2048 })],
  'app:openPath': [text('target', { maxLength: 1024 })],
  'app:relaunch': [],
  'app:quit': [],
  'app:completeWizard': [],

  'window:minimize': [],
  'window:toggleMaximize': [],
  'window:close': [],
  'window:setAlwaysOnTop': [flag('value')],
  'window:setZoom': [numeric('factor', { min: 0.5, max: 2 })],

  'settings:getAll': [],
  'settings:patch': [record('patch', { maxSize: 65536 })],
  'settings:replace': [record('settings', { maxSize: 262144 })],
  'settings:resetSection': [text('section', { maxLength: 40 })],
  'settings:resetAll': [],
  'settings:export': [],
  'settings:import': [],

  'entitlements:refresh': [],

  'wallpaper:next': [],
  'wallpaper:rescan': [],

  'shell:state': [],
  'shell:setPage': [text('page', { maxLength: 32 })],
  'shell:command': [text('id', { maxLength: 64 }), record('payload', { maxSize: 16384, optional: true })],

  'mods:list': [],
  'mods:refresh': [],
  'mods:setEnabled': [text('id'), flag('enabled')],
  'mods:setEnabledBulk': [flag('enabled')],
  'mods:delete': [text('id')],
  'mods:reveal': [text('id')],
  'mods:install': [record('payload')],
  'mods:revealFolder': [],
  'mods:capacity': [],
  'mods:inspect': [text('id')],
  'mods:browse': [record('query', { maxSize: 4096, optional: true })],
  'mods:installProject': [
    text('projectId', { maxLength: 64 }),
    text('versionId', { maxLength: 64, optional: true }),
  ],
  'mods:bisect': [text('id', { optional: true })],
  'mods:bisectStart': [text('id', { optional: true })],
  'mods:bisectReport': [flag('crashed')],
  'mods:bisectCancel': [],
  'mods:bisectClear': [],

  'brand:status': [],
  'brand:refresh': [],
  'brand:pin': [text('modId', { maxLength: 32 }), text('releaseId', { maxLength: 32, optional: true })],
  'brand:setEnabled': [flag('enabled')],

  'servers:list': [],
  'servers:add': [record('payload')],
  'servers:update': [text('id'), record('patch')],
  'servers:remove': [text('id')],
  'servers:ping': [text('id', { optional: true }), text('target', { maxLength: 256, optional: true })],
  'servers:pingAll': [],
  'servers:search': [text('query', { maxLength: 64 })],
  'servers:quickConnect': [text('id')],

  'logs:list': [],
  'logs:read': [
    text('file', { maxLength: 256, optional: true }),
    numeric('lines', { min: 10, max: 5000, optional: true }),
  ],
  'logs:liveStart': [],
  'logs:liveStop': [],
  'logs:clear': [text('file', { maxLength: 256, optional: true })],
  'logs:reveal': [],
  'logs:analyse': [text('file', { maxLength: 256, optional: true })],
  'logs:copyReport': [record('analysis')],

  'accounts:list': [],
  'accounts:beginLogin': [],
  'accounts:addSession': [text('token', { maxLength: 4096 })],
  'accounts:cancelLogin': [text('flowId', { maxLength: 128 })],
  'accounts:remove': [text('id')],
  'accounts:setActive': [text('id')],
  'accounts:profile': [text('id', { optional: true })],
  'accounts:refreshSkin': [text('id', { optional: true })],
  'accounts:setSkin': [record('payload'), text('id', { optional: true })],

  'scan:run': [text('path', { maxLength: 1024 }), flag('force', { optional: true })],
  'scan:pick': [],
  'scan:history': [],
  'scan:detail': [text('id', { maxLength: 64 })],
  'scan:forget': [text('id', { maxLength: 64 })],
  'scan:clear': [],
  'scan:reveal': [text('id', { maxLength: 64 })],
  'scan:copyReport': [text('id', { maxLength: 64 })],

  'ai:status': [],
  'ai:chat': [
    text('prompt', { maxLength: 2000 }),
    list('history', { maxSize: 20000, optional: true }),
    text('page', { maxLength: 32, optional: true }),
  ],
  'ai:setKey': [text('key', { maxLength: 200 })],
  'ai:clearKey': [],
  'ai:models': [flag('force', { optional: true })],
  'ai:test': [],
  'ai:resetUsage': [],
  'ai:explainScan': [text('id', { maxLength: 64 })],
  'ai:previewScan': [text('id', { maxLength: 64 })],
  'ai:explainCrash': [
    text('log', { maxLength: 40000 }),
    text('instance', { maxLength: 120, optional: true }),
    text('version', { maxLength: 64, optional: true }),
    numeric('exitCode', { min: -1, max: 65535, optional: true }),
  ],

  'instances:list': [],
  'instances:create': [record('payload')],
  'instances:update': [text('id'), record('patch')],
  'instances:remove': [text('id'), flag('deleteFiles', { optional: true })],
  'instances:select': [text('id')],
  'instances:pickIcon': [],

  'versions:manifest': [flag('force', { optional: true })],
  'versions:search': [text('query', { maxLength: 64 }), flag('force', { optional: true })],
  'versions:pick': [text('id', { optional: true })],
  'versions:installed': [text('id', { optional: true })],
  'versions:verify': [text('id', { optional: true }), text('version', { optional: true })],
  'versions:install': [record('payload')],
  'versions:cancel': [text('jobId')],

  'loader:status': [text('id', { optional: true })],
  'loader:install': [
    text('id', { optional: true }),
    text('loaderVersion', { maxLength: 32, optional: true }),
  ],

  'java:detect': [flag('force', { optional: true })],
  'java:validate': [text('path', { maxLength: 1024 })],
  'java:browse': [],
  'java:installRuntime': [numeric('major', { min: 8, max: 30 })],

  'play:launch': [record('payload', { optional: true })],
  'play:kill': [],
  'play:status': [],

  'stats:summary': [],
  'stats:reset': [],
  'stats:badges': [],

  'telemetry:report': [text('kind', { values: REPORT_KINDS }), record('data', { optional: true })],
  'telemetry:preview': [text('kind', { values: REPORT_KINDS })],
  'telemetry:announcements': [flag('force', { optional: true })],
  'telemetry:versionPolicy': [flag('force', { optional: true })],
  'telemetry:health': [],

  'net:status': [],
  'net:check': [],

  'discord:status': [],
  'discord:link': [],
  'discord:cancel': [],
  'discord:unlink': [],
  'discord:refresh': [],

  'updater:check': [flag('silent', { optional: true })],
  'updater:download': [],
  'updater:install': [],

  'diag:logWrite': [
    text('level', { values: LOG_LEVELS }),
    text('scope', { maxLength: 64 }),
    text('message', { maxLength: 4096 }),
  ],
  'diag:report': [],
  'diag:openDevTools': [],
  'diag:cacheSize': [],
  'diag:clearCache': [],
} satisfies Record<RequestChannel, readonly ArgSpec[]>

type Parameter<C extends RequestChannel> = (typeof REQUESTS)[C][number]
type OptionalNames<T> = { [K in keyof T]-?: Record<never, never> extends Pick<T, K> ? K : never }[keyof T]
type Same<A, B> = [A] extends [B] ? ([B] extends [A] ? true : false) : false
/** The requests whose parameters here are not those of the contract. */
type Unlike = {
  [C in RequestChannel]: Same<Parameter<C>['name'], keyof RequestArgs<C>> extends true
    ? Same<Extract<Parameter<C>, { optional: true }>['name'], OptionalNames<RequestArgs<C>>> extends true
      ? never
      : C
    : C
}[RequestChannel]

type Nothing<T extends never> = T
/** Doesn't compile while such a request exists, and the error names it. */
export type UnlikeTheContract = Nothing<Unlike>

export const INVOKE: Readonly<Record<RequestChannel, readonly ArgSpec[]>> = REQUESTS

/** Every push carries one object. */
export const EVENTS: Readonly<Record<EventChannel, ArgSpec>> = {
  'event:state': record('patch'),
  'event:toast': record('toast'),
  'event:nav': record('target'),
  'event:modProgress': record('payload'),
  'event:download': record('payload'),
  'event:gameLog': record('payload'),
  'event:gameState': record('payload'),
  'event:loginFlow': record('payload'),
  'event:serverPing': record('payload'),
  'event:updater': record('payload'),
  'event:telemetry': record('payload'),
  'event:settings': record('payload'),
  'event:shell': record('payload'),
  'event:closing': record('payload'),
  'event:entitlements': record('payload'),
  'event:scanProgress': record('payload'),
  'event:net': record('payload'),
  'event:modBisect': record('payload'),
  'event:discord': record('payload'),
}
