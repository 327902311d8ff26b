/*
 * Runs the accounts service in a temporary folder and checks what its callers see: which account
 * is active, which events go out, when a token has to be renewed and what reaches the disk.
 * Accounts go in through the functions of the store and are read back through the service, so both
 * have to work on one list. That list outlives a single test, which is why it is emptied before
 * each one. Two tests save the accounts and load the file again in place of a restart.
 */
import assert from 'node:assert/strict'
import { mkdtempSync, readFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, beforeEach, test } from 'node:test'
import * as accounts from '#app/main/services/accounts/index.js'
import {
  init,
  noteSignIn,
  type SignedInAccount,
  updateAccount,
  upsertAccount,
} from '#app/main/services/accounts/store.js'
import { paths } from '#app/main/services/paths.js'
import { SecureStore } from '#app/main/services/secure-store/index.js'
import * as settings from '#app/main/services/settings.js'
import { saveAll } from '#app/main/services/store-file.js'
import { removeOnceClosed } from '../../../remove.js'
import { signedIn } from '../../../signed-in.js'

const folder = mkdtempSync(join(tmpdir(), 'pelto-accounts-'))
// The test must neither need nor change the system's own storage.
SecureStore.register('os-protected', { available: () => false, encrypt: text => text, decrypt: text => text })
// The settings get the temporary folder first, because accounts.init takes no folder of its own.
settings.init(folder)
accounts.init()

// With the last account gone, none is active either, so the first one that a test adds becomes the
// active one.
beforeEach(() => {
  for (const { id } of accounts.list().accounts) accounts.remove(id)
})
after(async () => {
  saveAll()
  settings.get().flush()
  await removeOnceClosed(folder)
})

test('the first account is active until another one is chosen or it is removed', () => {
  for (const id of ['a', 'b', 'c']) upsertAccount(renewable(id))
  const events: string[] = []
  // Listening starts after the three accounts were added, so the list below holds only what the
  // sign-ins, the choice and the removals cause.
  const off = accounts.on(event => events.push('id' in event ? `${event.type} ${event.id}` : event.type))
  // At this point a is active, not c. As "login a" is the first event expected, a sign-in to an
  // account that isn't active counts as no login.
  noteSignIn('c')
  noteSignIn('a')
  assert.equal(accounts.active()?.id, 'a')
  assert.equal(accounts.setActive('c').active?.name, 'Player c')
  // Removing b changes nothing for c, which stays active. Removing c itself hands over to a, the
  // first one left.
  assert.equal(accounts.remove('b').activeId, 'c')
  assert.equal(accounts.remove('c').activeId, 'a')
  assert.deepEqual(accounts.remove('a'), { accounts: [], activeId: null, active: null })
  assert.equal(accounts.active(), null)
  const removals = Array(3).fill('accounts')
  assert.deepEqual(events, ['login a', 'accounts', 'login c', ...removals], 'nobody logs in by a removal')
  off()
  assert.throws(() => accounts.setActive('a'), /no longer/)
  assert.throws(() => accounts.remove('a'), /no longer/)
})

test("signing in again keeps the account's place in the list and its date", () => {
  const { addedAt } = upsertAccount(renewable('a'))
  upsertAccount(renewable('b'))
  // The null has to replace the old refresh token. If it were taken for "no change", the account
  // would seem renewable although it no longer is.
  upsertAccount({ ...renewable('a', { name: 'Renamed', refreshToken: null }) })
  const { accounts: all, activeId } = accounts.list()
  assert.deepEqual(
    all.map(({ name }) => name),
    ['Renamed', 'Player b'],
  )
  assert.equal(all[0]?.addedAt, addedAt)
  assert.equal(accounts.get('a')?.refreshToken, null)
  assert.equal(activeId, 'a')
})

test("a late update doesn't bring back a removed account", () => {
  upsertAccount(renewable('a'))
  // The update names only the id and the new name, so the token in the result shows that the other
  // fields are kept.
  assert.equal(updateAccount({ id: 'a', name: 'Renamed' })?.accessToken, 'game-token-a')
  accounts.remove('a')
  assert.equal(updateAccount({ id: 'a', name: 'Back' }), null)
  assert.equal(accounts.get('a'), null)
})

test('pages are told when an account needs a new token, but never get the token', () => {
  // The limit lies between these two: a token with 30 seconds left has to be renewed, one with 90
  // seconds left doesn't.
  const soon = Date.now() + 30_000
  const later = Date.now() + 90_000
  const cases: [Partial<SignedInAccount>, boolean][] = [
    [{ tokenExpiresAt: soon }, true],
    [{ tokenExpiresAt: null }, true],
    [{ tokenExpiresAt: later }, false],
    // The clock was set back after the sign-in.
    [{ tokenExpiresAt: later, lastLogin: later }, true],
    [{ tokenExpiresAt: soon, source: 'session' }, false],
    [{ tokenExpiresAt: soon, refreshToken: null }, false],
  ]
  // A session account, or one without a refresh token, has nothing to renew with. It is reported
  // as false even when its token is about to expire.
  for (const [values, needsRefresh] of cases) {
    upsertAccount(renewable('a', values))
    const view = accounts.list().active
    assert.equal(view?.needsRefresh, needsRefresh, JSON.stringify(values))
    assert.equal(view?.expiresAt, values.tokenExpiresAt)
    // The pattern fits the end of both "game-token-a" and "refresh-token-a", so neither may appear
    // anywhere in the view.
    assert.doesNotMatch(JSON.stringify(view), /token-a/)
  }
})

