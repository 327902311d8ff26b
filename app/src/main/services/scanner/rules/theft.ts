/** Places where accounts are kept, and what can act on the computer: rows 19 to 35. */
import type { ScanRule } from '../../../../shared/records/scan.js'

export const THEFT_RULES: readonly ScanRule[] = []
