/**
 * The network's own service: every address that the launcher asks there, what it sends, how long it waits and what
 * it reads in the answer. `docs/service.md` explains the same to the people who run the service.
 */
import { API } from '../../../shared/constants.js'
import type { ReleaseManifest } from '../../../shared/records/server-mods.js'
import type { ServerSearchResult } from '../../../shared/records/servers.js'
import type { ReportKind, ReportPayload } from '../../../shared/records/telemetry.js'
import { HttpError, postJson, request, requestJson } from '../../util/http/index.js'
import { fieldsOf, listOf, numberOf, parseJson, textOf } from '../../util/json.js'
import * as settings from '../settings.js'
import { readManifest, readServers } from './replies.js'

/** A Discord account as the service knows it. */
export interface DiscordUser {
  id: string
  username: string
  discriminator: string | null
  avatar: string | null
}

export type RoleReply =
  | { ok: true; granted: string[]; revoked: string[]; roles: string[] }
  | { ok: false; reason: 'not-a-member' | 'failed'; detail: string | null; inviteUrl: string | null }

/** Routes that aren't in `API.routes`. */
const ROUTES = {
  assistant: '/ai',
  link: '/discord/link',
  unlink: '/discord/unlink',
  roles: '/discord/roles',
}

/** Milliseconds for each attempt, and the number of further attempts. */
const LIMITS = {
  report: { timeout: 8000, retries: 0 },
  health: { timeout: 3000, retries: 0 },
  news: { timeout: 5000, retries: 1 },
  admin: { timeout: 4000, retries: 0 },
  release: { timeout: 8000, retries: 1 },
  serverMods: { timeout: 5000, retries: 1 },
  search: { timeout: 4000, retries: 0 },
  discord: { timeout: 8000, retries: 1 },
  discordPoll: { timeout: 8000, retries: 0 },
}

export function serviceAddress(route: string): string {
  return settings.apiBase().replace(/\/+$/, '') + route
}

/** Used unless another chat service is set. */
export function assistantAddress(): string {
  return serviceAddress(ROUTES.assistant)
}

export async function sendReport(
  kind: ReportKind,
  payload: ReportPayload,
): Promise<{ installCount: number | undefined; country: string | undefined }> {
  const reply = await request(serviceAddress(API.routes[kind]), {
    ...LIMITS.report,
    method: 'POST',
    body: payload,
  })
  const told = fieldsOf(parseJson(await reply.text()))
  return { installCount: numberOf(told?.installCount), country: textOf(told?.country) }
}

export async function health(): Promise<Record<string, unknown>> {
  return fieldsOf(await requestJson(serviceAddress(API.routes.health), LIMITS.health)) ?? {}
}

/** The reply as it was sent, so that it can be saved. `readAnnouncements` and `readPolicy` read it. */
export function news(route: 'announcements' | 'versionPolicy'): Promise<unknown> {
  return requestJson(serviceAddress(API.routes[route]), LIMITS.news)
}

export async function isAdmin(body: {
  launcherId: string
  version: string
  platform: string
}): Promise<{ admin: boolean; reason: string | undefined }> {
  const reply = fieldsOf(await postJson(serviceAddress(API.routes.entitlements), body, LIMITS.admin))
  return { admin: reply?.admin === true, reason: textOf(reply?.reason) || undefined }
}

/** The description of the newest release as text, with its signature. Null if nothing has been published. */
export async function newestRelease(
  channel: string,
  platform: string,
): Promise<{ address: string; release: string; signature: string } | null> {
  const address = serviceAddress(`${API.routes.releases}/${channel}/${platform}.json`)
  try {
    const fields = fieldsOf(await requestJson(address, LIMITS.release))
    return { address, release: textOf(fields?.release) ?? '', signature: textOf(fields?.signature) ?? '' }
  } catch (error) {
    if (error instanceof HttpError && error.status === 404) return null
    throw error
  }
}

/** Set `isAway` if the service didn't answer the last time: then it gets only one attempt. */
export async function serverMods(
  { mc, loader }: { mc?: string | null; loader?: string | null },
  isAway: boolean,
): Promise<ReleaseManifest> {
  const query = new URLSearchParams({ mc: mc ?? '', loader: loader ?? '' })
  const limits = isAway ? { ...LIMITS.serverMods, retries: 0 } : LIMITS.serverMods
  const manifest = readManifest(
    await requestJson(serviceAddress(`${API.routes.serverMods}?${query}`), limits),
  )
  if (!manifest) throw new Error('The service sent no list of releases.')
  return manifest
}

/** Undefined if the reply can't be read. */
export async function searchServers(text: string): Promise<ServerSearchResult | undefined> {
  const address = `${serviceAddress(API.routes.serverSearch)}?q=${encodeURIComponent(text)}`
  return readServers(await requestJson(address, LIMITS.search))
}

/** Starts to link a Discord account under this code. The player confirms it on the page at `url`. */
export async function beginLink(body: {
  code: string
  launcherId: string
  mc: { uuid: string; name: string } | null
}): Promise<{ url: string; expiresAt: number }> {
  const reply = fieldsOf(await postJson(serviceAddress(ROUTES.link), body, LIMITS.discord))
  const url = textOf(reply?.url)
  if (!url) throw new Error('The service gave no address.')
  return { url, expiresAt: numberOf(reply?.expiresAt) ?? 0 }
}

export async function linkStatus(code: string): Promise<{ status: unknown; user: DiscordUser | null }> {
  const address = `${serviceAddress(ROUTES.link)}/${encodeURIComponent(code)}`
  const reply = fieldsOf(await requestJson(address, LIMITS.discordPoll))
  const user = fieldsOf(reply?.user)
  const id = textOf(user?.id)
  return {
    status: reply?.status,
    user: id
      ? {
          id,
          username: textOf(user?.username) ?? id,
          discriminator: textOf(user?.discriminator) ?? null,
          avatar: textOf(user?.avatar) ?? null,
        }
      : null,
  }
}

export async function endLink(body: { launcherId: string; discordId: string }): Promise<void> {
  await postJson(serviceAddress(ROUTES.unlink), body, LIMITS.discord)
}

export async function syncRoles(body: {
  launcherId: string
  discordId: string
  badges: readonly string[]
  streak: number
}): Promise<RoleReply> {
  const reply = fieldsOf(await postJson(serviceAddress(ROUTES.roles), body, LIMITS.discord))
  if (!reply || reply.ok === false) {
    return {
      ok: false,
      reason: reply?.reason === 'not-a-member' ? 'not-a-member' : 'failed',
      detail: textOf(reply?.detail) ?? null,
      inviteUrl: textOf(reply?.inviteUrl) ?? null,
    }
  }
  const names = (value: unknown) => listOf(value, textOf) ?? []
  return { ok: true, granted: names(reply.granted), revoked: names(reply.revoked), roles: names(reply.roles) }
}