test('a launch gets the token, and the file on disk does not show it', async () => {
  await assert.rejects(accounts.accessTokenFor(), /Sign in/)
  upsertAccount(renewable('a'))
  // An empty access token stands for one that is gone. Only when a game asks for it and the
  // request fails is b marked as needing a sign-in.
  upsertAccount(renewable('b', { accessToken: '' }))
  // Without an id, the token of the active account is returned, here that of a.
  assert.equal((await accounts.accessTokenFor()).token, 'game-token-a')
  const events: string[] = []
  const off = accounts.on(({ type }) => events.push(type))
  await assert.rejects(accounts.accessTokenFor('b'), /Player b.*Sign in again/)
  off()
  assert.deepEqual(events, ['accounts'], 'the pages offer to sign in again')
  assert.deepEqual(
    accounts.list().accounts.map(({ needsSignIn }) => needsSignIn),
    [false, true],
  )
  saveAll()
  const file = readFileSync(paths.files.accounts, 'utf8')
  assert.match(file, /Player a/)
  assert.doesNotMatch(file, /token-a/)

  accounts.setActive('b')
  saveAll()
  // The account a is compared with its tokens, so they must survive being encrypted and read
  // again, as well as the choice of b.
  const before = [accounts.list(), accounts.get('a')]
  init().load()
  assert.deepEqual([accounts.list(), accounts.get('a')], before, 'the next start has the same players')
})

test('a player who left the system’s password store locked is asked again when a game needs it', async t => {
  const none = { available: () => false, encrypt: (text: string) => text, decrypt: (text: string) => text }
  t.after(() => SecureStore.register('os-protected', none))
  let isOpen = true
  SecureStore.register('os-protected', {
    ...none,
    available: () => isOpen,
    // Plays a prompt that the player has dismissed: a plain unlock leaves the store locked, and
    // only one with "again" opens it.
    unlock: async ({ again = false } = {}) => {
      isOpen ||= again
    },
  })
  upsertAccount(renewable('a'))
  saveAll()
  // The tokens were saved while the store was open. Loading them while it is locked gives an empty
  // token instead of an error, and the request for a game then has to unlock the store and read
  // them anew.
  isOpen = false
  init().load()
  assert.equal(accounts.get('a')?.accessToken, '')
  assert.equal((await accounts.accessTokenFor()).token, 'game-token-a')
})

test('an account whose secrets are lost has to sign in again from the start on', () => {
  // Nothing is left to renew a with, while b still has its refresh token and can get a new access
  // token without the player.
  upsertAccount(renewable('a', { accessToken: '', refreshToken: null }))
  upsertAccount(renewable('b', { accessToken: '' }))
  accounts.init()
  assert.deepEqual(
    accounts.list().accounts.map(({ needsSignIn }) => needsSignIn),
    [true, false],
  )
})

test('the client id comes from the environment, the settings or the launcher itself', async () => {
  const { msClientId, currentMsEndpoints } = await import('#app/main/services/accounts/client-id.js')
  const builtIn = msClientId()
  assert.match(currentMsEndpoints().token, /microsoftonline/)
  settings.patch({ advanced: { microsoftClientId: '00000000402b5328' } })
  // An empty variable counts as not set, so the id from the settings is used. With that id, the
  // token endpoint changes as well.
  process.env.PELTO_MS_CLIENT_ID = ''
  assert.equal(msClientId(), '00000000402b5328')
  assert.match(currentMsEndpoints().token, /live\.com/)
  process.env.PELTO_MS_CLIENT_ID = 'from-outside'
  assert.equal(msClientId(), 'from-outside')
  // Assigning undefined would store the text "undefined", so the variable has to be deleted.
  delete process.env.PELTO_MS_CLIENT_ID
  settings.patch({ advanced: { microsoftClientId: '' } })
  assert.equal(msClientId(), builtIn)
})

/**
 * By default the token is valid for another hour, far beyond the limit for renewal. The given
 * values come last and so replace any default.
 */
function renewable(id: string, values: Partial<SignedInAccount> = {}): SignedInAccount {
  const tokens = { refreshToken: `refresh-token-${id}`, tokenExpiresAt: Date.now() + 3_600_000 }
  return signedIn(id, { ...tokens, lastLogin: Date.now(), ...values })
}
