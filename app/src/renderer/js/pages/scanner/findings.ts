/** The detailed parts of a report. They only show what the scanner has found and counted. */
import {
  FAMILY_CAP,
  type Finding,
  type NamedFamily,
  type ScanReport,
  type ScoreGroup,
} from '../../../../shared/records/scan.js'
import { statusLine } from '../../components/widgets/index.js'
import { capitalize, el, icon } from '../../core/dom.js'
import { groupBy } from '../../core/util.js'
import { categoryLabel, categoryRank, KIND_WORDS, toneOf } from './labels.js'

/**
 * Each family card shows its first four pieces of evidence, while findingRow lists all that its
 * finding carries.
 */
const FAMILY_EVIDENCE = 4

/**
 * Without families the whole section is left out, heading included. One confirmed family is enough
 * to set the firmer heading for them all: one confirmed and two likely ones still appear under
 * "Kinds of malware". The colour of a card follows the severity alone, so a critical family is
 * "bad" even when it isn't confirmed.
 */
export function familySection(families: readonly NamedFamily[]): HTMLElement | null {
  if (families.length === 0) return null
  const isSure = families.some(({ confirmed }) => confirmed)
  return el('section', {}, [
    el('h3', { text: isSure ? 'Kinds of malware' : 'Looks like malware' }),
    ...families.map(({ label, severity, confidence, blurb, labels, evidence }) =>
      el(
        'article',
        { class: 'finding finding--family', dataset: { tone: severity === 'critical' ? 'bad' : 'warn' } },
        [
          el('div', { class: 'finding__head' }, [
            icon('bug'),
            el('strong', { text: label }),
            el('span', { class: 'finding__points', text: `${capitalize(confidence)} confidence` }),
          ]),
          blurb ? el('p', { text: blurb }) : null,
          labels.length > 0
            ? el('p', { class: 'finding__note', text: `Recognised by: ${labels.join(', ')}` })
            : null,
          evidenceList(evidence.slice(0, FAMILY_EVIDENCE)),
        ],
      ),
    ),
  ])
}

/**
 * Keeps the order in which the report lists its entries and numbers them from 1. Nothing is sorted
 * here, so the report has to arrive with the heaviest contribution first for the heading to hold.
 */
export function topSection({ top }: ScanReport): HTMLElement | null {
  if (top.length === 0) return null
  return el('section', {}, [
    el('h3', { text: 'What counts most' }),
    el(
      'ol',
      { class: 'entries scan-top' },
      top.map(({ id, name, category, kind, contribution }, index) =>
        el('li', { class: 'entry' }, [
          el('span', { class: 'entry__mark', text: index + 1, 'aria-hidden': 'true' }),
          el('span', { class: 'entry__body' }, [
            el('span', { class: 'entry__title', text: name || id }),
            el('span', {
              class: 'entry__meta',
              text: `${categoryLabel(category)} · ${KIND_WORDS[kind].label}`,
            }),
          ]),
          el('span', { class: 'entry__end', text: `+${tenths(contribution)}` }),
        ]),
      ),
    ),
  ])
}

/** By category, and in each category the heaviest finding first. */
export function findingsSection({ findings, error }: ScanReport): HTMLElement | null {
  // An empty list means two things. With an error the section stays away, because "found nothing"
  // would sound like a result of checks that never finished.
  if (findings.length === 0) return error ? null : el('p', { text: 'None of the checks found anything.' })
  // toSorted returns a copy, so the report keeps its own order. The category decides first: theft
  // (0) against credential (1) gives -1, whatever their points. Within a category the difference
  // is 0 and the points decide: 10 against 25 gives 15, which puts the 25 first.
  const sorted = findings.toSorted(
    (one, other) => categoryRank(one.category) - categoryRank(other.category) || other.points - one.points,
  )
  // Each group becomes an array of its heading and its rows. flat() takes these arrays apart, so
  // that headings and findings end up side by side in the section.
  return el('section', {}, [
    el('h3', { text: 'What the scanner found' }),
    ...Array.from(
      groupBy(sorted, ({ category }) => category),
      ([category, group]) => [
        el('h4', { class: 'finding-group' }, [
          categoryLabel(category),
          ' ',
          el('span', { text: group.length }),
        ]),
        ...group.map(findingRow),
      ],
    ).flat(),
  ])
}

