/** Puts together everything that one start of the game needs, down to the last argument. */

import { totalmem } from 'node:os'
import { join } from 'node:path'
import { LIMITS } from '../../../../shared/constants.js'
import { FAILURES } from '../../../../shared/failures.js'
import type { InstanceRecord } from '../../../../shared/records/instances.js'
import type { LaunchRequest } from '../../../../shared/records/launch.js'
import type { SettingsDocument } from '../../../../shared/records/settings.js'
import { addressOf, DEFAULT_PORT, parseAddress } from '../../../../shared/server-address.js'
import { splitArguments } from '../../../../shared/typed-java-options.js'
import { CodedError } from '../../../util/errors.js'
import { LEAST_ROOM, roomIn } from '../../../util/files.js'
import { logger } from '../../../util/logger.js'
import * as accounts from '../../accounts/index.js'
import * as serverMods from '../../brand-mods/index.js'
import * as instances from '../../instances.js'
import * as logs from '../../logs/index.js'
import { paths } from '../../paths.js'
import * as settings from '../../settings.js'
import { installVersion } from '../install/installs.js'
import { lookupSrv } from '../servers/ping.js'
import { ensure as ensureFeaturedServer } from '../servers/servers-dat.js'
import type { InstallPlan, LaunchSpec, PreparedLaunch, ResolvedVersion } from '../types.js'
import {
  buildClassPath,
  buildPlaceholders,
  type ClassPathResult,
  expandArguments,
  loggingArguments,
  memoryFlags,
  type PlaceholderMap,
  performanceJvmPreset,
  pushGcFlags,
  setFullscreen,
  substitute,
} from './launch-arguments.js'

const MIN_HEAP_FLOOR_MB = 256
const MAX_HEAP_FLOOR_MB = 512
/** For the system, and for what the game needs besides its heap. */
const RESERVE_MB = 1536
const QUICK_PLAY = '--quickPlayMultiplayer'
/** Snapshots from 13w16a to 13w24b, which don't start with a window size. */
const WITHOUT_SIZE = /^13w(1[6-9]|2[0-4])[a-z]$/
/** 1.17 was the first version for this Java, and the first that looks up a server's real address by itself. */
const FIRST_MAJOR_WITH_LOOKUP = 16

const log = logger.scope('launch')

/** Also creates the instance's folders and prepares the game's own files. */
export async function buildLaunchSpec(
  { instanceId, instance, versionId, plan, java: javaResolution, account }: PreparedLaunch,
  request: LaunchRequest,
): Promise<LaunchSpec> {
  const { version, context } = plan
  if (!version.mainClass) {
    throw new CodedError(FAILURES.version, `Version ${versionId} can’t be started. Choose another one.`)
  }
  const gameDirectory = instances.gamePath(instanceId)
  instances.ensureDirectories(instanceId)
  await requireRoom(join(gameDirectory, 'saves'))
  const nativesDir = paths.instanceNatives(instanceId)
  const chosen = settings.all()
  const memory = heapOf(instance, chosen.java)
  const resolution = {
    width: instance.resolution?.width ?? chosen.minecraft.width,
    height: instance.resolution?.height ?? chosen.minecraft.height,
    fullscreen: instance.resolution?.fullscreen ?? chosen.minecraft.fullscreen,
  }

  const wanted = wantsDemo(request)
  const { demo, ignored: demoIgnored } = demoDecision({ wanted, hasAccount: account.accessToken !== '' })
  if (demoIgnored) log.info('Somebody is signed in, so the full game starts instead of the demo')

  const { classpath, entries } = await completeClassPath(plan, instanceId, versionId)
  const java = javaResolution.java
  const placeholders = buildPlaceholders({
    instance,
    account,
    version,
    demo,
    javaPath: java?.path ?? '',
    nativesDir,
    classpath,
    resolution,
    memory,
  })

  const jvm = javaArguments(instance, plan, placeholders, {
    classpath,
    nativesDir,
    memory,
    major: java?.major ?? 0,
  })
  const game = expandArguments(
    version.arguments.game.length > 0 ? version.arguments.game : version.legacyArguments,
    placeholders,
    context,
  )
  const size = WITHOUT_SIZE.test(version.chain[0] ?? '') ? undefined : resolution
  game.push(...gameArgumentOverrides(game, { resolution: size, demo }))
  game.push(...(await joinArguments(version, instance.autoConnect || chosen.minecraft.autoConnect)))

  setFullscreen(gameDirectory, resolution.fullscreen)
  return {
    instanceId,
    instance,
    versionId,
    version,
    javaResolution,
    gameDirectory,
    nativesDir,
    memory,
    resolution,
    account,
    entries,
    args: [...jvm, version.mainClass, ...game],
    demo,
    demoIgnored,
    featuredServer: await ensureFeaturedServer(gameDirectory, { enabled: !serverMods.isDisabled() }),
  }
}

async function requireRoom(worlds: string): Promise<void> {
  const room = await roomIn(worlds)
  if (room === undefined || room >= LEAST_ROOM) return
  const freeMb = Math.floor(room / 1024 / 1024)
  throw new Error(
    `The disk with your worlds has only ${freeMb} MB left, so the game couldn’t save them for long. Free some space and try again.`,
  )
}

/** Rounds to whole megabytes within the two limits. Anything that isn't a number gives `floor`. */
export function clampMemory(value: unknown, floor: number, cap: number): number {
  const megabytes =
    typeof value === 'string' && value.trim() === '' ? Number.NaN : Number(value ?? Number.NaN)
  if (!Number.isFinite(megabytes)) return floor
  return Math.max(floor, Math.min(cap, Math.round(megabytes)))
}

