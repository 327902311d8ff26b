/**
 * Turns findings into a risk from 0 to 100. In each group of findings, the strongest one counts fully. The
 * others together count only up to the group's limit, so that many weak signs never outweigh a real one.
 */

import {
  type Confidence,
  FAMILY_CAP,
  type FamilyScoreItem,
  type FindingCategory,
  type NamedFamily,
  type RuleFinding,
  type ScanBand,
  type ScanVerdict,
  type ScoreBreakdown,
  type ScoreGroup,
  type ScoreItem,
  type Severity,
  type TopContributor,
} from '../../../../shared/records/scan.js'
import { CONFIDENCE, SEVERITY } from './levels.js'
import { judge, reasonsFor, type ScoreMeta } from './verdict.js'

/**
 * `score` is null for a file that can't be read, while `risk` stays a number that can be compared.
 */
export interface ScoreResult {
  score: number | null
  risk: number
  /** The sum before the limit of 100. */
  raw: number
  band: ScanBand
  verdict: ScanVerdict
  confidence: Confidence
  breakdown: ScoreBreakdown
  top: TopContributor[]
  advice: string
}

/** How much the findings of a group can add besides the strongest one. */
export const CAPS: Readonly<Record<FindingCategory, number>> = {
  endpoint: 45,
  credential: 60,
  theft: 60,
  capability: 25,
  structure: 35,
  obfuscation: 20,
  package: 55,
  manifest: 30,
  context: 0,
}

/**
 * A named kind adds these on top of the points of the findings behind it.
 */
export const FAMILY_POINTS: Readonly<Record<Severity, number>> = {
  critical: 18,
  high: 10,
  medium: 5,
  low: 2,
  info: 2,
}

const HUNDRED_NOTE =
  'It stops at 99: only malware that is certain, with serious findings of three sorts, gets the full 100.'
const MAX_TOP = 6

export function score({
  findings = [],
  families = [],
  meta = {},
}: {
  findings?: readonly RuleFinding[]
  families?: readonly NamedFamily[]
  meta?: Partial<ScoreMeta>
} = {}): ScoreResult {
  const { risk: fromFindings, breakdown: groups } = groupFindings(findings)
  const bonus = familyRisk(families)
  const raw = tenths(fromFindings + bonus.applied)
  // Example: a raw sum of 123.4 becomes 100 if the malware is certain, and 99 if not. Sums below
  // 100 stay as they are.
  const cappedAt99 = raw >= 100 && !isCertain(findings, families)
  const risk = cappedAt99 ? 99 : Math.min(100, raw)
  // Must come before judge, which uses the certainty to say when the signs are weak.
  const confidence = overallConfidence(risk, groups, families, meta)
  const { verdict, band, advice } = judge({ risk, findings, families, meta, confidence })
  return {
    score: verdict.kind === 'inconclusive' && meta.unreadable ? null : risk,
    risk,
    raw,
    band,
    verdict,
    confidence,
    breakdown: {
      findings: fromFindings,
      families: bonus.applied,
      familiesRaw: bonus.total,
      familiesCapped: bonus.capped,
      familyItems: bonus.items,
      groups,
      total: risk,
      cappedAt99,
      cappedAt100Note: cappedAt99 ? HUNDRED_NOTE : null,
    },
    top: topOf(groups),
    advice,
  }
}

/** Points of a finding before any limit. */
export function contributionOf({ severity, confidence, points }: RuleFinding): number {
  // Points set on the finding replace those of its severity. A value of 0 counts as 0, while
  // undefined or NaN falls back to the severity.
  const base = Number.isFinite(points) ? (points ?? 0) : SEVERITY[severity].points
  return tenths(base * CONFIDENCE[confidence].factor)
}

export function groupFindings(findings: readonly RuleFinding[]): { risk: number; breakdown: ScoreGroup[] } {
  const members = new Map<FindingCategory, RuleFinding[]>()
  for (const finding of findings) {
    // `cap` can move a finding into another group than its category. In 'context', the limit is 0,
    // so the findings beside the strongest one add nothing.
    const group = finding.cap ?? finding.category
    members.set(group, [...(members.get(group) ?? []), finding])
  }
  const breakdown = [...members].map(([group, list]) => groupOf(group, list))
  const risk = breakdown.reduce((sum, { applied }) => tenths(sum + applied), 0)
  // The name of the group settles ties, so the order doesn't depend on which finding came first.
  breakdown.sort((a, b) => b.applied - a.applied || a.group.localeCompare(b.group))
  return { risk, breakdown }
}

