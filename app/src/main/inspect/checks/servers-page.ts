/** Saves a few servers and checks how the servers page shows them. */
import { fieldsOf, isFailed } from '../kit.js'
import { LIVE_PAGE, openPageScript } from '../scripts/page.js'
import type { CheckResult, Evaluate, Pause, Reading } from '../types.js'

const OPEN = openPageScript('servers')
/** This note tells the check's servers from the player's. Each is a closed port, so no real server is contacted. */
const NOTE = 'launcher inspection'
/**
 * First removes servers with the same note, so those left by an interrupted run don't add up. The
 * list may come as an array or inside an object, and both are accepted. The three servers get the
 * ports 2 to 4 on this machine, and the first is a favourite, so the page has both kinds to show.
 * Errors are caught per server, so one failure doesn't lose the ids of the others, which are
 * needed for the removal.
 */
const SEED = `(async () => {
  const api = (await import('/page.js')).getApi()
  const errors = []
  const listed = await api.servers.list().catch(() => null)
  for (const { id, note } of listed?.servers ?? listed ?? []) {
    if (note === ${JSON.stringify(NOTE)}) await api.servers.remove({ id }).catch(() => {})
  }
  const servers = [1, 2, 3].map(number => ({
    name: 'Inspection ' + number,
    address: '127.0.0.1:' + (number + 1),
    favourite: number === 1,
    note: ${JSON.stringify(NOTE)},
  }))
  const added = []
  await Promise.all(servers.map(async server => {
    try {
      const answer = await api.servers.add(server)
      const { id } = answer?.server ?? answer ?? {}
      if (id) added.push(id)
    } catch (error) {
      errors.push(String(error?.message ?? error))
    }
  }))
  return { added, errors }
})()`
/**
 * Leaves the page and comes back, so that it is entered again after the servers were saved.
 */
const REFRESH = `(async () => {
  const { router } = await import('/page.js')
  await router.go('home')
  await router.go('servers')
})()`
/**
 * Counts visible nodes only. A text overflows when its element has no child elements, hides what
 * sticks out, sets no ellipsis and is more than one pixel too narrow; the pixel allows for
 * rounding. With a client width of 100, a scroll width of 101 passes and 102 is reported.
 */
const READ = `(() => {
  const page = document.querySelector('${LIVE_PAGE}')
  const shows = node => node.checkVisibility({ opacityProperty: true, visibilityProperty: true })
  const all = selector => [...page.querySelectorAll(selector)].filter(shows)
  const cards = all('.server-card[data-state]')
  const directory = all('.directory-card')
  const overflowing = all('.server-card *, .directory-card *').filter(node => {
    const { overflowX, textOverflow } = getComputedStyle(node)
    return overflowX === 'hidden' && textOverflow !== 'ellipsis' && node.childElementCount === 0 && node.scrollWidth > node.clientWidth + 1
  })
  return {
    page: page?.dataset.page,
    hasHead: all('h1').length > 0,
    cards: cards.length,
    names: cards.map(node => node.getAttribute('aria-label') ?? node.querySelector('h3, strong')?.textContent.trim()).filter(Boolean),
    hasField: all('.quick__field input, input').length > 0,
    hasPingAll: all('button').some(node => /ping all/i.test(node.textContent + (node.getAttribute('aria-label') ?? ''))),
    groups: all('.server-group').length,
    hasDirectory: all('.directory__results').length > 0,
    status: cards[0]?.querySelector('.server-card__status')?.textContent.trim() ?? '',
    overflowing: overflowing.map(node => node.className),
    summary: all('.panel__blurb').map(node => node.textContent.trim()).find(text => / saved/.test(text)) ?? '',
    directory: directory.map(node => node.textContent.trim().slice(0, 40)),
    directoryTexts: all('.directory__results strong, .directory-card__tags *').map(node => node.textContent.trim()),
    narrowest: Math.round(Math.min(...[...cards, ...directory].map(node => node.getBoundingClientRect().width))),
    empty: cards.filter(node => !node.textContent.trim()).map(node => node.className),
    usable: cards.map(node => [...node.querySelectorAll('.server-card__actions button')].filter(shows).length >= 2),
  }
})()`

