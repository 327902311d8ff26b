/** Checks that a change of account shows immediately, wherever the account is shown. */
import type { AccountList, PublicAccount } from '../../../shared/records/accounts.js'
import { send } from '../../page/push.js'
import * as accounts from '../../services/accounts/index.js'
import { fieldsOf } from '../kit.js'
import type { CheckResult, Evaluate, Pause } from '../types.js'

/**
 * Waited after each push, so that the next reading sees the redrawn page and not the one before
 * it.
 */
const REDRAW_MS = 650
const NAME = 'Frostbell Tester'
/** Values for the made-up account if nobody is signed in. */
const NOBODY: Omit<PublicAccount, 'id' | 'uuid' | 'name' | 'source' | 'needsRefresh' | 'needsSignIn'> = {
  type: 'microsoft',
  addedAt: 0,
  lastLogin: 0,
  skins: [],
  activeSkin: null,
  cape: null,
  avatar: null,
  expiresAt: null,
}

/**
 * Gives null if the page has no account chip at all, which differs from a chip that shows nobody.
 * The two flags are opposites of each other, and the name is empty where the chip has no name
 * element.
 */
const READ = `(() => {
  const chip = document.querySelector('.account-chip')
  if (!chip) return null
  const signedOut = chip.dataset.account === 'none'
  return { hasAccount: !signedOut, noAccount: signedOut, shownName: chip.querySelector('.account-chip__name')?.textContent ?? '' }
})()`

/** The made-up account exists only in the page. The stored accounts are never touched. */
export async function checkAccountSwitch(evaluate: Evaluate, pause: Pause): Promise<CheckResult> {
  const before = await evaluate(READ)
  if (!before) return { measured: false, problems: ['The account in the navigation could not be read'] }
  const real = accounts.list()
  // The order of the spreads matters. `NOBODY` fills the fields first, the active account replaces
  // them if there is one, and the fixed identity comes last. Spreading null adds nothing, so this
  // also works while nobody is signed in.
  const madeUp: PublicAccount = {
    ...NOBODY,
    ...real.active,
    id: 'inspection-account',
    uuid: '00000000000040008000000000000000',
    name: NAME,
    source: 'microsoft',
    needsRefresh: false,
    needsSignIn: false,
  }
  // A new array is built, so the list that goes back to the page afterwards doesn't contain the
  // made-up account.
  const switched: AccountList = { accounts: [...real.accounts, madeUp], activeId: madeUp.id, active: madeUp }
  send('event:state', { accounts: switched })
  await pause(REDRAW_MS)
  const during = await evaluate(READ)
  // The real accounts go back before anything is judged, so a finding can't leave the made-up one
  // on the page.
  send('event:state', { accounts: real })
  await pause(REDRAW_MS)
  const after = await evaluate(READ)

  const problems: string[] = []
  const [first, second, third] = [before, during, after].map(fieldsOf)
  // What counts as right depends on the first reading. With an account before, the chip must show
  // exactly `NAME`; with nobody before, it is enough that the chip no longer says so.
  if (first?.hasAccount) {
    if (second?.noAccount) problems.push('The navigation loses the account when another one is chosen')
    else if (second?.shownName !== NAME) {
      problems.push(`The navigation shows "${second?.shownName}" after "${NAME}" was chosen`)
    }
  } else if (second?.noAccount) problems.push('The navigation shows no account although one has signed in')
  const keys = ['hasAccount', 'noAccount', 'shownName']
  // The third reading must equal the first in all three fields. If "Alex" was shown at first and
  // `NAME` is still there at the end, `shownName` differs and the problem is reported.
  if (after && keys.some(key => third?.[key] !== first?.[key])) {
    problems.push('The navigation does not return to the real account')
  }
  return { measured: true, before, during, after, problems }
}
