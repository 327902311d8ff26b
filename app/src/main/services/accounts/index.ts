/** The player's game accounts: who is signed in, who plays, and with which token. */
export { hasClientId } from './client-id.js'
export {
  active,
  avatarPath,
  get,
  init,
  list,
  on,
  publicAccount,
  remove,
  setActive,
} from './store.js'
export { type AccountToken, accessTokenFor } from './upkeep.js'
