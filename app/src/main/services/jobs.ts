/**
 * Runs long tasks that the pages follow: progress under one id, a way to cancel, and exactly one final
 * event, whatever happens.
 */
import { FAILURES } from '../../shared/failures.js'
import type { DownloadEvent, JobCancelReply, JobPhase } from '../../shared/records/versions.js'
import { codeOf, messageOf } from '../util/errors.js'
import { Listeners } from '../util/listeners.js'
import { logger } from '../util/logger.js'

export interface JobPlan {
  id: string
  instanceId?: string
  type?: DownloadEvent['type']
  /** Set if the page can cancel the job. */
  cancellable?: true
  /** Labels for the final event, unless the work sends its own. */
  labels: Record<'done' | 'cancelled' | 'error', string>
}

export interface Job {
  signal: AbortSignal
  tell(event: DownloadEvent): void
}

const LAST_PHASES: readonly JobPhase[] = ['done', 'cancelled', 'error']

const log = logger.scope('jobs')
/** Jobs that can be cancelled. */
const running = new Map<string, AbortController>()
const listeners = new Listeners<DownloadEvent>('jobs')

/** Subscribes to the events of all jobs. */
export const on = listeners.add

export function newJobId(kind: 'install' | 'verify'): string {
  return `${kind}_${Date.now().toString(36)}`
}

export async function runJob<T>(plan: JobPlan, work: (job: Job) => Promise<T>): Promise<T> {
  const { id, labels, ...constant } = plan
  const controller = new AbortController()
  let ended = false
  const tell = (event: DownloadEvent) => {
    // Late events from a part of the work must not bring back a finished job.
    if (ended) return
    ended = LAST_PHASES.includes(event.phase)
    listeners.emit({ jobId: id, ...constant, ...event })
  }
  if (plan.cancellable) running.set(id, controller)
  try {
    const result = await work({ signal: controller.signal, tell })
    tell({ phase: 'done', label: labels.done })
    return result
  } catch (error) {
    if (codeOf(error) === FAILURES.cancelled) tell({ phase: 'cancelled', label: labels.cancelled })
    else tell({ phase: 'error', label: labels.error, message: messageOf(error) })
    throw error
  } finally {
    if (running.get(id) === controller) running.delete(id)
  }
}

/** The job may still be stopping when this returns. */
export function cancelJob(id: string): JobCancelReply {
  const controller = running.get(id)
  if (!controller || controller.signal.aborted) {
    return { cancelled: false, reason: 'This install has ended already.' }
  }
  controller.abort()
  log.info(`${id} is being cancelled`)
  return { cancelled: true }
}
