import type { FabricInstallResult, LoaderStatus } from './loader.js'
import type { PlaySession } from './stats.js'
import type { DownloadEvent } from './versions.js'

export interface LaunchRequest {
  instanceId?: string
  /** Game version to start instead of the instance's own. */
  version?: string
  /** Only true is a wish for the demo. */
  demo?: boolean
}

export interface GameStart {
  pid: number
  instanceId: string
  versionId: string
  /** File that receives the output of this run. */
  captureFile: string
}

export interface LaunchResult extends GameStart {
  demo: boolean
  demoIgnored: boolean
  /** What the automatic loader install gave, or the state of the loader when none ran. */
  loader: FabricInstallResult | { ok: false; reason: string } | LoaderStatus
}

export interface RunningGameStatus extends GameStart {
  running: true
  /** Null when the instance no longer exists. */
  instanceName: string | null
  /** ms since the epoch. */
  startedAt: number
  runningMs: number
}

/** Test `running` first: merged into an older record, the other members may be left over. */
export type GameStatus = { running: false } | RunningGameStatus

export type KillResult = { killed: true; pid: number } | { killed: false; reason: string }

export type LaunchState = 'preparing' | 'starting' | 'running' | 'failed' | 'stopped'

export interface LaunchStepEvent {
  type: 'status'
  state: 'preparing' | 'starting'
  /** ms since the epoch. */
  at: number
}

export interface GameRunningEvent extends RunningGameStatus {
  type: 'status'
  state: 'running'
}

export interface GameFailedEvent {
  type: 'status'
  state: 'failed'
  error: string
}

export interface GameStoppedEvent {
  type: 'status'
  state: 'stopped'
  /** Exit code, null when a signal ended the game. */
  code: number | null
  signal: string | null
  durationMs: number
  crashed: boolean
  /** Ended at once, and not by the launcher: mostly by a system that runs out of memory. */
  killed: boolean
  /** Id of the server mod that is blamed for the crash. */
  blamed: string | null
  instanceId: string
  captureFile: string
  /** End of the error output after a crash, else empty. */
  stderrTail: string
  session: PlaySession | null
}

export type GameStateEvent = LaunchStepEvent | GameRunningEvent | GameFailedEvent | GameStoppedEvent

/** A launch finds out what it needs, or installs the mod loader. */
export interface LaunchProgressEvent {
  type: 'progress'
  instanceId: string
  phase: 'plan' | 'loader'
  label: string
}

/** Progress of a Java that no version on this computer could stand in for. */
export type LaunchJavaEvent = DownloadEvent & { type: 'java'; instanceId: string }

export type LaunchEvent = GameStateEvent | LaunchProgressEvent | LaunchJavaEvent
