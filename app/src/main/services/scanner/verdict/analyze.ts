/** Runs every rule on what was read from a jar, and turns the findings into the player's report. */

import type {
  DigestCounts,
  EntryHash,
  Finding,
  GithubPackage,
  LibraryRecord,
  NamedFamily,
  RuleChecks,
  RuleFinding,
  ScanBreakdown,
} from '../../../../shared/records/scan.js'
import { messageOf } from '../../../util/errors.js'
import type { JarDigest } from '../jar/digest.js'
import { makeContext, type RuleContext } from '../rules/context.js'
import type { MalwareFamily } from '../rules/families.js'
import { ALL_RULES, FAMILIES } from '../rules/index.js'
import type { RuleAnswer, ScanRule } from '../rules/rule.js'
import { CONFIDENCE, SEVERITY } from './levels.js'
import { type ScoreResult, score } from './score.js'

export { makeContext } from '../rules/context.js'
export { ALL_RULES } from '../rules/index.js'

/**
 * The score result in the shape the report needs: `raw` is dropped, and `breakdown` is replaced by
 * one that also carries the explanation lines.
 */
export interface ScanAnalysis extends Omit<ScoreResult, 'raw' | 'breakdown'> {
  findings: Finding[]
  families: NamedFamily[]
  breakdown: ScanBreakdown
  checks: RuleChecks
  errors: { id: string; error: string }[]
  counts: Partial<DigestCounts>
  coverage: number | null
  packages: { github: GithubPackage[] }
  libraries: LibraryRecord[]
  hashes: Record<string, EntryHash> | null
}

/** Pieces of evidence for each finding. */
const MAX_EVIDENCE = 6
const MAX_EVIDENCE_LENGTH = 240
const MAX_ERRORS_SHOWN = 4

type RuleError = ScanAnalysis['errors'][number]

/** `rules` and `kinds` are the scanner's own tables, unless a caller looks for something else. */
export function analyze(
  digest: Partial<JarDigest> = {},
  rules: readonly ScanRule[] = ALL_RULES,
  kinds: readonly MalwareFamily[] = FAMILIES,
): ScanAnalysis {
  const context = makeContext(digest)
  const errors: RuleError[] = []
  // Keeps the order of the rules and drops those without a finding. It also fills `errors`, so it
  // must come before the lines that read that list.
  const found = rules.flatMap(rule => runRule(rule, context, errors) ?? [])
  // Taken before the entry for failed rules is added, so an error isn't counted as a rule that
  // fired.
  const fired = found.length
  if (errors.length > 0) found.push(failedRules(errors))
  const families = nameFamilies(found, kinds)
  const meta = digest.meta
  // An unread part or a failed check adds no risk. Joined with semicolons, these reasons reach the
  // verdict, which at a risk below 60 then says that the file wasn't fully read, even if nothing
  // was found.
  const incomplete = [
    ...(meta?.incomplete ? [meta.incomplete] : []),
    ...(errors.length > 0 ? ['some checks failed'] : []),
    ...(context.isCut() ? ['it has too much code to see where everything goes'] : []),
  ]
  const result = score({
    findings: found,
    families,
    meta: {
      unreadable: meta?.unreadable ?? null,
      incomplete: incomplete.length > 0 ? incomplete.join('; ') : null,
      unresolvedClasses: meta?.unresolvedClasses ?? 0,
      verified: null,
    },
  })
  const findings = withPoints(found, result)
  const { raw: _, breakdown, ...judgement } = result
  return {
    ...judgement,
    findings,
    families,
    breakdown: { ...breakdown, explanation: explain(result, findings, families) },
    checks: { rules: rules.length, ran: rules.length, fired },
    errors,
    counts: digest.counts ?? {},
    coverage: meta?.coverage ?? null,
    packages: digest.packages ?? { github: [] },
    libraries: digest.libraries ?? [],
    hashes: digest.hashes ?? null,
  }
}

