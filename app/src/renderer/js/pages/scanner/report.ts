/*
 * Builds the readable form of a report, for the card on the page as well as for the dialog. The
 * verdict, its warnings and any malware come first, and the long lists go into a part that folds.
 * Each section is worked out from the report alone and returns null when it has nothing to say,
 * while buttons act through the `ReportActions` they are given. The assistant's explanation is
 * filed under the report's id, and whoever scans again has to drop it with `forgetExplanation`.
 */
import type { NamedFamily, ScanReport } from '../../../../shared/records/scan.js'
import { forgetOverview, overviewCard } from '../../components/overview-card.js'
import { button, notice } from '../../components/widgets/index.js'
import { capitalize, el, formatBytes, formatCount, formatRelative, icon } from '../../core/dom.js'
import * as modal from '../../core/modal.js'
import type { ReportActions } from './actions.js'
import { breakdownSection, familySection, findingsSection, topSection } from './findings.js'
import { isOutdated, type Tone, toneOf, verdictLabel } from './labels.js'

/**
 * The summary stops after three reasons. The details list all of them in topSection.
 */
const REASONS = 3
/**
 * reportBody and forgetExplanation have to build the same key, or an old explanation would never
 * be dropped. The id "x" gives "scan:x".
 */
const EXPLANATION = 'scan:'
const VERDICT_ICONS: Readonly<Record<Tone, string>> = { ok: 'badge-check', warn: 'alert', bad: 'alert' }

/** Shows the verdict and its main reasons first. The details are folded away, unless `unfolded` is set. */
export function reportBody(
  report: ScanReport,
  actions: ReportActions,
  { unfolded = false } = {},
): HTMLElement {
  // `unfolded` only sets how the details start. After that the player opens and closes them.
  return el('div', { class: 'scan-body' }, [
    summary(report),
    caveat(report),
    outdated(report, actions),
    familySection(report.families),
    el('details', { class: 'scan-details', open: unfolded }, [
      el('summary', {}, [icon('chevron-right'), el('span', { text: 'All the details' })]),
      el('div', { class: 'halves' }, [
        topSection(report),
        findingsSection(report),
        breakdownSection(report),
        fileFacts(report),
      ]),
    ]),
    overviewCard({
      key: EXPLANATION + report.id,
      // The card gets a function, so it is the card that decides when to ask. `off` is false while
      // reports may be sent, and otherwise the sentence to show, because `&&` passes the text on.
      request: () => actions.explain(report.id),
      off: actions.keepsReports() && 'The assistant can explain this if you let it read scan reports.',
    }),
    el('p', { class: 'scan-note', text: 'No scanner sees everything. Take mods from places you know.' }),
  ])
}

/** Makes the assistant explain the report again the next time it is shown. */
export function forgetExplanation(report: ScanReport | null): void {
  // Before the first scan there is no report, and the key is the bare prefix, which belongs to no
  // report with an id.
  forgetOverview(EXPLANATION + (report?.id ?? ''))
}

/** Opens the whole report in a dialog. */
export async function openReport(report: ScanReport, actions: ReportActions): Promise<void> {
  // The dialog gets a body of its own, so folding its details doesn't change the card on the page.
  await modal.open({
    name: 'scan-report',
    title: report.name || 'Scan report',
    width: 'wide',
    body: reportBody(report, actions, { unfolded: true }),
    cancelLabel: false,
    confirmLabel: 'Close',
    actions: [
      {
        label: 'Show in folder',
        icon: 'folder-open',
        tone: 'quiet',
        onClick: () => actions.showInFolder(report.id),
      },
      { label: 'Copy report', icon: 'copy', tone: 'quiet', onClick: () => actions.copy(report.id) },
    ],
  })
}

// ---------------------------------------------------------------- verdict

