/**
 * Running installs, at most one per instance. A second request for the same files joins the running
 * install. The player can cancel it no matter what started it: the version picker, a repair or a launch.
 */
import type { InstallResult, VersionInstallResult } from '../../../../shared/records/versions.js'
import { versionName } from '../../../../shared/version-name.js'
import * as instances from '../../instances.js'
import { cancelJob, newJobId, runJob } from '../../jobs.js'
import { untilUnmetered } from '../../network.js'
import * as settings from '../../settings.js'
import { install } from './installer.js'

export interface InstallRequest {
  /** The versions that this one is based on. */
  chain?: readonly string[]
  /** Checks existing files, and replaces damaged ones. */
  recheck?: boolean
  /** Set if a launch waits for this install. The pages then show it only if it takes time. */
  forLaunch?: boolean
}

interface Install {
  readonly jobId: string
  readonly versionId: string
  readonly request: InstallRequest
  signal?: AbortSignal
  result?: Promise<InstallResult>
}

const running = new Map<string, Install>()

/** An instance has only one version, so a new install cancels one for another version. */
export async function installVersion(
  instanceId: string,
  versionId: string,
  request: InstallRequest = {},
): Promise<VersionInstallResult> {
  for (let other = running.get(instanceId); other; other = running.get(instanceId)) {
    const { jobId } = other
    const hasAll = brings(other, versionId)
    if (other.signal?.aborted || !(hasAll || request.chain?.includes(other.versionId))) {
      cancelJob(jobId)
      await other.result?.catch(() => undefined)
      continue
    }
    const summary = await other.result
    const isEnough = hasAll && (other.request.recheck || !request.recheck)
    if (summary && (summary.cancelled || isEnough)) return { jobId, summary }
  }
  const current: Install = { jobId: newJobId('install'), versionId, request }
  running.set(instanceId, current)
  current.result = run(instanceId, current).finally(() => running.delete(instanceId))
  return { jobId: current.jobId, summary: await current.result }
}

/** The result of a running install that includes this version, if there is one. */
export function runningInstall(instanceId: string, versionId: string): Promise<InstallResult> | undefined {
  const current = running.get(instanceId)
  return current && !current.signal?.aborted && brings(current, versionId) ? current.result : undefined
}

function brings({ versionId, request }: Install, wanted: string): boolean {
  return versionId === wanted || request.chain?.includes(wanted) === true
}

function run(instanceId: string, current: Install): Promise<InstallResult> {
  const { jobId, versionId, request } = current
  const name = versionName(versionId)
  const labels = {
    done: `${name} is installed`,
    cancelled: `${name} was not installed`,
    error: `${name} could not be installed`,
  }
  const type = request.forLaunch && ({ type: 'versionInstall' } as const)
  return runJob({ id: jobId, instanceId, cancellable: true, labels, ...type }, async ({ signal, tell }) => {
    current.signal = signal
    const { performance, downloads } = settings.all()
    const result = await instances.workIn(instanceId, () =>
      install(instanceId, versionId, {
        signal,
        concurrency: performance.maxConcurrentDownloads,
        verifyChecksums: downloads.verifyChecksums !== false,
        retries: downloads.retries,
        untilAllowed: untilUnmetered,
        recheck: request.recheck === true,
        onProgress: tell,
      }),
    )
    if (result.cancelled) tell({ phase: 'cancelled', label: labels.cancelled })
    return result
  })
}
