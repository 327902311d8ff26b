/** The steps of an inspection, one after the other. */
import { adminGate, features, judgeWalk, narrowWalk } from './feature-phase.js'
import { hoverPass } from './hover-pass.js'
import { ownReadings } from './own-readings.js'
import { pageWalk } from './page-walk.js'
import { shotsOnly } from './shots.js'
import { tries } from './tries.js'
import type { Phase } from './types.js'
import { shrinkTest } from './window-size.js'

/**
 * The order matters: ownReadings brings the window back to the home page, and pageWalk fills the
 * readings of the pages, so steps that need those readings must follow it.
 */
export const PHASES: readonly Phase[] = [
  shotsOnly,
  shrinkTest,
  ownReadings,
  hoverPass,
  pageWalk,
  judgeWalk,
  features,
  narrowWalk,
  adminGate,
  tries,
]
