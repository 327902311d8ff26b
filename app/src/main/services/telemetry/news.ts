/**
 * What the launcher's own service publishes: its health, its announcements, and which versions it supports.
 */
import { join } from 'node:path'
import type { AnnouncementsReply, ServiceHealth, VersionPolicy } from '../../../shared/records/telemetry.js'
import { messageOf } from '../../util/errors.js'
import { writeWhole } from '../../util/files.js'
import { fieldsOf, numberOf, readJson } from '../../util/json.js'
import { logger } from '../../util/logger.js'
import * as service from '../network-service/index.js'
import { readAnnouncements, readPolicy } from '../network-service/replies.js'
import { paths } from '../paths.js'

interface Kept {
  fetchedAt: number
  content: unknown
}

interface Source {
  route: 'announcements' | 'versionPolicy'
  /** File name in the cache folder. */
  file: string
  /** How long a reply is used before the service is asked again. */
  freshMs: number
}

const ANNOUNCEMENTS: Source = {
  route: 'announcements',
  file: 'announcements.json',
  freshMs: 10 * 60_000,
}
const POLICY: Source = { route: 'versionPolicy', file: 'version-policy.json', freshMs: 30 * 60_000 }

const log = logger.scope('telemetry')

/** Never rejects. */
export async function health(): Promise<ServiceHealth> {
  const started = performance.now()
  try {
    const reply = await service.health()
    const latencyMs = Math.round(performance.now() - started)
    return { ...reply, ok: true, reachable: true, at: Date.now(), latencyMs, error: null }
  } catch (error) {
    return { ok: false, reachable: false, at: Date.now(), latencyMs: null, error: messageOf(error) }
  }
}

/** Never rejects: without a reply, an older copy or an empty list is returned. */
export async function announcements(force = false): Promise<AnnouncementsReply> {
  const { kept, cached, error } = await consult(ANNOUNCEMENTS, force)
  if (!kept) return { announcements: [], fetchedAt: 0, offline: true, ...(error && { error }) }
  return {
    announcements: readAnnouncements(kept.content),
    fetchedAt: kept.fetchedAt,
    cached,
    ...(error && { stale: true, error }),
  }
}

/** Never rejects: without a reply, an older copy is returned, or this version as the latest. */
export async function versionPolicy(force = false): Promise<VersionPolicy> {
  const { kept, error } = await consult(POLICY, force)
  return { ...readPolicy(kept?.content), ...(error && { error }) }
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
    const content = await service.news(source.route)
    const fresh = { fetchedAt: Date.now(), content }
    await keep(file, fresh)
    return { kept: fresh, cached: false }
  } catch (error) {
    return { ...(kept && { kept }), cached: kept !== undefined, error: messageOf(error) }
  }
}

async function keep(file: string, content: Kept): Promise<void> {
  try {
    await writeWhole(file, JSON.stringify(content))
  } catch (error) {
    log.warn(`A reply of the launcher's service could not be saved: ${messageOf(error)}`)
  }
}

function readKept(value: unknown): Kept | undefined {
  const fields = fieldsOf(value)
  const fetchedAt = numberOf(fields?.fetchedAt)
  return fields && fetchedAt !== undefined ? { fetchedAt, content: fields.content } : undefined
}
