/** Chooses the Java that runs a version of the game. If the computer has none that fits, one is installed. */
import { existsSync } from 'node:fs'
import { resolve } from 'node:path'
import { FAILURES } from '../../../shared/failures.js'
import type {
  JavaInstallation,
  RuntimeInstallResult,
  RuntimeResolution,
} from '../../../shared/records/java.js'
import type { DownloadEvent } from '../../../shared/records/versions.js'
import { codeOf, messageOf } from '../../util/errors.js'
import { Listeners } from '../../util/listeners.js'
import { logger } from '../../util/logger.js'
import { runJob } from '../jobs.js'
import { untilUnmetered } from '../network.js'
import * as settings from '../settings.js'
import { detect, isOwn } from './detect.js'
import { type InstalledRuntime, install, type OnRuntimeProgress, type RuntimeOptions } from './install.js'
import { FIRST_ANSWER_MS, kindFor, probe } from './probe.js'
import { requiredMajorFor } from './required.js'

export { detect, invalidate } from './detect.js'
export { componentForMajor, platformKey, repair, runtimeFiles, runtimeFolder } from './install.js'
export { FIRST_ANSWER_MS, probe } from './probe.js'
export { compareVersions, requiredMajorFor } from './required.js'

export interface RuntimeQuery {
  versionId?: string
  /** The executable that the player has chosen. Used if it is new enough. */
  preferredPath?: string
  /** By default, what the version needs. */
  requiredMajor?: number
  /** The processor that the version's native libraries are made for. By default, this computer's. */
  processor?: string
}

export interface RuntimeNeed {
  requiredMajor?: number
  /** The runtime that the version's document names. */
  component?: string
  preferredPath?: string
  processor?: string
}

/**
 * Old versions of the game, and most mods for them, depend on things that later Java versions removed. So a
 * newer Java is only used if the old one can't be installed.
 */
const OLD_JAVA = 8

/** All downloads of Java share this id. */
const JOB_ID = 'runtime'

const log = logger.scope('java')
const replaced = new Listeners<RuntimeResolution>('java')

/** Subscribes to games that can't use the Java that the player has chosen. */
export const onReplaced = replaced.add

/** Finds the best Java on this computer, without installing any. */
export async function resolveRuntime(query: RuntimeQuery = {}): Promise<RuntimeResolution> {
  const { versionId, preferredPath, requiredMajor = requiredMajorFor(versionId) } = query
  const kind = kindFor(query.processor ?? process.arch)
  const javas = await detect()
  const preferred = preferredPath ? await findPreferred(preferredPath, javas) : null
  const preferredTooOld = preferred !== null && preferred.major < requiredMajor
  if (preferred && !preferredTooOld && preferred.arch === kind) {
    return { java: preferred, reason: `Using your own choice, Java ${preferred.major}.`, requiredMajor }
  }
  if (preferred) log.info(`${preferred.path} does not fit: Java ${requiredMajor} (${kind}) is needed`)

  const passedOver = preferredPath ? faultOf(preferredPath, preferred, preferredTooOld) : undefined
  const regret = passedOver ? `${passedOver} ` : ''
  const rest = { requiredMajor, ...(passedOver && { passedOver }) }
  const fitting = javas.filter(java => java.major >= requiredMajor && java.arch === kind)
  const exact = fitting.filter(({ major }) => major === requiredMajor)
  const { preferBundledRuntime } = settings.all().java
  const own = preferBundledRuntime ? exact.find(({ bundled }) => bundled) : undefined
  if (own) return { java: own, reason: `${regret}Using the launcher’s own Java ${own.major}.`, ...rest }

  // Without that preference, the player's other programs use the same Java as the game.
  const java =
    exact.find(({ bundled }) => !bundled) ??
    exact[0] ??
    fitting.toSorted((one, other) => one.major - other.major)[0]
  if (java && java.major !== requiredMajor && requiredMajor <= OLD_JAVA) {
    const reason = `${regret}Java ${java.major} of this computer is too new for this version.`
    return { java, reason, ...rest, preferredTooOld, isStopgap: true }
  }
  if (java) {
    const name = java.bundled
      ? `the launcher’s own Java ${java.major}`
      : `Java ${java.major} from this computer (${java.vendor})`
    const reason = `${regret}Using ${name}.`
    return { java, reason, ...rest, preferredTooOld }
  }
  return {
    java: null,
    reason: `${regret}This computer has no Java ${requiredMajor} or newer.`,
    ...rest,
    preferredTooOld,
    missing: true,
  }
}

