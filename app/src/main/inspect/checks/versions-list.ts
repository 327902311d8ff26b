/** Checks the list of game versions: it can be searched, and is complete again after a refresh. */
import { fieldsOf } from '../kit.js'
import { PRESS_ESCAPE } from '../scripts/page.js'
import type { CheckResult, Evaluate, Pause } from '../types.js'

interface ListReading {
  present: boolean
  rows: number
  kinds: string[]
  /**
   * Texts of the first six rows at most. The search below looks for its query among these only.
   */
  first: string[]
  status: string
  filters: string[]
}

const POLL_MS = 500
/**
 * Together with POLL_MS this allows 40 readings with 39 pauses between them, so 19.5 seconds of
 * waiting plus the time the readings take.
 */
const BUDGET_MS = 20_000
const DIALOG = '[data-dialog="versions"]'

/**
 * Gives false if the page has no version picker or no instance to open it for. The picker's
 * promise isn't awaited, so the script returns while the dialog is still open.
 */
const OPEN = `(async () => {
  const { playInstance, ui } = await import('/page.js')
  if (!ui.versionPicker || !playInstance()) return false
  void ui.versionPicker({ instance: playInstance() })
  return true
})()`
const IS_OPEN = `Boolean(document.querySelector('${DIALOG}')?.checkVisibility())`
/**
 * Also works without a dialog: present is then false, rows is 0 and the lists are empty. kinds
 * holds each kind once, in the order of the rows.
 */
const READ = `(() => {
  const dialog = document.querySelector('${DIALOG}')
  const rows = [...(dialog?.querySelectorAll('.version-row') ?? [])]
  return {
    present: Boolean(dialog?.querySelector('.version-list')),
    rows: rows.length,
    kinds: [...new Set(rows.map(node => node.dataset.kind))],
    first: rows.slice(0, 6).map(node => (node.querySelector('strong, .version-row__id, span') ?? node).textContent.trim()),
    status: dialog?.querySelector('.versions__status')?.textContent.trim() ?? '',
    filters: [...(dialog?.querySelectorAll('.segmented button, .chip, [role="radio"], option') ?? [])].map(node => node.textContent.trim()),
  }
})()`
/**
 * The whole name of the button must be "cancel" or "close", in any case, and an aria-label goes
 * before the text. Without such a button Escape is pressed instead. PRESS_ESCAPE is pasted in
 * after else, so it has to be a single statement.
 */
const CLOSE = `(async () => {
  const dialog = document.querySelector('${DIALOG}')
  const close = [...(dialog?.querySelectorAll('button') ?? [])].find(node => /^(cancel|close)$/i.test(node.getAttribute('aria-label') ?? node.textContent.trim()))
  if (close) close.click()
  else ${PRESS_ESCAPE}
})()`
/**
 * Tells whether there was a button to press, not whether the refresh succeeded.
 */
const REFRESH = `(() => {
  const button = document.querySelector('${DIALOG} [data-act="refresh"]')
  button?.click()
  return Boolean(button)
})()`

/**
 * The label must be in lower case, because the text of the button is lowered before the
 * comparison. Only the beginning has to match, so "Snapshots (12)" is found by 'snapshots'.
 * JSON.stringify makes the label a quoted literal inside the script.
 */
function chooseKind(label: string): string {
  return `(() => {
    const choice = [...document.querySelectorAll('${DIALOG} .segmented button, ${DIALOG} [role="radio"], ${DIALOG} .chip')].find(node => node.textContent.trim().toLowerCase().startsWith(${JSON.stringify(label)}))
    choice?.click()
    return Boolean(choice)
  })()`
}

function search(query: string): string {
  // Setting value from a script fires no event, so the input event is sent by hand. It bubbles, so
  // that a listener on an ancestor hears it too.
  return `(() => {
    const field = document.querySelector('${DIALOG} input')
    if (!field) return { typed: false }
    field.value = ${JSON.stringify(query)}
    field.dispatchEvent(new Event('input', { bubbles: true }))
    return { typed: true }
  })()`
}