function summary(report: ScanReport): HTMLElement {
  // One tone colours the section and picks the icon of the verdict. The reasons are the first
  // entries of `top` in the report's own order, and the two lines of figures disappear when they
  // come back empty.
  const { band, families, advice, cached, top } = report
  const tone = toneOf(band.tone)
  return el('section', { class: 'scan-summary', dataset: { tone } }, [
    scoreRing(report),
    el('div', {}, [
      el('div', { class: 'chips' }, [
        el('span', { class: 'chip scan-verdict' }, [icon(VERDICT_ICONS[tone]), verdictLabel(report)]),
        cached ? el('span', { class: 'chip', text: 'Checked before' }) : null,
      ]),
      el('p', { class: 'scan-summary__line', text: verdictLine(report) }),
      // If a family is known, the advice isn't part of the line above.
      families.length > 0 ? el('p', { class: 'scan-summary__advice', text: advice }) : null,
      ...[coverageLine(report), countsLine(report)].map(text =>
        text ? el('p', { class: 'scan-summary__meta', text }) : null,
      ),
    ]),
    top.length > 0
      ? el(
          'ol',
          { class: 'scan-reasons' },
          top
            .slice(0, REASONS)
            .map(({ name, why }) =>
              el('li', {}, [el('strong', { text: name }), why ? el('p', { text: why }) : null]),
            ),
        )
      : null,
  ])
}

/**
 * A full circle has 360 degrees, so each point is worth 3.6: a score of 25 fills 90 degrees and
 * 100 fills the ring. toFixed cuts off the long tail that such products can have. Without a score
 * the ring is empty, as it is for 0, so the dash and the spoken "No score" have to tell the two
 * apart.
 */
function scoreRing({ score }: ScanReport): HTMLElement {
  const value = score ?? 0
  return el(
    'div',
    {
      class: 'score-ring',
      role: 'img',
      'aria-label': score === null ? 'No score' : `${value} of 100, risk`,
      style: { '--score': `${Number((value * 3.6).toFixed(2))}deg` },
    },
    [
      el('strong', { text: score === null ? '—' : value }),
      score === null ? null : el('span', { text: 'risk of 100' }),
    ],
  )
}

/**
 * The order matters. An error comes before everything else, then a missing score, and only then a
 * family, so a file that couldn't be checked is never described by its families. Without a family
 * the verdict's note wins over the advice.
 */
function verdictLine({ error, score, verdict, families, advice }: ScanReport): string {
  if (error) return `Nothing was checked. ${error}`
  if (score === null) return verdict.note || 'The scanner can’t tell what’s in this file.'
  const family = strongest(families)
  if (!family) return verdict.note || advice || 'The scanner has nothing to add.'
  const what = family.isKnown ? 'known malware' : 'malware'
  // A confirmed and known family X reads "This is known malware: X." and one that is neither reads
  // "This looks like malware: X." The trim removes the space that an empty blurb leaves behind.
  return `This ${family.confirmed ? 'is' : 'looks like'} ${what}: ${family.label}. ${family.blurb}`.trim()
}

/**
 * A confirmed family wins wherever it stands in the list, then one with high confidence, then
 * simply the first. An empty list gives undefined, which verdictLine takes as no malware to name.
 */
function strongest(families: readonly NamedFamily[]): NamedFamily | undefined {
  return (
    families.find(({ confirmed }) => confirmed) ??
    families.find(({ confidence }) => confidence === 'high') ??
    families[0]
  )
}

/**
 * A count that is 0 or missing drops its whole part, so 118 of 120 classes and no nested mods read
 * "118 of 120 classes read" with nothing about mods. Only `classesAnalysed` needs a default,
 * because it is printed without being tested: 0 of 120 is worth saying.
 */
function coverageLine({ counts, checks }: ScanReport): string {
  const { classesAnalysed = 0, classEntries, entries, strings, nestedJars } = counts
  return [
    classEntries && `${classesAnalysed} of ${classEntries} classes read`,
    entries && formatCount(entries, 'file'),
    strings && formatCount(strings, 'text'),
    nestedJars && `${formatCount(nestedJars, 'mod')} inside (read as well)`,
    checks.ran && `${checks.ran}/${checks.rules} checks`,
  ]
    .filter(Boolean)
    .join(' · ')
}

/**
 * Information is what remains after the other two kinds: of 7 findings with 1 confirmed and 2
 * suspicious, 4 are for information. The numbers therefore always add up to the total. Without a
 * score the line is empty, and summary leaves it out.
 */
