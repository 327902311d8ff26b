/** What the launcher's own service says: whether it is well, what is new, and which versions it serves. */
import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { API, APP } from '../../../shared/constants.js'
import type {
  Announcement,
  AnnouncementsReply,
  ServiceHealth,
  VersionPolicy,
} from '../../../shared/records/telemetry.js'
import { messageOf } from '../../util/errors.js'
import { writeWhole } from '../../util/files.js'
import { requestJson } from '../../util/http/index.js'
import { fieldsOf, listOf, numberOf, readJson, textOf } from '../../util/json.js'
import { logger } from '../../util/logger.js'
import { paths } from '../paths.js'
import { serviceAddress } from './service-address.js'

interface Kept {
  fetchedAt: number
  content: unknown
}

interface Source {
  route: string
  /** In the cache folder. */
  file: string
  /** How long an answer counts as new. */
  freshMs: number
}

const ANNOUNCEMENTS: Source = {
  route: API.routes.announcements,
  file: 'announcements.json',
  freshMs: 10 * 60_000,
}
const POLICY: Source = { route: API.routes.versionPolicy, file: 'version-policy.json', freshMs: 30 * 60_000 }
const NEWS_MS = 5000
const HEALTH_MS = 3000

const log = logger.scope('telemetry')

/** Never fails. */
export async function health(): Promise<ServiceHealth> {
  const started = performance.now()
  try {
    const reply = await requestJson(serviceAddress(API.routes.health), { timeout: HEALTH_MS, retries: 0 })
    const latencyMs = Math.round(performance.now() - started)
    return { ...fieldsOf(reply), ok: true, reachable: true, at: Date.now(), latencyMs, error: null }
  } catch (error) {
    return { ok: false, reachable: false, at: Date.now(), latencyMs: null, error: messageOf(error) }
  }
}

/** Never fails: without an answer there is an older copy, or an empty list. */
export async function announcements(force = false): Promise<AnnouncementsReply> {
  const { kept, cached, error } = await consult(ANNOUNCEMENTS, force)
  if (!kept) return { announcements: [], fetchedAt: 0, offline: true, ...(error && { error }) }
  return {
    announcements: listOf(fieldsOf(kept.content)?.announcements ?? kept.content, readAnnouncement) ?? [],
    fetchedAt: kept.fetchedAt,
    cached,
    ...(error && { stale: true, error }),
  }
}

/** Never fails: without an answer this version is the latest. */
export async function versionPolicy(force = false): Promise<VersionPolicy> {
  const { kept } = await consult(POLICY, force)
  const policy = fieldsOf(kept?.content)
  return {
    latest: textOf(policy?.latest) ?? APP.version,
    minimum: textOf(policy?.minimum) ?? APP.version,
    force: policy?.force === true,
    message: textOf(policy?.message) ?? null,
  }
}

async function consult(
  source: Source,
  force: boolean,
): Promise<{ kept?: Kept; cached: boolean; error?: string }> {
  const file = join(paths.cache, source.file)
  const kept = readKept(await readJson(file))
  const age = kept ? Date.now() - kept.fetchedAt : Number.POSITIVE_INFINITY
  if (kept && !force && age >= 0 && age < source.freshMs) return { kept, cached: true }
  try {
    const content = await requestJson(serviceAddress(source.route), { timeout: NEWS_MS, retries: 1 })
    const fresh = { fetchedAt: Date.now(), content }
    await keep(file, fresh)
    return { kept: fresh, cached: false }
  } catch (error) {
    return { ...(kept && { kept }), cached: kept !== undefined, error: messageOf(error) }
  }
}

async function keep(file: string, content: Kept): Promise<void> {
  try {
    // Gone for a moment while the player clears the cache.
    await mkdir(paths.cache, { recursive: true })
    await writeWhole(file, JSON.stringify(content))
  } catch (error) {
    log.warn(`An answer of the launcher's service can't be kept: ${messageOf(error)}`)
  }
}

function readKept(value: unknown): Kept | undefined {
  const fields = fieldsOf(value)
  const fetchedAt = numberOf(fields?.fetchedAt)
  return fields && fetchedAt !== undefined ? { fetchedAt, content: fields.content } : undefined
}

function readAnnouncement(value: unknown): Announcement | undefined {
  const fields = fieldsOf(value)
  const title = textOf(fields?.title)
  if (!fields || !title) return undefined
  return {
    id: textOf(fields.id) ?? title,
    at: numberOf(fields.at) ?? 0,
    title,
    message: textOf(fields.message) ?? '',
    link: textOf(fields.link) ?? null,
    kind: textOf(fields.kind) ?? null,
  }
}
