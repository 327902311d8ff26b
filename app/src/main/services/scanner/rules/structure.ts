/** Tools for changing classes, the manifest, and how the archive is built: rows 51 to 63. */
import type { ScanRule } from '../../../../shared/records/scan.js'

export const STRUCTURE_RULES: readonly ScanRule[] = []
