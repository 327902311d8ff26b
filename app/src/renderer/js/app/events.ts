/** Everything that the back end pushes arrives here, and nowhere else in the page. */

import type { EventChannel, Events } from '../../../shared/channels.js'
import { isPlainObject } from '../../../shared/objects.js'
import type { LogLine } from '../../../shared/records/logs.js'
import type { PingResult, ServerEvent } from '../../../shared/records/servers.js'
import type { ToastPayload } from '../../../shared/records/shell.js'
import { esc, formatCount } from '../core/dom.js'
import { on } from '../core/ipc.js'
import * as toast from '../core/toast.js'
import { playAs } from './common-actions.js'
import type { Context } from './context.js'
import { openFor } from './instances.js'
import * as jobs from './jobs.js'
import * as logbus from './logbus.js'
import * as router from './router.js'
import { attempt, patch, settings, store } from './state.js'
import { showSignedIn } from './ui/account-signed-in.js'
import { isShown } from './ui/microsoft-sign-in.js'
import { offerClose } from './ui/play.js'
import { announceUpdate } from './updates.js'

export { setSetting } from './state.js'

/** Store roots that are only filled while something runs. */
type PassingRoot = 'loginFlow' | 'modProgress' | 'scanProgress'

/** Toasts of these kinds are kept in the notification centre. */
const DURABLE_KINDS: readonly unknown[] = ['warn', 'error', 'badge']
/** How long the final state of each root stays, in ms. */
const LINGER: Readonly<Record<PassingRoot, number>> = { loginFlow: 250, modProgress: 900, scanProgress: 1200 }

/** The game takes about as long to open its window. */
const REMINDER_MS = 20_000

/** Toasts about the last game. */
const ofGame = new Set<toast.ToastHandle>()

/** Subscribes to every event. Returns a function that unsubscribes. */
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
    // The badge wall reads its own root, but the newest badges come with the statistics.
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
    // A new run must not inherit how the last one ended.
    if (payload.state === 'preparing') patch({ play: null })
    if (payload.state === 'starting') {
      for (const shown of ofGame) shown.dismiss()
      ofGame.clear()
      const { reminder } = payload
      const life = REMINDER_MS
      if (reminder) ofGame.add(toast.warn('Don’t open these worlds', esc(reminder), { life }))
    }
    patch({ play: { ...payload, running: payload.state === 'starting' || payload.state === 'running' } })
  })
  listen('event:loginFlow', payload => followSignIn(payload, context))
  listen('event:serverPing', payload => {
    const pings = pingsOf(payload)
    // A server that went offline must not keep the players of its last good answer.
    patch({ serverPings: Object.fromEntries(pings.map(([key]) => [key, null])) })
    patch({ serverPings: Object.fromEntries(pings), serverPingAt: Date.now() })
  })
  // `event:state` may have brought the same news, so the store doesn't tell what the player knows.
  let announced = store.state.updater.status
  listen('event:updater', payload => {
    const before = announced
    announced = payload.status
    patch({ updater: payload })
    if (payload.status !== before) announceUpdate(payload, before === 'downloading', context)
  })
  // The update may have been found before this page was listening.
  announceUpdate(store.state.updater, false, context)
  listen('event:telemetry', payload => {
    patch({ lastTelemetry: payload })
    if (settings('developer.enabled') && settings('developer.mockApi')) console.info('Telemetry', payload)
  })
  listen('event:discord', payload => {
    void readDiscordStatus(context)
    if (payload.type !== 'roles' || !payload.ok || payload.granted.length === 0) return
    const roles = formatCount(payload.granted.length, 'new role')
    toast.success('Discord roles updated', `You were given ${roles}.`, { isNews: true })
  })

  return () => {
    for (const stop of stops) stop()
  }
}

/** Marks the document as online or offline, for style sheets and controls. */
export function showConnection(online: boolean): void {
  document.documentElement.dataset.net = online ? 'online' : 'offline'
}

/** Runs the action of a toast's button. */
export function createToastActionHandler({ api, ui }: Context): (action: toast.ToastAction) => void {
  const ignore = () => {}
  return action => {
    const page = router.pageOfAction(action.id)
    const target = action.path ?? action.file
    const player =
      action.id === 'play-as' &&
      store.state.accounts.accounts.find(account => account.id === action.payload?.id)
    if (page) openFor(action.instance, page.id, action.payload).catch(console.error)
    else if (action.id === 'update:download') api.updater.download().catch(ignore)
    else if (action.id === 'update:install') api.updater.install().catch(ignore)
    else if (action.id === 'crash:analyse' && action.analysis && ui.crashReport)
      ui.crashReport(action.analysis).catch(console.error)
    else if (action.id === 'crash:analyse')
      openFor(action.instance, 'logs', { analyse: true, file: action.file }).catch(console.error)
    else if (player) void attempt(playAs({ api }, player), { title: 'Couldn’t switch the account' })
    else if (target) void attempt(api.app.openPath({ target }), { title: 'Couldn’t open the folder' })
    else if (action.id) console.warn(`Nothing is known of the toast action "${action.id}"`)
  }
}

// ---------------------------------------------------------------- toasts

function showPushed(payload: ToastPayload, context: Context): void {
  const { kind, title, message, id, sticky, life, actions = [] } = payload
  if (sticky || DURABLE_KINDS.includes(kind)) context.ui.notifyDurable(payload)
  const shown = toast.show({
    isNews: !payload.isAnswer && !payload.isUrgent,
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
  if (payload.isOfGame) ofGame.add(shown)
}

// ---------------------------------------------------------------- things that run for a while

function followSignIn(flow: Events['event:loginFlow'], context: Context): void {
  if (store.state.loginFlow?.flowId !== flow.flowId) patch({ loginFlow: null })
  patch({ loginFlow: flow })
  if (flow.status === 'error') {
    if (isShown(flow.flowId)) return
    toast.error('Couldn’t sign in', flow.error || 'Microsoft gave no reason. Try again in a moment.')
    return
  }
  if (flow.status === 'done') {
    if (flow.account && !isShown(flow.flowId)) void showSignedIn(flow.account)
    context.ui.onSignedIn()
  }
  if (['done', 'expired', 'declined', 'cancelled'].includes(flow.status)) clearLater('loginFlow')
}

/**
 * Clears the root shortly after its final state was drawn, which can take a while on a busy computer. Newer data
 * stays.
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

/** Each visit to the log page requests the buffered lines again, so most of them are known already. */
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

/** The event only says that something has changed. If several requests are running, the latest one counts. */
async function readDiscordStatus({ api }: Context): Promise<void> {
  const request = ++discordRequests
  const status = await api.discord.status().catch(() => null)
  if (status && request === discordRequests) patch({ discord: status })
}
