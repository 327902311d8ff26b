/**
 * Runs the game: starts it, follows its output, and decides what its end means. Only one game runs at a time.
 */

import { type ChildProcess, execFile, spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, readFileSync } from 'node:fs'
import { readdir, rm } from 'node:fs/promises'
import { uptime } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { promisify } from 'node:util'
import { system } from '../../../../platform/index.js'
import type { GameLog, GameStart, KillResult, RunningGameStatus } from '../../../../shared/records/launch.js'
import type { PlaySession, SessionEndReason } from '../../../../shared/records/stats.js'
import { versionName } from '../../../../shared/version-name.js'
import { codeOf, messageOf } from '../../../util/errors.js'
import { diskTrouble, makeFolder } from '../../../util/files.js'
import { logger } from '../../../util/logger.js'
import * as serverMods from '../../brand-mods/index.js'
import { endedAtError, showsCrash } from '../../crash-analyzer/index.js'
import { worldsIn } from '../../instance-removal.js'
import * as instances from '../../instances.js'
import * as java from '../../java/index.js'
import * as logs from '../../logs/index.js'
import { paths } from '../../paths.js'
import { managedLabel } from '../../server-mod-names.js'
import * as stats from '../../stats/index.js'
import type { LaunchSpec } from '../types.js'
import { watchArrivals } from '../worlds/arriving.js'
import { noteOpenWorlds } from '../worlds/played.js'
import { forgetUnusedMods, noteSeenMods } from '../worlds/seen-mods.js'
import { sendCrashReport } from './crash-report.js'
import { watchDisk } from './disk-watch.js'
import { askToEnd, forceEnd } from './forced-end.js'
import { GameOutput } from './game-output.js'
import { emitLaunchEvent } from './launch-events.js'
import { forgetGame, hasEnded, identityOf, type NotedGame, notedGame, noteGame } from './launch-notes.js'
import { cleanLogs } from './log-cleaning.js'
import { QUIET_MS, untilSaved } from './world-saving.js'

interface RunningGame extends NotedGame {
  /** Undefined for a game that an earlier launcher started. */
  child: ChildProcess | undefined
  /** What `memoryKills` returned when the game started. */
  memoryKills: number
  /** The player or the launcher asked the game to end. */
  stopRequested: boolean
  /** Null until the play time has been counted. */
  session: PlaySession | null
  /** Resolves once everything that follows the game's end is done. */
  ended: Promise<void>
}

/** What a crashed game has written last. */
interface LastWords {
  tail: string
  errorTail: string
  /** The log that tells of the crash, if it isn't the saved output. */
  file?: string
}

/** If the game fails at startup, it mostly does so within this time. The start is reported only after it. */
const START_ANSWER_MS = 1200
const FORCED_END_MS = 4000
/**
 * How long to wait for the rest of the output. A program that the game has started may keep it open for ever.
 */
const DRAIN_MS = 2000
/** A game that ends sooner has either failed at startup, or was closed right away. */
const SHORT_RUN_MS = 5000
/** How often to check whether the game of an earlier launcher has ended. */
const LOOK_MS = 2000
/** A game that crashes writes nothing more after this time, counted from its crash report. */
const LAST_WORDS_MS = 60_000
/**
 * Exit codes of a Java program that was ended from outside: by a logout, a terminal or a task manager. The large
 * ones are those of Windows.
 */
const ENDED_FROM_OUTSIDE = new Set([129, 130, 143, 0xc000013a, 0x40010004])
/** Windows ends a program that has crashed with a code from here on. */
const FIRST_CRASH_CODE = 0xc0000000
/** With these signals, Java itself has crashed, mostly because of a graphics driver. */
const CRASH_SIGNALS: ReadonlySet<string | null> = new Set([
  'SIGABRT',
  'SIGBUS',
  'SIGFPE',
  'SIGILL',
  'SIGSEGV',
])

/** Includes the run that is about to start. */
const RUNS_KEPT = 20
/** A small program tells the encoding in a few milliseconds. */
const ENCODING_MS = 2000
const LONGEST_SEARCH_MS = 60_000

const run = promisify(execFile)

const log = logger.scope('launch')
let running: RunningGame | undefined
/** Whether the game of an earlier launcher is still running. Some systems take seconds to answer. */
let orphanRuns: Promise<boolean> = Promise.resolve(false)
/** The last game, as long as nobody waits for the next one. */
let lookedAfter: NotedGame | undefined
/** Until the launcher has looked into the worlds of the last game. */
let lookedBack: Promise<unknown> = Promise.resolve()
/** That game, until the system has answered. */
let suspected: NotedGame | undefined

