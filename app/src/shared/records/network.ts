/** Times are in ms since the epoch. */
export interface NetStatus {
  online: boolean
  /** 0 before the first probe. */
  checkedAt: number
  /** When `online` took its present value. */
  since: number
  /** Null after a probe without an answer and before the first one. */
  latencyMs: number | null
}
