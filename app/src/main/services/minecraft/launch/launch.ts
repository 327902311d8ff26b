/** Starts the game: everything between a click on Play and the running process. */

import { existsSync } from 'node:fs'
import { isDeepStrictEqual } from 'node:util'
import { application } from '../../../../platform/index.js'
import { FAILURES } from '../../../../shared/failures.js'
import type { InstanceView } from '../../../../shared/records/instances.js'
import type { RuntimeResolution } from '../../../../shared/records/java.js'
import type { GameLog, GameStatus, LaunchRequest, LaunchResult } from '../../../../shared/records/launch.js'
import { amount } from '../../../util/amount.js'
import { CodedError, codeOf, messageOf } from '../../../util/errors.js'
import { diskTrouble } from '../../../util/files.js'
import { CancelledError } from '../../../util/http/index.js'
import { logger } from '../../../util/logger.js'
import * as accounts from '../../accounts/index.js'
import * as serverMods from '../../brand-mods/index.js'
import { foreignVersion, lastVersion, noteLastGame, versionOfWorlds } from '../../instance-recovery.js'
import { worldsIn } from '../../instance-removal.js'
import * as instances from '../../instances.js'
import * as java from '../../java/index.js'
import * as logs from '../../logs/index.js'
import * as modBisect from '../../mod-bisect.js'
import * as settings from '../../settings.js'
import { markOf, savedAt } from '../../world-data.js'
import * as fabric from '../install/fabric.js'
import { installVersion, runningInstall } from '../install/installs.js'
import { buildPlan } from '../install/plan.js'
import type { LaunchSpec, PreparedLaunch } from '../types.js'
import { contentOf, type GameMods, modsInGame, otherMods } from '../worlds/game-mods.js'
import { wasOpenHereLast } from '../worlds/mod-list.js'
import { type GameWorlds, noteBroughtWorlds } from '../worlds/played.js'
import { keepAnswers } from '../worlds/risks/agreed.js'
import { activePlayer } from '../worlds/risks/player.js'
import { forgetUnusedMods } from '../worlds/seen-mods.js'
import {
  adoptOrphanedGame,
  endGame,
  kill,
  lastGameEnded,
  letGameEnd,
  mayPlay,
  playedFolder,
  runningGame,
  startGame,
} from './game-process.js'
import { accountFor, buildLaunchSpec, wantsDemo } from './launch-description.js'
import { emitLaunchEvent } from './launch-events.js'
import { notedCrash } from './launch-notes.js'
import {
  NEEDS_MODS,
  refuseArrivingMods,
  refuseEmptyFolder,
  refuseHalfTheMods,
  refuseLostMods,
  refuseMissingMods,
  refuseOtherVersion,
  refuseRisks,
} from './refusals.js'

export { kill } from './game-process.js'
export { on } from './launch-events.js'
export { noteCrash } from './launch-notes.js'

type LoaderResult = Exclude<LaunchResult['loader'], { type: unknown }> | null

const OTHER_FOLDER = 'You’ve chosen another game folder. Press Play again to start there.'
const CANCELLED = 'The start was cancelled.'
const UNSAVED =
  'The launcher can’t save which version you’ve chosen. Next time, it would open your worlds in the earlier one, which can change them for good. Make room on the disk and close programs that use the launcher’s folder, then try again.'
/** Worlds that take longer are searched after a game. */
const LONGEST_SEARCH_MS = 4000
/** After a download of this length, the account's token may have expired. */
const LONG_MS = 60_000

const log = logger.scope('launch')
/** The start in progress. */
let starting: { instanceId: string; at: number } | undefined
/** Set when the launcher quits, so that no game opens without it. */
let isQuitting = false
let unseenCrash: Promise<GameLog | undefined> = Promise.resolve(undefined)

/** From now on, an instance can't be removed while its game is running. */
export function init(): void {
  isQuitting = false
  instances.protectRunning(mayPlay, playedFolder)
  unseenCrash = adoptOrphanedGame()
}

