/** The player's Discord account, linked through the launcher's own service, and the roles it earns. */
import { APP } from '../../shared/constants.js'
import type {
  DiscordLink,
  DiscordLinkReply,
  DiscordStatus,
  LinkEvent,
  LinkStatus,
  PendingLink,
  RoleSyncResult,
} from '../../shared/records/discord.js'
import type { Streak } from '../../shared/records/stats.js'
import { messageOf } from '../util/errors.js'
import { randomId } from '../util/hash.js'
import { Listeners } from '../util/listeners.js'
import { logger } from '../util/logger.js'
import * as accounts from './accounts/index.js'
import { JsonStore } from './json-store.js'
import * as service from './network-service/index.js'
import { paths } from './paths.js'
import * as settings from './settings.js'
import * as stats from './stats/index.js'
import * as telemetry from './telemetry/index.js'

interface LinkFile {
  linked: DiscordLink | null
  roleSync: boolean
}

/** What the player's roles depend on. */
export interface RoleSyncInput {
  badges: readonly string[]
  streak: Streak
}

const CODE_LENGTH = 12
const POLL_MS = 2000
/** Used if the service doesn't say how long a code is valid. */
const LINK_MS = 10 * 60_000
const BADGES_SENT = 64
const ENDS: readonly LinkStatus[] = ['expired', 'declined', 'cancelled']

const log = logger.scope('discord')
const listeners = new Listeners<LinkEvent>('discord')
let store: JsonStore<LinkFile> | undefined
let pending: PendingLink | null = null
let timer: NodeJS.Timeout | undefined

export const on = listeners.add

export function init(): void {
  if (store) return
  store = new JsonStore<LinkFile>({
    file: paths.files.discord,
    defaults: { linked: null, roleSync: true },
    onCorrupt: (backup, error) =>
      log.warn('The Discord link could not be read. Link the account again.', {
        reason: error.message,
        backup,
      }),
  })
  store.load()
}

export function shutdown(): void {
  clearTimeout(timer)
  pending = null
}

/** The application id with which the launcher talks to Discord; empty if there is none. */
export function clientId(): string {
  return process.env.PELTO_DISCORD_CLIENT_ID || settings.all().advanced.discordClientId || APP.discordAppId
}

export function status(): DiscordStatus {
  const { linked, roleSync } = opened().data
  return { configured: clientId() !== '', linked, pending, roleSync }
}

/**
 * Passes the page on which the player confirms the link to `open`, and waits for the result in the
 * background.
 */
export async function link(open: (address: string) => unknown): Promise<DiscordLinkReply> {
  if (pending) return { started: false, reason: 'pending', ...pending }
  if (clientId() === '')
    throw new Error('This launcher isn’t connected to Discord yet, so nothing can be linked.')
  const account = accounts.active()
  const mc = account && { uuid: account.uuid, name: account.name }
  const startedAt = Date.now()
  const code = randomId(CODE_LENGTH)
  // Set before the first request, so that a second click can't start a second link.
  const started: PendingLink = { code, url: '', startedAt, expiresAt: startedAt + LINK_MS, isOpen: false }
  pending = started
  try {
    const body = { code, launcherId: telemetry.launcherId(), mc }
    const { url, expiresAt } = await service.beginLink(body)
    started.url = url
    // If this computer's clock is ahead, the link would expire before it began. The service reports the
    // expiry, too.
    started.expiresAt = Math.max(started.expiresAt, expiresAt)
  } catch (cause) {
    if (pending === started) pending = null
    log.warn(`The link could not begin: ${messageOf(cause)}`)
    throw new Error('The launcher’s service can’t be reached, so nothing can be linked. Try again later.', {
      cause,
    })
  }
  const isCancelled = () => pending !== started
  const { url, expiresAt } = started
  try {
    if (!isCancelled()) await open(url)
    started.isOpen = true
  } catch (error) {
    log.warn(`The player has to open the page elsewhere: ${messageOf(error)}`)
  }
  if (isCancelled()) return { started: false, reason: 'pending', ...started }
  listeners.emit({ type: 'link', status: 'started', url, code, expiresAt })
  pollLater(started, mc)
  return { started: true, url, code, expiresAt, isOpen: started.isOpen }
}

