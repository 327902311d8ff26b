/** The steps of an inspection, one after the other. */
import type { Phase } from './types.js'

export const PHASES: readonly Phase[] = []
