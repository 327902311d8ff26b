/*
 * Plays the scanner page with three invented reports: a dangerous file, one that can't be read and
 * a harmless one. Each later report is spread from the one before it, and a helper shortens them
 * to entries of the history. Progress reaches the page as pushed events while the report comes as
 * the answer to a request, so the stories let the two cross. Labels such as '93.5 free-cape.jar'
 * join score and name, and change with the reports.
 */
import { after, before, test } from 'node:test'
import { APP } from '#app/shared/constants.js'
import type {
  Finding,
  ScanBand,
  ScanHistoryItem,
  ScanPhase,
  ScanReport,
  TopContributor,
} from '#app/shared/records/scan.js'
import { EVENING, LEFT, NOW, REPLIES } from '../../evening.js'
import { late, NEVER, openStage, type PushedEvent, type Replies, refused, type Stage } from '../../shown.js'

const MINUTE = 60_000
const DAY = 24 * 60 * MINUTE
/**
 * Turns a distance from the fixed NOW into an ISO date, so the ages on the page don't depend on
 * when the test runs.
 */
const ago = (ms: number) => new Date(NOW - ms).toISOString()

const CALM: ScanBand = { id: 'low', label: 'Low', tone: 'ok', min: 0 }
/**
 * The scores in the reports have to suit their bands: 93.5 lies above this minimum of 80, while 4
 * belongs to CALM.
 */
const DANGER: ScanBand = { id: 'severe', label: 'Severe', tone: 'bad', min: 80 }

/**
 * The defaults are those of the gravest kind of finding. The labels and the tone are separate
 * fields, so a finding with another severity or confidence has to set them as well.
 */
const finding = (id: string, name: string, more: Partial<Finding>): Finding => ({
  id,
  name,
  label: name,
  category: 'theft',
  severity: 'critical',
  confidence: 'high',
  kind: 'confirmed',
  cap: null,
  why: `${name} is never needed`,
  evidence: [`proof of ${id}`],
  points: 40,
  rawPoints: 40,
  capped: false,
  tone: 'bad',
  severityLabel: 'critical',
  confidenceLabel: 'certain',
  ...more,
})
/**
 * The contribution is what counted after the limit: 7.25 for HIDES, not its 12 raw points. The
 * category serves as the group, which has to match the group names in the breakdown.
 */
const top = ({ id, name, category, severity, confidence, kind, points, why }: Finding): TopContributor => ({
  ...{ id, name, category, severity, confidence, kind, why },
  raw: points,
  contribution: points,
  weightFull: true,
  target: null,
  evidence: [],
  group: category,
  capped: false,
})
const STEALS = finding('steals', 'Sends your sign-in away', {})
/**
 * Worth 12 points, of which the limit of its group lets 7.25 count. It also has a detail text,
 * which the other findings lack.
 */
const HIDES = finding('hides', 'Hides its addresses', {
  category: 'obfuscation',
  severity: 'medium',
  kind: 'suspicious',
  points: 7.25,
  rawPoints: 12,
  capped: true,
  tone: 'warn',
  severityLabel: 'medium',
  confidenceLabel: 'likely',
  detail: 'Eleven addresses are only put together while it runs.',
})
/**
 * It counts nothing and has no evidence, so a report has to cope with a finding that has neither.
 */
const READS = finding('reads', 'Reads files', {
  category: 'capability',
  severity: 'info',
  kind: 'informational',
  points: 0,
  rawPoints: 0,
  tone: 'ok',
  severityLabel: 'note',
  confidenceLabel: 'possible',
  evidence: [],
})

/**
 * Findings and families stand with the gravest last, while top begins with the gravest. The
 * figures belong together: 40 and 7.25 points make 47.25, given as 47.3, the families are cut from
 * 36 to 30, and three rules fired for three findings. One family is confirmed and one isn't, one
 * library is risky and one isn't, and the context group is empty, so both sides of these cases
 * appear in a single report.
 */