/** The crash that the player hasn't been told of, because there was no launcher or no window. */
export async function untoldCrash(): Promise<GameLog | undefined> {
  return notedCrash() ?? (await unseenCrash)
}

/**
 * Installs what is missing and starts the game. Error messages are written for the player. An event announces how
 * the start ended, because the page that asked for it may be gone by then.
 */
export async function launch(request: LaunchRequest = {}): Promise<LaunchResult> {
  if (runningGame()) throw new Error('The game is already running. Close it before you start it again.')
  if (starting) throw new Error('The game is already being started.')
  const { id: instanceId, version } = chosenInstance(request)
  refuseHalfTheMods(instanceId, request)
  refuseLostMods(instanceId)
  refuseArrivingMods(instanceId)
  modBisect.prepareRound(instanceId)
  // From here on, the instance's own version is the one that it has in the end: the player may change it.
  const wish = { ...request, instanceId, version: request.version === version ? '' : (request.version ?? '') }
  const current = { instanceId, at: Date.now() }
  starting = current
  try {
    emitLaunchEvent({ type: 'status', state: 'preparing', ...current })
    return await instances.workIn(instanceId, () => launchNow(wish))
  } catch (error) {
    if (starting === current) starting = undefined
    const reason = messageOf(error)
    const code = codeOf(error)
    if (code !== FAILURES.cancelled) logs.pushGameLine(`The game was not started. ${reason}`, 'launcher')
    emitLaunchEvent({
      type: 'status',
      state: 'failed',
      instanceId,
      error: reason,
      failure: typeof code === 'string' ? code : null,
    })
    throw error
  }
}

export function status(): GameStatus {
  return (
    runningGame() ?? (starting ? { running: false, state: 'preparing', ...starting } : { running: false })
  )
}

/** Ends the running game and cancels a start. Until `init` is called again, no other game starts. */
export function shutdown(): Promise<void> {
  isQuitting = true
  return application.isEndedBySystem() ? letGameEnd() : endGame()
}

/** Decides what to start and with which Java. Changes nothing, but installs a missing Java. */
export async function prepare(request: LaunchRequest = {}): Promise<PreparedLaunch> {
  const instance = chosenInstance(request)
  const instanceId = instance.id

  const gameVersion = request.version || instance.version || settings.all().minecraft.version
  if (!gameVersion) throw new CodedError(FAILURES.version, 'No game version is chosen yet. Choose one first.')
  const versionId = (!isOtherVersion(request, instance) && fabric.presentVersion(instance)) || gameVersion

  // Checked first, so that players don't wait for a download only to learn that they have to sign in.
  const account = await accountFor(wantsDemo(request))
  const accountAt = performance.now()
  const plan = await buildPlan(instanceId, versionId)
  const loaderGame = isOtherVersion(request, instance) ? undefined : instance.loader?.gameVersion
  let runtime = await findJava(loaderGame || gameVersion, plan)
  if (runtime.java && !existsSync(runtime.java.path)) {
    // It was removed after the last search.
    java.invalidate()
    runtime = await findJava(loaderGame || gameVersion, plan)
  }
  if (!runtime.java) throw new CodedError(FAILURES.java, runtime.reason)
  return { instanceId, instance, versionId, plan, java: runtime, account, accountAt }
}

