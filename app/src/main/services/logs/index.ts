/**
 * The game's live output and its log files.
 *
 * The module that runs the game feeds its output in here. Use one `LineDecoder` per stream to keep lines and
 * characters whole, and call `maskTokens` before anything stores or shows the text:
 *
 *     const text = maskTokens(decoder.write(chunk))
 *     logs.pushLines(text)
 */
import { truncateSync } from 'node:fs'
import { basename, dirname } from 'node:path'
import { APP } from '../../../shared/constants.js'
import type { BisectStatus } from '../../../shared/records/bisect.js'
import type { CrashAnalysis } from '../../../shared/records/crash.js'
import type {
  AnalysisMeta,
  LogAnalysis,
  LogFileInfo,
  LogReadResult,
  LogTailReply,
} from '../../../shared/records/logs.js'
import { messageOf } from '../../util/errors.js'
import { logger } from '../../util/logger.js'
import type { SuspectMod } from '../crash-analyzer/directory.js'
import * as crashAnalyzer from '../crash-analyzer/index.js'
import * as instances from '../instances.js'
import * as settings from '../settings.js'
import * as buffer from './buffer.js'
import { isInnocent, isOfCrash, noteCrash, noteInnocent } from './crash-notes.js'
import {
  currentLog,
  describe,
  isOfLauncher,
  listFiles,
  readMostUseful,
  readTail,
  resolveLogPath,
  runsFolder,
} from './files.js'
import { noteRun } from './owners.js'
import { serverModsIn, setupOf } from './setup.js'
import { FileTail } from './tail.js'

export { on, pushGameLine, pushLines, recent } from './buffer.js'
export { noteGoodEnd } from './crash-notes.js'
export { currentLog, listFiles, readTail, resolveLogPath } from './files.js'
export { memoryOf } from './setup.js'

const LIVE_LOG = 'Live log'
const ANALYSED_LINES = 4000
const ANALYSED_LIVE_LINES = 2000
/** If a report is read together with what the game had printed before. */
const LINES_BEFORE = 1500
const LINES_OF_REPORT = ANALYSED_LINES - LINES_BEFORE
/** How many of the latest games are searched for one that crashed. */
const SEARCHED_GAMES = 10
const JAVA_REPORT = /\bhs_err_pid\d+\.log\b/
/** The game continues to log for a moment after it has written a crash report. */
const SAME_CRASH_MS = 60_000

const log = logger.scope('logs')
let tail: FileTail | undefined
/** The log file of the running game, whose output also arrives through a pipe. */
let pipedLog: string | undefined
/** The instance whose game has written the live log. */
let liveOwner: string | undefined
let listMods: (instanceId: string) => Promise<readonly SuspectMod[]> = async () => []

/** Applies the setting for the size of the live log. `clear` does so again. */
export function init(): true {
  buffer.setCapacity(settings.get('advanced.gameLogBuffer', 0))
  return true
}

/** Registers how to list an instance's mods, so that a crash can be traced to one of them. */
export function findSuspectsIn(list: typeof listMods): void {
  listMods = list
}

/** Call it with every search for a broken mod that has ended. */
export function noteSearch({
  instanceId,
  outcome,
  candidates,
}: Pick<BisectStatus, 'instanceId' | 'outcome' | 'candidates'>): void {
  noteInnocent(instanceId, outcome === 'not-mods' ? candidates.map(({ file }) => file) : [])
}

/**
 * The lines of a log file. If `file` can't be used: of the newest crash report, or else the newest log, or
 * else the live log.
 */
export async function read(instanceId: string, file?: string, count = 500): Promise<LogReadResult> {
  const path = resolveLogPath(instanceId, file)
  if (path !== null) {
    const info = await describe(instanceId, path)
    if (!info) throw new Error(`The log file ${basename(path)} doesn’t exist any more.`)
    return { file: info, lines: await readMostUseful(path, count), files: await listFiles(instanceId) }
  }
  const files = await listFiles(instanceId)
  const newest = files.find(({ kind }) => kind === 'crash') ?? files[0]
  if (!newest) {
    return { file: null, lines: isLiveOf(instanceId) ? liveLines(count) : [], live: true, files: [] }
  }
  return { file: newest, lines: await readMostUseful(newest.path, count).catch(() => []), files }
}

/** Call it with an instance when its game sends its output through a pipe, and without one when that has ended. */
export function setPipedGame(instanceId?: string): void {
  pipedLog = instanceId === undefined ? undefined : currentLog(instanceId)
  if (instanceId === undefined) return
  liveOwner = instanceId
  noteRun(runsFolder(instanceId), instanceId)
}

/**
 * Adds everything that the game writes to its log from now on to the live log. Only one file is followed at a
 * time.
 */
export function startTail(instanceId: string): LogTailReply {
  stopTail()
  const file = currentLog(instanceId)
  tail = new FileTail(
    file,
    lines => buffer.pushLines(lines, 'file'),
    // Compares files, not instances: they may share a game folder. The output of a game from an earlier
    // launcher arrives only through its file.
    () => file === pipedLog,
  )
  return { tailing: true, file }
}

/** Whether a page shows what the game writes. */
export function isTailing(): boolean {
  return tail !== undefined
}

export function stopTail(): { tailing: false } {
  tail?.stop()
  tail = undefined
  return { tailing: false }
}

export function shutdown(): void {
  stopTail()
}

/** Clears the live log. The game's current log file is emptied only if `file` names it. */
export function clear(instanceId?: string, file?: string): { cleared: true } {
  if (instanceId !== undefined && resolveLogPath(instanceId, file) === currentLog(instanceId)) {
    try {
      truncateSync(currentLog(instanceId))
    } catch (error) {
      log.warn("The game's log could not be emptied", { reason: messageOf(error) })
    }
  }
  init()
  buffer.empty()
  return { cleared: true }
}