const THIEF: ScanReport = {
  id: 'thief',
  name: 'free-cape.jar',
  path: '/downloads/free-cape.jar',
  size: 345_678,
  sha256: 'aa11',
  sha1: 'bb22',
  scannedAt: ago(3 * MINUTE),
  durationMs: 2345,
  score: 93.5,
  risk: 93.5,
  band: DANGER,
  verdict: { kind: 'malicious', label: 'Malware', note: 'It takes over accounts.' },
  confidence: 'high',
  advice: 'Delete it and change your password.',
  findings: [READS, HIDES, STEALS],
  families: [
    {
      id: 'swapper',
      label: 'Address swapper',
      severity: 'high',
      blurb: 'It changes addresses that you copy.',
      confidence: 'low',
      confirmed: false,
      because: [],
      labels: [],
      evidence: [],
    },
    {
      id: 'stealer',
      label: 'Session thief',
      severity: 'critical',
      blurb: 'It sells accounts.',
      confidence: 'high',
      confirmed: true,
      because: ['steals'],
      labels: ['Sends your sign-in away'],
      evidence: ['token → 192.0.2.7'],
    },
  ],
  top: [top(STEALS), top(HIDES)],
  breakdown: {
    findings: 47.3,
    families: 30,
    familiesRaw: 36,
    familiesCapped: true,
    familyItems: [
      { id: 'stealer', label: 'Session thief', severity: 'critical', confidence: 'high', points: 36 },
    ],
    groups: [
      { group: 'theft', cap: null, raw: 40, applied: 40, capped: false, items: [top(STEALS)] },
      { group: 'obfuscation', cap: 7.25, raw: 12, applied: 7.25, capped: true, items: [top(HIDES)] },
      { group: 'context', cap: 5, raw: 0, applied: 0, capped: false, items: [] },
    ],
    total: 93.5,
    cappedAt99: false,
    cappedAt100Note: null,
    explanation: ['Theft counts in full.', 'Hidden code counts up to its limit.'],
  },
  checks: { rules: 61, ran: 59, fired: 3 },
  coverage: 0.97,
  packages: {
    github: [
      {
        key: 'anna/capes',
        owner: 'anna',
        repo: 'capes',
        classes: 8,
        resources: 1,
        json: 1,
        properties: 0,
        nested: 0,
        sample: [],
      },
    ],
  },
  libraries: [
    { id: 'log', label: 'Log4j', version: '2.14', path: 'log', declaredBy: null, risky: true, note: null },
    { id: 'gson', label: 'Gson', version: null, path: 'gson', declaredBy: null, risky: false, note: null },
  ],
  counts: { classesAnalysed: 34, classEntries: 35, classes: 36, entries: 57, strings: 1234, nestedJars: 2 },
  manifest: null,
  signed: ['A.RSA'],
  nested: [
    { name: 'inner.jar', entries: 9, classes: 6, executables: [], payloads: [], nestedJars: 0, sample: [] },
  ],
  disguised: [{ name: 'icon.png', actual: 'a program', claimed: 'png', dangerous: true, sha256: null }],
  hashes: {},
  incomplete: null,
  cached: true,
  error: null,
  judgedBy: '0.9.0',
}
/**
 * A score of null means that there is no result, which is not the same as 0; the stories find this
 * report as '— torn.jar'. Everything that could carry over from THIEF as a finding is emptied,
 * while the remaining fields, such as judgedBy, are inherited.
 */
const DAMAGED: ScanReport = {
  ...THIEF,
  id: 'damaged',
  name: 'torn.jar',
  path: '/downloads/torn.jar',
  size: 99_999,
  scannedAt: ago(7 * DAY),
  score: null,
  risk: null,
  band: { id: 'failed', label: 'Unreadable', tone: 'unreadable' },
  verdict: { kind: 'inconclusive', label: 'Not checked', note: '' },
  findings: [],
  families: [],
  top: [],
  breakdown: null,
  counts: {},
  libraries: [],
  packages: { github: [] },
  nested: [],
  disguised: [],
  signed: null,
  checks: { rules: 61, ran: 0, fired: 0 },
  cached: false,
  error: 'The end of the file is missing.',
}
/**
 * Takes the empty lists from DAMAGED, but has to reset the error and supply a score, band and
 * verdict of its own. Reading judgedBy from APP keeps it a report of the running version when that
 * number changes.
 */
const HONEST: ScanReport = {
  ...DAMAGED,
  id: 'honest',
  name: 'lantern.jar',
  path: '/downloads/old/lantern.jar',
  size: 7654,
  scannedAt: ago(4 * DAY),
  durationMs: 40,
  score: 4,
  risk: 4,
  band: CALM,
  verdict: { kind: 'clean', label: 'Looks fine', note: '' },
  advice: 'Nothing speaks against it.',
  checks: { rules: 61, ran: 61, fired: 0 },
  error: null,
  judgedBy: APP.version,
  counts: { classesAnalysed: 7, classEntries: 7, entries: 1, strings: 88 },
}

/**
 * The date comes from daysAgo and not from the report, whose own scannedAt is left out. Lists
 * shrink to their lengths: THIEF becomes 2 families and 3 findings.
 */
const past = (report: ScanReport, daysAgo: number): ScanHistoryItem => {
  const { id, name, path, size, sha256, score, band, verdict, confidence, error, cached, judgedBy } = report
  return {
    ...{ id, name, path, size, sha256, score, band, verdict, confidence, error, cached, judgedBy },
    scannedAt: ago(daysAgo * DAY),
    familyCount: report.families.length,
    findingCount: report.findings.length,
  }
}
/** The assistant doesn't get reports. */
const SECRETIVE = {
  ...EVENING,
  settings: { ...EVENING.settings, ai: { ...EVENING.settings.ai, sendScanReports: false } },
}
/**
 * Any report without a key of its own opens as DAMAGED; an id appended to the key, as in
 * 'scan:detail honest', gives that report its own answer. The assistant's text is one string whose
 * line breaks separate verdict, reasons and next step.
 */
