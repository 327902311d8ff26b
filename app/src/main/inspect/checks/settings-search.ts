/** Checks the search of the settings: players' own words find a setting, and one click opens it. */
import type { Inspector, Page } from '../../../platform/index.js'
import { messageOf } from '../../util/errors.js'
import { fieldsOf } from '../kit.js'
import { LIVE_PAGE, openPageScript } from '../scripts/page.js'
import type { CheckResult, Evaluate, Pause } from '../types.js'
import { hoverAll } from './forced-hover.js'

/**
 * The shape that READ_RESULTS returns. The page sends plain data that the compiler can't check, so
 * the fields here and in that script have to be changed together. The readings are used as
 * Partial, which makes their readers supply defaults.
 */
interface Results {
  rows: { icon: boolean; title: string; where: string; go: boolean; clipped: boolean }[]
  groups: { id: string; rows: number; count: string; icon: boolean; label: boolean }[]
  hits: number
  hitColour: string
  matched: string[]
  dimmed: number
  panes: number
  empty: boolean
  emptyText: string
  suggestions: number
  fieldValue: string
  bodySection: string
  bodyChildren: number
  bodyCount: number
  pageCount: number
}

/**
 * Must match settings in at least two sections and leave at least one section without a match,
 * because judgeResults expects both marked and dimmed entries in the navigation.
 */
const MEMORY = 'ram'
/**
 * Must match no setting at all, since the check wants to see the empty state.
 */
const NOTHING = 'qqxyzzy'
const JUMP = 'theme'
/** The browser's default yellow for marked words. */
const UNSTYLED_MARK = 'rgb(255, 255, 0)'
const RESULT = '.setting-result'
/**
 * Applies to one query, not to the whole check. It is an upper limit; applyQuery returns as soon
 * as the page shows the results.
 */
const TYPED_LIMIT_MS = 60_000

const OPEN = openPageScript('settings')
/**
 * The class may sit on the input itself or on an element around it. If no input is found inside,
 * the element itself is taken as the input.
 */
const READ_FIELD = `(() => {
  const page = document.querySelector('${LIVE_PAGE}')
  const field = page?.querySelector('.settings-search')
  const input = page?.querySelector('.settings-search input') ?? field
  return {
    page: page?.dataset.page,
    found: Boolean(field),
    usable: Boolean(input) && !input.disabled,
    named: Boolean(input?.getAttribute('aria-label') || input?.placeholder),
    width: Math.round(field?.getBoundingClientRect().width ?? 0),
    panes: document.querySelectorAll('.settings-nav__item').length,
  }
})()`
/**
 * The body's section names what it shows at the moment. During a search applyQuery expects
 * "search:" and the query here, which makes it the sign that the results belong to the text just
 * typed.
 */
const READ_MARKER = `document.querySelector('.settings-body')?.dataset.section ?? ''`
/**
 * Runs for a search with results and for one without, so lookups fall back to an empty text, 0 or
 * false. A section in the navigation counts as matched or dimmed by the exact text of its
 * attribute; one with neither value shows up only in panes, which lets judgeResults notice it.
 */
