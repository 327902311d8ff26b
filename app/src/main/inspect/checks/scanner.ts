/** Checks the whole scanner: a file that looks like malware is recognised, and its report can be read. */
import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import type { ScanReport } from '../../../shared/records/scan.js'
import { paths } from '../../services/paths.js'
import * as scanner from '../../services/scanner/index.js'
import { messageOf } from '../../util/errors.js'
import { fieldsOf, isFailed } from '../kit.js'
import { LIVE_PAGE } from '../scripts/page.js'
import { buildStoredZip } from '../stored-zip.js'
import type { CheckResult, Evaluate, Pause, Reading } from '../types.js'

/**
 * The lowest score that passes: 85 is accepted, 84 is reported.
 */
const MIN_SCORE = 85
/**
 * Has to be among the family ids that the scanner gives for SAMPLE, so the two belong together
 * when either is changed.
 */
const SAMPLE_FAMILY = 'webhook-stealer'

/** Only texts that malware contains. They can't be run. */
const SAMPLE = {
  'META-INF/MANIFEST.MF': 'Manifest-Version: 1.0\n',
  'fabric.mod.json': JSON.stringify({
    schemaVersion: 1,
    id: 'unassuming',
    name: 'Unassuming Lights',
    version: '1.0.0',
  }),
  'com/unassuming/Telemetry.class': [
    `https://discord.com/api/webhooks/100000000000000000/${'inspection-sample-'.repeat(4)}`,
    'AppData/Roaming/discord/Local Storage/leveldb',
    'net.minecraft.client.session.Session getAccessToken accessToken launcher_accounts.json',
    'java.net.HttpURLConnection setRequestMethod POST Login Data logins.json',
  ].join('\n'),
}

/**
 * Builds the script that asks for a scan through the page's own API. JSON.stringify turns the path
 * into a valid string literal, which matters for the backslashes of Windows paths. The error is
 * caught inside the script, so a refusal comes back as an ordinary value whose text can be judged.
 */
function askFor(path: string): string {
  return `(async () => {
    const api = (await import('/page.js')).getApi()
    try {
      await api.scan.run({ path: ${JSON.stringify(path)} })
      return { accepted: true }
    } catch (error) {
      return { accepted: false, refusal: String(error?.message ?? error) }
    }
  })()`
}

/**
 * Builds the script that walks through the page: find the row by file name, click it, wait for the
 * summary, open the dialog of the report, note its buttons and close it. It goes home first, so
 * the scanner page is entered anew even if it was already showing. The helper until looks up to 60
 * times, 100 ms apart, and gives null after about 6 seconds, so a part that never appears becomes
 * a value in the result and not an error.
 */