/**
 * Two tones meet here: the row is coloured by the kind of the finding, the severity by the
 * finding's own tone, and they may differ. Readable labels win over the bare codes, and an empty
 * label falls back to its code.
 */
function findingRow(finding: Finding): HTMLElement {
  const { name, label, kind, severity, severityLabel, confidence, confidenceLabel } = finding
  const { tone, label: word, meaning } = KIND_WORDS[kind]
  return el('article', { class: 'finding', dataset: { tone } }, [
    el('div', { class: 'finding__head' }, [
      el('strong', { text: name || label }),
      statusLine([
        { text: capitalize(severityLabel || severity), tone: toneOf(finding.tone) },
        capitalize(confidenceLabel || confidence),
      ]),
      el('span', {
        class: 'finding__points',
        text: finding.points > 0 ? `+${tenths(finding.points)}` : 'no weight',
      }),
    ]),
    el('p', { text: finding.detail || finding.why }),
    meaning ? el('p', { class: 'finding__note', text: `${word}: ${meaning}.` }) : null,
    finding.capped
      ? el('p', { class: 'finding__note', text: 'Counts less, because similar findings already add up.' })
      : null,
    evidenceList(finding.evidence),
  ])
}

/** Explains how the points of the findings add up to the risk. */
export function breakdownSection({ breakdown, score }: ScanReport): HTMLElement | null {
  // A report without a breakdown gets no table at all, rather than one full of dashes.
  if (!breakdown) return null
  const { groups, familyItems, familiesRaw, familiesCapped, families, explanation } = breakdown
  // Only the category rows pass isCapped. The row for malware and the total leave it undefined.
  const row = (cells: readonly (string | number)[], isCapped?: boolean) =>
    el(
      'tr',
      { dataset: { capped: isCapped } },
      cells.map(text => el('td', { text })),
    )
  // "Points" is the sum before the limit and "Counted" what is left of it. A group with raw 40,
  // cap 25 and applied 25 reads "40, 25, 25 (limited)". A group without a cap shows a dash as its
  // limit.
  const groupRow = ({ group, items, raw, cap, applied, capped }: ScoreGroup) =>
    row(
      [categoryLabel(group), items.length, raw, cap ?? '—', capped ? `${applied} (limited)` : applied],
      capped,
    )
  // A group appears if it has findings or points that count, so findings worth nothing are still
  // listed. The row for malware is always there, but names its limit only when that limit took
  // effect, whereas a category shows its limit whenever it has one.
  return el('section', { class: 'half' }, [
    el('h3', { text: 'How the score adds up' }),
    el('table', { class: 'scan-table' }, [
      el(
        'thead',
        {},
        el(
          'tr',
          {},
          ['Category', 'Findings', 'Points', 'Limit', 'Counted'].map(text => el('th', { text })),
        ),
      ),
      el('tbody', {}, [
        ...groups.filter(({ applied, items }) => applied > 0 || items.length > 0).map(groupRow),
        row([
          'Kinds of malware',
          familyItems.length,
          familiesRaw,
          familiesCapped ? FAMILY_CAP : '—',
          families,
        ]),
      ]),
      el('tfoot', {}, row(['Risk', '', '', '', `${score ?? '—'} of 100`])),
    ]),
    el(
      'ul',
      {},
      explanation.map(text => el('li', { text })),
    ),
  ])
}

/**
 * Null instead of an empty box, so callers can pass their list on without checking it first.
 */
function evidenceList(texts: readonly string[]): HTMLElement | null {
  if (texts.length === 0) return null
  return el(
    'div',
    { class: 'finding__evidence' },
    texts.map(text => el('code', { text })),
  )
}

/**
 * Rounds to one decimal: 12.34 becomes 123.4, then 123, then 12.3. Whole numbers stay without a
 * decimal, so 5 is shown as 5.
 */
function tenths(points: number): number {
  return Math.round(points * 10) / 10
}