/** If a rule fails, the error is noted and the others still run. */
function runRule(rule: ScanRule, context: RuleContext, errors: RuleError[]): RuleFinding | undefined {
  try {
    // Notes whether the rule asked for calls at all. If it didn't, a second pass over library
    // classes would have nothing different to look at, so it is skipped.
    let usesCalls = false
    const answer = rule.test({
      ...context,
      calls: (...query) => {
        usesCalls = true
        return context.calls(...query)
      },
    })
    const finding = findingOf(rule, answer)
    if (finding || !usesCalls) return finding
    // Malware hides in the packages of well-known libraries, so calls from there count, too, but for less.
    const inLibraries = rule.test({
      ...context,
      // `library: true` comes after the spread, so it overrides whatever the rule's own matcher
      // says.
      calls: (matcher, limit) => context.calls({ ...matcher, library: true }, limit),
    })
    // Example: a finding of high severity without points of its own, worth 16 at high certainty,
    // drops to 16 × 0.5 = 8 here. It also loses the kind 'confirmed', so it can't make the verdict
    // call the file harmful or confirm a kind of malware.
    const weak = findingOf(rule, inLibraries)
    return (
      weak && {
        ...weak,
        confidence: 'low',
        kind: weak.kind === 'confirmed' ? 'suspicious' : weak.kind,
        // All findings of this group together count at most as much as the strongest one.
        cap: 'context',
        detail: 'Only classes that carry the name of a well-known library do this.',
      }
    )
  } catch (error) {
    errors.push({ id: rule.id, error: messageOf(error) })
    return undefined
  }
}

/**
 * An answer is either a plain list of evidence or an object that can also override fields of the
 * rule, such as its name or certainty. Without evidence there is no finding, whatever else the
 * answer says.
 */
function findingOf(rule: ScanRule, answer: RuleAnswer): RuleFinding | undefined {
  const { evidence, ...own } = Array.isArray(answer) ? { evidence: answer } : { evidence: [], ...answer }
  if (evidence.length === 0) return undefined
  const { id, category, severity, confidence, kind, cap = null, points, takes, cure, why } = rule
  const name = own.name ?? rule.name
  // Honest mods can do many of these things, too. However many there are, only the strongest counts.
  const isAbility = category === 'capability' && (own.confidence ?? confidence) === 'low'
  // The order matters: `own` is spread after the rule's values, so the answer wins, even over the
  // 'context' group chosen above. `points`, `takes` and `cure` are left out when the rule has
  // none; without points, the severity decides the score.
  return {
    id,
    name,
    label: name,
    category,
    severity,
    confidence,
    kind,
    cap: isAbility ? 'context' : cap,
    why,
    ...(points === undefined ? {} : { points }),
    ...(takes === undefined ? {} : { takes }),
    ...(cure === undefined ? {} : { cure }),
    ...own,
    evidence: evidence.slice(0, MAX_EVIDENCE).map(line => line.slice(0, MAX_EVIDENCE_LENGTH)),
  }
}

/**
 * Has the form of a rule's finding, so the report lists it like the others, but with 0 points it
 * doesn't change the risk. The analysis still returns the full list of errors.
 */
function failedRules(errors: readonly RuleError[]): RuleFinding {
  const name = 'Some checks failed'
  return {
    id: 'failed-rules',
    name,
    label: name,
    category: 'context',
    severity: 'info',
    confidence: 'high',
    kind: 'informational',
    cap: null,
    why: 'These checks of the scanner stopped with an error, so what they look for may have been missed.',
    points: 0,
    evidence: errors.slice(0, MAX_ERRORS_SHOWN).map(({ id, error }) => `${id}: ${error}`),
  }
}

/** The kinds of malware for which every requirement is met by at least one rule, the most certain first. */
export function nameFamilies(
  findings: readonly RuleFinding[],
  kinds: readonly MalwareFamily[] = FAMILIES,
): NamedFamily[] {
  // Looking up by id works because a rule yields at most one finding. With a repeated id, the
  // later finding would replace the earlier one.
  const byId = new Map(findings.map(finding => [finding.id, finding]))
  return kinds
    .flatMap(kind => nameFamily(kind, byId) ?? [])
    .sort(
      (a, b) =>
        CONFIDENCE[b.confidence].rank - CONFIDENCE[a.confidence].rank ||
        SEVERITY[b.severity].rank - SEVERITY[a.severity].rank,
    )
}

/**
 * `requires` is a list of groups, and one rule with a finding is enough for each group. With [[a,
 * b], [c]], findings from a and c name the kind, while a and b together don't.
 */
