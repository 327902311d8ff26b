/** Installs everything that a version needs to run in an instance. */

import { existsSync, statSync } from 'node:fs'
import { link, readdir, readFile, rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import type { DownloadEvent, InstallResult, InstallSummary } from '../../../../shared/records/versions.js'
import { gameOf, versionName } from '../../../../shared/version-name.js'
import { messageOf } from '../../../util/errors.js'
import { copyWhole, deletedByOthers, diskTrouble, makeFolder, writeWhole } from '../../../util/files.js'
import { fingerprint } from '../../../util/hash.js'
import { CancelledError } from '../../../util/http/index.js'
import { logger } from '../../../util/logger.js'
import { Semaphore } from '../../../util/pool.js'
import * as instances from '../../instances.js'
import * as java from '../../java/index.js'
import { paths } from '../../paths.js'
import type { InstallPlan, InstallProgress, PlannedFile } from '../types.js'
import { assetTasks, copyNamedAssets, loadAssetIndex, missingAssets } from './assets.js'
import { Downloader, formatBytes, formatDuration } from './downloads.js'
import { reconcileApi } from './fabric-api.js'
import { documentPath, instanceVersionDir } from './manifest.js'
import { extractNatives } from './natives.js'
import { buildPlan, type PlanOptions } from './plan.js'

/** Repairing also reports what happens to Java. */
export type InstallEvent = InstallProgress | (DownloadEvent & { phase: 'java' })

export interface InstallOptions extends PlanOptions {
  onProgress?: (event: InstallEvent) => void
  signal?: AbortSignal
  /** Number of simultaneous downloads. */
  concurrency?: number
  /** If false, existing files count as good, and new ones aren't compared with their digest. */
  verifyChecksums?: boolean
  /** Number of further attempts for each file. */
  retries?: number
  /** Resolves when large downloads may begin. `tell` shows the player why they have to wait. */
  untilAllowed?: (tell: (label: string) => void, signal?: AbortSignal) => Promise<void>
  /**
   * Compares all existing files with their digests, even if `verifyChecksums` is off, and unpacks the native
   * libraries again.
   */
  recheck?: boolean
}

/**
 * File next to the version's document. It records the state of all files when their digests were last
 * compared, because reading them again before each game would take longer than everything else.
 */
const STAMP = 'compared-files'

export const CLOSE_IT = 'Close it first, then try again.'

const log = logger.scope('install')

/** An install and a launch may need the same instance. Only one at a time may change its folder. */
const instanceFolders = new Semaphore(1)

/**
 * Downloads what is missing and prepares the instance. Files that can't be downloaded are listed in the
 * summary, and the instance doesn't count as ready then. Rejects if the disk or the connection fails for all
 * files.
 */
export async function install(
  instanceId: string,
  versionId: string,
  options: InstallOptions = {},
): Promise<InstallResult> {
  try {
    return await installOrThrow(instanceId, versionId, options)
  } catch (error) {
    if (options.signal?.aborted) return { cancelled: true, version: versionId }
    const trouble = diskTrouble(error)
    throw trouble ? new Error(trouble, { cause: error }) : error
  }
}

async function installOrThrow(
  instanceId: string,
  versionId: string,
  options: InstallOptions,
): Promise<InstallSummary> {
  const {
    onProgress,
    signal,
    concurrency,
    retries,
    verifyChecksums,
    recheck = false,
    untilAllowed,
    ...planOptions
  } = options
  const report = onProgress ?? (() => {})
  const started = performance.now()

  // Reported before the first request, because the server may be slow.
  report({ phase: 'plan', label: 'Reading the version', version: versionId })
  const plan = await buildPlan(instanceId, versionId, planOptions)
  const { version, nativeLibraries } = plan
  await reuseClientJar(plan)
  const index = await loadAssetIndex(version, signal && { signal })
  const assets = index ? await (recheck ? [...assetTasks(index)] : missingAssets(index)) : []
  stopWhenCancelled(signal)
  const planned = plannedFiles(plan)
  const stampFile = join(instanceVersionDir(instanceId, versionId), STAMP)
  const isUntouched = !recheck && (await readFile(stampFile, 'utf8').catch(() => '')) === stampOf(planned)
  const verify = recheck || verifyChecksums !== false

  const downloads = new Downloader({
    label: `Downloading ${versionName(versionId)}`,
    verify,
    onProgress: ({ done, ...progress }) => report({ phase: 'download', queueComplete: done, ...progress }),
    ...(signal && { signal }),
    ...(concurrency && { concurrency }),
    ...(retries !== undefined && { retries }),
  })
  downloads.addAll(isUntouched ? [] : planned).addAll(assets)
  const { totalBytes } = downloads
  report({
    phase: 'start',
    version: versionId,
    files: downloads.count,
    bytes: totalBytes,
    breakdown: {
      client: plan.clientJar ? 1 : 0,
      libraries: plan.libraries.length,
      natives: nativeLibraries.length,
      assets: assets.length,
    },
  })
  const isWaiting = assets.length > 0 || planned.some(({ dest }) => !existsSync(dest))
  if (isWaiting) await untilAllowed?.(label => report({ phase: 'plan', label, version: versionId }), signal)
  const fetched = await downloads.run()
  stopWhenCancelled(signal)
  if (fetched.stoppedBy) throw new Error(fetched.stoppedBy)
  const failed = fetched.failed.filter(failure => !failure.optional)

  const repaired = recheck ? await repairSurroundings(instanceId, versionId, plan, options) : 0
  const prepared = await instanceFolders.run(async () => {
    if (instances.isPlaying(instanceId)) throw new Error(`Its game has been started meanwhile. ${CLOSE_IT}`)
    const label = `Unpacking native libraries: ${nativeLibraries.length}`
    report({ phase: 'natives', label })
    let unpacked = 0
    const natives = await extractNatives(instanceId, nativeLibraries, {
      version: versionId,
      jvm: version.arguments.jvm,
      force: recheck,
      onProgress: ({ name }) => {
        unpacked += 1
        const files = { completed: unpacked, total: nativeLibraries.length }
        report({ phase: 'natives', label, file: name, files })
      },
    })
    stopWhenCancelled(signal)
    report({ phase: 'assets-index', label: 'Adding sounds and languages' })
    const legacyAssets = index
      ? await copyNamedAssets(instanceId, index, { recheck, ...(signal && { signal }) })
      : 0
    stopWhenCancelled(signal)
    report({ phase: 'profile', label: 'Finishing' })
    // Antivirus programs look at new files a moment after they were written.
    const deleted =
      failed.length === 0 && planned.find(({ dest, optional }) => !optional && !existsSync(dest))
    if (deleted) throw deletedByOthers(deleted.dest)
    // The document marks the version as installed. So it is written last, and only if nothing is missing.
    if (failed.length === 0) await saveDocument(instanceId, versionId, plan)
    if (verify && !isUntouched && fetched.failed.length === 0) await writeWhole(stampFile, stampOf(planned))
    return { natives, legacyAssets }
  })

  const untouched = isUntouched ? planned.length : 0
  const summary: InstallSummary = {
    version: versionId,
    jarId: plan.jarId,
    chain: version.chain,
    mainClass: version.mainClass,
    assetIndex: index?.id ?? null,
    ...prepared,
    nativeCount: nativeLibraries.length,
    skippedNatives: plan.skippedNatives,
    files: fetched.total + untouched + repaired,
    downloaded: fetched.completed + untouched + repaired,
    reused: fetched.cached + untouched,
    fetched: fetched.fetched + repaired,
    failed,
    optionalFailed: fetched.failed.length - failed.length,
    bytes: fetched.bytes,
    totalBytes,
    elapsedMs: Math.round(performance.now() - started),
    javaVersion: plan.javaVersion,
  }
  if (failed.length > 0) log.warn(`${versionId} lacks ${failed.length} files that could not be downloaded`)
  else
    log.info(
      `${versionId} is installed: ${formatBytes(summary.bytes)} in ${formatDuration(summary.elapsedMs)}`,
    )
  report({ phase: 'done', summary })
  return summary
}

/** Repairs what the game needs besides its own files: Java and the Fabric API. Returns the number of Java's files. */
async function repairSurroundings(
  instanceId: string,
  versionId: string,
  { javaVersion, context }: InstallPlan,
  { onProgress = () => {}, signal }: InstallOptions,
): Promise<number> {
  if (instances.get(instanceId)?.loader?.apiFile) await reconcileApi(instanceId)
  const { majorVersion = java.requiredMajorFor(gameOf(versionId)), component } = javaVersion ?? {}
  const tell = java.asDownload(event => onProgress({ ...event, phase: 'java', label: 'Repairing Java' }))
  return java.repair(majorVersion, tell, { component, processor: context.os.arch, signal })
}

/** Changes if one of the files was modified, or should have other content. */
function stampOf(files: readonly PlannedFile[]): string {
  return fingerprint(
    files.flatMap(({ dest, sha1 }) => {
      const { size, mtimeMs, ctimeMs } = statSync(dest, { throwIfNoEntry: false }) ?? {}
      return [dest, sha1, size, mtimeMs, ctimeMs]
    }),
  )
}

/** All files of a plan except the assets. */
export function plannedFiles(plan: InstallPlan): PlannedFile[] {
  const { clientJar, loggingConfig, libraries, nativeLibraries } = plan
  return [clientJar, loggingConfig, ...libraries, ...nativeLibraries].filter(file => file !== null)
}

/**
 * Profiles of mod loaders use the game's own jar under another name. Linking it saves a large download and its
 * space, and the digest is checked anyway. Nothing ever changes such a file: it is only replaced.
 */
async function reuseClientJar({ clientJar, version }: InstallPlan): Promise<void> {
  if (!clientJar || existsSync(clientJar.dest)) return
  const games = version.chain.map(gameOf)
  const names = await readdir(paths.versions).catch(() => [])
  const known = names
    .filter(name => games.includes(gameOf(name)))
    .map(name => join(paths.versions, name, `${name}.jar`))
    .find(file => existsSync(file))
  if (!known) return
  makeFolder(dirname(clientJar.dest))
  await link(known, clientJar.dest)
    // Some disks have no links.
    .catch(() => copyWhole(known, clientJar.dest))
    .catch(error => log.warn(`${known} could not be copied, so it is downloaded: ${messageOf(error)}`))
}

/** Removes a version from an instance. Files that instances share stay. */
export async function removeVersion(instanceId: string, versionId: string): Promise<{ removed: string }> {
  if (/[\\/]/.test(versionId)) throw new Error(`"${versionId}" is not the name of a version.`)
  const removed = instanceVersionDir(instanceId, versionId)
  await rm(removed, { recursive: true, force: true })
  return { removed }
}

/** Size of the instance's folder in bytes. */
export function instanceSize(instanceId: string): Promise<number> {
  return paths.dirSize(paths.instance(instanceId))
}

async function saveDocument(instanceId: string, versionId: string, { version }: InstallPlan): Promise<void> {
  const file = documentPath(paths.instanceVersions(instanceId), versionId)
  await writeWhole(file, JSON.stringify(version, null, 2))
}

function stopWhenCancelled(signal: AbortSignal | undefined): void {
  if (signal?.aborted) throw new CancelledError()
}
