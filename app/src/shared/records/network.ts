/** Times are in ms since the epoch. */
export interface NetStatus {
  online: boolean
  /** 0 before the first probe. */
  checkedAt: number
  /** When `online` last changed. */
  since: number
  /** Null before the first probe, and after one without an answer. */
  latencyMs: number | null
}