const ANSWERS: Replies = {
  ...REPLIES,
  'scan:history': { scans: [past(THIEF, 1), past(DAMAGED, 2), past(HONEST, 3)] },
  'scan:pick': { path: '/downloads/free-cape.jar' },
  'scan:run': { report: HONEST },
  'scan:detail': { report: DAMAGED },
  // Nobody can tell what is in it, so nothing may praise it.
  'scan:detail honest': { report: { ...HONEST, score: null, band: DAMAGED.band, verdict: DAMAGED.verdict } },
  'ai:explainScan': {
    result: {
      text: 'VERDICT: Throw it away.\nWHY:\n- Theft - it takes sessions\nNEXT: Sign out everywhere.',
    },
  },
}
/**
 * The percentage is 42 in every phase, even 'done', so the end of a scan can only be told from the
 * phase.
 */
const scanned = (phase: ScanPhase, name: string): PushedEvent => [
  'event:scanProgress',
  { type: 'scan-progress', phase, percent: 42, name },
]

let stage: Stage
before(async () => {
  stage = await openStage()
})
after(() => stage.close())

// Names and order carry the stories. THIEF is requested first but arrives after DAMAGED, which was
// opened later. While free-cape.jar is being checked, the 'done' event names other.jar, so it
// doesn't belong to the scan that the page is waiting for; that scan's report comes only after the
// pause. The last pick is cancelled and returns no path. In the first scene, the assistant's
// setting for scan reports is off.
test('the scanner page lists earlier scans, and every button does what it says', () =>
  stage.plays('pages/scanner/evening', {
    page: 'scanner',
    state: SECRETIVE,
    replies: ANSWERS,
    events: [scanned('reading', 'early.jar'), scanned('done', 'early.jar')],
    stories: {
      'The page is left': LEFT,
      'Two reports are opened, and the first one comes last': [
        { 'scan:detail thief': late({ report: THIEF }) },
        '93.5 free-cape.jar',
        'Open',
        '— torn.jar',
        'Open',
        5000,
      ],
      'The open report is forgotten, and then all': [
        '— torn.jar',
        'Open',
        '4 lantern.jar',
        'Forget',
        '— torn.jar',
        'Forget',
        '93.5 free-cape.jar',
        'Open',
        'Clear…',
        'Forget them',
      ],
      'A file is checked while somebody else’s scan ends': [
        { 'scan:run': late({ report: HONEST }) },
        'Choose a file',
        scanned('reading', 'free-cape.jar'),
        scanned('done', 'other.jar'),
        '93.5 free-cape.jar',
        'Scan again',
        5000,
        'All the details',
        { 'scan:pick': { cancelled: true } },
        'Choose a file',
      ],
      'An old report is opened, and its file checked again': [
        '— torn.jar',
        'Open',
        'Open report',
        'Scan again',
      ],
    },
  }))

// Choosing a file leads through 'scan:pick' to 'scan:run', which answers with THIEF here. The
// state is EVENING and not SECRETIVE, so the setting for sending reports is left as it was.
test('a report says what a file does, how sure that is, and what to do', () =>
  stage.plays('pages/scanner/thief', {
    page: 'scanner',
    state: EVENING,
    replies: { ...ANSWERS, 'scan:run': { report: THIEF } },
    first: ['Choose a file', 'All the details'],
    within: '.scan-report',
  }))

// The page has asked for no scan itself; it learns of this one only from the pushed event. The
// empty history leaves nothing else to show.
test('a scan that is still running from an earlier visit shows its progress', () =>
  stage.plays('pages/scanner/working', {
    page: 'scanner',
    state: EVENING,
    replies: { ...ANSWERS, 'scan:history': { scans: [] } },
    events: [scanned('reading', 'slow.jar')],
    stories: { 'It ends': [scanned('done', 'slow.jar')] },
  }))

test('what the scanner is refused is said, with its reason', () => {
  // One refusal serves five requests. 'scan:detail' differs: it succeeds but contains no report,
  // which the page has to handle without an error to quote.
  const refusal = refused('The file is in use.')
  return stage.plays('pages/scanner/refused', {
    page: 'scanner',
    state: EVENING,
    replies: {
      ...ANSWERS,
      'scan:history': { scans: [past(THIEF, 1)] },
      'scan:run': refusal,
      'scan:detail': { report: null },
      'scan:forget': refusal,
      'scan:clear': refusal,
      'scan:reveal': refusal,
      'scan:copyReport': refusal,
    },
  })
})

// The scan never ends, so the page stays busy. The history never arrives either, so the page has
// to manage without its list.
test('while a file is checked, no other one can be chosen', () =>
  stage.plays('pages/scanner/waiting', {
    page: 'scanner',
    state: EVENING,
    replies: { ...ANSWERS, 'scan:run': NEVER, 'scan:history': NEVER },
  }))
