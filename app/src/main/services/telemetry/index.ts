/** Sends reports to the launcher's own service, as far as the player allows. */
import type {
  ReportKind,
  ReportPayload,
  ReportResult,
  ServiceHealth,
  TelemetryContext,
} from '../../../shared/records/telemetry.js'
import { messageOf } from '../../util/errors.js'
import { Listeners } from '../../util/listeners.js'
import { logger } from '../../util/logger.js'
import * as service from '../network-service/index.js'
import * as settings from '../settings.js'
import { launcherId } from './installation.js'
import * as news from './news.js'
import * as reports from './reports.js'

export { launcherId, regenerateId } from './installation.js'
export { announcements, versionPolicy } from './news.js'
export { identityFields } from './reports.js'

interface Waiting {
  kind: ReportKind
  payload: ReportPayload
  attempts: number
}

const QUEUE_LENGTH = 200
const ATTEMPTS = 3
const TRY_AGAIN_MS = 60_000

const log = logger.scope('telemetry')
const listeners = new Listeners<void>('telemetry')
const queue: Waiting[] = []
const known: reports.KnownByService = { installCount: null, country: null }
let lastHealth: ServiceHealth | null = null
let sending: Promise<{ drained: boolean; pending: number }> | undefined
let nextTry: NodeJS.Timeout | undefined

/** Subscribes to changes of what `context` returns. */
export const on = listeners.add

/** Queues a report, which is sent in the background. A refusal is returned, not thrown. */
export function report(kind: ReportKind, data: object = {}): ReportResult {
  const payload = buildPayload(kind, data)
  const reason = refusal(kind, payload)
  if (reason) return { sent: false, reason, payload }
  if (queue.length >= QUEUE_LENGTH) queue.shift()
  queue.push({ kind, payload, attempts: 0 })
  listeners.emit()
  void flush()
  return { queued: true, payload }
}

export function buildPayload(kind: ReportKind, data: object = {}): ReportPayload {
  return reports.buildPayload(kind, { ...data }, known)
}

/** Sends the queued reports in order. After a failure, the rest waits for a minute. Never rejects. */
export function flush(): Promise<{ drained: boolean; pending: number }> {
  sending ??= sendAll().finally(() => {
    sending = undefined
    listeners.emit()
  })
  return sending
}

export function context(): TelemetryContext {
  return {
    ...known,
    lastHealth,
    launcherId: launcherId(),
    baseUrl: settings.apiBase(),
    enabled: isEnabled(),
    pending: queue.length,
  }
}

export async function health(): Promise<ServiceHealth> {
  const latest = await news.health()
  lastHealth = latest
  listeners.emit()
  return latest
}

/** The setting that prevents reports of this kind, as a sentence; undefined if they are sent. */
export function objection(kind: ReportKind): string | undefined {
  if (!isEnabled()) return 'Reports are switched off.'
  if (kind === 'crash' && !settings.all().privacy.crashReports) return 'Crash reports are switched off.'
  return undefined
}

function isEnabled(): boolean {
  const { privacy, developer } = settings.all()
  return privacy.telemetry !== 'off' && !developer.mockApi
}

function refusal(kind: ReportKind, payload: ReportPayload): string | undefined {
  if (reports.looksLikeCredential(payload)) {
    log.warn(`A report of the kind ${kind} held something like a password and was not sent`)
    return 'The report seems to hold a password or key, so it is not sent.'
  }
  return objection(kind)
}

async function sendAll(): Promise<{ drained: boolean; pending: number }> {
  for (let next = queue[0]; next; next = queue[0]) {
    // Reports may have been switched off while this one was in the queue.
    const sent = refusal(next.kind, next.payload) !== undefined || (await send(next))
    if (!sent && next.attempts < ATTEMPTS) {
      clearTimeout(nextTry)
      nextTry = setTimeout(() => void flush(), TRY_AGAIN_MS).unref()
      return { drained: false, pending: queue.length }
    }
    // If the queue was full, this report may have been dropped meanwhile.
    if (queue[0] === next) queue.shift()
  }
  return { drained: true, pending: 0 }
}

async function send(report: Waiting): Promise<boolean> {
  report.attempts += 1
  try {
    const told = await service.sendReport(report.kind, reports.asAllowedNow(report.payload))
    known.installCount = told.installCount ?? known.installCount
    known.country = told.country ?? known.country
    return true
  } catch (error) {
    log.debug(`A report of the kind ${report.kind} could not be sent: ${messageOf(error)}`)
    return false
  }
}
