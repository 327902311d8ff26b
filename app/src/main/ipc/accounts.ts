/** The requests about the player's game accounts. */
import type { AccountChangeReply, PublicAccount } from '../../shared/records/accounts.js'
import * as accounts from '../services/accounts/index.js'
import * as stats from '../services/stats/index.js'
import { define } from './registry.js'

define('accounts:list', accounts.list)
define('accounts:setActive', ({ id }) => accounts.setActive(id))
define('accounts:remove', ({ id }) => accounts.remove(id))
// Whether a client id is set is read only after the login has begun. If beginning fails, the page
// gets the error and no reply.
define('accounts:beginLogin', async () => ({
  ...(await accounts.beginLogin()),
  configured: accounts.hasClientId(),
}))
define('accounts:cancelLogin', ({ flowId }) => accounts.cancelLogin(flowId))
define('accounts:addSession', async ({ token }) => changed(await accounts.signInWithSession(token)))
define('accounts:refreshSkin', async ({ id }) => changed(await accounts.refreshSkin(id)))
define('accounts:setSkin', async ({ id, payload }) => changed(await accounts.setSkin(id, payload)))
// Without an id this is about the active account. An id that leads to no record ends in the same
// error as having no active account.
define('accounts:profile', ({ id }) => {
  const record = id ? accounts.get(id) : accounts.active()
  if (!record) throw new Error('You’re not signed in yet. Sign in first.')
  // Play time is counted for the whole launcher, not for each account.
  const { totalPlaytimeMs: playtimeMs, launches, lastLaunchAt: lastPlayed } = stats.summary()
  return { account: accounts.publicAccount(record), playtime: { playtimeMs, launches, lastPlayed } }
})

/**
 * Callers await the change before they call this, so the list is read afterwards and the page can
 * replace its own list with it.
 */
function changed(account: PublicAccount): AccountChangeReply {
  return { account, accounts: accounts.list() }
}
