/**
 * Passes the events of services on to the pages and to other services. State reaches the pages through `page/state`.
 * Each line of `wire` is one subscription, which lasts until the program exits.
 */

import { application } from '../platform/index.js'
import { FAILURES } from '../shared/failures.js'
import type { AccountEvent } from '../shared/records/accounts.js'
import type { GameLog, GameStateEvent, GameStoppedEvent, LaunchEvent } from '../shared/records/launch.js'
import type { ServerEntry } from '../shared/records/servers.js'
import type { StatsEvent } from '../shared/records/stats.js'
import { gameOf } from '../shared/version-name.js'
import { logEveryRequest } from './ipc/registry.js'
import { forward, onceShown, send } from './page/push.js'
import * as pageState from './page/state.js'
import * as toasts from './page/toasts.js'
import * as mainWindow from './page/window.js'
import * as accounts from './services/accounts/index.js'
import * as autostart from './services/autostart.js'
import * as serverMods from './services/brand-mods/index.js'
import * as serverModReleases from './services/brand-payloads.js'
import * as discord from './services/discord.js'
import * as instances from './services/instances.js'
import * as java from './services/java/index.js'
import * as jobs from './services/jobs.js'
import * as logs from './services/logs/index.js'
import { onApiReplaced } from './services/minecraft/install/fabric-api.js'
import { onDiskTrouble } from './services/minecraft/launch/disk-watch.js'
import * as launch from './services/minecraft/launch/launch.js'
import * as modBisect from './services/mod-bisect.js'
import * as mods from './services/mods/index.js'
import * as network from './services/network.js'
import * as presence from './services/presence/index.js'
import * as scanner from './services/scanner/index.js'
import * as servers from './services/servers/index.js'
import * as settings from './services/settings.js'
import * as stats from './services/stats/index.js'
import { onUnsaved } from './services/store-file.js'
import * as telemetry from './services/telemetry/index.js'
import * as updater from './services/updater/index.js'
import { messageOf } from './util/errors.js'
import { logger } from './util/logger.js'

/** Settings that change what Discord shows. */
const PRESENCE_SETTINGS = ['general.discordRichPresence', 'advanced.discordClientId']

/** A game that fails this soon hasn't joined its server yet. */
const JOIN_MS = 60_000

const log = logger.scope('wiring')

/** Called once, before the window opens. */
export function wire(): void {
  pageState.follow()
  network.on(forward('event:net'))
  logs.on(event => {
    const isWanted = settings.all().minecraft.showGameLog || logs.isTailing()
    if (event.type !== 'line' || isWanted) send('event:gameLog', event)
  })
  accounts.on(onAccountEvent)
  servers.on(forward('event:serverPing'))
  scanner.on(forward('event:scanProgress'))
  jobs.on(forward('event:download'))
  launch.on(onLaunchEvent)
  launch.on(event => {
    if (event.type === 'status') mainWindow.hideDuringGame(event)
  })
  serverMods.on(toasts.showServerMods)
  serverModReleases.on(toasts.showRelease)
  onApiReplaced(toasts.showReplacedApi)
  java.onReplaced(toasts.showReplacedJava)
  mods.on(toasts.showModChange)
  onDiskTrouble(toasts.warnOfDisk)
  mods.onCounted(countForBadges)
  modBisect.on(event => {
    send('event:modBisect', { run: 'run' in event ? event.run : null })
    toasts.showSearchResult(event)
    if (event.type === 'ended') logs.noteSearch(event.run)
  })
  onUnsaved(toasts.warnOfUnsaved)
  toasts.warnOfUnreadable()
  toasts.warnOfHalfDeleted()
  toasts.remindOfSearch()
  void launch.untoldCrash().then(crash => crash && tellCrash(crash))
  autostart.onRefused(toasts.warnOfAutostart)
  stats.setSources(() => ({
    instances: instances.count(),
    servers: servers.list().length,
    scans: scanner.history().scans.length,
  }))
  servers.onChange(stats.evaluate)
  stats.on(toasts.celebrate)
  stats.on(noteBadges)
  application.on('allWindowsClosed', presence.leavePage)
  discord.on(forward('event:discord'))
  discord.on(toasts.showDiscordLink)
  updater.onReverted(toasts.warnOfRevert)
  settings.get().on('change', ({ changed }) => {
    if (changed.some(path => PRESENCE_SETTINGS.includes(path))) presence.reconfigure()
    if (changed.includes('advanced.verboseIpc')) logEveryRequest(settings.all().advanced.verboseIpc)
    if (changed.includes('minecraft.instanceId')) selectAsSet()
  })
  // The settings file may have been edited, or one of the files may be lost.
  selectAsSet()
  logEveryRequest(settings.all().advanced.verboseIpc)
}