function findJava(
  gameVersion: string,
  { javaVersion, context }: PreparedLaunch['plan'],
): Promise<RuntimeResolution> {
  const { majorVersion, component } = javaVersion ?? {}
  const { javaPath } = settings.all().java
  return java.ensureFor(gameVersion, {
    ...(majorVersion && { requiredMajor: majorVersion }),
    ...(component && { component }),
    ...(javaPath && { preferredPath: javaPath }),
    processor: context.os.arch,
  })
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
  let loader: LoaderResult = null
  for (;;) {
    const choices = choicesOf(id)
    // Shown before any request, because the pages would otherwise offer to install the game while a slow server
    // answers.
    emitLaunchEvent({ type: 'progress', instanceId: id, phase: 'plan', label: 'Reading the version' })
    const prepared = await prepare(request)
    const game = { ...prepared, version: prepared.plan.version }
    refuseEmptyFolder(id, request)
    const isPlain = isOtherVersion(request, prepared.instance)
    if (isPlain && fabric.hasOwnMods(id)) {
      throw new CodedError(FAILURES.version, `Your mods aren’t made for ${request.version}. ${NEEDS_MODS}`)
    }
    if (!isPlain) {
      refuseOtherVersion(prepared)
      loader = (await installLoader(prepared)) ?? loader
    }
    // An answer is about what the question has named.
    if (!request.risksWorlds) {
      const own = worldsIn(instances.gamePath(id)).filter(wasOpenHereLast)
      await attempt('Nobody knows which mods the worlds can do without', () =>
        forgetUnusedMods(id, own, { longestMs: LONGEST_SEARCH_MS }),
      )
    }
    const inGame = await modsInGame(id)
    await refuseRisks(game, inGame, request, loader && !loader.ok ? loader.reason : null)
    if (!isPlain) await updateFabricApi(id)
    await attempt('The server mods could not be updated', () => serverMods.sync(id))

    const ready = isPlain ? prepared : await withCurrentLoader(prepared)
    // A player who cancels the install that this start waits for doesn't want the start either.
    const summary = await joined?.catch(() => undefined)
    if (summary?.cancelled) throw new CancelledError(CANCELLED)
    await installGame(ready)
    await lastGameEnded()
    if (performance.now() - ready.accountAt > LONG_MS) ready.account = await accountFor(wantsDemo(request))
    const spec = await buildLaunchSpec(ready, request)
    if (!isPlain) refuseOtherVersion(ready)
    // All of this can take an hour. If the player has chosen another account, folder or anything else meanwhile,
    // most of it is done already.
    if (isDeepStrictEqual(choicesOf(id), choices)) return start(spec, request, loader)
    log.info('The player has changed something meanwhile, so the start is prepared again')
  }
}

async function start(spec: LaunchSpec, request: LaunchRequest, loader: LoaderResult): Promise<LaunchResult> {
  const { instanceId, instance, demo, demoIgnored } = spec
  const requireFiles = () => {
    instances.requireGameFolder(instanceId)
    refuseLostMods(instanceId)
  }
  const check = () => {
    if (isQuitting) throw new CancelledError(CANCELLED)
    refuseHalfTheMods(instanceId, request)
    refuseArrivingMods(instanceId)
    // The last steps take a moment, too.
    if (!isOtherVersion(request, instance)) refuseOtherVersion(spec)
    if (instances.gamePath(instanceId) !== spec.gameDirectory) throw new Error(OTHER_FOLDER)
    requireFiles()
  }
  check()
  if (!(await instances.areSaved())) throw new Error(UNSAVED)
  const inGame = await modsInGame(instanceId)
  const withoutLoader = loader && !loader.ok ? loader.reason : null
  const { stake, reminder } = await refuseRisks(spec, inGame, request, withoutLoader)
  const worlds = worldsBefore(spec, inGame)
  emitLaunchEvent({
    type: 'status',
    state: 'starting',
    instanceId,
    at: Date.now(),
    ...(reminder && { reminder }),
  })
  const game = await startGame(
    { ...spec, worlds },
    () => {
      check()
      starting = undefined
    },
    () => {
      // A round of a search has only some of the mods, and other questions.
      if (worlds.isRound) return
      noteBroughtWorlds(instanceId, inGame).catch(error =>
        log.warn(`Not all worlds know their mods: ${messageOf(error)}`),
      )
      const { useInstanceGameDir, gameDir } = settings.all().minecraft
      const played = foreignVersion(instance)
      noteLastGame({
        instance,
        sharedFolder: useInstanceGameDir ? null : gameDir,
        gameFolder: spec.gameDirectory,
        worldsNoted: true,
        ...(played !== instance.version && { foreignVersion: played }),
        risks: keepAnswers(instanceId, stake),
      })
    },
  )
  try {
    // The game reads its mods only now, and their drive may just have gone. No world is open yet.
    requireFiles()
    await refuseMissingMods(instanceId, request)
  } catch (error) {
    kill()
    throw error
  }
  const withoutMods = fabric.hasOwnMods(instanceId) ? withoutLoader : null
  return { ...game, demo, demoIgnored, withoutMods, loader: loader ?? fabric.status(instance) }
}

