/**
 * `bare`: all mods are off. `bisect`: half of the suspects are on. `confirm`: only the last suspect is on.
 */
export type BisectPhase = 'bare' | 'bisect' | 'confirm' | 'done'

export type BisectOutcome = 'culprit' | 'not-mods' | 'combination' | 'error' | 'cancelled'

export interface BisectModRef {
  /** The file name when the search began. */
  file: string
  label: string
}

/** A round for which the result is known. */
export interface BisectRound {
  round: number
  phase: BisectPhase
  /** File names of the mods that were on, as when the search began. */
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
  /** Null until the search has ended. */
  outcome: BisectOutcome | null
  note: string | null
  /** The search hasn't ended yet. */
  active: boolean
  /** The next run of the game counts for the search. */
  awaiting: boolean
  /** The game has been started in this round, so the player can say how it went. */
  played: boolean
  /** Counted from 1. */
  round: number
  maxRounds: number
  roundsLeft: number
  culprit: BisectModRef | null
  /**
   * The game also crashed without the player's mods, and the server mods were on. They can only be switched off all
   * together.
   */
  suspectsServerMods: boolean
  /** Worlds may need some of its mods. */
  risksWorlds: boolean
  /** All mods in the search. */
  candidates: BisectModRef[]
  /** Mods that may still be the cause. */
  suspect: BisectModRef[]
  /** Mods that are on in this round. */
  tested: BisectModRef[]
  /** Oldest first. */
  history: BisectRound[]
}

export type BisectEvent =
  /** The search has started, or has reached the next round. */
  | { type: 'step'; run: BisectStatus }
  | { type: 'ended'; outcome: BisectOutcome; run: BisectStatus }
  /** The search couldn't start, because some mods couldn't be switched off. The others are back on. */
  | { type: 'failed' }
  | { type: 'cleared' }

/** Reply to every request about the search, and the record in its event. */
export interface BisectReply {
  run: BisectStatus | null
}
