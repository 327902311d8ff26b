/**
 * Notes on disk for the next launcher. A game keeps running when its launcher dies: the next one must neither
 * start a second game in the same worlds nor delete them. And a player whose launcher has closed for the game
 * still wants to know why that crashed.
 */
import { execFile } from 'node:child_process'
import { readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { uptime } from 'node:os'
import { setTimeout as sleep } from 'node:timers/promises'
import { promisify } from 'node:util'
import { system } from '../../../../platform/index.js'
import type { GameLog, GameStart } from '../../../../shared/records/launch.js'
import { codeOf, messageOf } from '../../../util/errors.js'
import { isRunning, onceReleased } from '../../../util/files.js'
import { NEW_HELD_MS } from '../../../util/held.js'
import { logger } from '../../../util/logger.js'
import { isPlainObject } from '../../../util/objects.js'
import { paths } from '../../paths.js'
import type { PlayedGame } from '../worlds/played.js'

export interface NotedGame extends GameStart, PlayedGame {
  /** See `identityOf`. */
  mark?: string
}

/** Starting a program can take this long on Windows. */
const ASK_LIMIT_MS = 10_000
/** A busy system sometimes gives a wrong answer, so a game has only ended if it is still gone after this time. */
const LOOK_AGAIN_MS = 1000

const run = promisify(execFile)
const log = logger.scope('launch')

/** Saves which game is running. Returns the error if that fails. */
export function noteGame(game: NotedGame): unknown {
  return change({ running: game })
}

/** Call it once nothing is left to do for this game. */
export function forgetGame(pid: number): void {
  // The next one may be running already.
  if (notedGame()?.pid === pid) change({ running: undefined })
}

/** The last game, if its launcher ended before it did, or before everything that follows its end was done. */
export function notedGame(): NotedGame | undefined {
  const { running } = read()
  return isNotedGame(running) ? running : undefined
}

/** Saves which crash the player hasn't been told of; undefined if there is none. */
export function noteCrash(crash: GameLog | undefined): void {
  if (crash || read().crash) change({ crash })
}

export function notedCrash(): GameLog | undefined {
  const { crash } = read()
  return isGameLog(crash) ? crash : undefined
}

function change(news: { running?: NotedGame | undefined; crash?: GameLog | undefined }): unknown {
  const { running, crash } = { ...read(), ...news }
  const file = paths.files.launches
  try {
    // Written synchronously and whole, because the launcher may be killed at any moment. It needn't survive a
    // power cut, which ends the game, too.
    if (running || crash) {
      writeFileSync(`${file}.new`, JSON.stringify({ running, crash }))
      onceReleased(() => renameSync(`${file}.new`, file), NEW_HELD_MS)
    } else rmSync(file, { force: true })
    return undefined
  } catch (error) {
    log.warn(`The running game could not be noted: ${messageOf(error)}`)
    return error
  }
}

function read(): Record<string, unknown> {
  try {
    const text = onceReleased(() => readFileSync(paths.files.launches, 'utf8'), NEW_HELD_MS)
    const notes: unknown = JSON.parse(text)
    return isPlainObject(notes) ? notes : {}
  } catch (error) {
    if (codeOf(error) !== 'ENOENT') log.warn(`The last game is not known: ${messageOf(error)}`)
    return {}
  }
}

/**
 * Identifies a process even if its id is reused, by the time at which it started. If possible, that is
 * counted from the computer's boot, so changes to the clock don't matter. Empty if it has ended, but its parent
 * hasn't noticed yet. Undefined if there is no such process, or if the system doesn't say.
 */
export async function identityOf(pid: number): Promise<string | undefined> {
  try {
    if (process.platform === 'linux') {
      const boot = await readFile('/proc/sys/kernel/random/boot_id', 'utf8')
      const status = await readFile(`/proc/${pid}/stat`, 'utf8')
      // The name in brackets may contain anything. The start time is the twentieth field after it.
      const fields = status.slice(status.lastIndexOf(')') + 2).split(' ')
      return fields[0] === 'Z' ? '' : `${boot.trim()} ${fields[19]}`
    }
    const [tool, args] =
      process.platform === 'win32'
        ? [
            system.windowsProgram('powershell'),
            ['-NoProfile', '-Command', `(Get-Process -Id ${pid}).StartTime.ToFileTimeUtc()`],
          ]
        : ['ps', ['-p', String(pid), '-o', 'lstart=']]
    const env = { ...process.env, LC_ALL: 'C', TZ: 'UTC' }
    const { stdout } = await run(tool, args, { windowsHide: true, timeout: ASK_LIMIT_MS, env })
    return stdout.trim() || undefined
  } catch {
    return undefined
  }
}

/** Whether the game is gone. As long as nobody can tell, it isn't: a second one would damage its worlds. */
export async function hasEnded(game: NotedGame): Promise<boolean> {
  if (await mayRun(game)) return false
  await sleep(LOOK_AGAIN_MS, undefined, { ref: false })
  return !(await mayRun(game))
}

async function mayRun({ pid, startedAt, mark }: NotedGame): Promise<boolean> {
  if (!isRunning(pid)) return false
  // Systems reuse the ids of ended processes.
  const present = mark === undefined ? undefined : await identityOf(pid)
  if (present !== undefined) return present === mark
  const isFromThisBoot = mark !== undefined || startedAt > Date.now() - uptime() * 1000
  return isFromThisBoot && (await isJava(pid))
}

/** True if the system doesn't say which program it is. */
async function isJava(pid: number): Promise<boolean> {
  const [tool, args] =
    process.platform === 'win32'
      ? [system.windowsProgram('tasklist'), ['/FI', `PID eq ${pid}`, '/FO', 'CSV', '/NH']]
      : ['ps', ['-p', String(pid), '-o', 'comm=']]
  try {
    const { stdout } = await run(tool, args, { windowsHide: true, timeout: ASK_LIMIT_MS })
    return stdout.trim() === '' || (/java/i.test(stdout) && !stdout.includes('<defunct>'))
  } catch (error) {
    log.warn(`The system did not say whether the last game still runs: ${messageOf(error)}`)
    return true
  }
}

export function isNotedGame(value: unknown): value is NotedGame {
  if (!isPlainObject(value)) return false
  const { pid, startedAt, instanceId, versionId, captureFile } = value
  const { folder = '', releaseTime = '', mark = '' } = value
  const texts = [instanceId, versionId, captureFile, folder, releaseTime, mark]
  const areTexts = texts.every(text => typeof text === 'string')
  return areTexts && typeof pid === 'number' && pid > 0 && typeof startedAt === 'number'
}

function isGameLog(value: unknown): value is GameLog {
  return isPlainObject(value) && typeof value.instanceId === 'string' && typeof value.captureFile === 'string'
}