/** Options that the version's own arguments lack. */
export function gameArgumentOverrides(
  args: readonly string[],
  { resolution, demo = false }: { resolution: { width: number; height: number } | undefined; demo?: boolean },
): string[] {
  const overrides = [
    ...(resolution
      ? [
          ['--width', String(resolution.width)],
          ['--height', String(resolution.height)],
        ]
      : []),
    ...(demo ? [['--demo']] : []),
  ]
  return overrides.filter(([option = '']) => !args.includes(option)).flat()
}

/** A player who is signed in owns the game, so the demo isn't needed. */
export function demoDecision({ wanted, hasAccount }: { wanted: boolean; hasAccount: boolean }): {
  demo: boolean
  ignored: boolean
} {
  return { demo: wanted && !hasAccount, ignored: wanted && hasAccount }
}

export function wantsDemo(request: LaunchRequest): boolean {
  return request.demo === true || settings.all().minecraft.demo === true
}

function heapOf(instance: InstanceRecord, java: SettingsDocument['java']): LaunchSpec['memory'] {
  const machineMb = Math.floor(totalmem() / 1024 / 1024)
  const wanted = clampMemory(instance.memory ?? java.maxMemoryMb, MAX_HEAP_FLOOR_MB, LIMITS.maxRamMb)
  // If the system has none left, it ends the game in the middle of an evening, and what wasn't saved is gone.
  const availableMb = Math.max(Math.floor(machineMb / 2), machineMb - RESERVE_MB)
  const maxMb = Math.max(MAX_HEAP_FLOOR_MB, Math.min(wanted, availableMb))
  if (maxMb < wanted) {
    const advice = `This computer has ${machineMb} MB of memory, so the game gets ${maxMb} MB instead of ${wanted} MB. Choose less in the settings.`
    logs.pushGameLine(advice, 'launcher')
    log.warn(advice)
  }
  const minMb = Math.min(clampMemory(java.minMemoryMb, MIN_HEAP_FLOOR_MB, LIMITS.maxRamMb), maxMb)
  return { minMb, maxMb }
}

/** The account that plays. For the demo it may be empty. */
export async function accountFor(demoWanted: boolean): Promise<LaunchSpec['account']> {
  try {
    if (!accounts.active()) {
      throw new CodedError(
        FAILURES.account,
        'Sign in with your Microsoft account first, then press Play again.',
      )
    }
    const { account, token } = await accounts.accessTokenFor()
    return { ...account, accessToken: token }
  } catch (error) {
    if (!demoWanted) throw error
    return { accessToken: '' }
  }
}

/** Downloads files again that have disappeared since the install. */
async function completeClassPath(
  plan: InstallPlan,
  instanceId: string,
  versionId: string,
): Promise<ClassPathResult> {
  const found = buildClassPath(plan, instanceId)
  if (found.missing.length === 0) return found
  log.warn(`${found.missing.length} files of the game are missing and are downloaded again`)
  await installVersion(instanceId, versionId, { forLaunch: true })
  return buildClassPath(plan, instanceId)
}

/** Everything before the game's main class. The player's own options come last, so that they count. */
function javaArguments(
  { customJvmArgs, jvmPreset }: InstanceRecord,
  plan: InstallPlan,
  placeholders: PlaceholderMap,
  {
    classpath,
    nativesDir,
    memory: { minMb, maxMb },
    major,
  }: { classpath: string; nativesDir: string; memory: LaunchSpec['memory']; major: number },
): string[] {
  const { minecraft, java } = settings.all()
  const custom = [customJvmArgs || minecraft.customJvmArgs, java.customArgs]
    .flatMap(splitArguments)
    .map(word => substitute(word, placeholders))
  // Java refuses to start if two collectors are chosen.
  const choosesGc = custom.some(argument => /^-XX:\+Use\w+GC$/.test(argument))
  const args = memoryFlags(minMb, maxMb)
  const gc = pushGcFlags(args, { requested: choosesGc ? 'custom' : java.garbageCollector, maxMb, major })
  args.push(
    ...performanceJvmPreset(jvmPreset ?? minecraft.jvmPreset, { gc, major }),
    ...loggingArguments(plan),
  )
  const own = expandArguments(plan.version.arguments.jvm, placeholders, plan.context)
  // Version documents before 1.13 don't have these two options, even if a mod loader adds others.
  if (!own.includes(classpath)) args.push(`-Djava.library.path=${nativesDir}`, '-cp', classpath)
  return [...args, ...own, ...custom]
}

/** Makes the game join a server when it starts. Versions before 1.20 take host and port separately. */
async function joinArguments(
  { arguments: known, javaVersion }: ResolvedVersion,
  target: string,
): Promise<string[]> {
  const server = parseAddress(target)
  if (!server) return []
  const knowsQuickPlay = known.game.some(
    argument => typeof argument !== 'string' && argument.value.includes(QUICK_PLAY),
  )
  if (knowsQuickPlay) return [QUICK_PLAY, addressOf(server)]
  const isOld = (javaVersion?.majorVersion ?? 0) < FIRST_MAJOR_WITH_LOOKUP
  const { host, port } = (isOld && server.port === DEFAULT_PORT && (await lookupSrv(server.host))) || server
  return ['--server', host, ...(port === DEFAULT_PORT ? [] : ['--port', String(port)])]
}
