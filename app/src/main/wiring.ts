/**
 * Turns service events into messages for the pages. Each line of `wire` is one subscription, which lasts
 * until the program exits.
 */

import { basename } from 'node:path'
import { application } from '../platform/index.js'
import type { AccountEvent } from '../shared/records/accounts.js'
import type { BisectEvent } from '../shared/records/bisect.js'
import type { LinkEvent } from '../shared/records/discord.js'
import type { ModEvent } from '../shared/records/mods.js'
import type { BrandModsEvent, ReleaseEvent } from '../shared/records/server-mods.js'
import type { StatsEvent } from '../shared/records/stats.js'
import { hideDuringGame } from './background.js'
import * as game from './ipc/game/index.js'
import { logEveryRequest } from './ipc/registry.js'
import { forward, send } from './page/push.js'
import * as pageState from './page/state.js'
import * as accounts from './services/accounts/index.js'
import * as autostart from './services/autostart.js'
import * as serverMods from './services/brand-mods/index.js'
import * as brandPayloads from './services/brand-payloads.js'
import * as discord from './services/discord.js'
import * as entitlements from './services/entitlements.js'
import * as instances from './services/instances.js'
import * as jobs from './services/jobs.js'
import * as logs from './services/logs/index.js'
import * as launch from './services/minecraft/launch/launch.js'
import * as modBisect from './services/mod-bisect.js'
import * as mods from './services/mods/index.js'
import * as network from './services/network.js'
import * as presence from './services/presence/index.js'
import * as scanner from './services/scanner/index.js'
import * as servers from './services/servers/index.js'
import * as settings from './services/settings.js'
import * as stats from './services/stats/index.js'
import { onUnsaved, unreadable } from './services/store-file.js'
import * as telemetry from './services/telemetry/index.js'
import * as updater from './services/updater/index.js'
import { amount } from './util/amount.js'
import { diskTrouble } from './util/files.js'
import { logger } from './util/logger.js'

/** What Discord shows depends on them. */
const PRESENCE_SETTINGS = ['general.discordRichPresence', 'advanced.discordClientId']

const log = logger.scope('wiring')

/** Called once, before the window opens. */
export function wire(): void {
  pageState.follow()
  settings.get().on('change', ({ data }) => send('event:settings', data))
  network.on(forward('event:net'))
  entitlements.on(forward('event:entitlements'))
  logs.on(event => {
    if (event.type !== 'line' || settings.all().minecraft.showGameLog) send('event:gameLog', event)
  })
  accounts.on(tellOfAccounts)
  servers.on(forward('event:serverPing'))
  scanner.on(forward('event:scanProgress'))
  jobs.on(forward('event:download'))
  game.wire()
  launch.on(event => {
    if (event.type === 'status') hideDuringGame(event)
  })
  serverMods.on(tellOfServerMods)
  brandPayloads.on(tellOfRelease)
  mods.on(tellOfMods)
  mods.onCounted(countForBadges)
  modBisect.on(tellOfSearch)
  onUnsaved(warnOfUnsaved)
  tellOfUnreadable()
  remindOfSearch()
  autostart.onRefused(reason =>
    send('event:toast', { kind: 'error', title: 'The launcher will not start by itself', message: reason }),
  )
  stats.setSources(() => ({
    instances: instances.list().length,
    servers: servers.list().length,
    scans: scanner.history().scans.length,
  }))
  stats.on(celebrate)
  discord.on(tellOfDiscord)
  updater.on(forward('event:updater'))
  updater.onReverted(version =>
    send('event:toast', {
      kind: 'warn',
      title: `PeltoLauncher ${version} didn’t start`,
      message: 'The previous version is back. To try again, search for “updates” in the bar at the top.',
      sticky: true,
    }),
  )
  settings.get().on('change', ({ changed }) => {
    if (changed.some(path => PRESENCE_SETTINGS.includes(path))) presence.reconfigure()
    if (changed.includes('advanced.verboseIpc')) logEveryRequest(settings.all().advanced.verboseIpc)
  })
  logEveryRequest(settings.all().advanced.verboseIpc)
}

/** Accounts that the launcher's own service has heard of since the start. */
const reported = new Set<string>()

function tellOfAccounts(event: AccountEvent): void {
  if (event.type === 'login-flow') send('event:loginFlow', event)
  const id = accounts.active()?.id
  if (event.type !== 'accounts' || id === undefined || reported.has(id)) return
  reported.add(id)
  telemetry.report('login')
}

/** The most mods that an instance ever had. */
function countForBadges(instanceId: string): void {
  stats.recordPeak('mods', mods.overview(instanceId)?.count ?? 0)
  stats.evaluate()
}

function celebrate(event: StatsEvent): void {
  if (event.type === 'badge') {
    const { id: badge, label: title, blurb: message } = event.badge
    if (settings.all().notifications.badgeUnlocks) {
      send('event:toast', { kind: 'badge', celebrate: true, title, message })
    }
    telemetry.report('badge', { badge })
  } else if (event.type === 'streak' && event.streak.current > 1) {
    const title = `${event.streak.current} days in a row`
    const message = 'Come back tomorrow to keep it going.'
    send('event:toast', { kind: 'badge', silent: true, title, message })
  } else if (event.type === 'session-end' && event.badges.newly.length > 0) {
    log.info(`Badges earned: ${event.badges.newly.map(({ id }) => id).join(', ')}`)
  }
}

