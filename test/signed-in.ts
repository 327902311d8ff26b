/*
 * Builds a test account whose name and game token come from its id, so accounts with different ids
 * can be told apart.
 */
import type { SignedInAccount } from '#app/main/services/accounts/store.js'

/** An account as a sign-in leaves it. */
export function signedIn(id: string, values: Partial<SignedInAccount> = {}): SignedInAccount {
  // `values` comes last, so a test's own fields win.
  return {
    id,
    uuid: id,
    name: `Player ${id}`,
    accessToken: `game-token-${id}`,
    refreshToken: null,
    tokenExpiresAt: null,
    msTokenExpiresAt: null,
    xuid: null,
    uhs: null,
    skins: [],
    activeSkin: null,
    cape: null,
    avatar: null,
    lastLogin: 0,
    source: 'microsoft',
    ...values,
  }
}
