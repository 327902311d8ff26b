/**
 * Turns findings into a risk from 0 to 100. In each group of findings, the strongest one counts fully. The
 * others together count only up to the group's limit, so that many weak signs never outweigh a real one.
 */

import type {
  Confidence,
  FamilyScoreItem,
  FindingCategory,
  NamedFamily,
  RuleFinding,
  ScanBand,
  ScanTone,
  ScanVerdict,
  ScoreBreakdown,
  ScoreGroup,
  ScoreItem,
  Severity,
  TopContributor,
} from '../../../../shared/records/scan.js'
import { amount } from '../../../util/amount.js'

export interface ScoreMeta {
  unreadable: string | null
  incomplete: string | null
  unresolvedClasses: number
  verified: { name: string; description?: string; source?: string } | null
}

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

interface Band extends Required<ScanBand> {
  advice: string
}

export const SEVERITY: Readonly<Record<Severity, SeverityLevel>> = {
  info: { id: 'info', label: 'Good to know', points: 0, rank: 0, tone: 'ok' },
  low: { id: 'low', label: 'Minor', points: 3, rank: 1, tone: 'ok' },
  medium: { id: 'medium', label: 'Worth a look', points: 8, rank: 2, tone: 'warn' },
  high: { id: 'high', label: 'Serious', points: 16, rank: 3, tone: 'bad' },
  critical: { id: 'critical', label: 'Dangerous', points: 30, rank: 4, tone: 'bad' },
}

