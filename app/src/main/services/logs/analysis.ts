/** Finds the log that tells of a game's crash, and has it explained. */
import { basename, dirname } from 'node:path'
import { APP } from '../../../shared/constants.js'
import type { BisectStatus } from '../../../shared/records/bisect.js'
import type { CrashAnalysis } from '../../../shared/records/crash.js'
import type { AnalysisMeta, LogAnalysis, LogFileInfo } from '../../../shared/records/logs.js'
import type { SuspectMod } from '../crash-analyzer/directory.js'
import * as crashAnalyzer from '../crash-analyzer/index.js'
import * as instances from '../instances.js'
import { recentOf } from './buffer.js'
import { isInnocent, isOfCrash, noteCrash, noteInnocent } from './crash-notes.js'
import {
  describe,
  isOfLauncher,
  listFiles,
  readMostUseful,
  readTail,
  resolveLogPath,
  runsFolder,
} from './files.js'
import { serverModsIn, setupOf } from './setup.js'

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

let listMods: (instanceId: string) => Promise<readonly SuspectMod[]> = async () => []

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

/** What a game of this instance has written last, without what the launcher itself says about it. */
function gameLines(instanceId: string): string[] {
  const lines = recentOf(instanceId, ANALYSED_LIVE_LINES).filter(({ source }) => source !== 'launcher')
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
