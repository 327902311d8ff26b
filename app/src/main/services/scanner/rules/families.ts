/** Known kinds of malicious mods, each told by rules that fire together. */
import type { MalwareFamily } from '../../../../shared/records/scan.js'

export const FAMILIES: readonly MalwareFamily[] = []
