/** Starts the game: from the press of Play to the running process. */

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
import { installVersion, underWay } from '../install/installs.js'
import { buildPlan } from '../install/plan.js'
import type { PreparedLaunch } from '../types.js'
import { adoptLeftGame, endGame, startGame, status } from './game-process.js'
import { accountFor, buildLaunchSpec, wantsDemo } from './launch-description.js'
import { emitLaunchEvent } from './launch-events.js'

export { kill, status } from './game-process.js'
export { on } from './launch-events.js'

const CANCELLED = 'The start was cancelled.'
/** Of a download after which the account's token may have ended. */
const LONG_MS = 60_000

const log = logger.scope('launch')
let isStarting = false
/** The launcher ends while it starts a game, which would then come up with nobody to look after it. */
let isCancelled = false

/** From here on an instance can't be removed while its game runs. */
export function init(): void {
  instances.protectRunning(id => {
    const game = status()
    return game.running && game.instanceId === id
  })
  adoptLeftGame()
}

/** Installs what is missing and starts the game. The message of a failure is meant for the player. */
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

/** Ends the game, or keeps the one that is being started from coming up. */
export function shutdown(): Promise<void> {
  isCancelled = isStarting
  return endGame()
}

/** Settles what to start and with which Java. Changes nothing, except that a missing Java is installed. */
export async function prepare(request: LaunchRequest = {}): Promise<PreparedLaunch> {
  const { minecraft, java: javaSettings } = settings.all()
  const instance = chosenInstance(request)
  const instanceId = instance.id

  const gameVersion = request.version || instance.version || minecraft.version
  if (!gameVersion) throw new CodedError(FAILURES.version, 'No game version is chosen yet. Choose one first.')
  const versionId = (!isOtherVersion(request, instance) && fabric.presentVersion(instance)) || gameVersion

  // First of all, so that nobody waits for a download only to learn that they have to sign in again.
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
      // Whatever was told of a download must come to an end.
      tell({ phase: 'error', label: 'Java could not be installed', message: messageOf(error) })
      throw error
    })
  if (!runtime.java) throw new CodedError(FAILURES.java, runtime.reason)
  if (runtime.downloaded) tell({ phase: 'done', label: `Java ${runtime.java.major} is installed` })
  return { instanceId, instance, versionId, plan, java: runtime, account, accountAt }
}

function chosenInstance({ instanceId }: LaunchRequest): InstanceView {
  // Imported settings can name an instance of another computer.
  const instance = instanceId
    ? instances.get(instanceId)
    : (instances.get(settings.all().minecraft.instanceId) ?? instances.selected())
  if (!instance) throw new Error('This instance doesn’t exist any more. Choose another one.')
  return instance
}

async function launchNow(request: LaunchRequest): Promise<LaunchResult> {
  const { id, version } = chosenInstance(request)
  const joined = underWay(id, request.version || version)
  // The answer of a slow server must not leave the player with the offer to install the game.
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
 * The request names a version that isn't the instance's: it starts as it is, without the instance's loader.
 */
function isOtherVersion({ version }: LaunchRequest, instance: InstanceView): boolean {
  return Boolean(version) && version !== instance.version
}

/** Java and the loader can take minutes, in which the player may choose another version. */
function refuseOtherVersion({ instance: { id, version } }: PreparedLaunch): void {
  if (instances.get(id)?.version !== version) throw new Error(fabric.OTHER_VERSION)
}

function isFabric({ loader }: InstanceView): boolean {
  return loader?.type.toLowerCase() === 'fabric'
}

/**
 * Null when nothing had to be installed. Without a loader no mod does anything, and worlds lose what mods have added
 * to them: whoever chooses another game version or a new instance gets one with the next start.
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
    // Without a connection the player shouldn't wait for what the game can do without.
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

/** The loader may just have been installed; then another version than the planned one is started. */
async function withCurrentLoader(
  prepared: PreparedLaunch,
  loader: { ok: boolean; reason?: string } | null,
): Promise<PreparedLaunch> {
  refuseOtherVersion(prepared)
  const instance = instances.get(prepared.instanceId) ?? prepared.instance
  if (loader?.ok === false && isFabric(instance)) {
    // Without its mods the game could damage the worlds that were made with them.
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

/** For what only adds to a game: it starts without it as well. */
async function attempt(trouble: string, step: () => unknown): Promise<void> {
  try {
    await step()
  } catch (error) {
    log.warn(`${trouble}: ${messageOf(error)}`)
  }
}