/**
 * Builds the script that removes servers by id. A removal that fails is swallowed, so the
 * remaining ids still get their turn.
 */
function cleanUp(ids: unknown[]): string {
  return `(async () => {
    const api = (await import('/page.js')).getApi()
    for (const id of ${JSON.stringify(ids)}) await api.servers.remove({ id }).catch(() => {})
  })()`
}

/**
 * Opens the page, saves the servers, enters the page again and reads it. The removal comes after
 * the reading, since the cards to be judged would otherwise be gone.
 */
export async function checkServersPage(evaluate: Evaluate, pause: Pause): Promise<CheckResult> {
  await evaluate(OPEN)
  await pause(900)
  const seeding = fieldsOf(await evaluate(SEED))
  // Falls back to an empty list when the script gave no usable answer, so the lengths below can be
  // read.
  const added = Array.isArray(seeding.added) ? seeding.added : []
  const errors = Array.isArray(seeding.errors) ? seeding.errors : []
  await evaluate(REFRESH)
  await pause(1800)
  const reading = await evaluate(READ)
  const problems: string[] = []
  if (errors.length > 0) problems.push(`Couldn't save servers: ${errors.join('; ')}`)
  const seen = fieldsOf(reading)
  // The page names itself in its data attribute. Comparing it keeps another page from being judged
  // as the servers page.
  const isShown = !isFailed(reading) && seen.page === 'servers'
  if (isShown) problems.push(...judgeServersPage(seen))
  else problems.push(`The servers page doesn't open: "${seen.page ?? 'no page'}" is shown`)
  // Placed before both returns, so the servers are also removed when the page did not open.
  if (added.length > 0) await evaluate(cleanUp(added))
  if (!isShown) return { measured: false, seeded: seeding, problems }
  return { measured: true, seeded: added.length, ...seen, problems }
}

/**
 * Turns the reading into problems. The local expect puts the same opening before each of them, so
 * the texts here start in the middle of a sentence.
 */
function judgeServersPage(seen: Reading): string[] {
  const problems: string[] = []
  const expect = (holds: unknown, problem: string): void => {
    if (!holds) problems.push(`On the servers page, ${problem}`)
  }
  const { cards, names = [], groups, status = '', summary = '', directory = [], narrowest } = seen
  expect(seen.hasHead, 'there is no heading')
  // Written as a negated comparison, so a reading without this number passes: undefined < 3 is
  // false. The names below default to an empty list instead, so their absence is reported.
  expect(!(cards < 3), `only ${cards} servers are shown`)
  expect(names.length >= 3, `only ${names.length} servers have a name: ${names.join(', ')}`)
  expect(seen.hasField, 'there is no field for an address')
  expect(seen.hasPingAll, 'there is no way to check all servers')
  expect(!(groups < 2), `there are ${groups} groups`)
  expect(seen.hasDirectory, 'the directory is missing')
  expect(/online|offline|not pinged/i.test(status), `the status of a server is "${status}"`)
  // The loop runs over faults already found by the page script, so each entry becomes a problem
  // without a further test.
  for (const cls of seen.overflowing ?? []) expect(false, `a text overflows: .${cls}`)
  // The page script picks the first text containing " saved". Here a number has to stand before
  // it, so "3 saved" passes and "Servers saved" doesn't.
  expect(/\d+ saved/.test(summary), `the summary says "${summary}"`)
  expect(directory.length >= 3, `the directory has ${directory.length} servers`)
  expect(
    (seen.directoryTexts ?? []).some((text: string) => /featured/i.test(text)),
    'no server in the directory is featured',
  )
  expect(!(narrowest < 160), `a card is only ${narrowest} px wide`)
  for (const cls of seen.empty ?? []) expect(false, `a card is empty: "${cls}"`)
  // One entry per card, true when at least two buttons among its actions are visible.
  for (const isUsable of seen.usable ?? []) expect(isUsable, "a server can't be joined or checked")
  return problems
}
