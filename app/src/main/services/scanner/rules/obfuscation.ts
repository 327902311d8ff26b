/** Signs that code was made unreadable, and what puts the rest in context: rows 64 to 73. */
import type { ScanRule } from '../../../../shared/records/scan.js'

export const OBFUSCATION_RULES: readonly ScanRule[] = []