function countsLine({ score, confidence, findings }: ScanReport): string {
  if (score === null) return ''
  const count = (kind: string) => findings.filter(finding => finding.kind === kind).length
  const confirmed = count('confirmed')
  const suspicious = count('suspicious')
  return [
    `${capitalize(confidence) || 'Unknown'} confidence`,
    `${formatCount(findings.length, 'finding')}: ${confirmed} confirmed`,
    `${suspicious} suspicious`,
    `${findings.length - confirmed - suspicious} for information`,
  ].join(' · ')
}

/** Says openly what the verdict doesn't cover. */
function caveat({ verdict, score }: ScanReport): HTMLElement | null {
  // An inconclusive verdict can come with or without a score. Without one nothing is known about
  // the file. With one, part of it was read, and the number stands for that part only.
  if (verdict.kind !== 'inconclusive') return null
  const text =
    score === null
      ? 'It could contain anything, so leave it out for now. If you need it, download it again and scan the new copy.'
      : 'The number only counts what could be read. Only use this mod if you trust the place it comes from.'
  return el('div', { class: 'notice', dataset: { kind: 'warn' } }, [
    icon('alert'),
    el('div', { class: 'notice__body' }, el('p', { text })),
  ])
}

/** An earlier version may have judged wrongly, and its report would outlive the mended rules. */
function outdated(report: ScanReport, { scanAgain }: ReportActions): HTMLElement | null {
  // The button passes the whole report on, of which scanAgain needs the path. It is taken out of
  // the actions and called on its own, so an implementation can't rely on `this`.
  if (!isOutdated(report)) return null
  return notice({
    kind: 'info',
    title: `Checked by version ${report.judgedBy || 'unknown'} of the launcher`,
    message: 'This version has other rules. Scan the file again to be sure.',
    action: button({ label: 'Scan again', icon: 'refresh', size: 'sm', onClick: () => scanAgain(report) }),
  })
}

// ---------------------------------------------------------------- facts

function fileFacts(report: ScanReport): HTMLElement {
  const { name, size, sha256, sha1, counts, signed, nested, disguised, libraries, packages, scannedAt } =
    report
  // `classEntries` has no default, because the row of contents falls back to `classes` when it is
  // missing or 0.
  const { classesAnalysed = 0, classEntries, classes = 0, entries = 0, strings = 0, nestedJars = 0 } = counts
  // The report may count more nested mods than it lists. With 12 counted and 10 listed, the last
  // entry reads "2 more". The map has made a new array, so adding to it leaves the report as it
  // is.
  const inside = nested.map(({ name, classes }) => `${name} (${classes} classes)`)
  if (nestedJars > nested.length) inside.push(`${nestedJars - nested.length} more`)
  // "File" and "Scanned" have a dash as their fallback, so their rows stay even when the value is
  // missing.
  const rows: [term: string, value: string | undefined, isHash?: boolean][] = [
    ['File', name || '—'],
    ['Size', formatBytes(size)],
    ['SHA-256', sha256, true],
    ['SHA-1', sha1, true],
    [
      'Contents',
      `${classesAnalysed}/${classEntries || classes} classes, ${formatCount(entries, 'file')}, ${formatCount(strings, 'text')}`,
    ],
    ['Signed', signed?.length ? 'Yes' : 'No'],
    ['Inside', inside.join(', ')],
    ['Disguised', disguised.map(({ name, actual }) => `${name}: really ${actual}`).join(', ')],
    [
      'Libraries',
      libraries
        .map(
          ({ label, version, risky }) =>
            `${label}${version ? ` ${version}` : ''}${risky ? ' (outdated)' : ''}`,
        )
        .join(', '),
    ],
    ['Projects', packages.github.map(({ key, classes }) => `${key} (${classes} classes)`).join(', ')],
    ['Scanned', scannedAt ? formatRelative(scannedAt) : '—'],
  ]
  // A row without text returns an empty array, which flatMap dissolves, so the term disappears
  // together with its value. That is how "Inside", "Disguised", "Libraries" and "Projects" vanish
  // when their lists are empty.
  return el('section', { class: 'half' }, [
    el('h3', { text: 'About the file' }),
    el(
      'dl',
      { class: 'kv' },
      rows.flatMap(([term, text, isHash]) =>
        text ? [el('dt', { text: term }), el('dd', { class: isHash ? 'scan-hash' : null, text })] : [],
      ),
    ),
  ])
}
