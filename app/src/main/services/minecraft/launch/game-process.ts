/** The one running game: its start, its output, its end and what that end means. */

import { type ChildProcess, execFile, spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync } from 'node:fs'
import { readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { system } from '../../../../platform/index.js'
import type { GameStart, GameStatus, KillResult } from '../../../../shared/records/launch.js'
import type { PlaySession } from '../../../../shared/records/stats.js'
import { versionName } from '../../../../shared/version-name.js'
import { codeOf, messageOf } from '../../../util/errors.js'
import { diskTrouble, makeFolder } from '../../../util/files.js'
import { logger } from '../../../util/logger.js'
import * as accounts from '../../accounts/index.js'
import * as serverMods from '../../brand-mods/index.js'
import { tellsOfCrash } from '../../crash-analyzer/index.js'
import * as instances from '../../instances.js'
import * as logs from '../../logs/index.js'
import * as stats from '../../stats/index.js'
import type { LaunchSpec } from '../types.js'
import { sendCrashReport } from './crash-report.js'
import { GameOutput, hideSecretInFile } from './game-output.js'
import { emitLaunchEvent } from './launch-events.js'
import { identityOf, isSameProcess, type NotedGame, noteGame, readNote, stillRuns } from './orphaned-game.js'

interface RunningGame extends NotedGame {
  /** Undefined for a game that an earlier launcher started. */
  child: ChildProcess | undefined
  /** The player or the launcher asked the game to end. */
  stopRequested: boolean
  /** Undefined until the play time has been counted. */
  session: PlaySession | null | undefined
  /** Resolves once the end has been dealt with. */
  ended: Promise<void>
}

/** Early failures of the game arrive before the start counts as answered. */
const START_ANSWER_MS = 1200
const FORCED_END_MS = 4000
/** A program that the game started may keep its output open for ever. */
const DRAIN_MS = 2000
/** A game that ends sooner has told what is wrong with its start, or was closed again at once. */
const SHORT_RUN_MS = 5000
/** How often the launcher looks whether a game that isn't its own has ended. */
const LOOK_MS = 2000
/** How systems end a Java program: at a logout, from a terminal or a task manager. */
const ENDED_FROM_OUTSIDE = new Set([129, 130, 143])
/** The Java runtime itself has crashed, mostly in a graphics driver. */
const CRASH_SIGNALS: ReadonlySet<string | null> = new Set([
  'SIGABRT',
  'SIGBUS',
  'SIGFPE',
  'SIGILL',
  'SIGSEGV',
])

/** With the one about to start. */
const RUNS_KEPT = 20

const log = logger.scope('launch')
let running: RunningGame | undefined
/** Whether the game of an earlier launcher still runs. Some systems take seconds to tell. */
let leftGameRuns: Promise<boolean> = Promise.resolve(false)

/** Resolves a moment after the process has started, or with its end. */
export async function startGame(spec: LaunchSpec): Promise<GameStart> {
  await leftGameRuns
  if (running) throw neverRan('The game is still running. Close it before you start it again.')
  const { instanceId, versionId, gameDirectory, account, instance } = spec
  const java = spec.javaResolution.java?.path ?? ''
  const captureFile = await prepareCaptureFile(gameDirectory)
  const output = new GameOutput(captureFile, account.accessToken)
  const startedAt = Date.now()
  let child: ChildProcess
  try {
    child = spawn(withoutConsole(java), spec.args, {
      cwd: gameDirectory,
      env: environmentFor(instanceId),
      stdio: ['ignore', 'pipe', 'pipe'],
      // On Windows this would hide the game's own window as well.
      windowsHide: false,
    })
    await once(child, 'spawn')
  } catch (error) {
    void output.close()
    throw startFailure(error, java)
  }
  const { pid = 0 } = child
  const start: GameStart = { pid, instanceId, versionId, captureFile }
  const game = lookAfter({ ...start, startedAt }, child)
  logs.hearGame(instanceId)
  noteGame({ ...start, startedAt })
  void identityOf(pid).then(mark => {
    if (running === game && mark) noteGame({ ...start, startedAt, mark })
  })
  const end = watch(game, child, output)
  game.ended = end.then(() => cleanLogs(game, account.accessToken))
  stats.startSession(instanceId)
  if (!serverMods.isDisabled()) serverMods.startLive(instanceId)
  logs.pushGameLine(`${versionName(versionId)} has started (${instance.name})`, 'launcher')
  log.info(`The game has started as process ${pid}`)
  tellRunning()
  // A game that has ended can be started again at once.
  await Promise.race([end, sleep(START_ANSWER_MS)])
  return start
}

/** Looks after a game that outlived the launcher which started it, if there is one. */
export async function adoptLeftGame(): Promise<void> {
  const left = readNote()
  if (!left) {
    // Counted up to the last moment at which anybody saw it run.
    stats.endSession('exited')
    return
  }
  leftGameRuns = isSameProcess(left).then(isSame => isSame && stillRuns(left))
  if (await leftGameRuns) {
    log.info(`The game of an earlier launcher still runs as process ${left.pid}`)
    stats.continueSession()
    const game = lookAfter(left)
    game.ended = watchLeftGame(game)
    tellRunning()
    await game.ended
  } else {
    noteGame(undefined)
    stats.endSession('exited')
  }
  await accounts.unlock()
  await cleanLogs(left, accounts.active()?.accessToken ?? '')
}

export function status(): GameStatus {
  if (!running) return { running: false }
  const { pid, instanceId, versionId, captureFile, startedAt } = running
  return {
    running: true,
    pid,
    instanceId,
    instanceName: instances.get(instanceId)?.name ?? null,
    versionId,
    startedAt,
    runningMs: Date.now() - startedAt,
    captureFile,
  }
}

/** Asks the game to end, and makes it end when it hasn't done so after four seconds. */
export function kill(): KillResult {
  if (!running) return { killed: false, reason: 'No game is running.' }
  const game = running
  const { child, pid, stopRequested } = game
  // A game that has just crashed by itself stays crashed.
  game.stopRequested ||= !child || (child.exitCode === null && child.signalCode === null)
  if (process.platform === 'win32') {
    execFile(
      system.windowsProgram('taskkill'),
      ['/PID', String(pid), '/T', '/F'],
      { windowsHide: true },
      error => {
        if (error) send(game, 'SIGTERM')
      },
    )
  } else {
    send(game, 'SIGTERM')
    if (!stopRequested) {
      const timer = setTimeout(() => send(game, 'SIGKILL'), FORCED_END_MS)
      game.ended.then(() => clearTimeout(timer))
    }
  }
  return { killed: true, pid }
}

/**
 * For the end of the launcher. The play time is counted first: the launcher may be gone before the game is.
 */
export async function endGame(): Promise<void> {
  const game = running
  if (!game) return
  kill()
  countPlayTime(game, null, Date.now() - game.startedAt)
  await Promise.race([game.ended, sleep(FORCED_END_MS + DRAIN_MS, undefined, { ref: false })])
}

function lookAfter(game: NotedGame, child?: ChildProcess): RunningGame {
  running = { ...game, child, stopRequested: false, session: undefined, ended: Promise.resolve() }
  return running
}

function tellRunning(): void {
  const current = status()
  if (current.running) emitLaunchEvent({ type: 'status', state: 'running', ...current })
}

function send({ child, pid }: RunningGame, signal: NodeJS.Signals): void {
  if (child) {
    child.kill(signal)
    return
  }
  try {
    process.kill(pid, signal)
  } catch {
    // It has just ended.
  }
}

async function prepareCaptureFile(gameDirectory: string): Promise<string> {
  const folder = join(gameDirectory, 'logs', 'launcher')
  try {
    makeFolder(folder)
  } catch (cause) {
    throw neverRan(diskTrouble(cause) ?? messageOf(cause))
  }
  await forgetOldRuns(folder).catch(error => log.warn(`Old output stays: ${messageOf(error)}`))
  return join(folder, `run-${new Date().toISOString().replace(/[:.]/g, '-')}.log`)
}

/** Their names begin with the time. */
async function forgetOldRuns(folder: string): Promise<void> {
  const runs = (await readdir(folder)).filter(name => /^run-.*\.log$/.test(name)).sort()
  for (const name of runs.slice(0, 1 - RUNS_KEPT)) await rm(join(folder, name))
}

/** On Windows `java.exe` opens a black window beside the game when the launcher has none to share. */
function withoutConsole(java: string): string {
  const quiet = java.replace(/java\.exe$/i, 'javaw.exe')
  return process.platform === 'win32' && existsSync(quiet) ? quiet : java
}

function environmentFor(instanceId: string): NodeJS.ProcessEnv {
  const own: NodeJS.ProcessEnv = { ...process.env, INST_MANIFEST: instanceId }
  // Old advice has left it on many computers. It beats the memory that the player has chosen here.
  delete own._JAVA_OPTIONS
  const locale = own.LC_ALL || own.LC_CTYPE || own.LANG || ''
  // Elsewhere Java can't open files with umlauts in their path, its own class path included.
  return process.platform === 'linux' && !/utf-?8/i.test(locale) ? { ...own, LC_ALL: 'C.UTF-8' } : own
}

function startFailure(cause: unknown, java: string): Error {
  // The error itself holds the whole command line, so only its words are passed on.
  const advice =
    codeOf(cause) === 'ENOENT' ? 'It is no longer there.' : `The system says: ${messageOf(cause)}.`
  return neverRan(
    `Java could not be started from ${java}. ${advice} Choose another Java in the settings, or let the launcher find one.`,
  )
}

/** Tells everybody, for whom the game is about to start. */
function neverRan(error: string): Error {
  emitLaunchEvent({ type: 'status', state: 'failed', error })
  logs.pushGameLine(error, 'launcher')
  return new Error(error)
}

async function watch(game: RunningGame, child: ChildProcess, output: GameOutput): Promise<void> {
  const { stdout, stderr } = child
  const drained = Promise.all([stdout && output.follow(stdout, false), stderr && output.follow(stderr, true)])
  // A signal that can't be delivered is reported as an error; the game goes on.
  child.on('error', error => log.warn(`The game's process reports: ${messageOf(error)}`))
  const [code, signal] = await new Promise<[number | null, NodeJS.Signals | null]>(resolve =>
    child.once('exit', (...end) => resolve(end)),
  )
  const durationMs = Date.now() - game.startedAt
  await Promise.race([drained, sleep(DRAIN_MS, undefined, { ref: false })])
  stdout?.destroy()
  stderr?.destroy()
  await Promise.race([output.close(), sleep(DRAIN_MS, undefined, { ref: false })])
  onEnd(game, output, { code, signal, durationMs })
}

/** How it ends stays unknown, so it never counts as a crash. */
async function watchLeftGame(game: RunningGame): Promise<void> {
  while (await stillRuns(game)) await sleep(LOOK_MS, undefined, { ref: false })
  onEnd(game, undefined, { code: null, signal: null, durationMs: Date.now() - game.startedAt })
}

/** Java's own crash report repeats the whole command line, and old games note the token in their log. */
async function cleanLogs({ instanceId, pid }: NotedGame, token: string): Promise<void> {
  const folder = instances.gamePath(instanceId)
  // Forge keeps logs of its own, with more in them.
  const logFiles = ['latest.log', 'debug.log', 'fml-client-latest.log'].map(name => join('logs', name))
  for (const name of [...logFiles, `hs_err_pid${pid}.log`]) {
    await hideSecretInFile(join(folder, name), token)
  }
}

interface End {
  code: number | null
  signal: NodeJS.Signals | null
  durationMs: number
}

function onEnd(game: RunningGame, output: GameOutput | undefined, end: End): void {
  const { instanceId, captureFile } = game
  const { code, signal, durationMs } = end
  running = undefined
  logs.hearGame()
  noteGame(undefined)
  serverMods.stopLive()
  const session = countPlayTime(game, signal, durationMs)
  const seconds = Math.round(durationMs / 1000)
  const ending = signal ? `${code ?? 'none'} (${signal})` : (code ?? 'none')
  logs.pushGameLine(`The game has ended after ${seconds} s with code ${ending}`, 'launcher')

  const crash = output && hasCrashed(game, output, end) ? output : undefined
  const blamed = crash ? blameServerMod(crash.tail) : null
  emitLaunchEvent({
    type: 'status',
    state: 'stopped',
    code,
    signal,
    durationMs,
    crashed: crash !== undefined,
    killed: signal === 'SIGKILL' && !game.stopRequested,
    blamed,
    instanceId,
    captureFile,
    stderrTail: crash?.errorTail.slice(-4000) ?? '',
    session,
  })
  if (!crash) {
    log.info(`The game has ended after ${seconds} s`)
    return
  }
  log.warn(`The game has crashed with code ${ending} after ${seconds} s`)
  sendCrashReport({
    instanceId,
    instance: instances.get(instanceId),
    outputTail: crash.tail,
    exitCode: code,
    durationMs,
    blamed,
  })
}

/** Both `endGame` and `onEnd` call this; each game is counted once. */
function countPlayTime(game: RunningGame, signal: string | null, durationMs: number): PlaySession | null {
  if (game.session === undefined) {
    game.session = stats.endSession(signal ? 'signal' : 'exited')
    // The session's time leaves out a sleep of the computer, and doesn't follow a clock that was set.
    instances.recordLaunch(game.instanceId, game.session?.ms ?? durationMs)
  }
  return game.session
}

/** Texts count only after a failed end: other players can write them into the chat. */
function hasCrashed(game: RunningGame, output: GameOutput, { code, signal, durationMs }: End): boolean {
  if (game.stopRequested || code === 0) return false
  if (output.crashReport || CRASH_SIGNALS.has(signal)) return true
  if (code !== null && ENDED_FROM_OUTSIDE.has(code)) return false
  if (code !== null && durationMs > SHORT_RUN_MS) return true
  // Java tells on its ordinary output why it doesn't start.
  return /Exception|Error:/i.test(output.errorTail) || tellsOfCrash(output.tail)
}

/** Switches the server mods off when one of them seems to be the reason. */
function blameServerMod(text: string): string | null {
  const blamed = serverMods.blameFor(text)
  if (blamed) {
    serverMods.disable(`The game crashed, and ${blamed} seems to be the reason.`)
    logs.pushGameLine(
      `${blamed} seems to be the reason for this crash, so the server mods are switched off`,
      'launcher',
    )
  }
  return blamed
}
