/** Installs, file checks and Java downloads, as jobs that the page can follow. */
import { FAILURES } from '../../../shared/failures.js'
import type { RuntimeInstallReply } from '../../../shared/records/java.js'
import type {
  VerifyReport,
  VerifySummary,
  VersionInstallRequest,
  VersionInstallResult,
} from '../../../shared/records/versions.js'
import { versionName } from '../../../shared/version-name.js'
import * as instances from '../../services/instances.js'
import * as java from '../../services/java/index.js'
import { cancelJob, newJobId, runJob } from '../../services/jobs.js'
import { presentVersion } from '../../services/minecraft/install/fabric.js'
import { CLOSE_IT } from '../../services/minecraft/install/installer.js'
import * as installs from '../../services/minecraft/install/installs.js'
import { verify } from '../../services/minecraft/install/verifier.js'
import * as launch from '../../services/minecraft/launch/launch.js'
import { CodedError } from '../../util/errors.js'
import { logger } from '../../util/logger.js'
import { define } from '../registry.js'
import { namedOrSelected } from './instance-list.js'

const log = logger.scope('jobs')
/**
 * Shared by all instances: while one is being checked, a check of another is refused, too.
 */
let verifying = false

define('versions:install', ({ payload }) => installVersion(payload))
define('versions:cancel', ({ jobId }) => cancelJob(jobId))
define('versions:verify', ({ id, version }) => verifyVersion(id, version))
define('java:installRuntime', ({ major }) => installRuntime(major))

/**
 * Settles which instance and version are meant, refuses if the game is in the way, and leaves the
 * work to the installs service.
 */
async function installVersion(request: VersionInstallRequest): Promise<VersionInstallResult> {
  const instance = namedOrSelected(request.instanceId)
  // An empty name doesn't fall back to the present version here and is refused below, whereas
  // verifyVersion treats it as not given.
  const version = request.version ?? presentVersion(instance)
  if (!version) throw new CodedError(FAILURES.version, 'No version is chosen yet. Choose one first.')
  // An install would delete the native libraries that the running game still needs.
  if (instances.isPlaying(instance.id)) throw new Error(`Its game is running. ${CLOSE_IT}`)
  const game = launch.status()
  // This refusal concerns a recheck of the same instance. An ordinary install may go on while the
  // game is being prepared, and so may a recheck of another instance.
  if (request.recheck && !game.running && game.state === 'preparing' && game.instanceId === instance.id)
    throw new Error(`Its game is being started. ${CLOSE_IT}`)
  return installs.installVersion(instance.id, version, { recheck: request.recheck === true })
}

/**
 * Runs the check as a job, passes its progress on through tell and returns the whole report. A
 * check that finds damage still ends normally: the trouble is told by the label and the counts,
 * not by an error.
 */
async function verifyVersion(id: string | undefined, wanted: string | undefined): Promise<VerifyReport> {
  const instance = namedOrSelected(id)
  const version = wanted || presentVersion(instance)
  if (!version) throw new Error('No version is chosen yet, so there are no files to check.')
  if (verifying) throw new Error('Files are being checked already. Wait until that is done.')
  // Nothing is awaited between the test above and this line, so two requests can't both get
  // through. The finally block clears the flag after a success, a failure or a cancelled job, or
  // no later check could start.
  verifying = true
  const name = versionName(version)
  const failed = `The files of ${name} could not be checked`
  // A cancelled check shares its label with a failed one, since neither can tell whether the files
  // are in order.
  const labels = { done: `All files of ${name} are in order`, cancelled: failed, error: failed }
  try {
    return await runJob({ id: newJobId('verify'), instanceId: instance.id, labels }, async ({ tell }) => {
      const report = await verify(instance.id, version, { onProgress: tell })
      const { healthy, missing, corrupt, profile } = report
      // Missing files without a profile are taken for a version that was never installed. With a
      // profile, the same 3 missing files lead to the label about repairs.
      const isNew = !profile && missing.count > 0
      const trouble = isNew ? `${name} isn’t installed yet` : `Files of ${name} need to be repaired`
      const label = healthy ? labels.done : trouble
      // The label is told here because the job's own label for the end claims that all files are
      // in order, which the report may contradict.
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
  // With 2 files missing, 1 corrupt and 3 natives missing, this gives 6. The failed list stays
  // empty, so the damage shows in this number and in healthy.
  const broken = missing.count + corrupt.count + natives.missing
  return { files: checked, elapsedMs, failed: [], checked: true, healthy, broken }
}

/**
 * Waits for the whole job and passes on just the Java from its result.
 */
async function installRuntime(major: number): Promise<RuntimeInstallReply> {
  return { java: (await java.installAsJob(major)).java }
}
