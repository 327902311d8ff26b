/** Describes an install, a check or a runtime download to the player. */
import type { DownloadEvent, JobPhase } from '../../../shared/records/versions.js'
import { versionName } from '../../../shared/version-name.js'
import { clamp, formatBytes, formatCount, formatDuration, formatNumber, percent } from '../core/format.js'

const TITLES: Readonly<Partial<Record<string, string>>> = {
  plan: 'Planning the install',
  start: 'Starting',
  prepare: 'Preparing',
  download: 'Downloading game files',
  java: 'Downloading Java',
  natives: 'Unpacking native libraries',
  'assets-index': 'Adding sounds and languages',
  verify: 'Checking game files',
  profile: 'Finishing',
  done: 'Finished',
  error: 'That didn’t work',
  cancelled: 'Cancelled',
} satisfies Partial<Record<JobPhase, string>>
const FALLBACK_TITLE = 'Working on it'
/** The label of downloads that have no name of their own. */
const GENERIC_LABEL = 'Downloading files'

/** Makes the bar visible from the start. */
const SLIVER = 0.02
/** When all declared bytes have arrived, the last file may still be on its way. */
const ALMOST = 0.99

const SECOND = 1000 // ms
const DOWNLOADING: readonly string[] = ['download', 'java']
const ONLINE: readonly string[] = [...DOWNLOADING, 'plan', 'start', 'loader']
/** In these phases, the records still hold the bytes of the previous download. */
const AFTER_DOWNLOAD: readonly string[] = ['natives', 'assets-index', 'profile']
const ENDED: readonly string[] = ['done', 'error', 'cancelled']

/** True if an install lacks files, or a check has found problems. */
export function leavesTrouble({ summary }: DownloadEvent): boolean {
  return summary !== undefined && ('checked' in summary ? !summary.healthy : summary.failed.length > 0)
}

export function hasEnded({ phase }: DownloadEvent): boolean {
  return ENDED.includes(phase)
}

export function jobPhaseLabel({ phase, label, summary }: DownloadEvent): string {
  // An install's final event has no label, so the previous one would stay on screen.
  if (phase === 'done' && summary && 'version' in summary) {
    return `${versionName(summary.version)} ${summary.failed.length > 0 ? 'isn’t complete' : 'is installed'}`
  }
  return label && label !== GENERIC_LABEL ? label : (TITLES[phase] ?? FALLBACK_TITLE)
}

/** Numbers of finished files and of all files. */
export function jobCounts({ files, completed, total }: DownloadEvent): { done: number; total: number } {
  const counts = typeof files === 'object' ? files : null
  return {
    done: finite(counts?.completed ?? completed),
    total: finite(counts?.total ?? total),
  }
}

/** The share that is done, from 0 to 1. */
export function jobFraction(job: DownloadEvent): number {
  const { done, total } = jobCounts(job)
  switch (job.phase) {
    case 'download': {
      const bytes = bytesOf(job)
      const share = bytes.total > 0 ? percent(bytes.received, bytes.total) : percent(done, total)
      return job.queueComplete === true ? share : Math.min(share, ALMOST)
    }
    case 'java':
      if (total > 0) return percent(done, total)
      return Number.isFinite(job.percent) ? clamp(Number(job.percent) / 100, 0, 1) : SLIVER
    case 'verify':
      return percent(done, total)
    case 'plan':
    case 'start':
    case 'prepare':
    case 'loader':
      return SLIVER
    default:
      return 1
  }
}

export function jobDetail(job: DownloadEvent & { waits?: boolean }): string {
  if (job.phase === 'done' && job.summary) return summaryText(job.summary)
  const { phase, file, speed = 0, etaMs, message, waits } = job
  const bytes = bytesOf(job)
  const counts = jobCounts(job)
  // Before the first bytes arrive, the time left is unknown.
  const downloading = DOWNLOADING.includes(phase) && speed > 0
  return joined(
    [
      waits && (ONLINE.includes(phase) ? 'Waiting for the server to answer' : 'Still working'),
      bytes.received > 0 &&
        !AFTER_DOWNLOAD.includes(phase) &&
        formatBytes(bytes.received) + (bytes.total > 0 ? ` of ${formatBytes(bytes.total)}` : ''),
      counts.total > 0 && `${formatNumber(counts.done)} of ${formatNumber(counts.total)} files`,
      !hasEnded(job) && file?.split(/[\\/]/).at(-1),
      !waits && downloading && `${formatBytes(speed)}/s`,
      !waits && downloading && Number(etaMs) >= SECOND && `${formatDuration(Number(etaMs))} left`,
      message,
    ],
    hasEnded(job) ? '' : 'Working…',
  )
}

function summaryText(summary: NonNullable<DownloadEvent['summary']>): string {
  const files = formatNumber(summary.files)
  if ('checked' in summary) {
    if (summary.healthy) return `${files} files, all fine`
    return `${files} files checked, ${formatCount(summary.broken, 'problem')} found`
  }
  const { elapsedMs, failed, fetched, reused } = summary
  return joined(
    [
      summary.files > 0 && `${files} files`,
      elapsedMs >= SECOND && `took ${formatDuration(elapsedMs)}`,
      failed.length > 0 && `${formatNumber(failed.length)} couldn’t be downloaded`,
      // If no files were reused, all of them were downloaded.
      fetched > 0 && reused > 0 && `${formatNumber(fetched)} downloaded`,
    ],
    'Nothing new to download',
  )
}

function joined(parts: readonly (string | false | undefined)[], otherwise: string): string {
  return parts.filter(Boolean).join(' · ') || otherwise
}

function bytesOf({ bytes }: DownloadEvent): { received: number; total: number } {
  const counts = typeof bytes === 'object' ? bytes : null
  return { received: finite(counts?.received), total: finite(counts?.total) }
}

function finite(value: unknown): number {
  const number = Number(value)
  return Number.isFinite(number) ? number : 0
}