/**
 * Without a game's file it analyses the latest crash, else the newest log, else the live log. Pass
 * `hasCrashed` once if this log's game is known to have crashed; that is remembered.
 */
export async function analyse(
  instanceId: string,
  file?: string,
  { hasCrashed = false } = {},
): Promise<LogAnalysis> {
  const chosen = resolveLogPath(instanceId, file)
  const path = chosen && !isOfLauncher(chosen) ? chosen : await latestCrash(instanceId)
  if (path !== undefined && hasCrashed) noteCrash(path)
  const lines = path === undefined ? gameLines(instanceId) : await linesToAnalyse(instanceId, path)
  const at = path === undefined ? Date.now() : (await describe(instanceId, path))?.modified
  const found = await listMods(instanceId).catch(() => [])
  const listed = found.map(mod => ({
    ...mod,
    isInnocent: isInnocent(instanceId, mod.fileName, at ?? Date.now()),
  }))
  const serverMods = serverModsIn(instanceId)
  const isCrash = hasCrashed || (path !== undefined && isOfCrash(path))
  const setup = setupOf(instanceId, listed, serverMods.length > 0)
  const analysis = crashAnalyzer.analyse(lines.join('\n'), [...listed, ...serverMods], {
    hasCrashed: isCrash,
    setup,
  })
  const meta = metaOf(instanceId, listed.filter(({ enabled }) => enabled).length, setup.mods > 1)
  if (path === undefined) return { ...analysis, source: LIVE_LOG, meta }
  return { ...analysis, source: basename(path), file: path, ...(at && { at }), meta }
}

/** A report of the analysis that the player can give to anyone who helps. */
export function shareText(analysis: Partial<CrashAnalysis> & { meta?: Partial<AnalysisMeta> }): string {
  return crashAnalyzer.toShareText(analysis, analysis.meta)
}

/** The lines that `analyse` reads, as one text. Empty if the file is gone. */
export async function analysedText(instanceId: string, file?: string): Promise<string> {
  const path = resolveLogPath(instanceId, file)
  const lines = path ? await linesToAnalyse(instanceId, path).catch(() => []) : gameLines(instanceId)
  return lines.join('\n')
}

/** Whether the live log may be this instance's. The game of an earlier launcher has no known owner. */
function isLiveOf(instanceId: string): boolean {
  return liveOwner === undefined || liveOwner === instanceId
}

function liveLines(count: number): string[] {
  return buffer.recent(count).map(({ text }) => text)
}

/** What a game of this instance has written last, without what the launcher itself says about it. */
function gameLines(instanceId: string): string[] {
  if (!isLiveOf(instanceId)) return []
  const lines = buffer.recent(ANALYSED_LIVE_LINES).filter(({ source }) => source !== 'launcher')
  return lines.map(({ text }) => text)
}

/**
 * A crash report tells only what broke last. If the output of the same game is there, its end comes first: a mod
 * may have failed before.
 */
async function linesToAnalyse(instanceId: string, path: string): Promise<string[]> {
  const lines = await readMostUseful(path, ANALYSED_LINES)
  const files = await listFiles(instanceId)
  if (!lines.slice(0, 5).some(crashAnalyzer.startsReport)) {
    // When Java itself crashes, it only prints where it has written the rest.
    const name = lines.map(line => JAVA_REPORT.exec(line)?.[0]).findLast(Boolean)
    const report = files.find(file => file.name === name && file.path !== path)
    if (!report) return lines
    const more = await readMostUseful(report.path, LINES_BEFORE).catch(() => [])
    return [...lines.slice(-LINES_OF_REPORT), ...more]
  }
  const written = files.find(file => file.path === path)?.modified ?? 0
  const output = files.find(
    file =>
      dirname(file.path) === runsFolder(instanceId) && Math.abs(file.modified - written) < SAME_CRASH_MS,
  )
  const printed = output ? await readTail(output.path, ANALYSED_LINES).catch(() => []) : []
  const end = printed.findLastIndex(crashAnalyzer.startsReport)
  return [
    ...printed.slice(Math.max(0, end - LINES_BEFORE), Math.max(0, end)),
    ...lines.slice(0, LINES_OF_REPORT),
  ]
}

/**
 * The newest crash report, unless the game has crashed again since without writing one, for example at
 * startup. Games that have ended well since don't matter.
 */
async function latestCrash(instanceId: string): Promise<string | undefined> {
  const files = await listFiles(instanceId)
  const report = files.find(({ kind }) => kind === 'crash')
  const isOutput = ({ path }: LogFileInfo) => dirname(path) === runsFolder(instanceId)
  const isLater = ({ modified }: LogFileInfo) => modified > (report?.modified ?? 0) + SAME_CRASH_MS
  const logs = files.filter(file => file.kind === 'game' || isOutput(file))
  for (const later of logs.filter(isLater).slice(0, SEARCHED_GAMES)) {
    if (isOfCrash(later.path)) return later.path
    const lines = await readTail(later.path, ANALYSED_LINES).catch(() => [])
    if (crashAnalyzer.showsCrash(lines.join('\n'))) return later.path
  }
  return (report ?? logs.find(({ kind }) => kind === 'game'))?.path
}

function metaOf(instanceId: string, modCount: number, canSearch: boolean): AnalysisMeta {
  const instance = instances.get(instanceId)
  const { type, version } = instance?.loader ?? {}
  return {
    launcherVersion: APP.version,
    instanceId,
    instanceName: instance?.name ?? 'Unknown instance',
    version: instance?.version || 'Not chosen yet',
    loader: [type, version].filter(Boolean).join(' ') || 'None',
    modCount,
    canSearch,
  }
}