const READ_RESULTS = `(() => {
  const body = document.querySelector('.settings-body')
  const panes = [...document.querySelectorAll('.settings-nav__item')]
  const mark = document.querySelector('${RESULT} mark')
  const empty = body?.querySelector('.empty')
  return {
    rows: [...document.querySelectorAll('${RESULT}')].map(node => ({
      icon: Boolean(node.querySelector('.setting-result__icon svg')),
      title: node.querySelector('.setting-result__title')?.textContent.trim() ?? '',
      where: node.querySelector('.setting-result__where')?.textContent.trim() ?? '',
      go: Boolean(node.querySelector('.setting-result__go')),
      clipped: node.scrollWidth > node.clientWidth + 1,
    })),
    groups: [...document.querySelectorAll('.settings-results__group')].map(node => ({
      id: node.dataset.section,
      rows: node.querySelectorAll('${RESULT}').length,
      count: node.querySelector('.section__count')?.textContent.trim() ?? '',
      icon: Boolean(node.querySelector('.settings-results__head svg')),
      label: Boolean(node.querySelector('.settings-results__label')?.textContent.trim()),
    })),
    hits: document.querySelectorAll('${RESULT} mark').length,
    hitColour: mark ? getComputedStyle(mark).backgroundColor : '',
    matched: panes.filter(node => node.dataset.matches === 'true').map(node => node.dataset.section),
    dimmed: panes.filter(node => node.dataset.matches === 'false').length,
    panes: panes.length,
    empty: Boolean(empty?.checkVisibility()),
    emptyText: empty?.textContent.trim() ?? '',
    suggestions: document.querySelectorAll('.setting-search__suggestions button').length,
    fieldValue: document.querySelector('.settings-search input')?.value ?? '',
    bodySection: body?.dataset.section ?? '',
    bodyChildren: body?.childElementCount ?? 0,
    bodyCount: document.querySelectorAll('.settings-body').length,
    pageCount: document.querySelectorAll('.page[data-page="settings"]').length,
  }
})()`
/**
 * Takes the looks in document order, so the same row has the same place in the readings before and
 * during the hover. The film joins three background properties into one text, so a change in one
 * of them is enough to tell the two apart.
 */
const READ_LOOKS = `[...document.querySelectorAll('${RESULT}')].map(node => {
  const icon = node.querySelector('.setting-result__icon')
  return {
    film: getComputedStyle(node).backgroundSize + getComputedStyle(node).backgroundColor + getComputedStyle(node).backgroundImage,
    edge: getComputedStyle(node).borderTopColor,
    icon: icon ? getComputedStyle(icon).color : '',
  }
})`
/**
 * Notes title and section before the click, as the results may be gone after it. Then it looks for
 * the marked setting up to 20 times, 50 ms apart, and waits another 250 ms before it measures the
 * position. A setting that is partly within the window counts as in view.
 */
const PRESS_FIRST = `(async () => {
  const row = document.querySelector('${RESULT}')
  if (!row) return { jumped: false }
  const title = row.querySelector('.setting-result__title').textContent.trim()
  const pane = row.closest('.settings-results__group').dataset.section
  row.click()
  let marked = null
  for (let tries = 0; tries < 20 && !marked; tries++) {
    await new Promise(done => setTimeout(done, 50))
    marked = document.querySelector('[data-flash]')
  }
  await new Promise(done => setTimeout(done, 250))
  const body = document.querySelector('.settings-body')
  const box = marked?.getBoundingClientRect()
  return {
    jumped: true,
    title,
    pane,
    shown: body?.dataset.section ?? '',
    flashed: marked?.querySelector('.setting__title, strong, h3')?.textContent.trim() ?? null,
    fieldValue: document.querySelector('.settings-search input')?.value ?? '',
    bodySection: body?.dataset.section ?? '',
    rows: document.querySelectorAll('.settings-body .setting').length,
    inView: Boolean(box && box.bottom > 0 && box.top < innerHeight),
    currentPane: document.querySelector('.settings-nav__item[aria-current="true"]')?.dataset.section ?? '',
  }
})()`
const COUNT_FLASHES = `document.querySelectorAll('[data-flash]').length`

/**
 * Builds the script that types a text. The input event is sent by hand, because a value set from a
 * script fires none. The result is false when there is no field, which applyQuery turns into a
 * problem.
 */
function typing(text: string): string {
  return `(() => {
    const field = document.querySelector('.settings-search input')
    if (!field) return false
    field.value = ${JSON.stringify(text)}
    field.dispatchEvent(new Event('input', { bubbles: true }))
    return true
  })()`
}