/**
 * Finds a Java for this version, and installs one if necessary. Rejects if that fails. Announces a Java that takes
 * the place of the player's own choice.
 */
export async function ensureFor(versionId: string, need: RuntimeNeed = {}): Promise<RuntimeResolution> {
  const resolution = await findOrInstall(versionId, need)
  if (resolution.passedOver) replaced.emit(resolution)
  return resolution
}

async function findOrInstall(versionId: string, need: RuntimeNeed): Promise<RuntimeResolution> {
  const { requiredMajor = requiredMajorFor(versionId), component, preferredPath, processor } = need
  const resolution = await resolveRuntime({
    versionId,
    requiredMajor,
    ...(preferredPath !== undefined && { preferredPath }),
    ...(processor !== undefined && { processor }),
  })
  const { java, isStopgap, passedOver } = resolution
  if (java && !isStopgap) return resolution

  log.info(`Java ${requiredMajor} is being installed`)
  let installed: InstalledRuntime
  try {
    installed = await installAsJob(requiredMajor, { component, processor, isPatient: !java }, 'java')
  } catch (error) {
    if (!java || codeOf(error) === FAILURES.cancelled) throw error
    log.warn(`Using Java ${java.major} instead of ${requiredMajor}`, { reason: messageOf(error) })
    return resolution
  }
  return {
    java: installed.java,
    reason: `${passedOver ? `${passedOver} ` : ''}Java ${installed.java.major} was downloaded for this version.`,
    requiredMajor,
    ...(passedOver && { passedOver }),
    downloaded: true,
    component: installed.component,
  }
}

/** Installs the game maker's runtime for a Java version. Reports no progress if it is installed already. */
export async function installRuntime(
  major: number,
  onProgress?: OnRuntimeProgress,
  { component: wanted }: { component?: string } = {},
): Promise<RuntimeInstallResult> {
  const { path, component, platform, root } = await install(major, onProgress, { component: wanted })
  return { path, component, platform, root }
}

/**
 * Installs a runtime as a job that the pages show and the player can cancel. `type` is set if a launch waits for
 * it.
 */
export function installAsJob(
  major: number,
  options: RuntimeOptions = {},
  type?: 'java',
): Promise<InstalledRuntime> {
  const labels = {
    done: `Java ${major} is installed`,
    cancelled: `Java ${major} was not installed`,
    error: `Java ${major} could not be installed`,
  }
  return runJob(
    { id: JOB_ID, cancellable: true, labels, ...(type && { type }) },
    async ({ signal, tell }) => {
      await untilUnmetered(label => tell({ phase: 'plan', label }), signal)
      tell({ phase: 'java', label: `Downloading Java ${major}` })
      return install(major, asDownload(tell), { ...options, signal })
    },
  )
}

/**
 * Converts the progress into what the pages show. They count files, so the size of the current file needs its
 * own field, or it would be taken for their number.
 */
export function asDownload(tell: (event: DownloadEvent) => void): OnRuntimeProgress {
  let files = 0
  return progress => {
    if (progress.phase !== 'download') {
      files = progress.total
      tell({ ...progress, phase: 'java' })
      return
    }
    const { file, completed, received, total, percent, bytesPerSecond } = progress
    const bytes = { received, total, percent }
    tell({ phase: 'java', file, completed, total: files, bytes, speed: bytesPerSecond })
  }
}

/** Tells the player why their own choice isn't used. */
function faultOf(path: string, java: JavaInstallation | null, isTooOld: boolean): string {
  if (!java) return `The Java that you chose ${existsSync(path) ? 'doesn’t work' : 'isn’t there'} any more.`
  const fault = isTooOld ? 'too old for this version' : 'made for another kind of processor'
  return `Your own choice, Java ${java.major}, is ${fault}.`
}

async function findPreferred(path: string, javas: JavaInstallation[]): Promise<JavaInstallation | null> {
  // Those of the launcher are only found as long as they are complete.
  const known = javas.find(java => resolve(java.path) === resolve(path))
  return known ?? (isOwn(path) ? null : probe(path, FIRST_ANSWER_MS))
}
