/** What the words for severity and certainty are worth. */

import type { Confidence, ScanTone, Severity } from '../../../../shared/records/scan.js'

/**
 * `points` is multiplied by the factor of the certainty to score a finding, while `rank` serves
 * for comparing and sorting.
 */
interface SeverityLevel {
  id: Severity
  label: string
  points: number
  rank: number
  tone: ScanTone
}

interface ConfidenceLevel {
  id: Confidence
  label: string
  factor: number
  rank: number
}

/**
 * Example: a 'high' finding with 'medium' certainty counts 16 × 0.8 = 12.8 points, unless it has
 * points of its own, which then replace the 16.
 */
export const SEVERITY: Readonly<Record<Severity, SeverityLevel>> = {
  info: { id: 'info', label: 'Good to know', points: 0, rank: 0, tone: 'ok' },
  low: { id: 'low', label: 'Minor', points: 3, rank: 1, tone: 'ok' },
  medium: { id: 'medium', label: 'Worth a look', points: 8, rank: 2, tone: 'warn' },
  high: { id: 'high', label: 'Serious', points: 16, rank: 3, tone: 'bad' },
  critical: { id: 'critical', label: 'Dangerous', points: 30, rank: 4, tone: 'bad' },
}

/**
 * The ranks must rise with the certainty, because they are compared with `>=`.
 */
export const CONFIDENCE: Readonly<Record<Confidence, ConfidenceLevel>> = {
  low: { id: 'low', label: 'Could be harmless', factor: 0.5, rank: 0 },
  medium: { id: 'medium', label: 'Likely', factor: 0.8, rank: 1 },
  high: { id: 'high', label: 'Certain', factor: 1, rank: 2 },
}
