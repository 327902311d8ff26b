/** Servers a mod could talk to, and keys and passwords it carries: rows 1 to 18. */
import type { ScanRule } from '../../../../shared/records/scan.js'

export const ENDPOINT_RULES: readonly ScanRule[] = []
