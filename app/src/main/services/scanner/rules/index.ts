/** Everything that the scanner looks for, with one file for each table. The rules run in this order. */

import { ACTIVITY_RULES } from './activity.js'
import { ENDPOINT_RULES } from './endpoints.js'
import { OBFUSCATION_RULES } from './obfuscation.js'
import { PACKAGE_RULES } from './packages.js'
import type { ScanRule } from './rule.js'
import { STRUCTURE_RULES } from './structure.js'
import { THEFT_RULES } from './theft.js'

export { FAMILIES } from './families.js'
export { PACKAGE_RULES } from './packages.js'

export const RULES: readonly ScanRule[] = [
  ...ENDPOINT_RULES,
  ...THEFT_RULES,
  ...ACTIVITY_RULES,
  ...STRUCTURE_RULES,
  ...OBFUSCATION_RULES,
]

export const ALL_RULES: readonly ScanRule[] = [...RULES, ...PACKAGE_RULES]
