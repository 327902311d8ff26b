import type { FabricInstallResult, LoaderStatus } from './loader.js'
import type { PlaySession } from './stats.js'

export interface LaunchRequest {
  instanceId?: string
  /** Game version to start instead of the instance's own. */
  version?: string
  /** Only `true` requests the demo. */
  demo?: boolean
  /**
   * The player knows that this game is a round of the search for a broken mod. Without it, no game starts in a
   * folder whose mods a search has switched off.
   */
  searchRound?: boolean
  /** The player has agreed to everything that the last question said about worlds. */
  risksWorlds?: boolean
  /** And doesn’t want to be asked about it again, not even on another day. */
  risksForGood?: boolean
}

export interface GameLog {
  instanceId: string
  /** File for the output of this run. */
  captureFile: string
}

export interface GameStart extends GameLog {
  pid: number
  versionId: string
}

export interface LaunchResult extends GameStart {
  demo: boolean
  demoIgnored: boolean
  /** Why the player's own mods aren't in the game; null if they are, or if there are none. */
  withoutMods: string | null
  /** Result of installing the mod loader, or its state if nothing had to be installed. */
  loader: FabricInstallResult | { ok: false; reason: string } | LoaderStatus
}

export interface RunningGameStatus extends GameStart {
  running: true
  /** Null if the instance no longer exists. */
  instanceName: string | null
  /** ms since the epoch. */
  startedAt: number
  runningMs: number
}

/** A game that is about to start. */
export interface PreparingStatus {
  running: false
  state: 'preparing'
  instanceId: string
  /** When the player pressed Play, in ms since the epoch. */
  at: number
}

/** Check `running` first: after a merge into an older record, old values of the other members may remain. */
export type GameStatus = { running: false; state?: undefined } | PreparingStatus | RunningGameStatus

export type KillResult = { killed: true; pid: number } | { killed: false; reason: string }

export type LaunchState = 'preparing' | 'starting' | 'running' | 'failed' | 'stopped'

export interface LaunchStepEvent {
  type: 'status'
  state: 'preparing' | 'starting'
  instanceId: string
  /** ms since the epoch. */
  at: number
  /** What the player's worlds can lose in this game, if the player has agreed to that earlier. */
  reminder?: string
}

export interface GameRunningEvent extends RunningGameStatus {
  type: 'status'
  state: 'running'
}

/** A start that has ended without a game. */
export interface GameFailedEvent {
  type: 'status'
  state: 'failed'
  instanceId: string
  error: string
  /** The error's code: one of `FAILURES`, the system's own, or null. */
  failure: string | null
}

export interface GameStoppedEvent {
  type: 'status'
  state: 'stopped'
  /** Exit code; null if a signal ended the game. */
  code: number | null
  signal: string | null
  durationMs: number
  crashed: boolean
  /** It failed in its first seconds and didn't say why, so it may also have been closed in an unusual way. */
  failedEarly: boolean
  /** Something else than the launcher ended the game by force. */
  killed: boolean
  /** The system ended a program because memory ran out while the game was running. Only Linux says so. */
  outOfMemory: boolean
  /** Id of the server mod that probably caused the crash. */
  blamed: string | null
  instanceId: string
  captureFile: string
  /** The end of the error output after a crash; otherwise empty. */
  stderrTail: string
  session: PlaySession | null
}

export type GameStateEvent = LaunchStepEvent | GameRunningEvent | GameFailedEvent | GameStoppedEvent

/** The launch is finding out what it needs, or installing the mod loader. */
export interface LaunchProgressEvent {
  type: 'progress'
  instanceId: string
  phase: 'plan' | 'loader'
  label: string
}

export type LaunchEvent = GameStateEvent | LaunchProgressEvent
