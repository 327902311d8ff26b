/** The requests about the player's game accounts. */
import type { AccountList } from '../../shared/records/accounts.js'
import { pushState } from '../push.js'
import * as accounts from '../services/accounts/index.js'
import { define } from './registry.js'

define('accounts:list', snapshot)
define('accounts:setActive', ({ id }) => accounts.setActive(id))
define('accounts:remove', ({ id }) => accounts.remove(id))

accounts.on(({ type }) => {
  if (type === 'accounts') pushState({ accounts: snapshot() })
})

/** Without any token. */
export function snapshot(): AccountList {
  return accounts.list()
}
