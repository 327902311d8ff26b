/** Starts the game: everything between a click on Play and the running process. */

import { FAILURES } from '../../../../shared/failures.js'
import type { InstanceView } from '../../../../shared/records/instances.js'
import type { LaunchRequest, LaunchResult } from '../../../../shared/records/launch.js'
import type { DownloadEvent } from '../../../../shared/records/versions.js'
import { amount } from '../../../util/amount.js'
import { CodedError, messageOf } from '../../../util/errors.js'
import { CancelledError } from '../../../util/http/index.js'
import { logger } from '../../../util/logger.js'
import * as serverMods from '../../brand-mods/index.js'
import * as instances from '../../instances.js'
import * as java from '../../java/index.js'
import * as settings from '../../settings.js'
import * as fabric from '../install/fabric.js'
import { installVersion, runningInstall } from '../install/installs.js'
import { buildPlan } from '../install/plan.js'
import type { PreparedLaunch } from '../types.js'
import { adoptOrphanedGame, endGame, startGame, status } from './game-process.js'
import { accountFor, buildLaunchSpec, wantsDemo } from './launch-description.js'
import { emitLaunchEvent } from './launch-events.js'

export { kill, status } from './game-process.js'
export { on } from './launch-events.js'

const CANCELLED = 'The start was cancelled.'
/** After a download of this length, the account's token may have expired. */
const LONG_MS = 60_000

const log = logger.scope('launch')
let isStarting = false
/** Set when the launcher quits during a start, so that the game doesn't open without it. */
let isCancelled = false

/** From now on, an instance can't be removed while its game is running. */
export function init(): void {
  instances.protectRunning(id => {
    const game = status()
    return game.running && game.instanceId === id
  })
  adoptOrphanedGame()
}

/** Installs what is missing and starts the game. Error messages are written for the player. */
export async function launch(request: LaunchRequest = {}): Promise<LaunchResult> {
  if (status().running) throw new Error('The game is already running. Close it before you start it again.')
  if (isStarting) throw new Error('The game is already being started.')
  isStarting = true
  isCancelled = false
  try {
    emitLaunchEvent({ type: 'status', state: 'preparing', at: Date.now() })
    return await instances.workIn(chosenInstance(request).id, () => launchNow(request))
  } finally {
    isStarting = false
  }
}

/** Ends the running game, or cancels the start in progress. */
export function shutdown(): Promise<void> {
  isCancelled = isStarting
  return endGame()
}

/** Decides what to start and with which Java. Changes nothing, but installs a missing Java. */
export async function prepare(request: LaunchRequest = {}): Promise<PreparedLaunch> {
  const { minecraft, java: javaSettings } = settings.all()
  const instance = chosenInstance(request)
  const instanceId = instance.id

  const gameVersion = request.version || instance.version || minecraft.version
  if (!gameVersion) throw new CodedError(FAILURES.version, 'No game version is chosen yet. Choose one first.')
  const versionId = (!isOtherVersion(request, instance) && fabric.presentVersion(instance)) || gameVersion

  // Checked first, so that players don't wait for a download only to learn that they have to sign in.
  const account = await accountFor(wantsDemo(request))
  const accountAt = performance.now()
  const plan = await buildPlan(instanceId, versionId)
  const { majorVersion, component } = plan.javaVersion ?? {}
  const loaderGame = isOtherVersion(request, instance) ? undefined : instance.loader?.gameVersion
  const tell = (event: DownloadEvent) => emitLaunchEvent({ ...event, type: 'java', instanceId })
  const runtime = await java
    .ensureFor(loaderGame || gameVersion, {
      ...(majorVersion && { requiredMajor: majorVersion }),
      ...(component && { component }),
      ...(javaSettings.javaPath && { preferredPath: javaSettings.javaPath }),
      processor: plan.context.os.arch,
      onProgress: java.asDownload(tell),
    })
    .catch(error => {
      // The pages show a download of Java until this final event.
      tell({ phase: 'error', label: 'Java could not be installed', message: messageOf(error) })
      throw error
    })
  if (!runtime.java) throw new CodedError(FAILURES.java, runtime.reason)
  if (runtime.downloaded) tell({ phase: 'done', label: `Java ${runtime.java.major} is installed` })
  return { instanceId, instance, versionId, plan, java: runtime, account, accountAt }
}

function chosenInstance({ instanceId }: LaunchRequest): InstanceView {
  // Imported settings may name an instance from another computer.
  const instance = instanceId
    ? instances.get(instanceId)
    : (instances.get(settings.all().minecraft.instanceId) ?? instances.selected())
  if (!instance) throw new Error('This instance doesn’t exist any more. Choose another one.')
  return instance
}