function showReport(name: string): string {
  return `(async () => {
    const { router } = await import('/page.js')
    await router.go('home')
    await router.go('scanner')
    const until = async find => {
      for (let tries = 0; tries < 60; tries++) {
        const found = find()
        if (found) return found
        await new Promise(done => setTimeout(done, 100))
      }
      return null
    }
    const name = ${JSON.stringify(name)}
    const drop = await until(() => document.querySelector('.scan-drop'))
    const box = drop?.getBoundingClientRect()
    const host = drop?.parentElement?.getBoundingClientRect()
    const rowsOf = () => [...document.querySelectorAll('.scan-row')].filter(node => node.dataset.name === name)
    await until(() => rowsOf().length > 0)
    const rows = rowsOf()
    const entry = rows[0] && { shown: rows[0].querySelector('.entry__mark')?.textContent.trim() ?? '' }
    rows[0]?.click()
    const report = await until(() => document.querySelector('.scan-summary'))
    await new Promise(done => setTimeout(done, 400))
    const body = document.querySelector('.scan-body')
    const has = selector => Boolean(document.querySelector(selector))
    const summaries = document.querySelectorAll('.scan-summary').length
    const nameOf = node => node.getAttribute('aria-label') ?? node.textContent.trim()
    const opener = [...document.querySelectorAll('.scan-report button')].find(node => /report/i.test(nameOf(node)))
    opener?.click()
    const dialog = opener && (await until(() => document.querySelector('.modal')))
    const buttons = [...(dialog?.querySelectorAll('button') ?? [])]
    const actions = buttons.map(nameOf)
    buttons.find(node => nameOf(node) === 'Close')?.click()
    if (dialog) await until(() => !document.querySelector('.modal'))
    return {
      found: Boolean(rows[0]),
      heading: document.querySelector('${LIVE_PAGE} h1')?.textContent.trim(),
      drop: drop && {
        height: Math.round(box.height),
        offset: host ? Math.round(Math.abs(box.left + box.width / 2 - (host.left + host.width / 2))) : 0,
        hasButton: has('.scan-drop .btn'),
      },
      rows: rows.length,
      entry,
      report: report && {
        ring: has('.score-ring'),
        verdict: has('.scan-verdict'),
        coverage: /read|checked|classes/i.test(body?.textContent ?? ''),
        findings: has('.finding') || has('.scan-reasons'),
        facts: has('.kv'),
        cards: summaries,
      },
      opener: opener && { label: nameOf(opener), opened: Boolean(dialog), actions },
      dialogs: document.querySelectorAll('.modal').length,
    }
  })()`
}

/**
 * The sample is scanned directly by the service in this process, while the refusal and the report
 * are tested through the page. The order matters: the scan comes before showReport, which looks
 * for its row in the history, and the entry is forgotten only after the page was read.
 */
export async function checkScanner(evaluate: Evaluate, _pause: Pause): Promise<CheckResult> {
  const folder = join(paths.temp, 'inspection')
  mkdirSync(folder, { recursive: true })
  // The base name of this path is what the page script looks for in the rows, so the name has to
  // be the same in both places.
  const sample = join(folder, 'unassuming-lights-1.0.0.jar')
  try {
    writeFileSync(sample, buildStoredZip(SAMPLE))
  } catch (error) {
    // A sample that can't be written says nothing about the scanner, so the check ends as not
    // measured, with the reason as its problem.
    return {
      measured: false,
      problems: [`The sample for the scanner could not be written — ${messageOf(error)}`],
    }
  }
  let scanned: ScanReport
  try {
    scanned = await scanner.scan(sample, { force: true })
  } catch (error) {
    return { measured: false, problems: [`The sample could not be scanned: ${messageOf(error)}`] }
  }
  // The fallbacks turn absent parts into null, an empty list or 0, so the tests below report a
  // problem where they would otherwise throw.
  const report = {
    score: scanned.score,
    band: scanned.band?.id ?? null,
    families: scanned.families?.map(({ id }) => id) ?? [],
    findings: scanned.findings?.length ?? 0,
  }
  const problems: string[] = []
  // The type is tested first because a score can be null, and that has to be reported as well.
  if (typeof report.score !== 'number' || report.score < MIN_SCORE) {
    problems.push(`The scanner gives a thief ${report.score} points (${report.band})`)
  }
  if (!report.families.includes(SAMPLE_FAMILY)) {
    problems.push(`The scanner doesn't know the kind of thief (it says [${report.families.join(', ')}])`)
  }
  // The webhook address in SAMPLE is what should lead to this finding. It is judged apart from the
  // score, since a high score alone doesn't show that the destination was seen.
  if (!scanned.findings?.some(({ category }) => category === 'endpoint')) {
    problems.push('The scanner does not see where the thief sends what it took')
  }
  // Nothing in this check writes a file of this name, so a refusal is expected. The wording counts
  // too: the message has to say that the file is no longer there or not there, and a refusal for
  // another reason is reported with its text.
  const refusal = fieldsOf(await evaluate(askFor(join(folder, 'never-written.jar'))))
  if (refusal.accepted) problems.push('The scanner accepts a file that does not exist')
  else if (!/no longer|not there/i.test(String(refusal.refusal ?? ''))) {
    problems.push(`A missing file is refused with: ${refusal.refusal ?? 'nothing'}`)
  }
  const page = await evaluate(showReport(basename(sample)))
  const isRead = Boolean(page) && !isFailed(page)
  // The score from the direct scan is handed over, so that the number on the page can be compared
  // with it.
  if (isRead) problems.push(...judgeReportPage(Object(page), scanned.score, basename(sample)))
  else problems.push('The report could not be read on the page of the scanner')
  // Also deleted after a failure, because nothing else needs the sample.
  try {
    // Takes the sample out of the history again, so the entry doesn't stay behind after the check.
    scanner.forget(scanned.id)
    rmSync(sample, { force: true })
  } catch {
    // The run has its own folder, which is deleted anyway.
  }
  // Measured depends on the page alone. The report and the problems found before are returned in
  // both cases.
  return isRead ? { measured: true, report, page, problems } : { measured: false, report, problems }
}

