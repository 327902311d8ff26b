/** Codes of failures that the pages treat in a way of their own. All others are only told. */
export const FAILURES = {
  /** The player stopped it. */
  cancelled: 'E_CANCELLED',
  /** Choosing a version, or another one, helps. */
  version: 'E_VERSION',
  /** Signing in, or signing in again, helps. */
  account: 'E_ACCOUNT',
  /** No Java that fits could be had. */
  java: 'E_JAVA',
} as const

export type FailureCode = (typeof FAILURES)[keyof typeof FAILURES]
