/** The player's game accounts: who is signed in, who plays, and with which token. */
import { cancelAll } from './flows.js'
import { stopUpkeep } from './upkeep.js'

export { hasClientId } from './client-id.js'
export { cancelLogin } from './flows.js'
export { beginLogin } from './login.js'
export { signInWithSession } from './session.js'
export {
  active,
  avatarPath,
  get,
  list,
  on,
  publicAccount,
  remove,
  setActive,
  unlock,
} from './store.js'
export {
  type AccountToken,
  accessTokenFor,
  init,
  refresh,
  refreshSkin,
  refreshStale,
  restoreAvatars,
  setSkin,
} from './upkeep.js'

/** Cancels the sign-ins in progress. Stored accounts stay. */
export function shutdown(): void {
  stopUpkeep()
  cancelAll()
}
