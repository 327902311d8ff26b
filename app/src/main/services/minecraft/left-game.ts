/**
 * A game goes on when its launcher dies. A note tells the next launcher of it, so that nobody starts a second game
 * into the same worlds, or deletes them.
 */
import { execFile } from 'node:child_process'
import { readFileSync, rmSync } from 'node:fs'
import { uptime } from 'node:os'
import { promisify } from 'node:util'
import type { GameStart } from '../../../shared/records/launch.js'
import { codeOf, messageOf } from '../../util/errors.js'
import { writeWholeSync } from '../../util/files.js'
import { logger } from '../../util/logger.js'
import { isPlainObject } from '../../util/objects.js'
import { paths } from '../paths.js'

export interface NotedGame extends GameStart {
  /** ms since the epoch. */
  startedAt: number
}

const run = promisify(execFile)
const log = logger.scope('launch')

/** Undefined: no game runs. */
export function noteGame(game: NotedGame | undefined): void {
  try {
    if (game) writeWholeSync(paths.files.launches, JSON.stringify({ running: game }))
    else rmSync(paths.files.launches, { force: true })
  } catch (error) {
    log.warn(`The running game could not be noted: ${messageOf(error)}`)
  }
}

/** The game of a launcher that ended without an orderly end. It may have ended since, too. */
export function readNote(): NotedGame | undefined {
  try {
    const note: unknown = JSON.parse(readFileSync(paths.files.launches, 'utf8'))
    return isPlainObject(note) && isNotedGame(note.running) ? note.running : undefined
  } catch (error) {
    if (codeOf(error) !== 'ENOENT') log.warn(`The last game is not known: ${messageOf(error)}`)
    return undefined
  }
}

/** Asks for the program, too: systems give the number of an ended process to another one sooner or later. */
export async function stillRuns({ pid, startedAt }: NotedGame): Promise<boolean> {
  if (startedAt < Date.now() - uptime() * 1000) return false
  const [tool, args] =
    process.platform === 'win32'
      ? ['tasklist', ['/FI', `PID eq ${pid}`, '/FO', 'CSV', '/NH']]
      : ['ps', ['-p', String(pid), '-o', 'comm=']]
  try {
    const { stdout } = await run(tool, args, { windowsHide: true })
    return /java/i.test(stdout) && !stdout.includes('<defunct>')
  } catch {
    return false
  }
}

function isNotedGame(value: unknown): value is NotedGame {
  if (!isPlainObject(value)) return false
  const { pid, startedAt, instanceId, versionId, captureFile } = value
  const texts = [instanceId, versionId, captureFile].every(text => typeof text === 'string')
  return texts && typeof pid === 'number' && pid > 0 && typeof startedAt === 'number'
}