function tellOfDiscord(event: LinkEvent): void {
  send('event:discord', event)
  if (event.type === 'link' && event.status === 'linked') {
    const message = `${event.user.username} is linked with this launcher.`
    send('event:toast', { kind: 'success', title: 'Discord is linked', message })
  } else if (event.type === 'link' && event.status !== 'started') {
    const message =
      event.status === 'expired' ? 'The link was not confirmed in time. Start again.' : 'Nothing was linked.'
    send('event:toast', { silent: true, title: 'Discord', message })
  } else if (event.type === 'roles' && !event.ok && event.reason === 'not-a-member') {
    const message = event.detail ?? 'Join the Discord server of Pelto SMP to get your roles.'
    send('event:toast', { silent: true, title: 'No roles yet', message })
  }
}

function tellOfMods(event: ModEvent): void {
  const { instanceId: id } = event
  const name = instances.get(id)?.name ?? 'this instance'
  if (event.type === 'flagged') {
    send('event:toast', {
      kind: 'warn',
      title: `${event.flag.label} was switched off`,
      message: `${event.replaces} isn’t allowed on the servers. It’s still in the mods folder of ${name}, as ${event.name}.`,
      sticky: true,
      actions: [{ id: 'open:mods', label: 'Show mods', instance: { id, name } }],
    })
    return
  }
  // Each round of a search switches mods, and so does its end.
  if (modBisect.owns(id) || modBisect.hasJustSwitched(id)) return
  send('event:toast', {
    id: 'mods-folder',
    silent: true,
    title: 'Mods folder changed',
    message: `${amount(event.count, 'mod')} in ${name}.`,
  })
}

function tellOfServerMods(event: BrandModsEvent): void {
  if (event.type !== 'switched-off') return
  send('event:toast', {
    kind: 'warn',
    title: 'The server mods are off',
    message: `${event.reason} You can switch them on again in the settings.`,
    sticky: true,
    actions: [{ id: 'open:settings', label: 'Open settings', payload: { section: 'launcher' } }],
  })
}

function tellOfRelease({ modId }: ReleaseEvent): void {
  send('event:toast', {
    kind: 'info',
    title: `${brandPayloads.label(modId)} has a new version`,
    message: 'It is ready for the next start of the game.',
    // Long enough to reach its button.
    life: 8000,
    actions: [{ id: 'open:settings', label: 'Show versions', payload: { section: 'launcher' } }],
  })
}

function tellOfSearch(event: BisectEvent): void {
  const run = 'run' in event ? event.run : null
  send('event:modBisect', { run })
  if (event.type !== 'ended') return
  const { outcome } = event
  const { instanceId: id } = event.run
  const name = instances.get(id)?.name ?? 'this instance'
  const note = event.run.note ?? 'The search for a broken mod has ended.'
  if (outcome === 'culprit') {
    send('event:toast', {
      kind: 'success',
      title: `Found: ${event.run.culprit?.label ?? 'the broken mod'}`,
      message: note,
      // Whoever has just closed the game may still be on the way to this window.
      sticky: true,
      actions: [{ id: 'open:mods', label: 'Show mods', instance: { id, name } }],
    })
  } else if (outcome === 'error') {
    send('event:toast', {
      kind: 'error',
      title: 'The search for a broken mod has ended',
      message: note,
      actions: [{ id: 'open:logs', label: 'Show search' }],
    })
  }
}

/**
 * Reminds the player of a search left open in an earlier session: until it ends, some of their mods are off.
 */
function remindOfSearch(): void {
  const run = modBisect.status()
  if (!run?.active) return
  send('event:toast', {
    kind: 'warn',
    title: 'Some of your mods are switched off',
    message: `You’re still looking for the broken mod in ${instances.get(run.instanceId)?.name ?? 'an instance'}. Your mods come back on at the end.`,
    sticky: true,
    actions: [{ id: 'open:logs', label: 'Go on' }],
  })
}

/** What players would miss, by the file that holds it. */
const BELONGINGS = new Map([
  ['settings.json', 'settings'],
  ['accounts.json', 'accounts'],
  ['instances.json', 'instances'],
  ['servers.json', 'servers'],
  ['stats.json', 'play time'],
])

/** Of files that a crash of the computer has damaged, for example. */
function tellOfUnreadable(): void {
  const missing = unreadable().flatMap(
    file => BELONGINGS.get(basename(file).replace(/\.corrupt-\d+$/, '')) ?? [],
  )
  if (missing.length === 0) return
  send('event:toast', {
    kind: 'warn',
    title: `Your ${new Intl.ListFormat('en-GB').format(missing)} could not be read`,
    message: 'What can’t be found again starts afresh. The old files still lie in the launcher’s folder.',
    sticky: true,
    actions: [{ id: 'open-folder', label: 'Open folder', path: application.dataFolder() }],
  })
}

/** Otherwise the pages show changes that would be gone with the launcher's end. */
function warnOfUnsaved(error: Error): void {
  send('event:toast', {
    id: 'unsaved',
    kind: 'error',
    title: 'Your changes can’t be saved',
    message: diskTrouble(error) ?? error.message,
  })
}