/**
 * Resolves a moment after the process has started, or when it ends before that. `check` runs right before the
 * start and may still refuse it, and `onStart` right after it, because the launcher may be killed at any moment.
 */
export async function startGame(spec: LaunchSpec, check = () => {}, onStart = () => {}): Promise<GameStart> {
  await lastGameEnded()
  const { instanceId, versionId, gameDirectory, account, instance, version, worlds } = spec
  const captureFile = await prepareCaptureFile(gameDirectory)
  const env = await environmentFor(instanceId)
  const program = spec.javaResolution.java?.path ?? ''
  let child: ChildProcess
  // Nothing is waited for between this check and the moment from which on the game is known.
  check()
  try {
    child = spawn(system.shortPath(withoutConsole(program)), withShortFolders(spec), {
      cwd: system.shortPath(gameDirectory),
      env,
      stdio: ['ignore', 'pipe', 'pipe'],
      // `true` would hide the game's own window, too.
      windowsHide: false,
      // Otherwise Windows ends the game with the launcher, for example when that restarts for an update.
      detached: process.platform === 'win32',
    })
    if (child.pid === undefined) throw (await once(child, 'error'))[0]
  } catch (error) {
    // If the game folder has just gone, the system reports the program as missing.
    check()
    // The next start looks for another one.
    java.invalidate()
    throw startFailure(error, program)
  }
  const { pid = 0 } = child
  const start: GameStart = { pid, instanceId, versionId, captureFile }
  const releaseTime = version.gameReleaseTime ?? ''
  const noted = { ...start, ...worlds, startedAt: Date.now(), folder: gameDirectory, releaseTime }
  const trouble = noteGame(noted)
  if (trouble) {
    // If this launcher were killed, the next one would start a second game in the same worlds. Nothing is open yet.
    child.kill('SIGKILL')
    throw new Error(
      diskTrouble(trouble) ?? `The launcher can’t save that a game runs. (${messageOf(trouble)})`,
    )
  }
  const game = lookAfter(noted, child)
  logs.setPipedGame(instanceId)
  void identityOf(pid).then(mark => {
    if (running === game && mark) noteGame({ ...noted, mark })
  })
  const end = watch(game, child, new GameOutput(captureFile, account.accessToken))
  game.ended = end.then(() => tidyUp(game, account.accessToken))
  // Whatever happens in there, somebody already watches the game.
  onStart()
  watchFolder(game)
  stats.startSession(instanceId)
  const loadsMods = versionId === instance.loader?.profile
  if (loadsMods && !serverMods.isDisabled()) serverMods.startLive(instanceId)
  logs.pushGameLine(`${versionName(versionId)} has started (${instance.name})`, 'launcher')
  log.info(`The game has started as process ${pid}`)
  tellRunning()
  // If the game ends this soon, it can be started again right away.
  await Promise.race([end, sleep(START_ANSWER_MS)])
  return start
}

/** Resolves once it is known that no other game runs. Rejects if one does. */
export async function lastGameEnded(): Promise<void> {
  lookedAfter = undefined
  await orphanRuns
  await lookedBack
  if (running) throw new Error('The game is still running. Close it before you start it again.')
}

/**
 * Takes over the game of an earlier launcher, if it is still running. If it has crashed while there was no launcher
 * to see it, its log is returned.
 */
export async function adoptOrphanedGame(): Promise<GameLog | undefined> {
  const left = notedGame()
  if (!left) {
    countSession('exited')
    return undefined
  }
  let crash: LastWords | undefined
  suspected = left
  orphanRuns = hasEnded(left).then(ended => {
    if (ended) {
      noteOpenWorlds(left)
      lookBack(left)
    }
    return !ended
  })
  const runs = await orphanRuns
  suspected = undefined
  if (runs) {
    log.info(`The game of an earlier launcher still runs as process ${left.pid}`)
    stats.continueSession()
    const game = lookAfter(left)
    game.ended = watchOrphanedGame(game)
    watchFolder(game)
    tellRunning()
    await game.ended
  } else {
    countSession('exited')
    crash = await findCrash(left, isOlderThanSystem(left)).catch(() => undefined)
  }
  // The account's token has probably been renewed since that game started.
  await tidyUp(left)
  return crash?.file === undefined ? undefined : { instanceId: left.instanceId, captureFile: crash.file }
}