export async function checkSettingsSearch(
  _page: Page,
  connection: Inspector,
  evaluate: Evaluate,
  pause: Pause,
): Promise<CheckResult> {
  // Ends the check early when there is nothing to go on with, and gives the one reason for it.
  const stop = (problem: string): CheckResult => ({ measured: false, problems: [problem] })
  const typeQuery = (text: string): Promise<unknown> => evaluate(typing(text))
  /** Null once the page shows results for the text; otherwise what went wrong. */
  const applyQuery = async (text: string): Promise<string | null> => {
    if (!(await typeQuery(text))) return 'there is no field to type into'
    const deadline = Date.now() + TYPED_LIMIT_MS
    while (Date.now() < deadline) {
      // The exact comparison keeps old results from being read as new ones. After "ram", typing
      // "theme" may leave "search:ram" in place for a while, and the loop goes on until it reads
      // "search:theme".
      if ((await evaluate(READ_MARKER)) === `search:${text}`) return null
      await pause(80)
    }
    return `the page never showed "search:${text}"`
  }
  await evaluate(OPEN)
  await pause(900)
  const field = fieldsOf(await evaluate(READ_FIELD))
  // Tested before the field, so a page that didn't open isn't reported as a page without a search.
  if (field.page !== 'settings') return stop(`The settings don't open: ${field.page ?? 'no page'} is shown`)
  if (!field.found) return stop('The settings have no search')
  const problems: string[] = []
  const expect = (holds: unknown, problem: string): void => {
    if (!holds) problems.push(problem)
  }
  expect(field.usable, "The search of the settings can't be used")
  expect(Number(field.width) >= 160, `The search of the settings is only ${field.width} px wide`)
  expect(field.named, 'The search of the settings has no name')

  const memory = await applyQuery(MEMORY)
  // Null means success here, so the problem text always has a reason to show when it is used.
  expect(memory === null, `The settings could not be searched for ${MEMORY}: ${memory}`)
  const reading = await evaluate(READ_RESULTS)
  if (!reading) return stop('The results of the search could not be read')
  const ram = fieldsOf(reading) as Partial<Results>
  problems.push(...judgeResults(ram))

  // Filled step by step inside the try, so that after an error it still shows how far the hovering
  // got.
  const hover = { measured: false, forced: 0, woken: 0, rows: 0 }
  try {
    // The looks at rest have to be read before hoverAll forces the hover, since they are what the
    // later reading is compared with.
    const rest = (await evaluate(READ_LOOKS)) as Record<string, string>[]
    hover.rows = rest.length
    const { value, count } = await hoverAll(connection, RESULT, READ_LOOKS, evaluate)
    hover.forced = count
    hover.measured = Array.isArray(value)
    for (const [place, before] of rest.entries()) {
      const after = Array.isArray(value) ? value[place] : undefined
      // Without a second look for this place there is nothing to compare, so the row counts
      // neither as woken nor as a problem.
      if (!after) continue
      // A changed background is enough by itself. A changed border counts only together with a
      // changed icon colour, so a row where just the border differs is still reported as not
      // answering.
      if (after.film !== before.film || (after.edge !== before.edge && after.icon !== before.icon))
        hover.woken += 1
      else problems.push(`The result ${ram.rows?.[place]?.title ?? place} doesn't answer the pointer`)
    }
  } catch (error) {
    // An error while hovering becomes a problem and doesn't end the check, so the empty search and
    // the jump are still tested.
    problems.push(`The results could not be hovered: ${messageOf(error)}`)
  }

  const nothing = await applyQuery(NOTHING)
  expect(nothing === null, `The settings could not be searched for nothing: ${nothing}`)
  const none = fieldsOf(await evaluate(READ_RESULTS)) as Partial<Results>
  expect(none.empty, 'A search without a result shows nothing at all')
  // The defaults let an unreadable page fail the two tests below with an empty text and 0
  // suggestions.
  const { emptyText = '', suggestions = 0 } = none
  expect(/no setting matches/i.test(emptyText), `A search without a result says: ${emptyText.slice(0, 60)}`)
  expect(suggestions >= 4, `A search without a result suggests only ${suggestions} others`)

  const jumping = await applyQuery(JUMP)
  expect(jumping === null, `The settings could not be searched for ${JUMP}: ${jumping}`)
  // Clicks the first result of the query just applied, so it has to come after applyQuery and
  // before the field is emptied.
  const jump = fieldsOf(await evaluate(PRESS_FIRST))
  if (jump.jumped) {
    // Compares the section that opened with the group in which the clicked row stood, both as read
    // by PRESS_FIRST.
    expect(jump.shown === jump.pane, `A result leads to "${jump.shown}" instead of "${jump.pane}"`)
    expect(jump.flashed === jump.title, `A result for "${jump.title}" marks "${jump.flashed ?? 'nothing'}"`)
    expect(jump.inView, 'A result leads to a setting out of view')
    expect(Number(jump.rows) > 0, 'A result leads to an empty section')
    expect(jump.fieldValue === '', `The search keeps "${jump.fieldValue}" after a jump`)
    expect(
      jump.currentPane === jump.pane,
      `The navigation marks ${jump.currentPane} after a jump to ${jump.pane}`,
    )
  } else problems.push("The results can't be followed")
  // The mark on the setting is meant to be brief, so the count is taken two seconds later, when
  // none should be left.
  await pause(2000)
  const settled = await evaluate(COUNT_FLASHES)
  expect(!(Number(settled) > 0), `${settled} settings stay marked after a jump`)
  // Leaves the search empty, so the page isn't left with a query of this check.
  await typeQuery('')
  // The result carries counts and short texts in place of the full rows. A group becomes its id
  // and its number of rows, such as "video:3".
  return {
    measured: true,
    field: { width: field.width, panes: field.panes },
    ram: {
      rows: ram.rows?.length ?? 0,
      groups: ram.groups?.map(({ id, rows }) => `${id}:${rows}`) ?? [],
      hits: ram.hits,
      hitColour: ram.hitColour,
      matchedPanes: ram.matched?.length ?? 0,
      dimmedPanes: ram.dimmed,
    },
    none: {
      empty: none.empty,
      suggestions,
      fieldValue: none.fieldValue,
      bodySection: none.bodySection,
      bodyChildren: none.bodyChildren,
      bodyCount: none.bodyCount,
      pageCount: none.pageCount,
    },
    jump: {
      title: jump.title ?? null,
      pane: jump.shown ?? null,
      flashed: jump.flashed ?? null,
      settled,
      fieldValue: jump.fieldValue ?? null,
      bodySection: jump.bodySection ?? null,
      rows: jump.rows ?? null,
    },
    hover,
    problems,
  }
}

