/**
 * Checks that only administrators can change their settings: no one else can, neither through the page nor
 * directly.
 */
import { SETTINGS_SECTIONS } from '../../../shared/defaults.js'
import { fieldsOf } from '../kit.js'
import { LIVE_PAGE } from '../scripts/page.js'
import type { CheckResult, Evaluate, Pause } from '../types.js'

/**
 * Taken from the shared list, so a section that is marked `adminOnly` there is checked here
 * without further changes.
 */
const GATED = SETTINGS_SECTIONS.filter(({ adminOnly }) => adminOnly)
/** A value that no player has by accident. */
const PROBE_VALUE = 'error'

/**
 * `read: true` proves that the script came to its end; an answer without it is treated as a failed
 * reading. The source and reason of the entitlement are fetched only to explain a wrong one.
 */
const READ = `(async () => {
  const { store } = await import('/page.js')
  const { entitlements = {}, sections = [] } = store.state
  const page = document.querySelector('${LIVE_PAGE}')?.dataset.page
  return {
    read: true,
    entitled: entitlements.admin === true,
    source: entitlements.source ?? '',
    reason: entitlements.reason ?? '',
    sections: sections.map(({ id }) => id),
    page,
    nav: [...document.querySelectorAll('.settings-nav__item > span')].map(node => node.textContent.trim()),
  }
})()`

/**
 * Only someone who is no administrator also requests a reset, because an administrator's settings would
 * really be lost.
 */
const TRY = `(async () => {
  const { store, getApi } = await import('/page.js')
  const api = getApi()
  const read = async () => (await api.shell.state()).settings?.advanced?.logLevel
  const set = logLevel => api.settings.patch({ advanced: { logLevel } })
  const fails = promise => promise.then(() => null, error => String(error?.message ?? error))
  try {
    const isAdmin = store.state.entitlements?.admin === true
    const before = await read()
    const message = await fails(set(${JSON.stringify(PROBE_VALUE)}))
    const after = await read()
    await new Promise(done => setTimeout(done, 500))
    const settled = await read()
    const reset = isAdmin ? null : await fails(api.settings.resetSection({ section: 'advanced' }))
    let restored = settled
    if (message === null) {
      await set(before)
      restored = await read()
    }
    return { tried: true, refused: message !== null, message, resetRefused: reset !== null, before, after, settled, restored }
  } catch (error) {
    return { tried: false, failure: String(error?.message ?? error) }
  }
})()`

/**
 * The caller says whether this player should be an administrator. Without that, the check expects
 * an ordinary player, and an administrator is reported as a problem.
 */
export async function checkAdminGate(
  evaluate: Evaluate,
  _pause: Pause,
  { expectAdmin = false }: { expectAdmin?: boolean } = {},
): Promise<CheckResult> {
  const state = fieldsOf(await evaluate(READ))
  if (!state.read) {
    return {
      measured: false,
      problems: [`The administrator's flag could not be read: ${state.__error ?? 'no answer'}`],
    }
  }
  const { entitled, source, reason } = state
  const sections = Array.isArray(state.sections) ? state.sections : []
  // Lower case on both sides of the later comparison keeps a different capitalisation from
  // counting as a missing entry.
  const labels = Array.isArray(state.nav) ? state.nav.map(label => String(label).trim().toLowerCase()) : []
  const onSettings = state.page === 'settings'
  const problems: string[] = []
  if (entitled !== expectAdmin) {
    problems.push(
      `The player counts as administrator: ${entitled}, expected ${expectAdmin} (${source}: ${reason})`,
    )
  }
  // Each gated section must be present exactly if the player is entitled. For an ordinary player
  // one such section in the list gives `true !== false`, and for an administrator one that is
  // absent gives `false !== true`; either is a problem.
  if (GATED.some(({ id }) => sections.includes(id) !== entitled)) {
    problems.push(`The sections don't fit an administrator (${entitled}): [${sections.join(', ')}]`)
  }
  // The entries are judged only while the settings are open. On another page the list of labels
  // would be empty, and each section would seem to be missing.
  if (onSettings) {
    for (const { id, label } of GATED) {
      // The entries are compared with the page's own list of sections, not with the entitlement. A
      // difference here therefore means that the navigation is drawn wrongly, while a wrong list
      // has been reported above.
      const isShown = labels.includes(label.toLowerCase())
      if (sections.includes(id) && !isShown) problems.push(`The navigation of the settings lacks ${label}`)
      if (!sections.includes(id) && isShown) problems.push(`The navigation of the settings shows "${label}"`)
    }
    // This is the control for the tests before it: if even "general" is absent, a missing gated
    // label proves nothing.
    if (!labels.includes('general')) problems.push('The navigation of the settings is not whole')
  }
  // This really tries to change the log level through the page's interface. The value is read
  // before, right after and 500 ms later, to notice a change that takes effect late. If the change
  // was accepted, the old value is written back.
  const guard = fieldsOf(await evaluate(TRY))
  // The result still counts as measured, because the entitlement and the sections were read; only
  // the guard remains unknown.
  if (!guard.tried) {
    problems.push(`The guard of the settings could not be tried: ${guard.failure ?? 'no answer'}`)
    return { measured: true, ...state, guard, onSettings, problems }
  }
  problems.push(...judgeGuard(guard, entitled === true))
  const { refused, message, resetRefused, before, after, settled, restored } = guard
  return {
    measured: true,
    entitled,
    source,
    reason,
    sections,
    nav: onSettings ? state.nav : null,
    onSettings,
    guard: { refused, message, resetRefused, before, after, settled, restored },
    problems,
  }
}

/**
 * Judges the same attempt by opposite rules: for an administrator the change must succeed and be
 * undone, for anybody else it must fail and leave no trace.
 */
function judgeGuard(guard: Record<string, unknown>, isAdmin: boolean): string[] {
  const { refused, message, resetRefused, before, after, settled, restored } = guard
  const problems: string[] = []
  if (isAdmin) {
    if (refused) problems.push(`An administrator is refused: ${message}`)
    else if (after !== PROBE_VALUE) problems.push(`An administrator's change doesn't count: it is ${after}`)
    // `restored` was read after the old value had been written back. After a refusal nothing is
    // written back, and it equals `settled`.
    if (restored !== before) problems.push('The old value of a setting did not come back')
    return problems
  }
  // A refusal has to explain itself in at least 20 characters, so a bare "Forbidden", with 9, is
  // reported.
  if (!refused) problems.push(`Anybody can change the settings of administrators: from ${before} to ${after}`)
  else if (String(message ?? '').trim().length < 20) problems.push('The refusal gives no reason')
  if (settled !== before) problems.push(`A refused change still counts: ${settled} instead of ${before}`)
  // This must stay behind the return for administrators: no reset is tried for them, so
  // `resetRefused` is false there and would be reported wrongly.
  if (!resetRefused) problems.push('Anybody can reset the settings of administrators')
  return problems
}