async function launchNow(request: LaunchRequest): Promise<LaunchResult> {
  const { id, version } = chosenInstance(request)
  const joined = runningInstall(id, request.version || version)
  // Shown before any request, because the pages would otherwise offer to install the game while a slow server
  // answers.
  emitLaunchEvent({ type: 'progress', instanceId: id, phase: 'plan', label: 'Reading the version' })
  const prepared = await prepare(request)
  const { instanceId } = prepared
  const isPlain = isOtherVersion(request, prepared.instance)

  if (!isPlain) refuseOtherVersion(prepared)
  const loader = isPlain ? null : await installLoader(prepared)
  if (!isPlain) await updateFabricApi(instanceId)
  await attempt('The server mods could not be updated', () => serverMods.sync(instanceId))

  const ready = isPlain ? prepared : await withCurrentLoader(prepared, loader)
  // A player who cancels the install that this start waits for doesn't want the start either.
  const summary = await joined?.catch(() => undefined)
  if (summary?.cancelled) throw new CancelledError(CANCELLED)
  await installGame(ready)
  if (isFabric(ready.instance) && !serverMods.isDisabled()) {
    await attempt('The badges could not be handed to the game', async () => {
      await serverMods.resetInbox(instanceId)
      await serverMods.publishBadges(instanceId)
    })
  }

  if (performance.now() - ready.accountAt > LONG_MS) ready.account = await accountFor(wantsDemo(request))
  const spec = await buildLaunchSpec(ready, request)
  if (isCancelled) throw new CancelledError(CANCELLED)
  emitLaunchEvent({ type: 'status', state: 'starting', at: Date.now() })
  const game = await startGame(spec)
  return {
    ...game,
    demo: spec.demo,
    demoIgnored: spec.demoIgnored,
    loader: loader ?? fabric.status(ready.instance),
  }
}

/**
 * The request asks for another version than the instance's. That version starts without the instance's mod
 * loader.
 */
function isOtherVersion({ version }: LaunchRequest, instance: InstanceView): boolean {
  return Boolean(version) && version !== instance.version
}

/** Java and the loader can take minutes to install, and the player may choose another version meanwhile. */
function refuseOtherVersion({ instance: { id, version } }: PreparedLaunch): void {
  if (instances.get(id)?.version !== version) throw new Error(fabric.OTHER_VERSION)
}

function isFabric({ loader }: InstanceView): boolean {
  return loader?.type.toLowerCase() === 'fabric'
}

/**
 * Installs the mod loader if it is missing, for example in a new instance or after a change of the game
 * version. Without it no mod works, and worlds lose what mods have added. Returns null if there was nothing
 * to install.
 */
async function installLoader({
  instanceId,
  instance,
}: PreparedLaunch): Promise<Exclude<LaunchResult['loader'], { type: unknown }> | null> {
  const { needed, foreign } = fabric.plan(instance)
  if (!needed || foreign) return null
  if (serverMods.isDisabled() && !instance.loader && !fabric.hasOwnMods(instanceId)) return null
  const { version } = instance
  emitLaunchEvent({
    type: 'progress',
    instanceId,
    phase: 'loader',
    label: `Installing Fabric for ${version}`,
  })
  try {
    // If there is no connection, the player shouldn't have to wait for a loader that the game can do without.
    if (!instance.loader) await fabric.loaderVersions(version, { hurry: true })
    return await fabric.installFabric(instanceId, { gameVersion: version })
  } catch (error) {
    const reason = messageOf(error)
    log.warn(`Fabric could not be installed: ${reason}`)
    return { ok: false, reason }
  }
}

async function updateFabricApi(instanceId: string): Promise<void> {
  const instance = instances.get(instanceId)
  if (!instance || !isFabric(instance)) return
  await attempt('The Fabric API could not be updated', async () => {
    const result = await fabric.reconcileApi(instanceId)
    if (!result.ok) log.warn(`The Fabric API is not up to date: ${result.reason}`)
  })
}

/** If the loader has just been installed, its version is started in place of the planned one. */
async function withCurrentLoader(
  prepared: PreparedLaunch,
  loader: { ok: boolean; reason?: string } | null,
): Promise<PreparedLaunch> {
  refuseOtherVersion(prepared)
  const instance = instances.get(prepared.instanceId) ?? prepared.instance
  if (loader?.ok === false && isFabric(instance)) {
    // Without its mods, the game could damage worlds that were created with them.
    throw new Error(`The mod loader of this instance is missing and can’t be downloaded. ${loader.reason}`)
  }
  const versionId = fabric.effectiveVersion(instance) ?? prepared.versionId
  if (versionId === prepared.versionId) return { ...prepared, instance }
  return { ...prepared, instance, versionId, plan: await buildPlan(prepared.instanceId, versionId) }
}

async function installGame({ instanceId, versionId, plan }: PreparedLaunch): Promise<void> {
  const { chain } = plan.version
  const { summary } = await installVersion(instanceId, versionId, { chain, forLaunch: true })
  if (summary.cancelled) throw new CancelledError(CANCELLED)
  const [first] = summary.failed
  if (first) {
    const files = amount(summary.failed.length, 'file')
    throw new Error(`${files} of the game could not be downloaded. ${first.error}`)
  }
}

/** Runs a step that may fail, because the game also starts without it. */
async function attempt(trouble: string, step: () => unknown): Promise<void> {
  try {
    await step()
  } catch (error) {
    log.warn(`${trouble}: ${messageOf(error)}`)
  }
}