/** Accounts that have been reported to the launcher's own service since the start. */
const reported = new Set<string>()

function onAccountEvent(event: AccountEvent): void {
  if (event.type === 'login-flow') send('event:loginFlow', event)
  if (event.type === 'renewal-refused') toasts.warnOfOldSignIn(event)
  if (event.type !== 'login' || reported.has(event.id)) return
  reported.add(event.id)
  telemetry.report('login')
}

/** Badges count the most mods that an instance ever had. */
function countForBadges(instanceId: string): void {
  stats.recordPeak('mods', mods.overview(instanceId)?.count ?? 0)
  stats.evaluate()
}

function noteBadges(event: StatsEvent): void {
  if (event.type === 'badge') telemetry.report('badge', { badge: event.badge.id })
  if (event.type !== 'session-end' || event.badges.newly.length === 0) return
  log.info(`Badges earned: ${event.badges.newly.map(({ id }) => id).join(', ')}`)
}

/** The window in which the player pressed Play last. Its page explains why the game didn't start. */
let askedIn: ReturnType<typeof mainWindow.get> = null
/** The saved server that the starting game joins. While it runs, the player may choose another one for the next. */
let joining: ServerEntry | null = null

function onLaunchEvent(event: LaunchEvent): void {
  if (event.type !== 'status') {
    send('event:download', event)
    return
  }
  send('event:gameState', event)
  showInDiscord(event)
  if (event.state === 'preparing') askedIn = mainWindow.get()
  if (event.state === 'failed' && event.failure !== FAILURES.cancelled && mainWindow.get() !== askedIn) {
    toasts.showFailedStart(event)
  }
  if (event.state === 'starting') joining = serverOf(event.instanceId)
  if (event.state === 'running') {
    modBisect.noteGame(event.instanceId)
    if (joining) servers.touchRecent(joining.id)
  }
  if (event.state !== 'stopped') return
  const hasFailed = event.crashed || event.failedEarly
  if (joining && hasFailed && event.durationMs < JOIN_MS) servers.touchRecent(joining.id, joining.lastPlayed)
  if (event.code === 0 && !event.crashed) logs.noteGoodEnd(event.instanceId)
  if (modBisect.owns(event.instanceId)) continueSearch(event)
  else if (event.crashed) tellCrash(event)
  else if (event.killed) toasts.showKill(event)
  else if (event.failedEarly) void toasts.showCrash(event, 'The game closed right away')
}

/** The launcher may quit before there is a page again. Then its next start tells the player. */
function tellCrash(crash: GameLog | GameStoppedEvent): void {
  const { instanceId, captureFile } = crash
  launch.noteCrash({ instanceId, captureFile })
  void toasts.showCrash(crash)
  onceShown(() => launch.noteCrash(undefined))
}

/** Tells the search for a broken mod how the game ended, so that the player needn't. */
function continueSearch({ instanceId, crashed, code }: GameStoppedEvent): void {
  // If a game was stopped, perhaps because it hung, only the player can say how it went.
  const isKnown = crashed || code === 0
  try {
    modBisect.report(isKnown ? crashed : undefined)
    // Pages show how many mods are on now, even if nobody watches their folder.
    void mods.list(instanceId)
  } catch (error) {
    log.warn(`The search for a broken mod could not continue: ${messageOf(error)}`)
  }
}

function showInDiscord(event: GameStateEvent): void {
  if (event.state === 'stopped' || event.state === 'failed') presence.setGame({ running: false })
  if (event.state !== 'starting' && event.state !== 'running') return
  const started = event.state === 'running' ? event : undefined
  const instance = instances.get(event.instanceId)
  const version = started ? gameOf(started.versionId) : instance?.version
  const server = serverOf(event.instanceId)
  presence.setGame({
    ...(version && { version }),
    ...(instance && { instanceName: instance.name }),
    ...(instance?.loader && { loader: instance.loader.type }),
    // Friends see the name that the player gave a server, never its address.
    ...(server && !server.name.toLowerCase().includes(server.host) && { server: server.name }),
    startedAt: started?.startedAt ?? Date.now(),
  })
}

/** The saved server that an instance joins at its start. */
function serverOf(instanceId: string): ServerEntry | null {
  return servers.findByAddress(instances.get(instanceId)?.autoConnect || settings.all().minecraft.autoConnect)
}

/** The setting also changes without the instances: on the settings page, or by an import. */
function selectAsSet(): void {
  const { instanceId } = settings.all().minecraft
  const selected = instances.selected()
  if (!instanceId || !selected || selected.id === instanceId) return
  if (instances.get(instanceId)) instances.select(instanceId)
  // Settings from another computer name an instance that doesn't exist here.
  else settings.patch({ minecraft: { instanceId: selected.id } })
}
