/** Builds the parts of the game's command line, and prepares two of the game's files. */

import { existsSync, readFileSync, statSync } from 'node:fs'
import { delimiter, join, resolve } from 'node:path'
import { APP } from '../../../../shared/constants.js'
import { FAILURES } from '../../../../shared/failures.js'
import type { AccountRecord } from '../../../../shared/records/accounts.js'
import type { InstanceRecord } from '../../../../shared/records/instances.js'
import { CodedError, codeOf, messageOf } from '../../../util/errors.js'
import { listFolder, writeWholeSync } from '../../../util/files.js'
import { logger } from '../../../util/logger.js'
import * as instances from '../../instances.js'
import { compareVersions } from '../../java/required.js'
import { paths } from '../../paths.js'
import { unsafeLogging } from '../install/plan.js'
import { evaluateRules } from '../install/rules.js'
import type {
  InstallPlan,
  LaunchSpec,
  ResolvedVersion,
  VersionArgument,
  VersionRuleContext,
} from '../types.js'

/** The values of placeholders, by the names that version documents use. */
export type PlaceholderMap = Record<string, string>

export interface PlaceholderFacts {
  instance: Pick<InstanceRecord, 'id'>
  account: Partial<AccountRecord>
  version: Pick<ResolvedVersion, 'id' | 'type' | 'assetIndex' | 'assets'>
  demo?: boolean
  javaPath: string
  nativesDir: string
  classpath: string
  resolution: { width: number; height: number }
  memory: LaunchSpec['memory']
}

export interface ClassPathResult {
  /** All entries as one text, for Java's option. */
  classpath: string
  entries: string[]
  /** Names of planned files that don't exist. */
  missing: string[]
}

export type FullscreenResult =
  { file: string; updated: true } | { file: string; updated: false; error: string }

/** Java 8 and all later versions know these options. */
export const GC_FLAG_SETS: Readonly<Record<string, readonly string[]>> = {
  // Prefers many short pauses to a few noticeable ones, because the game creates garbage at a steady rate.
  g1: [
    '-XX:+UseG1GC',
    '-XX:+UnlockExperimentalVMOptions',
    '-XX:MaxGCPauseMillis=50',
    '-XX:G1HeapRegionSize=8M',
    '-XX:G1NewSizePercent=20',
    '-XX:G1MaxNewSizePercent=45',
    '-XX:G1ReservePercent=20',
    '-XX:G1HeapWastePercent=5',
    '-XX:G1MixedGCCountTarget=4',
    '-XX:G1MixedGCLiveThresholdPercent=90',
    '-XX:InitiatingHeapOccupancyPercent=20',
    '-XX:SurvivorRatio=32',
    '-XX:MaxTenuringThreshold=1',
    '-XX:GCTimeRatio=99',
    '-XX:+ParallelRefProcEnabled',
    '-XX:+ExplicitGCInvokesConcurrent',
    '-XX:+PerfDisableSharedMem',
  ],
  zgc: ['-XX:+UseZGC', '-XX:-ZUncommit', '-XX:ZAllocationSpikeTolerance=5'],
  serial: ['-XX:+UseSerialGC'],
  auto: [],
}

const ZGC_FIRST_MAJOR = 15
/** The automatic choice sets options only for heaps of at least this size. */
const LARGE_HEAP_MB = 4096

/** The first version of the logging library which can be protected by an option alone. */
const FIRST_LOGGING_WITH_OPTION = '2.10'

const OPTIONS_FILE = 'options.txt'
const FULLSCREEN = 'fullscreen:'
/** Permissions of a file that anybody may change. Without them, it is write-protected on every system. */
const MAY_WRITE = 0o222

const log = logger.scope('launch')

export function memoryFlags(minMb: number, maxMb: number): string[] {
  const heap = [`-Xms${minMb}M`, `-Xmx${maxMb}M`]
  // Needed for names and chat messages. On macOS it is the default of every Java.
  return process.platform === 'darwin' ? heap : [...heap, '-Dfile.encoding=UTF-8']
}

