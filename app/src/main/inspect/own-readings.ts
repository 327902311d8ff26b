/**
 * Checks that the runner does itself: texts in the window's frame, a search field that must not move, and
 * notifications that must close.
 */
import { fieldsOf } from './kit.js'
import { PRESS_ESCAPE } from './scripts/page.js'
import type { Phase } from './types.js'

/**
 * The shape that READ_PLACES gives the entry of one page. Nothing checks the page's answer against
 * it, so the script and this type have to be changed together.
 */
interface Placement {
  label: string
  present: boolean
  rect: { x: number; y: number; w: number }
  text: { fits: boolean }
  enabled: boolean
}

/**
 * Without the chip the script stops early, so judgeAccount reports one problem instead of several.
 * Labels that are missing become empty strings, which can't contain the word "account" and so are
 * reported as well.
 */
const READ_ACCOUNT = `(async () => {
  const chip = document.querySelector('.account-chip')
  if (!chip) return { found: false, error: 'there is no account in the navigation' }
  const { router, store } = await import('/page.js')
  const section = store.state.sections?.find?.(({ id }) => id === 'accounts')
  return {
    found: true,
    complete: router !== undefined,
    chip: chip.getAttribute('aria-label') ?? '',
    section: section?.label ?? '',
    available: Boolean(section),
  }
})()`

/** Reads where the search field is on four pages. */
const READ_PLACES = `(async () => {
  const { router } = await import('/page.js')
  const readings = []
  for (const page of ['home', 'mods', 'settings', 'profile']) {
    await Promise.race([router.go(page), new Promise(done => setTimeout(done, 30_000))])
    await new Promise(done => setTimeout(done, 150))
    const node = document.querySelector('.omni')
    const { left, top, width } = node?.getBoundingClientRect() ?? {}
    readings.push({
      label: 'On ' + page + ', the search field',
      present: Boolean(node?.checkVisibility({ opacityProperty: true, visibilityProperty: true })),
      rect: { x: left ?? 0, y: top ?? 0, w: width ?? 0 },
      text: { fits: Boolean(node) && node.scrollWidth <= node.clientWidth + 1 },
      enabled: Boolean(node) && !node.disabled,
    })
  }
  await router.go('home')
  return readings
})()`

/**
 * If the button is missing, nothing is clicked and nothing throws. CLOSE_NOTIFICATIONS then finds
 * no tray and says so.
 */
const OPEN_NOTIFICATIONS = `document.querySelector('.winbtn--hub')?.click()`
/**
 * The tray gets 400 ms to appear. The answer "Escape" means that a tray was there when the key was
 * pressed; ownReadings compares with exactly this word.
 */
const CLOSE_NOTIFICATIONS = `(async () => {
  await new Promise(done => setTimeout(done, 400))
  const tray = document.querySelector('.notification-tray')
  if (!tray) return 'it never opened'
  ${PRESS_ESCAPE}
  return 'Escape'
})()`
/**
 * A tray that is still in the document but not rendered counts as closed. One that is merely
 * transparent counts as open, because checkVisibility looks at the opacity only when asked to.
 */
const NOTIFICATIONS_OPEN = `Boolean(document.querySelector('.notification-tray')?.checkVisibility())`
const LET_GO = `document.activeElement?.blur?.()`

/**
 * Stores what was read in the report before judging it, so the raw values stay next to the
 * failures. The notifications need their order: open, press Escape, wait, and look again.
 */
export const ownReadings: Phase = async ({ report, failures, evalInPage, pauseMs }) => {
  report.accountReading = await evalInPage(READ_ACCOUNT)
  failures.push(...judgeAccount(fieldsOf(report.accountReading)))

  const places = await evalInPage(READ_PLACES)
  report.placementReadings = places
  // An answer that isn't a list becomes an empty one, which judgePlaces reports as found 0 times.
  failures.push(...judgePlaces(Array.isArray(places) ? places.filter(Boolean) : []))

  // The layout at launch isn't read here. If it holds no list of texts, the check is passed over
  // without a failure.
  const { texts } = fieldsOf(report.layoutAtLaunch)
  if (Array.isArray(texts) && texts.some(text => /usage data/i.test(String(text)))) {
    failures.push(`The frame of the window speaks of usage data: ${texts.join(' | ')}`)
  }

  await evalInPage(OPEN_NOTIFICATIONS)
  // Undefined becomes null, because JSON would drop it from the report and the messages need
  // something to print.
  const how = (await evalInPage(CLOSE_NOTIFICATIONS)) ?? null
  // Closing may take a moment, and a tray that is still on its way out would count as open.
  await pauseMs(600)
  const open = await evalInPage(NOTIFICATIONS_OPEN)
  report.dismissal = { how, stillOpen: open === true }
  if (how !== 'Escape') failures.push(`The notifications could not be opened (${JSON.stringify(how)})`)
  if (open) failures.push(`The notifications stay open after they were closed (${JSON.stringify(how)})`)
  await evalInPage(LET_GO)
  return undefined
}

/**
 * An account that can't be found ends the check at once, since the other fields would then be
 * empty and cause misleading problems.
 */
function judgeAccount(reading: Record<string, unknown>): string[] {
  const { found, error, complete, chip = '', section = '', available } = reading
  if (!found) return [`The account could not be read: ${error ?? 'the page gave no answer'}`]
  const problems: string[] = []
  const speaks = (text: unknown): boolean => /account/i.test(String(text))
  if (!complete) problems.push('The account was read only in part')
  if (!speaks(chip)) problems.push(`The account in the navigation doesn't say that it is one: "${chip}"`)
  // Compared with false itself, so an answer that lacks the field isn't a problem on this ground.
  if (!speaks(section) || available === false) {
    problems.push(`The settings have no section for accounts: "${section}"`)
  }
  return problems
}

/**
 * The first reading is the yardstick for the others, so their order matters: READ_PLACES begins
 * with "home".
 */
function judgePlaces(readings: readonly Placement[]): string[] {
  const problems: string[] = []
  const [first] = readings
  if (readings.length !== 4) problems.push(`The search field was found ${readings.length} times instead of 4`)
  if (!first?.rect) problems.push('The search field has no place')
  for (const { label, present, rect, text, enabled } of readings) {
    if (!present) {
      problems.push(`${label} can't be seen`)
      // A field that can't be seen has no useful place or width, so one problem is enough for it.
      continue
    }
    if (first?.rect) {
      const [dx, dy] = [Math.abs(rect.x - first.rect.x), Math.abs(rect.y - first.rect.y)]
      // Rounding may shift the field by up to 1 px. From x 200 to 201 passes, while 201.5 is
      // reported as a jump by 1.5 px.
      if (dx > 1 || dy > 1) {
        problems.push(
          `${label} jumps by ${dx} and ${dy} px: it is at ${rect.x},${rect.y} instead of ${first.rect.x},${first.rect.y}`,
        )
      }
      if (Math.abs(rect.w - first.rect.w) > 1)
        problems.push(`${label} is ${rect.w} px wide instead of ${first.rect.w}`)
    }
    if (!text?.fits) problems.push(`${label} has no room for its text`)
    if (!enabled) problems.push(`${label} can't be used`)
  }
  return problems
}
