/** Installs, checks and runtime downloads, as jobs that the page follows. */
import type { RuntimeInstallReply } from '../../../shared/records/java.js'
import type {
  JobCancelReply,
  VerifyReport,
  VerifySummary,
  VersionInstallRequest,
  VersionInstallResult,
} from '../../../shared/records/versions.js'
import * as instances from '../../services/instances.js'
import * as java from '../../services/java.js'
import { install } from '../../services/minecraft/installer.js'
import { verify } from '../../services/minecraft/verifier.js'
import * as settings from '../../services/settings.js'
import { logger } from '../../util/logger.js'
import { cancelJob, newJobId, runJob } from '../jobs.js'
import { define } from '../registry.js'
import { namedOrSelected } from './instance-list.js'

/** All runtime installs share it. */
const RUNTIME_JOB = 'runtime'

const log = logger.scope('jobs')
/** The version install under way; one that was cancelled no longer counts, though it may still be ending. */
let installing: string | undefined
let verifying = false

define('versions:install', ({ payload }) => installVersion(payload))
define('versions:cancel', ({ jobId }) => cancel(jobId))
define('versions:verify', ({ id, version }) => verifyVersion(id, version))
define('java:installRuntime', ({ major }) => installRuntime(major))

async function installVersion(request: VersionInstallRequest): Promise<VersionInstallResult> {
  const instance = namedOrSelected(request.instanceId)
  const version = request.version ?? instance.version
  if (!version) throw new Error('No version is chosen yet. Choose one to install.')
  if (installing) throw new Error('A version is being installed already. Wait for it, or cancel it.')
  const jobId = newJobId('install')
  installing = jobId
  const labels = {
    done: `${version} is installed`,
    cancelled: `${version} was not installed`,
    error: `${version} could not be installed`,
  }
  try {
    const summary = await runJob(
      { id: jobId, instanceId: instance.id, cancellable: true, labels },
      async ({ signal, tell }) => {
        const { performance, downloads } = settings.all()
        const result = await instances.workIn(instance.id, () =>
          install(instance.id, version, {
            signal,
            concurrency: performance.maxConcurrentDownloads,
            verifyChecksums: downloads.verifyChecksums !== false,
            recheck: request.recheck === true,
            onProgress: tell,
          }),
        )
        if (result.cancelled) tell({ phase: 'cancelled', label: labels.cancelled })
        return result
      },
    )
    return { jobId, summary }
  } finally {
    if (installing === jobId) installing = undefined
  }
}

function cancel(jobId: string): JobCancelReply {
  const reply = cancelJob(jobId)
  if (reply.cancelled && installing === jobId) installing = undefined
  return reply
}

async function verifyVersion(id: string | undefined, wanted: string | undefined): Promise<VerifyReport> {
  const instance = namedOrSelected(id)
  const version = wanted || instance.version
  if (!version) throw new Error('No version is chosen yet, so there are no files to check.')
  if (verifying) throw new Error('Files are being checked already. Wait until that is done.')
  verifying = true
  const failed = `The files of ${version} could not be checked`
  const labels = { done: `All files of ${version} are in order`, cancelled: failed, error: failed }
  try {
    return await runJob({ id: newJobId('verify'), instanceId: instance.id, labels }, async ({ tell }) => {
      const report = await verify(instance.id, version, { onProgress: tell })
      const { healthy, missing, corrupt } = report
      const label = healthy ? labels.done : `Files of ${version} need to be repaired`
      tell({ phase: 'done', label, summary: summaryOf(report) })
      const result = healthy ? 'in order' : `${missing.count} files missing, ${corrupt.count} damaged`
      log.info(`${version} of ${instance.name}: ${result}`)
      return report
    })
  } finally {
    verifying = false
  }
}

function summaryOf({ checked, elapsedMs, healthy, missing, corrupt, natives }: VerifyReport): VerifySummary {
  const broken = missing.count + corrupt.count + natives.missing
  return { files: checked, elapsedMs, failed: [], checked: true, healthy, broken }
}

function installRuntime(major: number): Promise<RuntimeInstallReply> {
  const failed = `Java ${major} could not be installed`
  const labels = { done: `Java ${major} is installed`, cancelled: failed, error: failed }
  return runJob({ id: RUNTIME_JOB, labels }, async ({ tell }) => {
    const runtime = await java.installRuntime(major, java.asDownload(tell))
    return { java: (await java.probe(runtime.path)) ?? runtime }
  })
}