function worldsBefore(
  { instanceId, instance, versionId, gameDirectory }: LaunchSpec,
  inGame: GameMods,
): GameWorlds {
  const content = contentOf(inGame)
  const worlds = worldsIn(gameDirectory)
  return {
    mods: versionId === instance.loader?.profile ? content : { ...content, mods: [] },
    otherMods: otherMods(inGame),
    isRound: modBisect.searchAround(instanceId) !== null,
    player: activePlayer(),
    savedBefore: Object.fromEntries(worlds.map(world => [markOf(world), savedAt(world)])),
  }
}

/** Everything that a start depends on and the player can change while it is being prepared. */
function choicesOf(instanceId: string): unknown[] {
  const own = instances.requireInstance(instanceId)
  const { minecraft: all, java } = settings.all()
  return [
    accounts.active()?.id,
    // Without any, the game may start without their loader.
    fabric.hasOwnMods(instanceId),
    java,
    ...[own.gameDir, own.memory, own.resolution, own.jvmPreset, own.customJvmArgs, own.autoConnect],
    ...[all.width, all.height, all.fullscreen, all.jvmPreset, all.customJvmArgs, all.autoConnect, all.demo],
  ]
}

/**
 * The request asks for another version than the instance's. That version starts without the instance's mod
 * loader.
 */
function isOtherVersion({ version }: LaunchRequest, instance: InstanceView): boolean {
  return Boolean(version) && version !== instance.version
}

function isFabric({ loader }: InstanceView): boolean {
  return loader?.type.toLowerCase() === 'fabric'
}

/**
 * Installs the mod loader if it is missing, for example in a new instance or after a change of the game
 * version. Returns null if there was nothing to install. Throws if the game would have to do without its mods.
 */
async function installLoader({ instanceId, instance }: PreparedLaunch): Promise<LoaderResult> {
  const { needed, foreign } = fabric.plan(instance)
  if (!needed || foreign) return null
  const { version } = instance
  const mustHave = isFabric(instance) || fabric.hasOwnMods(instanceId)
  if (serverMods.isDisabled() && !mustHave) return null
  emitLaunchEvent({
    type: 'progress',
    instanceId,
    phase: 'loader',
    label: `Installing Fabric for ${version}`,
  })
  try {
    // If there is no connection, the player shouldn't have to wait for a loader that the game can do without.
    return await fabric.installFabric(instanceId, { gameVersion: version, hurry: !mustHave })
  } catch (error) {
    const reason = messageOf(error)
    log.warn(`Fabric could not be installed: ${reason}`)
    const isMissing = error instanceof fabric.NoLoaderError
    if (!mustHave || (isMissing && error.isFinal)) return { ok: false, reason }
    const played = versionOfWorlds(instance.gameDir) ?? lastVersion(instanceId)
    const before = `${played && `${played}, `}the version that you played before`
    if (isMissing) {
      throw new CodedError(FAILURES.version, `${reason} ${NEEDS_MODS} Choose ${before}.`)
    }
    const trouble = diskTrouble(error)
    if (trouble) throw new Error(trouble, { cause: error })
    throw new Error(
      `The mod loader for ${version} can’t be downloaded now. ${NEEDS_MODS} Try again later, or choose ${before}. (${reason})`,
    )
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
async function withCurrentLoader(prepared: PreparedLaunch): Promise<PreparedLaunch> {
  refuseOtherVersion(prepared)
  const instance = instances.get(prepared.instanceId) ?? prepared.instance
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
