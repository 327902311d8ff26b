/** Everything that the back end pushes arrives here, and nowhere else in the page. */

import type { EventChannel, Events } from '../../../shared/channels.js'
import { isPlainObject } from '../../../shared/objects.js'
import type { LogLine } from '../../../shared/records/logs.js'
import type { PingResult, ServerEvent } from '../../../shared/records/servers.js'
import type { ToastPayload } from '../../../shared/records/shell.js'
import { esc, formatCount } from '../core/dom.js'
import { on } from '../core/ipc.js'
import * as toast from '../core/toast.js'
import type { Context } from './context.js'
import { openFor } from './instances.js'
import * as jobs from './jobs.js'
import * as logbus from './logbus.js'
import * as router from './router.js'
import { attempt, patch, settings, store } from './state.js'
import { isShown } from './ui/microsoft-sign-in.js'
import { offerClose } from './ui/play.js'
import { announceUpdate } from './updates.js'

export { setSetting } from './state.js'

/** Roots that are there only while something runs. */
type PassingRoot = 'loginFlow' | 'modProgress' | 'scanProgress'

/** Toasts of these kinds are kept in the notification centre. */
const DURABLE_KINDS: readonly unknown[] = ['warn', 'error', 'badge']
/** How long the last word on something stays, in ms. */
const LINGER: Readonly<Record<PassingRoot, number>> = { loginFlow: 250, modProgress: 900, scanProgress: 1200 }

/** Begins to listen. Returns the function that ends it. */
export function wire(context: Context): () => void {
  const stops = [jobs.startTidying()]
  const listen = <C extends EventChannel>(channel: C, handler: (payload: Events[C]) => void): void => {
    stops.push(
      on(channel, payload => {
        if (isPlainObject(payload)) handler(payload)
        else console.warn(`Nothing came with ${channel}`)
      }),
    )
  }

  listen('event:state', payload => {
    patch(payload)
    // The badge wall has a root of its own, which the statistics know the latest of.
    if (payload?.stats?.badges) patch({ badges: store.get('stats.badges', []) })
  })
  listen('event:settings', payload => patch({ settings: payload }))
  listen('event:shell', payload => patch({ shell: payload }))
  listen('event:closing', () => void offerClose())
  listen('event:entitlements', payload => patch({ entitlements: payload }))
  listen('event:net', payload => {
    patch({ net: payload })
    showConnection(payload.online)
  })
  listen('event:modBisect', ({ run }) => {
    patch({ bisect: null })
    patch({ bisect: run })
  })
  listen('event:toast', payload => showPushed(payload, context))
  listen('event:nav', ({ page, params }) => {
    if (page) context.go(page, params).catch(console.error)
  })
  listen('event:download', jobs.follow)
  listen('event:modProgress', payload => {
    patch({ modProgress: payload })
    if (payload.phase === 'done') clearLater('modProgress')
  })
  listen('event:scanProgress', payload => {
    if (payload.phase === 'start') patch({ scanProgress: null })
    patch({ scanProgress: payload })
    if (payload.phase === 'done' || payload.phase === 'cached') clearLater('scanProgress')
  })
  listen('event:gameLog', payload => {
    if (payload.type === 'cleared') lastLine = 0
    else logbus.pushMany(unseen(payload.lines).map(({ text, level, time }) => ({ text, level, at: time })))
  })
  listen('event:gameState', payload => {
    // A new run keeps nothing of the last one's end.
    if (payload.state === 'preparing') patch({ play: null })
    patch({ play: { ...payload, running: payload.state === 'starting' || payload.state === 'running' } })
  })
  listen('event:loginFlow', payload => followSignIn(payload, context))
  listen('event:serverPing', payload => {
    const pings = pingsOf(payload)
    // A server that went offline must not keep the players of its last good answer.
    patch({ serverPings: Object.fromEntries(pings.map(([key]) => [key, null])) })
    patch({ serverPings: Object.fromEntries(pings), serverPingAt: Date.now() })
  })
  listen('event:updater', payload => {
    const before = store.state.updater.status
    patch({ updater: payload })
    if (payload.status !== before) announceUpdate(payload, before === 'downloading', context)
  })
  // Found before this page listened.
  announceUpdate(store.state.updater, false, context)
  listen('event:telemetry', payload => {
    patch({ lastTelemetry: payload })
    if (settings('developer.enabled') && settings('developer.mockApi')) console.info('Telemetry', payload)
  })
  listen('event:discord', payload => {
    void readDiscordStatus(context)
    if (payload.type !== 'roles' || !payload.ok || payload.granted.length === 0) return
    const roles = formatCount(payload.granted.length, 'new role')
    toast.success('Discord roles updated', `You were given ${roles}.`)
  })

  return () => {
    for (const stop of stops) stop()
  }
}

