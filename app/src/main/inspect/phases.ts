/** The steps of an inspection, one after the other. */
import { hoverPass } from './hover-pass.js'
import type { Phase } from './types.js'
import { shrinkTest } from './window-size.js'

export const PHASES: readonly Phase[] = [shrinkTest, hoverPass]
