/** Rules about single packages and pairs of calls; they run after all others. */
import type { ScanRule } from '../../../../shared/records/scan.js'

export const PACKAGE_RULES: readonly ScanRule[] = []