/** Whether a game of this instance is running, as far as anybody knows. */
export function mayPlay(instanceId: string): boolean {
  return (running ?? suspected)?.instanceId === instanceId
}

/** The folder in which a game is running, as far as anybody knows. Its instance may have another one by now. */
export function playedFolder(): string | undefined {
  return (running ?? suspected)?.folder
}

/** The running game, if there is one. */
export function runningGame(): RunningGameStatus | undefined {
  if (!running) return undefined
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

/** Asks the game to end, and forces it after four seconds, or once it has saved its world. */
export function kill(): KillResult {
  if (!running) return { killed: false, reason: 'No game is running.' }
  const game = running
  const { pid, stopRequested, folder = instances.gamePath(game.instanceId) } = game
  // If the game has just crashed by itself, this must still count as a crash.
  game.stopRequested ||= !hasExited(game)
  if (!stopRequested) {
    const timer = setTimeout(async () => {
      await untilSaved(folder, game.startedAt)
      await force(game)
    }, FORCED_END_MS - QUIET_MS)
    game.ended.then(() => clearTimeout(timer))
  }
  // On Windows, every signal would end the game before it has saved its world.
  if (process.platform === 'win32') {
    askToEnd(pid).catch(error => log.warn(`The game may not know that it should end: ${messageOf(error)}`))
  } else send(game, 'SIGTERM')
  return { killed: true, pid }
}

async function force(game: RunningGame): Promise<void> {
  // Another program may have got its id.
  if (!hasExited(game) && (game.child || !(await hasEnded(game)))) await forceEnd(game.pid)
}

/** False if nobody can tell, as with the game of an earlier launcher. */
function hasExited({ child }: RunningGame): boolean {
  return child !== undefined && (child.exitCode !== null || child.signalCode !== null)
}

/**
 * Call it on exit. Counts the play time first, because the launcher may exit before the game does: a game that still
 * saves its world goes on without it.
 */
export async function endGame(): Promise<void> {
  const game = running
  if (game) {
    kill()
    countPlayTime(game, null)
    await untilEnded(game)
    if (running === game) return endLater()
  }
  await lookedBack
}

/** The next game must know what this one has left in its worlds. */
function lookBack(game: NotedGame): void {
  lookedAfter = game
  lookedBack = noteSeenMods(game).catch(error =>
    log.warn(`Nobody knows whose blocks are in the worlds: ${messageOf(error)}`),
  )
  // With hundreds of worlds, that takes long, and the next game needn't wait.
  lookedBack
    .then(() =>
      forgetUnusedMods(game.instanceId, worldsIn(game.folder ?? ''), {
        longestMs: LONGEST_SEARCH_MS,
        isLast: true,
        mayGoOn: () => !running && game === lookedAfter,
      }),
    )
    .catch(error => log.warn(`Nobody knows which mods the worlds can do without: ${messageOf(error)}`))
}

function endLater(): void {
  const program = fileURLToPath(new URL('end-left-game.js', import.meta.url))
  const options = { detached: true, stdio: 'ignore', windowsHide: true } as const
  // The system takes no arguments of any length.
  const game = JSON.stringify({
    ...notedGame(),
    mods: undefined,
    otherMods: undefined,
    savedBefore: undefined,
  })
  spawn(process.execPath, [program, game], options)
    .on('error', error => log.warn(`If the game hangs, nobody ends it: ${messageOf(error)}`))
    .unref()
}

/**
 * Call it if the system ends the launcher, for example at a logout. The game gets as long as the system allows to
 * save its world. If it takes longer than the launcher may, the next launcher finds it.
 */
export async function letGameEnd(): Promise<void> {
  const game = running
  if (!game) return
  game.stopRequested = true
  stats.noteSession()
  // On Windows, every signal would end it by force.
  if (process.platform !== 'win32') send(game, 'SIGTERM')
  await untilEnded(game)
}

async function untilEnded({ ended }: RunningGame): Promise<void> {
  await Promise.race([ended, sleep(FORCED_END_MS + DRAIN_MS, undefined, { ref: false })])
}

function lookAfter(game: NotedGame, child?: ChildProcess): RunningGame {
  running = {
    ...game,
    child,
    memoryKills: memoryKills(),
    stopRequested: false,
    session: null,
    ended: Promise.resolve(),
  }
  return running
}

/** How many programs Linux has ended since the computer's start because memory ran out. */
function memoryKills(): number {
  if (process.platform !== 'linux') return 0
  try {
    return Number(/^oom_kill (\d+)$/m.exec(readFileSync('/proc/vmstat', 'utf8'))?.[1] ?? 0)
  } catch {
    return 0
  }
}

function watchFolder(game: RunningGame): void {
  watchDisk(join(game.folder ?? instances.gamePath(game.instanceId), 'saves'), game.ended)
  watchArrivals(game).catch(error => log.warn(`Nobody watches for new worlds: ${messageOf(error)}`))
}

function tellRunning(): void {
  const current = runningGame()
  if (current) emitLaunchEvent({ type: 'status', state: 'running', ...current })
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
    throw new Error(diskTrouble(cause) ?? messageOf(cause), { cause })
  }
  await forgetOldRuns(folder).catch(error => log.warn(`Old output stays: ${messageOf(error)}`))
  return join(folder, `run-${new Date().toISOString().replace(/[:.]/g, '-')}.log`)
}