/**
 * Judges the reading for MEMORY. The defaults are chosen so that an empty reading fails the tests
 * for rows, groups, hits, matched and dimmed sections and doesn't throw.
 */
function judgeResults(reading: Partial<Results>): string[] {
  const { rows = [], groups = [], hits = 0, hitColour, matched = [], dimmed = 0, panes = 0 } = reading
  const problems: string[] = []
  const expect = (holds: unknown, problem: string): void => {
    if (!holds) problems.push(problem)
  }
  expect(rows.length > 0, `A search for ${MEMORY} finds nothing`)
  expect(groups.length >= 2, `A search for ${MEMORY} finds settings in ${groups.length} sections`)
  expect(
    groups.every(({ icon, label, count }) => icon && label && count),
    'A group of results has no icon, name or count',
  )
  // Rows are counted once over the whole page and once per group. Groups of 3 and 2 need 5 rows in
  // total; a sixth would stand outside the groups and be reported.
  const sum = groups.reduce((total, group) => total + group.rows, 0)
  expect(sum === rows.length, `The groups hold ${sum} of ${rows.length} results`)
  for (const { id, count, rows: held } of groups) {
    // The count is a text on the page and has to be a bare number: "3" equals 3, while "3 results"
    // becomes NaN, which equals nothing and is reported.
    expect(Number(count) === held, `The group ${id} says ${count} but holds ${held} results`)
  }
  for (const { icon, title, where, go, clipped } of rows) {
    // The title may be the very part that is lacking, so a question mark stands in for it in the
    // problem.
    expect(icon && title && where && go, `The result ${title || '?'} lacks its icon, name, place or arrow`)
    expect(!clipped, `The result ${title} doesn't fit`)
  }
  expect(hits > 0, 'The words that were found are not marked')
  expect(hitColour !== UNSTYLED_MARK, 'The words that were found are marked in the yellow of the browser')
  expect(matched.length > 0, 'The navigation marks no section with results')
  expect(dimmed > 0, 'The navigation dims no section without results')
  // The two kinds must add up to the whole navigation: with 10 sections and 3 matched, 7 have to
  // be dimmed. A smaller sum means that some carry neither mark.
  expect(matched.length + dimmed === panes, 'The navigation leaves sections neither marked nor dimmed')
  return problems
}
