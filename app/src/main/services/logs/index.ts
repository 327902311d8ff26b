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
import { basename } from 'node:path'
import type { LogReadResult, LogTailReply } from '../../../shared/records/logs.js'
import { messageOf } from '../../util/errors.js'
import { logger } from '../../util/logger.js'
import * as instances from '../instances.js'
import * as settings from '../settings.js'
import * as buffer from './buffer.js'
import { forgetCrash, forgetRemoved } from './crash-notes.js'
import { currentLog, describe, listFiles, readMostUseful, resolveLogPath, runsFolder } from './files.js'
import { noteRun } from './owners.js'
import { FileTail } from './tail.js'

export { analyse, analysedText, findSuspectsIn, noteSearch, shareText } from './analysis.js'
export { on, pushGameLine, pushLines, recent } from './buffer.js'
export { noteGoodEnd } from './crash-notes.js'
export { currentLog, listFiles, readTail, resolveLogPath } from './files.js'
export { memoryOf } from './setup.js'

const log = logger.scope('logs')
let tail: FileTail | undefined
/** The log file of the running game, whose output also arrives through a pipe. */
let pipedLog: string | undefined

/** Call it after the instances have been opened. */
export function init(): void {
  applyCapacity()
  forgetRemoved()
  instances.on(forgetRemoved)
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
    const lines = buffer.recentOf(instanceId, count).map(({ text }) => text)
    return { file: null, lines, live: true, files: [] }
  }
  return { file: newest, lines: await readMostUseful(newest.path, count).catch(() => []), files }
}

/** Call it with an instance when its game sends its output through a pipe, and without one when that has ended. */
export function setPipedGame(instanceId?: string): void {
  pipedLog = instanceId === undefined ? undefined : currentLog(instanceId)
  if (instanceId === undefined) return
  forgetCrash(currentLog(instanceId))
  buffer.setOwner(instanceId)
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
  applyCapacity()
  buffer.empty()
  return { cleared: true }
}

function applyCapacity(): void {
  buffer.setCapacity(settings.get('advanced.gameLogBuffer', 0))
}