/** Adds the options of the chosen garbage collector, or of one that fits, and returns its name. */
export function pushGcFlags(
  args: string[],
  { requested, maxMb, major }: { requested?: string | null; maxMb: number; major: number },
): string {
  const automatic = maxMb >= LARGE_HEAP_MB ? 'g1' : 'auto'
  let chosen = requested && requested !== 'auto' ? requested : automatic
  if (chosen === 'zgc' && major > 0 && major < ZGC_FIRST_MAJOR) {
    log.info(`Java ${major} is too old for the garbage collector ZGC, G1 is used`)
    chosen = 'g1'
  }
  if (Object.hasOwn(GC_FLAG_SETS, chosen)) args.push(...(GC_FLAG_SETS[chosen] ?? []))
  return chosen
}

export function performanceJvmPreset(
  preset: string,
  { gc = 'g1', major = 0 }: { gc?: string; major?: number } = {},
): string[] {
  switch (preset) {
    case 'performance': {
      const knowsMemoryBanks = gc === 'g1' || (gc === 'zgc' && major >= 9)
      return [
        ...(knowsMemoryBanks ? ['-XX:+UseNUMA'] : []),
        '-XX:ReservedCodeCacheSize=400M',
        '-XX:MaxInlineLevel=15',
        '-XX:-UsePerfData',
      ]
    }
    case 'low-latency':
      return ['-XX:MaxGCPauseMillis=20', '-XX:+AlwaysPreTouch', '-XX:+PerfDisableSharedMem']
    default:
      // Keeps stack traces in crash reports, and avoids a full garbage collection every hour.
      return ['-XX:-OmitStackTraceInFastThrow', '-Dsun.rmi.dgc.server.gcInterval=2147483646']
  }
}

export function buildPlaceholders(facts: PlaceholderFacts): PlaceholderMap {
  const { instance, account, version, demo = false, resolution, memory } = facts
  const assetIndex = version.assetIndex?.id ?? version.assets ?? 'legacy'
  const uuid = (account.uuid ?? '').replaceAll('-', '')
  const accessToken = account.accessToken ?? ''
  return {
    auth_player_name: account.name || 'Player',
    version_name: version.id,
    game_directory: instances.gamePath(instance.id),
    assets_root: paths.assets,
    game_assets: join(paths.assets, 'virtual', assetIndex),
    assets_index_name: assetIndex,
    auth_uuid: uuid,
    auth_access_token: accessToken,
    // Versions before 1.7 take token and player id in one value.
    auth_session: accessToken && `token:${accessToken}:${uuid}`,
    auth_xuid: account.xuid || '0',
    clientid: '0',
    user_type: demo ? 'legacy' : 'msa',
    version_type: version.type || 'release',
    natives_directory: facts.nativesDir,
    launcher_name: APP.name.replace(/\s+/g, ''),
    launcher_version: APP.version,
    classpath: facts.classpath,
    classpath_separator: delimiter,
    library_directory: paths.libraries,
    resolution_width: String(resolution.width),
    resolution_height: String(resolution.height),
    user_properties: '{}',
    quickPlayPath: join(paths.cache, 'quick-play.json'),
    mcp_config: '',
    java: facts.javaPath,
    memory_min: `${memory.minMb}M`,
    memory_max: `${memory.maxMb}M`,
  }
}

/** Fills in the placeholders. Unknown placeholders and values that aren't text don't change. */
export function substitute<T>(value: T, placeholders: PlaceholderMap): T | string {
  if (typeof value !== 'string') return value
  return value.replace(/\$\{([^}]+)\}/g, (written, name: string) =>
    Object.hasOwn(placeholders, name) ? (placeholders[name] ?? written) : written,
  )
}

