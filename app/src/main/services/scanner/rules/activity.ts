/** Network, files, input, autostart and hiding: rows 36 to 50. */
import type { ScanRule } from '../../../../shared/records/scan.js'

export const ACTIVITY_RULES: readonly ScanRule[] = []