function groupOf(group: FindingCategory, findings: readonly RuleFinding[]): ScoreGroup {
  const cap = CAPS[group]
  const sorted = findings
    .map(finding => ({ finding, points: contributionOf(finding) }))
    .sort((a, b) => b.points - a.points)
  const raw = sorted.reduce((sum, { points }) => tenths(sum + points), 0)
  const strongest = sorted[0]?.points ?? 0
  const rest = tenths(raw - strongest)
  const allowed = Math.min(rest, cap)
  const capped = allowed < rest
  // When the group is capped, `rest` is above 0, because no limit is negative. So this can't
  // divide by 0.
  const scale = capped ? allowed / rest : 1
  return {
    group,
    cap,
    raw,
    applied: tenths(strongest + allowed),
    capped,
    items: sorted.map(({ finding, points }, place) =>
      itemOf(finding, points, place === 0 ? 1 : scale, capped && place > 0),
    ),
  }
}

/**
 * `raw` is the value before the limit, and `contribution` the one after it. Contributions are
 * rounded one by one, so their sum can differ slightly from what the group applied.
 */
function itemOf(finding: RuleFinding, raw: number, scale: number, isCut: boolean): ScoreItem {
  const { id, name, category, severity, confidence, kind, evidence, why } = finding
  return {
    id,
    name,
    category,
    severity,
    confidence,
    kind,
    raw,
    contribution: tenths(raw * scale),
    weightFull: !isCut,
    target: null,
    evidence,
    why,
  }
}

export function familyRisk(families: readonly NamedFamily[]): {
  total: number
  applied: number
  capped: boolean
  items: FamilyScoreItem[]
} {
  // Without high certainty, a kind is worth 70% of its points: a critical one then adds 18 × 0.7 =
  // 12.6.
  const items = families.map(({ id, label, severity, confidence }) => ({
    id,
    label,
    severity,
    confidence,
    points: tenths(FAMILY_POINTS[severity] * (confidence === 'high' ? 1 : 0.7)),
  }))
  const total = items.reduce((sum, { points }) => tenths(sum + points), 0)
  return { total, applied: Math.min(FAMILY_CAP, total), capped: total > FAMILY_CAP, items }
}

/** What 100 means: malware of a certain kind, and serious findings of at least three sorts. */
function isCertain(findings: readonly RuleFinding[], families: readonly NamedFamily[]): boolean {
  // Sorts are told apart by category, not by the group used for the limit. Three serious findings
  // of one category count as one sort.
  const serious = findings.filter(({ severity }) => SEVERITY[severity].rank >= SEVERITY.high.rank)
  return (
    new Set(serious.map(({ category }) => category)).size >= 3 &&
    families.some(
      ({ severity, confirmed, confidence }) => severity === 'critical' && confirmed && confidence === 'high',
    )
  )
}

/**
 * Ranks the findings of all groups by what is left after the limits, so a strong finding that was
 * scaled down can fall behind a weaker one.
 */
function topOf(groups: readonly ScoreGroup[]): TopContributor[] {
  return groups
    .flatMap(({ group, capped, items }) => items.map(item => ({ ...item, group, capped })))
    .filter(({ contribution }) => contribution > 0)
    .sort((a, b) => b.contribution - a.contribution || a.id.localeCompare(b.id))
    .slice(0, MAX_TOP)
}

/**
 * The order of the checks matters. A confirmed kind of malware with two sure findings stays
 * certain even if the file was only partly read, but a high risk alone doesn't. That is why the
 * check for missing parts stands between the two.
 */
function overallConfidence(
  risk: number,
  groups: readonly ScoreGroup[],
  families: readonly NamedFamily[],
  meta: Partial<ScoreMeta>,
): Confidence {
  if (meta.verified) return 'high'
  // A finding is sure from medium certainty on, even if the limit of its group left it no points.
  const sure = groups
    .flatMap(({ items }) => items)
    .filter(({ confidence }) => CONFIDENCE[confidence].rank >= CONFIDENCE.medium.rank).length
  const isKnown = families.some(({ confirmed, confidence }) => confirmed && confidence === 'high')
  if (isKnown && sure >= 2) return 'high'
  if (reasonsFor(meta).length > 0) return 'low'
  if (risk >= 60 && sure >= 2) return 'high'
  if (risk === 0) return 'high'
  return sure > 0 ? 'medium' : 'low'
}

/** Points have at most one decimal. Sums are rounded at every step, to avoid small errors. */
function tenths(value: number): number {
  // Example: 0.1 + 0.2 gives 0.30000000000000004, which becomes 0.3 here.
  return Math.round(value * 10) / 10
}