/** Style sheets and controls read from the root whether there is a connection. */
export function showConnection(online: boolean): void {
  document.documentElement.dataset.net = online ? 'online' : 'offline'
}

/** What a press of a toast's button does. */
export function createToastActionHandler({ api, ui }: Context): (action: toast.ToastAction) => void {
  const ignore = () => {}
  return action => {
    const page = router.pageOfAction(action.id)
    const target = action.path ?? action.file
    if (page) openFor(action.instance, page.id, action.payload).catch(console.error)
    else if (action.id === 'update:download') api.updater.download().catch(ignore)
    else if (action.id === 'update:install') api.updater.install().catch(ignore)
    else if (action.id === 'crash:analyse' && action.analysis && ui.crashReport)
      ui.crashReport(action.analysis).catch(console.error)
    else if (action.id === 'crash:analyse')
      openFor(action.instance, 'logs', { analyse: true, file: action.file }).catch(console.error)
    else if (target) void attempt(api.app.openPath({ target }), { title: 'The folder didn’t open' })
    else if (action.id) console.warn(`Nothing is known of the toast action "${action.id}"`)
  }
}

// ---------------------------------------------------------------- toasts

function showPushed(payload: ToastPayload, context: Context): void {
  const { kind, title, message, id, sticky, life, actions = [] } = payload
  if (sticky || DURABLE_KINDS.includes(kind)) context.ui.notifyDurable(payload)
  toast.show({
    kind,
    title,
    message: esc(message),
    id,
    life: life ?? (sticky ? 0 : undefined),
    shake: payload.shake === true,
    celebrate: payload.celebrate === true,
    silent: payload.silent === true,
    actions: actions.map(action => ({ ...action, label: action.label ?? 'Open' })),
  })
}

// ---------------------------------------------------------------- things that run for a while

function followSignIn(flow: Events['event:loginFlow'], context: Context): void {
  if (store.state.loginFlow?.flowId !== flow.flowId) patch({ loginFlow: null })
  patch({ loginFlow: flow })
  if (flow.status === 'error') {
    if (isShown(flow.flowId)) return
    toast.error('Sign-in didn’t work', flow.error || 'Microsoft gave no reason. Try again in a moment.')
    return
  }
  if (flow.status === 'done') {
    const name = flow.name ?? flow.account?.name ?? 'Your account'
    toast.success('Signed in', `${esc(name)} is ready to play.`)
    context.ui.onSignedIn()
  }
  if (['done', 'expired', 'declined', 'cancelled'].includes(flow.status)) clearLater('loginFlow')
}

/**
 * Empties the root a while after the last word on it was shown, which a busy computer does late. Whatever is newer by
 * then stays.
 */
function clearLater(root: PassingRoot): void {
  const ended = store.state[root]
  const stop = store.subscribe(root, () => {
    stop()
    setTimeout(() => {
      if (store.state[root] === ended) patch({ [root]: null })
    }, LINGER[root])
  })
}

// ---------------------------------------------------------------- game log, servers, Discord

/** Number of the newest line that the back end has sent. */
let lastLine = 0

/** The log page asks for the buffered lines at every visit, and most of them are here already. */
function unseen(lines: readonly LogLine[]): LogLine[] {
  const fresh = lines.filter(({ seq }) => seq > lastLine)
  lastLine = fresh.at(-1)?.seq ?? lastLine
  return fresh
}

function pingsOf(event: ServerEvent): [key: string, ping: PingResult | null][] {
  if (event.type === 'all') return event.servers.map(({ id, ping }) => [id, ping ?? null])
  return [[event.type === 'server' ? event.serverId : event.adHoc, event.server.ping ?? null]]
}

let discordRequests = 0

/** The event only says that something changed. Of several answers the one asked for last counts. */
async function readDiscordStatus({ api }: Context): Promise<void> {
  const request = ++discordRequests
  const status = await api.discord.status().catch(() => null)
  if (status && request === discordRequests) patch({ discord: status })
}
