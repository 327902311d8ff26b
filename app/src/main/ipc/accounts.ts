/** The requests about the player's game accounts. */
import * as accounts from '../services/accounts/index.js'
import { define } from './registry.js'

define('accounts:list', accounts.list)
define('accounts:setActive', ({ id }) => accounts.setActive(id))
define('accounts:remove', ({ id }) => accounts.remove(id))