/** Deletes the oldest files, found by their names, which begin with the time. */
async function forgetOldRuns(folder: string): Promise<void> {
  const runs = (await readdir(folder)).filter(name => /^run-.*\.log$/.test(name)).sort()
  for (const name of runs.slice(0, 1 - RUNS_KEPT)) await rm(join(folder, name))
}

/** On Windows, `java.exe` opens a black console window next to the game. */
function withoutConsole(java: string): string {
  const quiet = java.replace(/java\.exe$/i, 'javaw.exe')
  return process.platform === 'win32' && existsSync(quiet) ? quiet : java
}

/** The arguments name many files, but all of them are in one of these folders. */
function withShortFolders({ args, gameDirectory }: LaunchSpec): string[] {
  const folders = paths.root === null ? [gameDirectory] : [paths.root, gameDirectory]
  return folders.reduce((list, folder) => {
    const short = system.shortPath(folder)
    return short === folder ? list : list.map(argument => argument.replaceAll(folder, short))
  }, args)
}

async function environmentFor(instanceId: string): Promise<NodeJS.ProcessEnv> {
  const own: NodeJS.ProcessEnv = { ...process.env, INST_MANIFEST: instanceId }
  // Many players have one of these from old advice. They would override what is set in the launcher, where nobody
  // could see why.
  for (const name of ['_JAVA_OPTIONS', 'JAVA_TOOL_OPTIONS', 'JDK_JAVA_OPTIONS']) delete own[name]
  // With other encodings, Java can't open files with umlauts in their paths, including the game's own.
  return process.platform === 'linux' && !(await usesUnicode(own)) ? { ...own, LC_ALL: 'C.UTF-8' } : own
}

/** Asks the system, because a language that isn't installed counts as none. */
async function usesUnicode(env: NodeJS.ProcessEnv): Promise<boolean> {
  const named = env.LC_ALL || env.LC_CTYPE || env.LANG || ''
  const { stdout } = await run('locale', ['charmap'], { env, timeout: ENCODING_MS }).catch(() => ({
    stdout: named,
  }))
  return /utf-?8/i.test(stdout)
}

function startFailure(cause: unknown, program: string): Error {
  // Only the message is used, because the error itself contains the whole command line.
  const advice =
    codeOf(cause) === 'ENOENT' ? 'It is no longer there.' : `The system says: ${messageOf(cause)}.`
  return new Error(
    `Java could not be started from ${program}. ${advice} Choose another Java in the settings, or let the launcher find one.`,
  )
}

async function watch(game: RunningGame, child: ChildProcess, output: GameOutput): Promise<void> {
  const { stdout, stderr } = child
  const drained = Promise.all([stdout && output.follow(stdout, false), stderr && output.follow(stderr, true)])
  // Failing to deliver a signal also causes this event. The game is still running then.
  child.on('error', error => log.warn(`The game's process reports: ${messageOf(error)}`))
  const [code, signal] = await new Promise<[number | null, NodeJS.Signals | null]>(resolve =>
    child.once('exit', (...end) => resolve(end)),
  )
  const durationMs = Date.now() - game.startedAt
  await Promise.race([drained, sleep(DRAIN_MS, undefined, { ref: false })])
  stdout?.destroy()
  stderr?.destroy()
  await Promise.race([output.close(), sleep(DRAIN_MS, undefined, { ref: false })])
  const end = { code, signal, durationMs }
  onEnd(game, hasCrashed(game, output, end) ? output : undefined, end)
}

