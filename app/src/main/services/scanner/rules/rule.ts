import type { Confidence, FindingCategory, FindingKind, Severity } from '../../../../shared/records/scan.js'
import type { RuleContext } from './context.js'

export interface ScanRule {
  id: string
  name: string
  category: FindingCategory
  severity: Severity
  confidence: Confidence
  kind: FindingKind
  cap?: FindingCategory
  points?: number
  why: string
  test: (context: RuleContext) => RuleAnswer
}

/** The evidence; null or an empty list when there is none. */
export type RuleAnswer = string[] | RuleEvidence | null

/** Evidence that is stronger or weaker than the rule's finding usually is. */
export interface RuleEvidence {
  evidence: string[]
  severity?: Severity
  confidence?: Confidence
  kind?: FindingKind
  cap?: FindingCategory
  name?: string
  why?: string
}