export function cancel(): DiscordStatus {
  if (pending) end(pending, 'cancelled')
  return status()
}

/** Forgets the account immediately, and tells the service when it can be reached. */
export function unlink(): DiscordStatus {
  const { linked } = opened().data
  if (!linked) return status()
  opened().patch({ linked: null })
  opened().flush()
  listeners.emit({ type: 'unlinked' })
  const body = { launcherId: telemetry.launcherId(), discordId: linked.id }
  service
    .endLink(body)
    .catch(error => log.warn(`The service could not be told that the link ended: ${messageOf(error)}`))
  return status()
}

/** Requests the roles that the player's badges earn. Never rejects. */
export async function syncRoles({ badges, streak }: RoleSyncInput): Promise<RoleSyncResult> {
  const { linked, roleSync } = opened().data
  const refused = (reason: 'not-linked' | 'role-sync-off' | 'not-a-member' | 'failed', detail: string) =>
    ({ ok: false, reason, detail, inviteUrl: null }) as const
  if (!linked) return refused('not-linked', 'No Discord account is linked.')
  if (!roleSync) return refused('role-sync-off', 'Role updates are switched off.')
  try {
    const body = {
      launcherId: telemetry.launcherId(),
      discordId: linked.id,
      badges: badges.slice(0, BADGES_SENT),
      streak: streak.current,
    }
    const reply = await service.syncRoles(body)
    // Another account may have been linked meanwhile.
    if (reply.ok && opened().data.linked?.id === linked.id)
      opened().patch({ linked: { roles: reply.roles, rolesSyncedAt: Date.now() } })
    return reply
  } catch (error) {
    log.warn(`The roles could not be brought up to date: ${messageOf(error)}`)
    return refused('failed', 'The launcher’s service can’t be reached. Try again later.')
  }
}

/** The badges and streak that the player has earned so far. */
export function earned(): RoleSyncInput {
  const badges = stats.badgeList().filter(({ unlockedAt }) => unlockedAt !== null)
  return { badges: badges.map(({ id }) => id), streak: stats.summary().streak }
}

function opened(): JsonStore<LinkFile> {
  if (!store) throw new Error('The Discord link is not open yet.')
  return store
}

function pollLater(link: PendingLink, mc: DiscordLink['mc']): void {
  timer = setTimeout(() => poll(link, mc), POLL_MS).unref()
}

async function poll(link: PendingLink, mc: DiscordLink['mc']): Promise<void> {
  if (pending !== link) return
  if (Date.now() > link.expiresAt) {
    end(link, 'expired')
    return
  }
  // A failed request is skipped: the next one may work.
  const reply = await service.linkStatus(link.code).catch(() => null)
  if (pending !== link) return
  const ended = ENDS.find(word => word === reply?.status)
  if (reply?.status === 'linked' && reply.user) {
    await complete(link, { ...reply.user, linkedAt: Date.now(), mc, roles: [], rolesSyncedAt: null })
  } else if (ended) end(link, ended)
  else pollLater(link, mc)
}

async function complete({ code }: PendingLink, user: DiscordLink): Promise<void> {
  pending = null
  opened().patch({ linked: user })
  opened().flush()
  log.info('A Discord account is linked')
  listeners.emit({ type: 'link', status: 'linked', user, code })
  telemetry.report('discord', { discordId: user.id, discordUsername: user.username })
  listeners.emit({ type: 'roles', ...(await syncRoles(earned())) })
}

function end({ code }: PendingLink, status: LinkStatus): void {
  clearTimeout(timer)
  pending = null
  if (status !== 'started' && status !== 'linked') listeners.emit({ type: 'link', status, code })
}
