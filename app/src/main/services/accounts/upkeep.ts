import type { AccountRecord } from '../../../shared/records/accounts.js'
import { active, get } from './store.js'

/** Holds a token: never leaves the back end. */
export interface AccountToken {
  account: AccountRecord
  /** For the game. */
  token: string
}

/** The token that a launch hands to the game; the active account's without an id. */
export async function accessTokenFor(id?: string): Promise<AccountToken> {
  const account = id ? get(id) : active()
  if (!account) throw new Error('Nobody is signed in. Sign in first, then press Play again.')
  const token = account.accessToken
  // Another computer's file, or a system storage that stays locked.
  if (!token) throw new Error(`The sign-in of ${account.name} can't be read any more. Sign in again.`)
  return { account, token }
}