export const CONFIDENCE: Readonly<Record<Confidence, ConfidenceLevel>> = {
  low: { id: 'low', label: 'Could be harmless', factor: 0.5, rank: 0 },
  medium: { id: 'medium', label: 'Likely', factor: 0.8, rank: 1 },
  high: { id: 'high', label: 'Certain', factor: 1, rank: 2 },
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

export const FAMILY_POINTS: Readonly<Record<Severity, number>> = {
  critical: 18,
  high: 10,
  medium: 5,
  low: 2,
  info: 2,
}

/** Limit for all families together. */
export const FAMILY_CAP = 30

/** From the highest risk to the lowest. */
export const BANDS: readonly [...Band[], Band] = [
  {
    id: 'danger',
    min: 80,
    label: 'Danger',
    tone: 'bad',
    advice:
      'Don’t play with this mod. Delete the file. If you have already started the game with it, change your Microsoft and Discord passwords from another device.',
  },
  {
    id: 'high',
    min: 60,
    label: 'High risk',
    tone: 'bad',
    advice: 'Don’t use this mod, unless its author can explain what is listed here.',
  },
  {
    id: 'raised',
    min: 40,
    label: 'Raised risk',
    tone: 'warn',
    advice: 'Only use this mod if you got it from its official page. Look at the reasons first.',
  },
  {
    id: 'some',
    min: 20,
    label: 'Some risk',
    tone: 'warn',
    advice: 'Many honest mods do these things too. Make sure that the file comes from its official page.',
  },
  {
    id: 'low',
    min: 1,
    label: 'Low risk',
    tone: 'ok',
    advice: 'Nothing here is unusual for a mod.',
  },
  {
    id: 'none',
    min: 0,
    label: 'Nothing found',
    tone: 'ok',
    advice: 'Nothing suspicious was found. Still, only take mods from pages that you trust.',
  },
]

const HUNDRED_NOTE =
  'It stops at 99: only a known kind of malware with serious findings of three sorts gets the full 100.'
const MAX_TOP = 6

/** From this risk on, every advice is a warning. */
const CAREFUL_FROM = 40
const HARMFUL = {
  label: 'Harmful',
  advice: 'It does something that no honest mod does. Don’t use this mod, and look at the reasons.',
}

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
  const cappedAt99 = raw >= 100 && !isCertain(findings, families)
  const risk = cappedAt99 ? 99 : Math.min(100, raw)
  const { advice: usual, ...band } = bandOf(risk)
  // A single harmful thing adds little risk, but the usual label for that would sound too harmless.
  const isHarmful = band.min < CAREFUL_FROM && findings.some(isCertainHarm)
  const advice = isHarmful ? HARMFUL.advice : usual
  const confidence = overallConfidence(risk, groups, families, meta)
  const label = isHarmful ? HARMFUL.label : band.label
  const verdict = verdictOf(risk, { ...band, advice, label }, meta, confidence, families)
  const isOpen = verdict.kind === 'inconclusive'
  return {
    score: isOpen && meta.unreadable ? null : risk,
    risk,
    raw,
    // If a file was only partly read, the result must not look as if all were well.
    band: isOpen && band.tone === 'ok' ? { ...band, tone: 'warn' } : band,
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
  const base = Number.isFinite(points) ? (points ?? 0) : SEVERITY[severity].points
  return tenths(base * CONFIDENCE[confidence].factor)
}

export function groupFindings(findings: readonly RuleFinding[]): { risk: number; breakdown: ScoreGroup[] } {
  const members = new Map<FindingCategory, RuleFinding[]>()
  for (const finding of findings) {
    const group = finding.cap ?? finding.category
    members.set(group, [...(members.get(group) ?? []), finding])
  }
  const breakdown = [...members].map(([group, list]) => groupOf(group, list))
  const risk = breakdown.reduce((sum, { applied }) => tenths(sum + applied), 0)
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

/** What 100 means: a known kind of malware, and serious findings of at least three sorts. */
function isCertain(findings: readonly RuleFinding[], families: readonly NamedFamily[]): boolean {
  const serious = findings.filter(({ severity }) => SEVERITY[severity].rank >= SEVERITY.high.rank)
  return (
    new Set(serious.map(({ category }) => category)).size >= 3 &&
    families.some(
      ({ severity, confirmed, confidence }) => severity === 'critical' && confirmed && confidence === 'high',
    )
  )
}

function isCertainHarm({ kind, severity }: RuleFinding): boolean {
  return kind === 'confirmed' && SEVERITY[severity].rank >= SEVERITY.high.rank
}

function bandOf(risk: number): Band {
  return BANDS.find(({ min }) => min <= risk) ?? BANDS[BANDS.length - 1] ?? BANDS[0]
}

function topOf(groups: readonly ScoreGroup[]): TopContributor[] {
  return groups
    .flatMap(({ group, capped, items }) => items.map(item => ({ ...item, group, capped })))
    .filter(({ contribution }) => contribution > 0)
    .sort((a, b) => b.contribution - a.contribution || a.id.localeCompare(b.id))
    .slice(0, MAX_TOP)
}

function overallConfidence(
  risk: number,
  groups: readonly ScoreGroup[],
  families: readonly NamedFamily[],
  meta: Partial<ScoreMeta>,
): Confidence {
  if (meta.verified) return 'high'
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

function verdictOf(
  risk: number,
  band: Band,
  meta: Partial<ScoreMeta>,
  confidence: Confidence,
  families: readonly NamedFamily[],
): ScanVerdict {
  const { verified, unreadable } = meta
  if (verified) {
    const source = verified.source ? ` (${verified.source})` : ''
    const note = `${verified.description ?? 'It’s exactly the file that its author published'}${source}.`
    return { kind: 'verified', label: verified.name, note }
  }
  if (unreadable) return { kind: 'inconclusive', label: 'Can’t be read', note: unreadable }
  const reasons = reasonsFor(meta)
  if (reasons.length > 0 && risk < 60) {
    const rest = risk >= 20 ? ' But what could be read is reason enough to be careful.' : ''
    return {
      kind: 'inconclusive',
      label: 'Not fully read',
      note: `We can’t tell yet whether this file is safe: ${reasons.join('; ')}.${rest}`,
    }
  }
  if (risk === 0) {
    return {
      kind: 'clean',
      label: 'Nothing suspicious',
      note: 'All of it was read, and nothing in it stands out.',
    }
  }
  const isKnown = families.some(({ severity, confirmed }) => severity === 'critical' && confirmed)
  const kind = risk >= 80 || (isKnown && risk >= 55) ? 'malicious' : risk >= 40 ? 'suspicious' : 'caution'
  const doubt = confidence === 'low' ? ' The signs are weak, so this may well be a false alarm.' : ''
  return { kind, label: band.label, note: `${band.advice}${doubt}` }
}

/** Why the file wasn't read completely. */
function reasonsFor({ incomplete, unresolvedClasses = 0 }: Partial<ScoreMeta>): string[] {
  const reasons = incomplete ? [incomplete] : []
  if (unresolvedClasses > 0) {
    reasons.push(`${amount(unresolvedClasses, 'part')} of its code could not be understood`)
  }
  return reasons
}

/** Points have at most one decimal. Sums are rounded at every step, to avoid small errors. */
function tenths(value: number): number {
  return Math.round(value * 10) / 10
}
