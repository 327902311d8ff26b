/** Codes of errors to which the pages react in a special way. All others are just shown. */
export const FAILURES = {
  /** The player cancelled. */
  cancelled: 'E_CANCELLED',
  /** Choosing a version, or another one, solves it. */
  version: 'E_VERSION',
  /** Signing in, or signing in again, solves it. */
  account: 'E_ACCOUNT',
  /** No suitable Java could be installed. */
  java: 'E_JAVA',
  /** A search for a broken mod has switched off mods in this game folder. */
  search: 'E_SEARCH',
  /** This version of the game damages worlds that are there. */
  worlds: 'E_WORLDS',
  /** The game would run in a folder without the player's worlds. */
  away: 'E_AWAY',
} as const

export type FailureCode = (typeof FAILURES)[keyof typeof FAILURES]