/** The exit code and the output stay unknown, so only the game's own logs tell whether it has crashed. */
async function watchOrphanedGame(game: RunningGame): Promise<void> {
  while (!(await hasEnded(game))) await sleep(LOOK_MS, undefined, { ref: false })
  const end = { code: null, signal: null, durationMs: Date.now() - game.startedAt }
  const crash = game.stopRequested ? undefined : await findCrash(game).catch(() => undefined)
  onEnd(game, crash, end)
}

/** Such a game has ended with the computer, so errors in its log say nothing about that. */
function isOlderThanSystem({ startedAt }: NotedGame): boolean {
  return startedAt < Date.now() - uptime() * 1000
}

async function findCrash(
  { instanceId, startedAt }: NotedGame,
  needsReport = false,
): Promise<LastWords | undefined> {
  const files = (await logs.listFiles(instanceId)).filter(({ kind }) => kind !== 'launcher')
  const end = files[0]?.modified ?? 0
  const latest = files.filter(({ modified }) => modified > Math.max(startedAt, end - LAST_WORDS_MS))
  const report = latest.find(({ kind }) => kind === 'crash')
  const file = (report ?? latest.find(({ path }) => path === logs.currentLog(instanceId)))?.path
  if (file === undefined) return undefined
  const tail = await logs.analysedText(instanceId, file)
  return report || (!needsReport && showsCrash(tail)) ? { tail, errorTail: '', file } : undefined
}

/** If the launcher exits before all of this is done, the next one does it. */
async function tidyUp(game: NotedGame, token?: string): Promise<void> {
  const { pid, startedAt, folder = instances.gamePath(game.instanceId) } = game
  await Promise.all([cleanLogs(folder, startedAt, token), lookedBack])
  forgetGame(pid)
}

interface End {
  code: number | null
  signal: NodeJS.Signals | null
  durationMs: number
}

function onEnd(game: RunningGame, crash: LastWords | undefined, end: End): void {
  const { instanceId } = game
  const { code, signal, durationMs } = end
  // The next game may start at once.
  noteOpenWorlds(game)
  lookBack(game)
  running = undefined
  logs.setPipedGame()
  serverMods.stopLive(durationMs, crash !== undefined)
  const session = countPlayTime(game, signal)
  const seconds = Math.round(durationMs / 1000)
  const ending = signal ? `${code ?? 'none'} (${signal})` : (code ?? 'none')
  logs.pushGameLine(`The game has ended after ${seconds} s with code ${ending}`, 'launcher')

  const blamed = crash ? blameServerMod(crash.tail) : null
  emitLaunchEvent({
    type: 'status',
    state: 'stopped',
    code,
    signal,
    durationMs,
    crashed: crash !== undefined,
    failedEarly: !crash && !game.stopRequested && !!code && !ENDED_FROM_OUTSIDE.has(code),
    killed: signal === 'SIGKILL' && !game.stopRequested,
    outOfMemory: game.child !== undefined && memoryKills() > game.memoryKills,
    blamed,
    instanceId,
    captureFile: crash?.file ?? game.captureFile,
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
function countPlayTime(game: RunningGame, signal: string | null): PlaySession | null {
  game.session ??= countSession(signal ? 'signal' : 'exited')
  return game.session
}

/** Ends the open session, which may be that of an earlier launcher. Null if there is none. */
function countSession(reason: SessionEndReason): PlaySession | null {
  const session = stats.endSession(reason)
  if (session) instances.recordLaunch(session.instanceId, session.ms, session.endedAt)
  return session
}

/** Most messages count only if the game has failed, because games also log errors that they recover from. */
function hasCrashed(game: RunningGame, output: GameOutput, { code, signal, durationMs }: End): boolean {
  if (game.stopRequested) return false
  if (code === 0) return endedAtError(output.tail)
  if (output.crashReport || CRASH_SIGNALS.has(signal)) return true
  if (code !== null && ENDED_FROM_OUTSIDE.has(code)) return false
  if (code !== null && code >= FIRST_CRASH_CODE) return true
  if (code !== null && durationMs > SHORT_RUN_MS) return true
  // If Java doesn't start, it gives the reason in its ordinary output.
  return /Exception|Error:/i.test(output.errorTail) || showsCrash(output.tail)
}

/** Switches the server mods off if one of them probably caused the crash. Returns its id. */
function blameServerMod(text: string): string | null {
  const blamed = serverMods.blameFor(text)
  if (blamed) {
    const reason = `${managedLabel(`${blamed}-`)} seems to be the reason`
    serverMods.disable(`The game crashed, and ${reason}.`)
    logs.pushGameLine(`${reason} for this crash, so the server mods are switched off`, 'launcher')
  }
  return blamed
}
