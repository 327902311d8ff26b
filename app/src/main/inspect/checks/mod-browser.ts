/** Checks the catalogue of mods: it shows popular ones first, and others when a word is typed. */
import { fieldsOf } from '../kit.js'
import { LIVE_PAGE, openPageScript, PRESS_ESCAPE } from '../scripts/page.js'
import type { CheckResult, Evaluate, Pause } from '../types.js'

/**
 * What READ returns while the dialog is open. The check treats it as partial, because READ gives
 * null when there is no dialog.
 */
interface BrowserReading {
  rows: number
  titles: string[]
  scope: string
  actions: string[]
  listed: boolean
  named: boolean
}

const DIALOG = '[data-dialog="mod-browser"]'
/**
 * Has to stay in lower case, since it is looked for in titles that were converted to lower case.
 */
const QUERY = 'sodium'

const OPEN_PAGE = openPageScript('mods')
/**
 * The button may appear late, so it is looked for up to 30 times, 100 ms apart. The script answers
 * false after about 3 s without one.
 */
const OPEN = `(async () => {
  for (let tries = 0; tries < 30; tries++) {
    const button = [...document.querySelectorAll('${LIVE_PAGE} button')].find(node => /find mods|browse|add mods/i.test(node.textContent))
    if (button) {
      button.click()
      return true
    }
    await new Promise(done => setTimeout(done, 100))
  }
  return false
})()`
const READ = `(() => {
  const dialog = document.querySelector('${DIALOG}')
  if (!dialog) return null
  const rows = [...dialog.querySelectorAll('.mod-hit')]
  return {
    rows: rows.length,
    titles: rows.map(node => node.querySelector('.mod-hit__title')?.textContent.trim() ?? ''),
    scope: dialog.querySelector('.mod-browser__scope')?.textContent.trim() ?? '',
    actions: [...dialog.querySelectorAll('button')].map(node => node.textContent.trim()).filter(Boolean),
    listed: Boolean(dialog.querySelector('.mod-browser__list')),
    named: Boolean(dialog.querySelector('h2')?.textContent.trim()),
  }
})()`
/**
 * Setting a value from a script fires no event, so the input event is sent by hand. It bubbles to
 * reach listeners on elements around the field.
 */
const TYPE = `(() => {
  const field = document.querySelector('${DIALOG} input')
  if (!field) return false
  field.value = ${JSON.stringify(QUERY)}
  field.dispatchEvent(new Event('input', { bubbles: true }))
  return true
})()`
const COUNT = `document.querySelectorAll('${DIALOG}').length`

export async function checkModBrowser(evaluate: Evaluate, pause: Pause): Promise<CheckResult> {
  // Reads the dialog until `isDone` accepts a reading, and otherwise returns the last one, so
  // callers must test what they get. The budget counts only the pauses, not the time the readings
  // take: 500 of 25,000 ms allows 50 readings.
  const poll = async (
    pauseMs: number,
    budgetMs: number,
    isDone: (reading: Partial<BrowserReading>) => boolean,
  ): Promise<Partial<BrowserReading>> => {
    let reading: Partial<BrowserReading> = {}
    for (let elapsed = 0; elapsed < budgetMs; elapsed += pauseMs) {
      if (elapsed > 0) await pause(pauseMs)
      reading = fieldsOf(await evaluate(READ))
      if (isDone(reading)) break
    }
    return reading
  }
  if (!(await evaluate(OPEN_PAGE))) return { measured: false, problems: ['The mods could not be opened'] }
  if (!(await evaluate(OPEN))) return { measured: false, problems: ['The mods offer no way to find more'] }
  const popular = await poll(500, 25_000, ({ rows = 0 }) => rows > 0)
  // An empty list is accepted here. The tests below that need mods are skipped when there are no
  // rows.
  if (!popular.listed) return { measured: false, problems: ['The catalogue of mods shows no list'] }
  const problems: string[] = []
  const { scope = '', actions = [], titles = [], rows = 0, named } = popular
  if (!named) problems.push('The catalogue of mods has no title')
  // The scope must name both the game and a mod loader; one alone isn't enough.
  if (!/minecraft/i.test(scope) || !/fabric|forge|neoforge|quilt/i.test(scope)) {
    problems.push(`The catalogue doesn't say what its mods are for ("${scope}")`)
  }
  if (!actions.some(label => /mods folder/i.test(label))) {
    problems.push(`The catalogue has no way to the mods folder (${actions.join(' | ')})`)
  }
  // "Minecraft 1.20" passes, while "Minecraft for Fabric" has no number after the name and is
  // reported.
  if (rows > 0 && !/minecraft \d+(\.\d+)*/i.test(scope)) {
    problems.push(`The catalogue doesn't name the game version: "${scope}" is all it says`)
  }
  const untitled = titles.filter(title => title === '').length
  if (rows > 0 && untitled > 0) problems.push(`${untitled} of ${rows} mods in the catalogue have no name`)

  let queryTitles: string[] | null = null
  // Marks the old results: as long as this title is first, the list is taken to be the popular
  // one.
  const firstPopular = titles[0] ?? ''
  if (await evaluate(TYPE)) {
    const found = await poll(
      400,
      20_000,
      ({ rows = 0, titles = [] }) => rows > 0 && titles[0] !== firstPopular,
    )
    queryTitles = found.titles ?? null
    // Reached with the old title when the time ran out, since the poll ends early only on a
    // different first title.
    if (!queryTitles || queryTitles[0] === firstPopular) {
      problems.push(`A search still shows "${firstPopular}" first`)
    } else if (!queryTitles.some(title => title.toLowerCase().includes(QUERY))) {
      problems.push(`A search for ${QUERY} doesn't find it (${queryTitles.join(', ')})`)
    }
  }
  await evaluate(PRESS_ESCAPE)
  await pause(300)
  // Counted after the pause that follows Escape, so that the dialog has time to leave the
  // document.
  if (Number(await evaluate(COUNT)) > 0) problems.push('The catalogue stays open after it was closed')
  return { measured: true, scope, popularRows: rows, popularTitles: titles, actions, queryTitles, problems }
}
