/**
 * A game keeps running when its launcher dies. A note on disk tells the next launcher, so that it neither
 * starts a second game in the same worlds nor deletes them.
 */
import { execFile } from 'node:child_process'
import { readFileSync, rmSync, writeFileSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { uptime } from 'node:os'
import { promisify } from 'node:util'
import { system } from '../../../../platform/index.js'
import type { GameStart } from '../../../../shared/records/launch.js'
import { codeOf, messageOf } from '../../../util/errors.js'
import { logger } from '../../../util/logger.js'
import { isPlainObject } from '../../../util/objects.js'
import { paths } from '../../paths.js'

export interface NotedGame extends GameStart {
  /** Milliseconds since the epoch. */
  startedAt: number
  /** See `identityOf`. */
  mark?: string
}

/** Starting a program can take this long on Windows. */
const ASK_LIMIT_MS = 10_000

const run = promisify(execFile)
const log = logger.scope('launch')

/** Saves which game is running; undefined if none is. */
export function noteGame(game: NotedGame | undefined): void {
  try {
    // Written synchronously, because the launcher may be killed at any moment. It needn't survive a power
    // cut, which ends the game, too.
    if (game) writeFileSync(paths.files.launches, JSON.stringify({ running: game }))
    else rmSync(paths.files.launches, { force: true })
  } catch (error) {
    log.warn(`The running game could not be noted: ${messageOf(error)}`)
  }
}

/** The game that was running when the last launcher was killed. It may have ended since. */
export function readNote(): NotedGame | undefined {
  try {
    const note: unknown = JSON.parse(readFileSync(paths.files.launches, 'utf8'))
    return isPlainObject(note) && isNotedGame(note.running) ? note.running : undefined
  } catch (error) {
    if (codeOf(error) !== 'ENOENT') log.warn(`The last game is not known: ${messageOf(error)}`)
    return undefined
  }
}

/**
 * Identifies a process even if its id is reused, by the time at which it started. If possible, that is
 * counted from the computer's boot, so changes to the clock don't matter. Undefined if there is no such
 * process, or if the system doesn't say.
 */
export async function identityOf(pid: number): Promise<string | undefined> {
  try {
    if (process.platform === 'linux') {
      const boot = await readFile('/proc/sys/kernel/random/boot_id', 'utf8')
      const status = await readFile(`/proc/${pid}/stat`, 'utf8')
      // The name in brackets may contain anything. The start time is the twentieth field after it.
      const start = status.slice(status.lastIndexOf(')') + 2).split(' ')[19]
      return start && `${boot.trim()} ${start}`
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

/** False if the id now belongs to another process, which may even be another Java. */
export async function isSameProcess({ pid, mark }: NotedGame): Promise<boolean> {
  const present = mark === undefined ? undefined : await identityOf(pid)
  return present === undefined || present === mark
}

/** Also checks that the process is a Java, because systems reuse the ids of ended processes. */
export async function stillRuns({ pid, startedAt, mark }: NotedGame): Promise<boolean> {
  if (mark === undefined && startedAt < Date.now() - uptime() * 1000) return false
  const [tool, args] =
    process.platform === 'win32'
      ? [system.windowsProgram('tasklist'), ['/FI', `PID eq ${pid}`, '/FO', 'CSV', '/NH']]
      : ['ps', ['-p', String(pid), '-o', 'comm=']]
  try {
    const { stdout } = await run(tool, args, { windowsHide: true, timeout: ASK_LIMIT_MS })
    return /java/i.test(stdout) && !stdout.includes('<defunct>')
  } catch {
    return false
  }
}

function isNotedGame(value: unknown): value is NotedGame {
  if (!isPlainObject(value)) return false
  const { pid, startedAt, instanceId, versionId, captureFile, mark } = value
  const texts = [instanceId, versionId, captureFile].every(text => typeof text === 'string')
  if (mark !== undefined && typeof mark !== 'string') return false
  return texts && typeof pid === 'number' && pid > 0 && typeof startedAt === 'number'
}