function nameFamily(
  { id, label, severity, blurb, requires, confidenceFloor, isKnown = false }: MalwareFamily,
  findings: ReadonlyMap<string, RuleFinding>,
): NamedFamily | undefined {
  const met = requires.map(group => group.filter(rule => findings.has(rule)))
  if (met.some(group => group.length === 0)) return undefined
  // A rule can stand in several groups, so repeats are removed. Otherwise, its label and evidence
  // would show up twice.
  const because = [...new Set(met.flat())]
  const behind = because.flatMap(rule => findings.get(rule) ?? [])
  const confirmed = behind.some(({ kind }) => kind === 'confirmed')
  // The kind is named after its first group, so certainty about the other groups isn't enough.
  const isStrong = (met[0] ?? []).some(rule => {
    const { confidence = 'low' } = findings.get(rule) ?? {}
    return CONFIDENCE[confidence].rank >= CONFIDENCE.medium.rank
  })
  // Example: medium certainty in the first group and a confirmed finding in the second give
  // 'high'; without the confirmed one, it's 'medium'. With low certainty throughout the first
  // group, it stays 'low' whatever the others say.
  const confidence = !isStrong ? 'low' : confirmed ? 'high' : 'medium'
  // Below its own floor, a kind isn't reported at all, so it adds no points either.
  if (confidenceFloor && CONFIDENCE[confidence].rank < CONFIDENCE[confidenceFloor].rank) return undefined
  return {
    id,
    label,
    severity,
    blurb,
    isKnown,
    confidence,
    confirmed,
    because,
    labels: behind.map(finding => finding.label),
    evidence: behind.flatMap(({ evidence }) => evidence.slice(0, 2)).slice(0, MAX_EVIDENCE),
  }
}

/** The findings as the report shows them, those with the most points first. */
function withPoints(found: readonly RuleFinding[], { breakdown }: ScoreResult): Finding[] {
  const items = new Map(breakdown.groups.flatMap(({ items }) => items).map(item => [item.id, item]))
  return found
    .map(finding => {
      const item = items.get(finding.id)
      const { tone, label } = SEVERITY[finding.severity]
      // Here, `points` changes its meaning: from the optional base value set by a rule to what the
      // finding added after the limit of its group.
      return {
        ...finding,
        points: item?.contribution ?? 0,
        rawPoints: item?.raw ?? 0,
        capped: item?.weightFull === false,
        tone,
        severityLabel: label,
        confidenceLabel: CONFIDENCE[finding.confidence].label,
      }
    })
    .sort(
      (a, b) =>
        b.points - a.points ||
        SEVERITY[b.severity].rank - SEVERITY[a.severity].rank ||
        a.id.localeCompare(b.id),
    )
}

/** Explains how the risk was calculated, line by line. */
function explain(
  { risk, breakdown }: ScoreResult,
  findings: readonly Finding[],
  families: readonly NamedFamily[],
): string[] {
  const weighing = findings.filter(({ severity }) => SEVERITY[severity].points > 0).length
  const others = findings.length - weighing
  const lines = [
    `${weighing} of ${findings.length} findings can add to the risk; ${others} only ${others === 1 ? 'informs' : 'inform'}.`,
  ]
  for (const { group, cap, raw, applied, capped, items } of breakdown.groups) {
    if (applied === 0) continue
    const rest = Math.round((raw - (items[0]?.raw ?? 0)) * 10) / 10
    const sum = capped ? `${rest} points beside the strongest, held at ${cap}` : `${raw} points`
    lines.push(`${group}: ${items.length} found, ${sum}, adds ${applied}`)
  }
  const names = families.map(({ label }) => label).join(', ')
  if (breakdown.families > 0) {
    const uncapped = breakdown.familiesCapped ? ` (${breakdown.familiesRaw} without the limit)` : ''
    lines.push(`Kinds of malware add ${breakdown.families}${uncapped}: ${names}.`)
  } else if (families.length > 0) lines.push(`Kinds of malware: ${names}.`)
  // Read from the tables, so the text stays right when their values change.
  const severities = Object.values(SEVERITY).map(({ id, points }) => `${id} ${points}`)
  const factors = Object.values(CONFIDENCE).map(({ id, factor }) => `${id} ×${factor}`)
  lines.push(`Risk ${risk} of 100. Points: ${severities.join(', ')}; certainty: ${factors.join(', ')}.`)
  if (breakdown.cappedAt100Note) lines.push(breakdown.cappedAt100Note)
  return lines
}
