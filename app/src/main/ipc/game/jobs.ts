/** Long work that a page starts. Each job tells its progress under its id and ends with one last event. */
import type { RuntimeInstallReply } from '../../../shared/records/java.js'
import type {
  DownloadEvent,
  JobCancelReply,
  VerifyReport,
  VerifySummary,
  VersionInstallRequest,
  VersionInstallResult,
} from '../../../shared/records/versions.js'
import { send } from '../../push.js'
import * as instances from '../../services/instances.js'
import * as java from '../../services/java.js'
import { install } from '../../services/minecraft/installer.js'
import { verify } from '../../services/minecraft/verifier.js'
import * as settings from '../../services/settings.js'
import { messageOf } from '../../util/errors.js'
import { logger } from '../../util/logger.js'
import { define } from '../registry.js'
import { namedOrSelected, pushInstances } from './instance-list.js'

/** All runtime installs share it. */
const RUNTIME_JOB = 'runtime'

const log = logger.scope('jobs')
/** The version install under way; one that was cancelled no longer counts, though it may still be ending. */
let installing: { jobId: string; controller: AbortController } | undefined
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
  const controller = new AbortController()
  const jobId = newJobId('install')
  const job = { jobId, controller }
  installing = job
  const tell = (event: DownloadEvent) =>
    send('event:download', { jobId, instanceId: instance.id, cancellable: true, ...event })

  try {
    const { performance, downloads } = settings.all()
    const options = {
      signal: controller.signal,
      concurrency: performance.maxConcurrentDownloads,
      verifyChecksums: downloads.verifyChecksums !== false,
      recheck: request.recheck === true,
      onProgress: tell,
    }
    const summary = await instances.workIn(instance.id, () => install(instance.id, version, options))
    pushInstances()
    if (summary.cancelled) {
      log.info(`${jobId} was cancelled`)
      tell({ phase: 'cancelled', label: `${version} was not installed` })
    }
    return { jobId, summary }
  } catch (error) {
    tell({ phase: 'error', label: `${version} could not be installed`, message: messageOf(error) })
    throw error
  } finally {
    if (installing === job) installing = undefined
  }
}

function cancel(jobId: string): JobCancelReply {
  if (installing?.jobId !== jobId) return { cancelled: false, reason: 'This install has ended already.' }
  installing.controller.abort()
  installing = undefined
  log.info(`${jobId} is being cancelled`)
  return { cancelled: true }
}

async function verifyVersion(id: string | undefined, wanted: string | undefined): Promise<VerifyReport> {
  const instance = namedOrSelected(id)
  const version = wanted || instance.version
  if (!version) throw new Error('No version is chosen yet, so there are no files to check.')
  if (verifying) throw new Error('Files are being checked already. Wait until that is done.')
  verifying = true
  const jobId = newJobId('verify')
  const tell = (event: DownloadEvent) => send('event:download', { jobId, instanceId: instance.id, ...event })

  try {
    const report = await verify(instance.id, version, { onProgress: tell })
    const { healthy, missing, corrupt } = report
    const label = healthy ? `All files of ${version} are in order` : `Files of ${version} need to be repaired`
    tell({ phase: 'done', label, summary: summaryOf(report) })
    const result = healthy ? 'in order' : `${missing.count} files missing, ${corrupt.count} damaged`
    log.info(`${version} of ${instance.name}: ${result}`)
    return report
  } catch (error) {
    const label = `The files of ${version} could not be checked`
    tell({ phase: 'error', label, message: messageOf(error) })
    throw error
  } finally {
    verifying = false
  }
}

function summaryOf({ checked, elapsedMs, healthy, missing, corrupt, natives }: VerifyReport): VerifySummary {
  const broken = missing.count + corrupt.count + natives.missing
  return { files: checked, elapsedMs, failed: [], checked: true, healthy, broken }
}

async function installRuntime(major: number): Promise<RuntimeInstallReply> {
  const tell = (event: DownloadEvent) => send('event:download', { jobId: RUNTIME_JOB, ...event })
  try {
    const runtime = await java.installRuntime(major, java.asDownload(tell))
    const found = await java.probe(runtime.path)
    tell({ phase: 'done', label: `Java ${major} is installed` })
    return { java: found ?? runtime }
  } catch (error) {
    tell({ phase: 'error', label: `Java ${major} could not be installed`, message: messageOf(error) })
    throw error
  }
}

function newJobId(kind: 'install' | 'verify'): string {
  return `${kind}_${Date.now().toString(36)}`
}
