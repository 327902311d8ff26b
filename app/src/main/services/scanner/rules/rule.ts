import type { Confidence, FindingCategory, FindingKind, Severity } from '../../../../shared/records/scan.js'
import type { RuleContext } from './context.js'

/** One check of the scanner. `docs/architecture.md` says how to add another. */
export interface ScanRule {
  id: string
  /** What the player reads: what the mod does, and what that means for them. */
  name: string
  why: string
  /** The part of the report that lists the finding. */
  category: FindingCategory
  /** Decides the points. */
  severity: Severity
  /** How rarely an honest mod does this. Unsure findings count half. */
  confidence: Confidence
  /** `confirmed` if there is no harmless explanation. Only that can make a mod malware. */
  kind: FindingKind
  /** The group in which the points count, if it isn't the category. */
  cap?: FindingCategory
  /** In place of the points of the severity. */
  points?: number
  /** What the player should change if the mod has already run, such as `your Discord password`. */
  takes?: string
  /** What else the player should do then, such as `delete all your mods`. */
  cure?: string
  test: (context: RuleContext) => RuleAnswer
}

/** The evidence; null or an empty list when there is none. */
export type RuleAnswer = string[] | RuleEvidence | null

/** Evidence that is stronger or weaker than the rule's finding usually is. `evidence.ts` helps to write it. */
export interface RuleEvidence
  extends Partial<
    Pick<ScanRule, 'severity' | 'confidence' | 'kind' | 'cap' | 'points' | 'name' | 'why' | 'takes'>
  > {
  evidence: string[]
}
