/** `bare`: every mod off; `bisect`: half of the suspects on; `confirm`: the last suspect alone. */
export type BisectPhase = 'bare' | 'bisect' | 'confirm' | 'done'

export type BisectOutcome = 'culprit' | 'not-mods' | 'combination' | 'error' | 'cancelled'

export interface BisectModRef {
  /** The file name at the start of the run. */
  file: string
  label: string
}

/** One reported game run. */
export interface BisectRound {
  round: number
  phase: BisectPhase
  /** File names, as at the start of the run, of the mods that were on. */
  tested: string[]
  /** The length of `tested`. */
  enabled: number
  crashed: boolean
}

export interface BisectStatus {
  instanceId: string
  /** Milliseconds since the epoch. */
  startedAt: number
  phase: BisectPhase
  /** Null until the run is finished. */
  outcome: BisectOutcome | null
  note: string | null
  /** The run is not finished. */
  active: boolean
  /** The next game run of the instance counts. */
  awaiting: boolean
  /** A game has been started in this round, so there is something to tell of it. */
  played: boolean
  /** Counted from 1. */
  round: number
  maxRounds: number
  roundsLeft: number
  culprit: BisectModRef | null
  /** Every mod of the run. */
  candidates: BisectModRef[]
  /** Those that may still be the cause. */
  suspect: BisectModRef[]
  /** Those switched on for the current game run. */
  tested: BisectModRef[]
  /** Oldest first. */
  history: BisectRound[]
}

export type BisectEvent =
  /** A run has started or gone on to its next round. */
  | { type: 'step'; run: BisectStatus }
  | { type: 'ended'; outcome: BisectOutcome; run: BisectStatus }
  /** A start could not switch the mods off and was undone. */
  | { type: 'failed' }
  | { type: 'cleared' }

/** The reply of every bisection request and the record pushed to the page. */
export interface BisectReply {
  run: BisectStatus | null
}