/** The arguments as a list. Versions since 1.13 have a list with rules, older ones a single line. */
export function expandArguments(
  source: string | readonly VersionArgument[] | null | undefined,
  placeholders: PlaceholderMap,
  context: VersionRuleContext,
): string[] {
  const fill = (text: string) => substitute(text, placeholders)
  // Split before the placeholders are filled in, so that a folder with a space in its name stays one
  // argument.
  if (typeof source === 'string') return source.split(/\s+/).filter(Boolean).map(fill)
  if (!Array.isArray(source)) return []
  return source.flatMap((entry: VersionArgument | null) => {
    if (typeof entry === 'string') return fill(entry)
    if (typeof entry !== 'object' || entry === null || !evaluateRules(entry.rules, context)) return []
    const values: unknown[] = Array.isArray(entry.value) ? entry.value : [entry.value]
    return values.filter(value => typeof value === 'string').map(fill)
  })
}

/** Options that keep the game from running code which other players send in the chat. */
export function loggingArguments({ version, loggingConfig }: InstallPlan): string[] {
  const logging = unsafeLogging(version)
  if (logging === undefined) return []
  const safe = ['-Dlog4j2.formatMsgNoLookups=true']
  const argument = version.logging?.client?.argument
  if (argument && loggingConfig && existsSync(loggingConfig.dest)) {
    return [...safe, String(substitute(argument, { path: loggingConfig.dest }))]
  }
  if (compareVersions(logging, FIRST_LOGGING_WITH_OPTION) >= 0) return safe
  throw new CodedError(
    FAILURES.version,
    `Other players could run programs on this computer through a known fault of ${version.id}, and the file that prevents it is missing. Choose another version.`,
  )
}

/**
 * The planned jars in order, followed by those that the player has put into the instance's libraries folder.
 */
export function buildClassPath(plan: InstallPlan, instanceId: string): ClassPathResult {
  const planned = [...plan.libraries, ...(plan.clientJar ? [plan.clientJar] : [])]
  const entries = new Set<string>()
  const missing: string[] = []
  for (const path of [...planned.map(({ dest }) => dest), ...extraJars(instanceId)]) {
    const entry = resolve(path)
    if (entries.has(entry)) continue
    if (existsSync(entry)) entries.add(entry)
    else missing.push(entry.split(/[\\/]/).at(-1) ?? entry)
  }
  return { classpath: [...entries].join(delimiter), entries: [...entries], missing }
}

/** Sets full screen in the game's own options. Never throws. */
export function setFullscreen(gameDirectory: string, wanted: boolean): FullscreenResult {
  const file = join(gameDirectory, OPTIONS_FILE)
  try {
    const present = statSync(file, { throwIfNoEntry: false })
    // A game without options greets its player, and offers the narrator to those who can't see the screen.
    if (!present && !wanted) return { file, updated: true }
    if (present && (present.mode & MAY_WRITE) === 0) {
      return { file, updated: false, error: 'The player has write-protected it.' }
    }
    const lines = readOptions(file)
    const line = `${FULLSCREEN}${wanted}`
    const known = lines.findIndex(option => option.startsWith(FULLSCREEN))
    if (known < 0) lines.push(line)
    else lines[known] = line
    writeWholeSync(file, Buffer.from(`${lines.join('\n')}\n`, 'latin1'))
    return { file, updated: true }
  } catch (cause) {
    const error = messageOf(cause)
    log.warn(`The game's options could not be written: ${error}`)
    return { file, updated: false, error }
  }
}

/**
 * Read with one character for each byte, so that options in any encoding stay the same. Only a missing file
 * counts as empty: an unreadable one still has the player's keys.
 */
function readOptions(file: string): string[] {
  try {
    const lines = readFileSync(file, 'latin1').split(/\r?\n/)
    if (lines.at(-1) === '') lines.pop()
    return lines
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return []
    throw error
  }
}

function extraJars(instanceId: string): string[] {
  const folder = paths.instanceLibraries(instanceId)
  return listFolder(folder)
    .filter(name => name.endsWith('.jar'))
    .map(name => join(folder, name))
}