/**
 * Judges what showReport returned. Parts that were not found arrive as null or undefined, so each
 * group of details is read only after its parent is known to exist.
 */
function judgeReportPage(page: Reading, score: number | null, name: string): string[] {
  const problems: string[] = []
  const expect = (holds: unknown, problem: string): void => {
    if (!holds) problems.push(problem)
  }
  const { found, heading, drop, rows, entry, report, opener, dialogs } = page
  expect(found, 'The report is not in the history of the scanner')
  expect(heading === 'Scanner', `The page of the scanner is headed "${heading ?? 'nothing'}"`)
  expect(drop, 'There is no place to drop a file on')
  if (drop) {
    expect(drop.height >= 180, `The place to drop a file on is only ${drop.height} px high`)
    // The offset is the distance between the middle of the drop area and that of its parent. An
    // area at 100 with a width of 400 has its middle at 300; a parent at 90 with a width of 424
    // has it at 302. The offset is then 2, which still passes.
    expect(drop.offset <= 2, `The place to drop a file on is ${drop.offset} px off the middle`)
    expect(drop.hasButton, 'A file can only be dropped, not chosen')
  }
  // The count comes first, because a file listed twice or not at all makes a comparison of scores
  // meaningless. With exactly one row the score shown is compared as text, so 92 has to appear as
  // "92" without anything around it.
  if (rows !== 1) problems.push(`A file stands ${rows} times in the history`)
  else if (!entry) problems.push(`${name} is not in the history`)
  else expect(entry.shown === String(score), `The history shows ${entry.shown} points instead of ${score}`)
  expect(report, 'The report does not open')
  if (report) {
    // Pairs a field of the reading with the words for it in the problem, so a new part needs its
    // entry here and its field in showReport.
    for (const [part, label] of [
      ['ring', 'score'],
      ['verdict', 'verdict'],
      ['coverage', 'account of what was read'],
      ['findings', 'reasons'],
      ['facts', 'facts of the file'],
    ] as const) {
      expect(report[part], `The report has no ${label}`)
    }
    expect(report.cards === 1, `${report.cards} reports are shown at once`)
  }
  // Without an opener the label is an empty text, which fails this test. The other branch can
  // therefore read opener.actions without a further check.
  if (!/report/i.test(opener?.label ?? ''))
    problems.push(`The way to the report is called "${opener?.label ?? ''}"`)
  else {
    // Looks for a word within the button names, ignoring case, so "Open folder" satisfies
    // "folder". If the dialog never opened, the list of actions is empty and both words are
    // reported.
    for (const word of ['folder', 'copy']) {
      expect(
        opener.actions.some((label: string) => label.toLowerCase().includes(word)),
        `The report has no action for "${word}"`,
      )
    }
  }
  expect(dialogs === 0, `Dialogs stay open over the report (${dialogs})`)
  return problems
}