export async function checkVersionsList(evaluate: Evaluate, pause: Pause): Promise<CheckResult> {
  const read = async (): Promise<Partial<ListReading>> => fieldsOf(await evaluate(READ))
  // Reads at once and then after each pause until isDone agrees. When the time is up it returns
  // the last reading all the same, so callers must test what they got.
  const poll = async (isDone: (reading: Partial<ListReading>) => boolean): Promise<Partial<ListReading>> => {
    let reading: Partial<ListReading> = {}
    for (let elapsed = 0; elapsed < BUDGET_MS; elapsed += POLL_MS) {
      if (elapsed > 0) await pause(POLL_MS)
      reading = await read()
      if (isDone(reading)) break
    }
    return reading
  }
  if (!(await evaluate(OPEN))) return { measured: false, problems: ['The game versions could not be opened'] }
  await pause(700)
  if (!(await evaluate(IS_OPEN))) return { measured: false, problems: ['The game versions are not shown'] }
  // rows can be absent from a partial reading and then counts as 0, which keeps the polling going.
  const list = await poll(({ rows = 0 }) => rows > 0)
  if (!list.present) return { measured: false, problems: ['The game versions have no list'] }
  if (!list.rows) return { opened: true, list, problems: ['The list of game versions stays empty'] }

  const problems: string[] = []
  const { kinds = [], first = [], status = '', filters = [] } = list
  // Taken before any filter is pressed, so this judges what the list shows by default.
  const others = kinds.filter(kind => kind !== 'release')
  if (others.length > 0) {
    problems.push(
      `The list of versions begins with more than releases: ${others.join('/')} (${first.join(', ')})`,
    )
  }
  // Large numbers have separators.
  const told = /(\d[\d\s.,]*) versions?\b/.exec(status)?.[1]
  // "1,234 versions" gives told "1,234", then "1234" and the number 1234. A missing number becomes
  // NaN and ends as null, and so does 0.
  const total = Number(told?.replace(/\D/g, '')) || null
  if (!told) problems.push(`The number of versions is not told (it says "${status}")`)
  if (!filters.some(label => /releases/i.test(label)) || !filters.some(label => /snapshots/i.test(label))) {
    problems.push(`Releases and snapshots can't be told apart (${filters.join(' | ')})`)
  }
  let snapshotRows: string[] | null = null
  if (await evaluate(chooseKind('snapshots'))) {
    const snapshots = await read()
    snapshotRows = snapshots.first ?? null
    // every is true for an empty list, so rows is tested first. Otherwise a list without snapshots
    // would be reported as showing releases.
    if (snapshots.rows && snapshots.kinds?.every(kind => kind === 'release')) {
      problems.push('Asked for snapshots, the list still shows releases')
    }
  }
  // The query comes from the list as it first opened, so the releases are chosen again before
  // searching for it.
  await evaluate(chooseKind('releases'))
  await pause(250)
  const query = (first[0] ?? '').trim()
  const { typed } = fieldsOf(await evaluate(search(query)))
  await pause(300)
  const found = await read()
  // The complete text of the row has to be among the first rows found. Without a field to type
  // into, or without a query, nothing is judged.
  if (typed && query !== '' && !found.first?.includes(query)) {
    problems.push(`A search for ${query} doesn't find it (${(found.first ?? []).join(', ')})`)
  }
  const refreshed = await evaluate(REFRESH)
  if (!refreshed) problems.push("The list of versions can't be refreshed")
  // Waits for rows and for the word "updated" in the status, in lower case. If that never comes,
  // last is simply the final reading.
  const last = await poll(({ rows = 0, status = '' }) => rows > 0 && status.includes('updated'))
  if (refreshed && last.rows === 0) problems.push('The list of versions is empty after a refresh')
  await evaluate(CLOSE)
  await pause(300)
  return {
    measured: true,
    total,
    firstReleaseRows: first,
    kinds,
    status,
    snapshotRows,
    refreshedStatus: last.status ?? null,
    searched: query || null,
    problems,
  }
}
