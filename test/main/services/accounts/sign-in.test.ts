/*
 * Runs the launcher's accounts code in this process against a local world that plays Microsoft,
 * Xbox Live and the Minecraft services. A test usually puts an expired account into the store or
 * begins a sign-in, makes the played services refuse, stall or go offline, and then looks at the
 * stored account, the collected events and the requests that arrived. The ledger knows which
 * tokens were granted and notes requests that the real services would refuse. The tests share the
 * world, the store and the launcher's idea of time and network, so they run in order, and what
 * they change is set back after each one.
 */
import assert from 'node:assert/strict'
import { createPrivateKey } from 'node:crypto'
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, afterEach, before, describe, test } from 'node:test'
import * as accounts from '#app/main/services/accounts/index.js'
import { judge } from '#app/main/services/accounts/redirect-address.js'
import { ask, isTokenRefused } from '#app/main/services/accounts/requests.js'
import { endOldSessions } from '#app/main/services/accounts/session.js'
import { leadsTo } from '#app/main/services/accounts/sign-in-window.js'
import {
  signatureHeader,
  signedContent,
  windowsTimestamp,
} from '#app/main/services/accounts/signed-requests.js'
import { type SignedInAccount, updateAccount, upsertAccount } from '#app/main/services/accounts/store.js'
import * as network from '#app/main/services/network.js'
import { paths } from '#app/main/services/paths.js'
import { SecureStore } from '#app/main/services/secure-store/index.js'
import * as settings from '#app/main/services/settings.js'
import { saveAll } from '#app/main/services/store-file.js'
import { dropConnections } from '#app/main/util/http/index.js'
import { addSwitch } from '#app/platform/engine.js'
import { findBrowser } from '#app/platform/find-browser.js'
import { setDataFolder } from '#app/platform/folders.js'
import { closeAllSecond } from '#app/platform/second-window.js'
import { MS_OAUTH } from '#app/shared/constants.js'
import type { LoginFlowEvent } from '#app/shared/records/accounts.js'
import { lightBrowser } from '../../../light-browser.js'
import { removeOnceClosed } from '../../../remove.js'
import { signedIn } from '../../../signed-in.js'
import { until } from '../../../until.js'
import { startWorld } from '../../../world/file-server.js'
import { browserSwitches } from '../../../world/names.js'
import {
  DIRECTORY_CLIENT,
  LIVE_CLIENT,
  type Player,
  playSignIn,
  type Trouble,
} from '../../../world/sign-in.js'

const folder = mkdtempSync(join(tmpdir(), 'pelto-sign-in-'))
const world = await startWorld()
const line = await world.addLine()
const signIn = playSignIn(world)
const { ledger, microsoft, players } = signIn
const [alex, sam] = players
/**
 * Collects the sign-in events of the whole run and is never emptied, so a test has to pick out its
 * own by flow id.
 */
const events: LoginFlowEvent[] = []

before(() => {
  delete process.env.DISPLAY
  delete process.env.WAYLAND_DISPLAY
  process.env.PELTO_BROWSER ??= lightBrowser() ?? ''
  // This provider reports that it isn't available, so the accounts are stored without the
  // protection of the operating system. It is registered before accounts.init() runs.
  const none = { available: () => false, encrypt: (text: string) => text, decrypt: (text: string) => text }
  SecureStore.register('os-protected', none)
  // accounts.init() is given no folder, so the data folder has to be set before it.
  setDataFolder(folder)
  settings.init(folder)
  accounts.init()
  accounts.on(event => {
    if (event.type === 'login-flow') events.push(event)
  })
  for (const [name, value] of browserSwitches()) addSwitch(name, value)
})
after(async () => {
  // The records are written while their folder still exists. Removing it comes last.
  accounts.shutdown()
  saveAll()
  await world.close()
  await removeOnceClosed(folder)
})
// Removes the accounts and takes back the changes to players, clock and services, so that a test
// starts with an empty store even if the one before it failed halfway.
afterEach(() => {
  for (const { id } of accounts.list().accounts) accounts.remove(id)
  for (const player of players) delete player.trouble
  ledger.clockAheadMs = 0
  microsoft.changeRedirect = undefined
  microsoft.codeLifetime = 900
  microsoft.keepsRefreshTokens = false
  delete process.env.PELTO_MS_CLIENT_ID
  // splice(0) empties the list while reading it, so the mistakes of one test don't fail the next
  // as well.
  assert.deepEqual(ledger.mistakes.splice(0), [], 'the real services would have accepted every request')
})

/** An account whose tokens have expired, for example after a weekend. */
function signedInBefore(player: Player, values: Partial<SignedInAccount> = {}): string {
  // The refresh token is granted to the client id that is set at this moment, so a test that
  // changes PELTO_MS_CLIENT_ID must do so before it calls this.
  const clientId = process.env.PELTO_MS_CLIENT_ID ?? DIRECTORY_CLIENT
  const { id } = upsertAccount(
    signedIn(player.id, {
      name: 'Old name',
      accessToken: 'an-old-token',
      refreshToken: ledger.grant('refresh-token', 1000, { player, clientId }),
      tokenExpiresAt: Date.now() - 1000,
      ...values,
    }),
  )
  return id
}

/** Makes every connection fail immediately while `work` runs. */
async function offline(work: () => Promise<void>): Promise<void> {
  world.setOnline(false)
  await work()
  world.setOnline(true)
}

/**
 * Looks through the collected events every 10 ms and returns the first of this flow whose status
 * isn't a running one. An end that came before the call is found too. After 6000 rounds, about a
 * minute, it gives up and shows the last three events.
 */
async function endOf(flowId: string): Promise<LoginFlowEvent> {
  const running = ['starting', 'waiting', 'exchanging', 'finishing']
  for (let waited = 0; waited < 60_000; waited += 10) {
    const end = events.find(event => event.flowId === flowId && !running.includes(event.status))
    if (end) return end
    await new Promise(resolve => setTimeout(resolve, 10))
  }
  throw new Error(`The sign-in never ended: ${JSON.stringify(events.slice(-3))}`)
}

// Comes first, because the launcher learns the time from the services' first answer.
test('a wrong clock on this computer ends no pasted session', async () => {
  // The session ended an hour ago by this computer's clock only. Offline, no service can confirm
  // that time, so the account must not be marked.
  signedInBefore(alex, { source: 'session', sessionEndsAt: Date.now() - 3_600_000 })
  await offline(endOldSessions)
  assert.equal(accounts.list().active?.needsSignIn, false)
  // To this computer, a token of two days ago has expired.
  ledger.clockAheadMs = -2 * 86_400_000
  // A session lasts a day, so by this computer's clock this one ended a day ago. The services'
  // answer corrects that, and endOldSessions() below must then count by their time.
  assert.equal((await accounts.signInWithSession(signIn.game.tokenFor(alex))).name, alex.name)
  await endOldSessions()
  assert.equal(accounts.list().active?.needsSignIn, false)
})

describe('in the window', { skip: findBrowser() ? false : 'no browser on this machine' }, () => {
  // Goes by the disk: the folder is empty only after the browser's temporary files are gone, which
  // may be later than the event that ends the flow.
  const untilWindowIsGone = () => until(() => readdirSync(join(folder, 'browser', 'throw-away')).length === 0)

  test('one form signs the player in', async () => {
    const start = await accounts.beginLogin()
    assert.equal(start.mode, 'window')
    // A wrong password is a matter between the player and the page. The flow stays open, and the
    // same window takes the second attempt.
    await signIn.page.signIn({ ...alex, password: 'forgotten' })
    assert.match(String(await signIn.page.run('document.body.innerText')), /incorrect/)
    await signIn.page.signIn(alex)
    const end = await endOf(start.flowId)
    assert.equal(end.error, undefined)
    assert.equal(end.name, alex.name)
    const steps = events.filter(({ flowId }) => flowId === start.flowId).map(({ status }) => status)
    // The exact list also shows that the failed password caused no event of its own.
    assert.deepEqual(steps, ['exchanging', 'finishing', 'done'])
    assert.equal(world.count(MS_OAUTH.entra.redirectUri), 0, 'only the launcher learns the code')
    await untilWindowIsGone()
    const record = accounts.active()
    assert.equal(record?.source, 'microsoft')
    // The stored token must be one that the played game service has granted, which shows that the
    // exchange went through to its end.
    assert(ledger.find('game-token', record?.accessToken))
    // The token lasts a day, 86,400,000 ms. A minute either way allows for the time the test
    // takes.
    assert(Math.abs((record?.tokenExpiresAt ?? 0) - Date.now() - 86_400_000) < 60_000)
    // The picture is loaded apart from the sign-in and may arrive after `done`, so the account is
    // read again until it has one.
    await until(() => accounts.active()?.avatar)
    assert(existsSync(accounts.avatarPath(alex.id)))
    assert.match(String(record?.activeSkin?.url), /^https:/)
    // Joins the ledger's secrets into one pattern, so a single one of them in the events collected
    // so far is enough to fail.
    assert.doesNotMatch(JSON.stringify(events), new RegExp(ledger.secrets.join('|')))
  })

  test('every failure is explained in a sentence, and nobody is signed in', async () => {
    // The cases run in this order on shared state. The changed redirect of the second is taken
    // back by the third, because afterEach runs only after the whole test. The trouble set there
    // may stay, since the last two cases end before anybody signs in.
    const cases: [string, (flowId: string) => unknown, RegExp | undefined][] = [
      ['error', () => signIn.page.decline(), /declined at Microsoft/],
      [
        'error',
        () => {
          microsoft.changeRedirect = address => address.searchParams.set('state', 'of-somebody-else')
          return signIn.page.signIn(alex)
        },
        /earlier sign-in/,
      ],
      [
        'error',
        async () => {
          alex.trouble = 'no-game'
          microsoft.changeRedirect = undefined
          await signIn.page.signIn(alex)
        },
        /no Minecraft profile/,
      ],
      ['error', () => closeAllSecond(), /closed before you were signed in/],
      ['cancelled', flowId => accounts.cancelLogin(flowId), undefined],
    ]
    // Remembers where this test's requests begin, so that the visit found below isn't one of an
    // earlier test.
    const before = world.requests.length
    for (const [status, act, words] of cases) {
      const { flowId } = await accounts.beginLogin()
      await act(flowId)
      const end = await endOf(flowId)
      assert.equal(end.status, status)
      if (words) assert.match(end.error ?? '', words)
      // A flow that has ended can't be cancelled any more, not even the one that ended by being
      // cancelled.
      assert.deepEqual(accounts.cancelLogin(flowId), { cancelled: false })
    }
    assert.deepEqual(accounts.list().accounts, [])
    await untilWindowIsGone()
    // The player of the last test was removed from the launcher.
    const visit = world.requests.slice(before).find(({ path }) => path.endsWith('/authorize'))
    // The prompt makes Microsoft ask which account to use, and the missing cookie shows that this
    // window knows nothing of the earlier sign-in.
    assert.equal(visit?.query.get('prompt'), 'select_account')
    assert.doesNotMatch(String(visit?.headers.cookie), /signed-in/)
  })

  test('the window opens even if Microsoft is slow, and closing it is no wish for a code', async () => {
    process.env.PELTO_MS_CLIENT_ID = LIVE_CLIENT
    // From here on, connections get no answer. The window must open nevertheless, instead of
    // waiting for Microsoft first.
    line.isSilent = true
    const start = await accounts.beginLogin()
    assert.equal(start.mode, 'window')
    await closeAllSecond()
    assert.match((await endOf(start.flowId)).error ?? '', /closed before you were signed in/)
    line.isSilent = false
    // Connections opened during the silence could otherwise be used again and keep the next
    // sign-in waiting.
    dropConnections()

    // Closes windows every 10 ms while the sign-in begins, which hits the new one before it shows
    // a page. This must count as the player's decision and not as a window that failed to open, so
    // the mode stays `window`.
    const closing = setInterval(closeAllSecond, 10)
    const early = await accounts.beginLogin().finally(() => clearInterval(closing))
    assert.equal(early.mode, 'window', 'it was closed while it was still empty')
    assert.match((await endOf(early.flowId)).error ?? '', /closed before you were signed in/)
  })
})

test('a player can sign in with a code on another device, even with an older kind of client id', async () => {
  // Whoever signs in then wants to play.
  updateAccount({ id: signedInBefore(alex), needsSignIn: true })
  for (const client of [DIRECTORY_CLIENT, LIVE_CLIENT]) {
    process.env.PELTO_MS_CLIENT_ID = client
    // A code lasts 900 seconds, which is 15 minutes. With the services 17 minutes behind, an end
    // given in their time would already be two minutes past on this computer.
    ledger.clockAheadMs = -17 * 60_000
    const start = await accounts.beginLogin({ mode: 'device' })
    assert(start.mode === 'device')
    assert.equal(start.intervalMs, 2000)
    // Both answers mean that the launcher should ask again, after the second one at longer intervals.
    if (client === LIVE_CLIENT) microsoft.nextPolls = ['slow_down']
    const begun = Date.now()
    const asked = () => world.requests.filter(({ path }) => /token/.test(path)).length
    const before = asked()
    // Waits for the first poll before the code is entered, so the launcher has been told at least
    // once to ask again.
    await until(() => asked() > before)
    microsoft.enterCode(start.userCode, sam)
    const end = await endOf(start.flowId)
    assert.equal(end.error, undefined)
    // Two polls at intervals of 2 seconds take about 4 seconds. After `slow_down` the second
    // interval must be longer, and about 6 seconds in all is the least accepted. Each bound is 100
    // ms lower, because the launcher's count began slightly before this one.
    assert(Date.now() - begun >= (client === LIVE_CLIENT ? 5900 : 3900))
    assert.equal(accounts.active()?.name, sam.name)
    // Without this, sam would still be the active player in the second round, and his sign-in
    // there would prove nothing.
    accounts.remove(sam.id)
  }
})

test('nobody is signed in if a code is declined, expires or is cancelled', async () => {
  const begin = async () => {
    const start = await accounts.beginLogin({ mode: 'device' })
    assert(start.mode === 'device')
    return start
  }
  // Three flows wait side by side, so ending one must leave the others alone.
  const [declined, cancelled, late] = await Promise.all([begin(), begin(), begin()])
  microsoft.enterCode(declined.userCode, 'declines')
  accounts.cancelLogin(cancelled.flowId)
  // Set after the other three have their codes, so only the next one expires after a second.
  microsoft.codeLifetime = 1
  const short = await begin()
  assert.equal((await endOf(declined.flowId)).status, 'declined')
  assert.equal((await endOf(cancelled.flowId)).status, 'cancelled')
  assert.equal((await endOf(short.flowId)).status, 'expired')
  // The player cancels after Microsoft has agreed.
  microsoft.enterCode(late.userCode, sam)
  // The listener is added without an await after the code was entered, so the flow can't move on
  // before it listens. The other flows have ended or get no further event of this kind.
  const stop = accounts.on(event => {
    if (event.type === 'login-flow' && event.status === 'finishing') accounts.cancelLogin(event.flowId)
  })
  assert.equal((await endOf(late.flowId)).status, 'cancelled')
  // Leaves time for a flow that wrongly goes on to store its account before the list is checked.
  await new Promise(resolve => setTimeout(resolve, 300))
  stop()
  assert.deepEqual(accounts.list().accounts, [])
})

test('every refusal by a service says what to do', async () => {
  const cases: [Trouble, RegExp][] = [
    ['no-xbox-profile', /Create one at xbox\.com/],
    ['country', /country/],
    ['adult-check', /adult/],
    ['child', /Microsoft family/],
    ['banned', /banned/],
    ['no-game', /Buy Minecraft/],
    ['not-approved', /approved|application id/],
  ]
  for (const client of [DIRECTORY_CLIENT, LIVE_CLIENT]) {
    process.env.PELTO_MS_CLIENT_ID = client
    for (const [trouble, words] of cases) {
      alex.trouble = trouble
      // Each case starts from a new expired record with its own refresh token, so no refusal
      // depends on the one before.
      await assert.rejects(accounts.refresh(signedInBefore(alex)), words, `${client} ${trouble}`)
    }
    assert.equal(accounts.get(alex.id)?.accessToken, 'an-old-token')
    delete alex.trouble
    // Uses the refresh token left by the last refusal: trouble at a later service must not make
    // the launcher throw away a Microsoft sign-in that still works.
    assert.equal((await accounts.refresh(alex.id)).name, alex.name, 'the sign-in has outlived the refusals')
  }
  // Comes before signedInBefore(), which ties the refresh token to this client id.
  process.env.PELTO_MS_CLIENT_ID = DIRECTORY_CLIENT
  alex.trouble = 'outage'
  await assert.rejects(accounts.refresh(signedInBefore(alex)), /having problems/, 'nobody was refused')
})

test("an expired sign-in stays marked until the next one, and a lost connection doesn't expire any", async () => {
  const needsSignIn = () => accounts.list().active?.needsSignIn
  const over = { code: 'E_ACCOUNT', message: /needs to sign in again/ }
  signedInBefore(alex)
  ledger.revokeAll('refresh-token')
  // The old token has expired but is still handed out, so a player without a connection can start
  // the game.
  const plays = async () => assert.equal((await accounts.accessTokenFor()).token, 'an-old-token')
  // The refresh token is already revoked, but offline nobody can tell the launcher so. The account
  // is marked only by the refusal that follows.
  await offline(plays)
  assert.equal(needsSignIn(), false)
  await assert.rejects(accounts.accessTokenFor(), over)
  assert.equal(needsSignIn(), true)
  saveAll()
  assert.match(readFileSync(paths.files.accounts, 'utf8'), /"needsSignIn": true/)
  // The mark doesn't keep anybody from playing offline either.
  await offline(plays)

  // Microsoft has refused its own token, so the pasted session must be kept.
  const token = signIn.game.tokenFor(alex)
  await accounts.signInWithSession(token)
  assert.deepEqual([needsSignIn(), accounts.active()?.source], [false, 'session'])
  accounts.remove(alex.id)
  // The same paste again, but this time Microsoft hasn't refused the account, so it remains a
  // Microsoft account and keeps its refresh token.
  signedInBefore(alex)
  await accounts.signInWithSession(token)
  assert.equal(accounts.active()?.source, 'microsoft', 'it can be renewed, unlike the session')
  // The end of a pasted session must not mark an account that can still be renewed through
  // Microsoft.
  updateAccount({ id: alex.id, sessionEndsAt: Date.now() - 3_600_000 })
  await endOldSessions()
  updateAccount({ id: alex.id, sessionEndsAt: null })
  assert.equal(needsSignIn(), false)
  ledger.revokeAll('refresh-token')
  // The renewal is refused now, but the pasted token still works. The account therefore goes on as
  // a session and isn't marked.
  assert.equal((await accounts.accessTokenFor()).token, token)
  assert.deepEqual([needsSignIn(), accounts.active()?.source], [false, 'session'])

  // Now the session is over as well, by its date and by the services, so nothing is left to fall
  // back on.
  updateAccount({ id: alex.id, sessionEndsAt: Date.now() - 3_600_000 })
  ledger.revoke(token)
  await assert.rejects(accounts.refreshSkin(), { code: 'E_ACCOUNT', message: /has expired/ })
  assert.equal(needsSignIn(), true)
  await accounts.signInWithSession(signIn.game.tokenFor(sam))
  assert.equal(accounts.active()?.name, sam.name, 'who signs in then wants to play')
})

test('a pasted session expires by the clock of the services', async () => {
  await accounts.signInWithSession(signIn.game.tokenFor(alex))
  // Both clocks agree in this test, so the session should have a day left, give or take a minute.
  const left = (accounts.active()?.sessionEndsAt ?? 0) - Date.now()
  assert(Math.abs(left - 86_400_000) < 60_000)
  for (const [hours, isOver] of [
    [1, false],
    [-1, true],
  ] as const) {
    // Moves the stored end one hour ahead and then one hour back. Only the second marks the
    // account.
    updateAccount({ id: alex.id, sessionEndsAt: Date.now() + hours * 3_600_000 })
    await endOldSessions()
    assert.equal(accounts.list().active?.needsSignIn, isOver)
  }
})

test('tokens are renewed before they expire, and a lost connection signs nobody out', async () => {
  // The limit lies between these two: a token with 4 minutes left is due, one with 6 minutes
  // isn't.
  signedInBefore(alex, { tokenExpiresAt: Date.now() + 4 * 60_000, lastLogin: Date.now() })
  signedInBefore(sam, { tokenExpiresAt: Date.now() + 6 * 60_000, lastLogin: Date.now() })
  const token = 'https://login.microsoftonline.com/consumers/oauth2/v2.0/token'
  const asked = world.count(token)
  // The round and a launch want alex's token at the same moment. They must share one request,
  // because a second one might come with a refresh token that has been replaced.
  const [due, { account }] = await Promise.all([accounts.refreshStale(), accounts.accessTokenFor(alex.id)])
  assert.deepEqual([due, account.id, world.count(token) - asked], [1, alex.id, 1])
  assert.equal(accounts.get(alex.id)?.name, alex.name)
  assert.equal(accounts.get(sam.id)?.accessToken, 'an-old-token')

  updateAccount({ id: sam.id, tokenExpiresAt: Date.now() + 30_000 })
  const failures: string[] = []
  const stop = accounts.on(event => event.type === 'refresh-failed' && failures.push(event.error))
  await offline(async () => {
    // The number counts the accounts that were due, not those that were renewed, so it is 1
    // although the renewal fails.
    assert.equal(await accounts.refreshStale(), 1)
    assert.equal((await accounts.accessTokenFor(sam.id)).token, 'an-old-token')
  })
  stop()
  assert.match(String(failures), /can’t be reached/)
  const { token: renewed } = await accounts.accessTokenFor(sam.id)
  assert.equal(ledger.find('game-token', renewed)?.player, sam)

  // Renews twice, because only the second time shows whether the first left a usable refresh token
  // in the record.
  microsoft.keepsRefreshTokens = true
  await accounts.refresh(sam.id)
  await accounts.refresh(sam.id)

  signedInBefore(alex)
  signedInBefore(sam)
  // The round isn't awaited yet, so sam disappears while it is under way. He still counts among
  // the two that were due.
  const others = accounts.refreshStale()
  accounts.remove(sam.id)
  assert.equal(await others, 2, 'nothing goes wrong if the player removes the next one')
})

test('a game gets a token for the whole evening, or the player reads why not', async t => {
  const refusals: string[] = []
  // accounts.on() returns the function that ends the listening, which is what t.after() needs.
  t.after(accounts.on(event => event.type === 'renewal-refused' && refusals.push(event.error)))
  const hours = (count: number) => ({ tokenExpiresAt: Date.now() + count * 3_600_000, lastLogin: Date.now() })
  // For a launch the limit lies between 11 and 13 hours: 13 are enough for the old token, 11 lead
  // to a renewal.
  signedInBefore(alex, hours(13))
  assert.equal((await accounts.accessTokenFor()).token, 'an-old-token')
  signedInBefore(alex, hours(11))
  assert.notEqual((await accounts.accessTokenFor()).token, 'an-old-token')

  signedInBefore(alex, hours(11))
  // The token is still good for 11 hours, so a lost connection is nothing the player has to read
  // about.
  await offline(async () => assert.equal((await accounts.accessTokenFor()).token, 'an-old-token'))
  assert.deepEqual(refusals, [])
  // A token that has run out lets nobody join a server, whatever kept it from being renewed.
  signedInBefore(alex)
  await offline(async () => assert.equal((await accounts.accessTokenFor()).token, 'an-old-token'))
  assert.match(refusals.splice(0).join(), /can’t be reached/)
  // Without a refresh token the launcher can't renew anything by itself, and the message has to
  // say that the player is needed.
  signedInBefore(alex, { refreshToken: null })
  assert.equal((await accounts.accessTokenFor()).token, 'an-old-token')
  assert.match(refusals.splice(0).join(), /without you/)
  // A refusal by a service is reported although the token has 11 hours left, unlike the lost
  // connection above.
  signedInBefore(alex, hours(11))
  alex.trouble = 'banned'
  assert.equal((await accounts.accessTokenFor()).token, 'an-old-token')
  ledger.revokeAll('refresh-token')
  assert.equal((await accounts.accessTokenFor()).token, 'an-old-token')
  // The last two refusals are still in the list. The dot doesn't match a line break, so the
  // pattern requires two messages in this order.
  assert.match(refusals.join('\n'), /banned.*\n.*sign in again/)
})

test('the page of a firewall is no refusal by a service', async () => {
  const address = 'https://api.minecraftservices.com/blocked'
  // The status alone proves nothing: the same page comes with 200 and with 401. The bodies aren't
  // the JSON that the service would send.
  for (const [status, body] of [
    [200, '<!doctype html><h1>Blocked</h1>'],
    [401, '<!doctype html><h1>Blocked</h1>'],
    [403, 'error code: 1020'],
    [451, 'Not in this school.'],
  ] as const) {
    world.route(address, { status, body })
    const error = await ask(address).catch(error => error)
    assert.match(error.message, /VPN/, `${status} ${body}`)
    // This matters most for the 401. If it counted as a refused token, a firewall could mark
    // accounts as needing a new sign-in.
    assert.equal(isTokenRefused(error), false)
  }
})

test('a launch hardly waits for the sign-in services if the network answers nothing', async () => {
  // Measures one launch in milliseconds. The record is renewed each time with an expired token, so
  // the launcher has a reason to ask the services.
  const waits = async () => {
    signedInBefore(alex)
    const started = performance.now()
    assert.equal((await accounts.accessTokenFor()).token, 'an-old-token')
    return performance.now() - started
  }
  // Open connections are dropped so that the next request needs a new one.
  dropConnections()
  line.isSilent = true
  // Before anybody has noticed. The first time, a picture from the test before may still have been arriving.
  await until(async () => (await waits()) < 15_000)
  // The check runs offline, so the launcher knows that the network is down. The connection then
  // returns but stays silent, and a launch has to give up sooner than before, within 10 seconds.
  await offline(async () => void (await network.check()))
  assert.ok((await waits()) < 10_000)
  line.isSilent = false
  dropConnections()
  // The launcher's idea of the network outlives this test, so it has to find the network again
  // before the next one.
  world.route(network.PROBE_URL, {})
  assert.equal((await network.check()).online, true)
})

test('simultaneous renewals become one, and none restores a removed account', async () => {
  const id = signedInBefore(alex)
  const [one, other] = await Promise.all([accounts.accessTokenFor(), accounts.accessTokenFor()])
  assert.equal(one.token, other.token)
  updateAccount({ id, tokenExpiresAt: 0 })
  const late = accounts.refresh(id)
  // The renewal is already running. Its result must be dropped, because storing it would bring
  // back the account the player has just removed.
  accounts.remove(id)
  await assert.rejects(late)
  assert.equal(accounts.get(id), null)
})

test('a late refusal signs nobody out who has signed in again meanwhile', async () => {
  const id = signedInBefore(alex)
  ledger.revokeAll('refresh-token')
  const token = 'https://login.microsoftonline.com/consumers/oauth2/v2.0/token'
  const asked = world.count(token)
  const late = accounts.refresh(id)
  // Looks once per turn of the event loop whether the request has arrived. A slower check could
  // miss the short time before the refusal is handled.
  while (world.count(token) === asked) await new Promise(setImmediate)
  // Replaces the record and its refresh token while the refusal of the old one is on its way. That
  // refusal says nothing about the new sign-in.
  signedInBefore(alex)
  await assert.rejects(late, /has signed in again meanwhile/)
  assert.equal(accounts.list().active?.needsSignIn, false)
})

test('signing out leaves no secret of the account on the disk, not even in a damaged copy', async () => {
  signedInBefore(alex)
  const kept = signedInBefore(sam)
  saveAll()
  const copy = `${paths.files.accounts}.corrupt-1`
  // Without its last five characters the copy is no longer valid JSON, so a single account can't
  // be taken out of it. The whole copy has to go, although sam is in it too.
  writeFileSync(copy, readFileSync(paths.files.accounts, 'utf8').slice(0, -5))
  accounts.remove(alex.id)
  saveAll()
  assert(!existsSync(copy))
  assert(!readFileSync(paths.files.accounts, 'utf8').includes(alex.id))
  assert(accounts.get(kept)?.refreshToken)
})

test('a game session is found in a longer text, and checked', async () => {
  // The services are 10 minutes behind, so the times in the tokens have to be judged by their
  // clock.
  ledger.clockAheadMs = -10 * 60_000
  const token = signIn.game.tokenFor(alex)
  // The ways in which a token may be copied: alone, from JSON, from a command line, from a header
  // and from code. Each also gets spaces and a line break around it.
  const forms = [
    token,
    `"accessToken": "${token}",`,
    `--accessToken ${token}`,
    `Bearer ${token}`,
    `'${token}';`,
  ]
  for (const form of forms) assert.equal((await accounts.signInWithSession(`  ${form}\n`)).name, alex.name)
  const account = accounts.active()
  assert.deepEqual([account?.source, account?.refreshToken], ['session', null])

  // Builds a text in three parts like a JWT, of which only the middle one carries the given
  // claims.
  const claims = (values: object) =>
    `e30.${Buffer.from(JSON.stringify(values)).toString('base64url')}.signature`
  // JWT times are whole seconds, here by the clock of the services. 7200 seconds before it is the
  // `2 hours ago` expected below.
  const seconds = Math.floor((Date.now() + ledger.clockAheadMs) / 1000)
  const refused: [string, RegExp][] = [
    ['', /Paste/],
    ['two words that are long enough', /spaces/],
    ['short', /too short/],
    ['a'.repeat(4097), /too long/],
    ['https://example.com/?token=abcdef', /characters/],
    [claims({ exp: seconds - 7200 }), /2 hours ago/],
    [claims({ exp: seconds - 3 * 86_400 }), /3 days ago/],
    [claims({ nbf: seconds + 3600 }), /isn’t valid yet/],
    ['a-token-that-nobody-has-given', /don’t accept this session/],
  ]
  for (const [text, words] of refused) await assert.rejects(accounts.signInWithSession(text), words)
  await offline(() => assert.rejects(accounts.signInWithSession(token), /can’t be reached/))

  // The session was checked a moment ago, so a launch must not ask for the profile again.
  const asked = world.count('https://api.minecraftservices.com/minecraft/profile')
  await accounts.accessTokenFor()
  assert.equal(world.count('https://api.minecraftservices.com/minecraft/profile'), asked)
  // After 31 minutes the session is due for another check. Offline this can't be done, and the
  // token is handed out unchecked.
  updateAccount({ id: alex.id, verifiedAt: Date.now() - 31 * 60_000 })
  await offline(async () => assert.equal((await accounts.accessTokenFor()).token, token))
  updateAccount({ id: alex.id, needsSignIn: true })
  await accounts.accessTokenFor()
  assert.equal(accounts.list().active?.needsSignIn, false, 'the services accept it again')
  ledger.revoke(token)
  // The successful check above has renewed this time. It is set back so that the launcher asks
  // again and learns of the revoked token.
  updateAccount({ id: alex.id, verifiedAt: Date.now() - 31 * 60_000 })
  await assert.rejects(accounts.accessTokenFor(), /game session of ExamplePlayer has expired/)
})

test('a deleted picture of a player is downloaded again', async () => {
  signedInBefore(alex)
  await accounts.refresh()
  // Returns the first value that isn't empty, because the picture may arrive after refresh() has
  // ended.
  const before = await until(() => accounts.active()?.avatar)
  rmSync(accounts.avatarPath(alex.id))
  await accounts.restoreAvatars()
  assert(existsSync(accounts.avatarPath(alex.id)))
  assert.notEqual(accounts.active()?.avatar, before, 'the pages must not keep the missing one')
})

test('a new skin shows immediately, and an unencrypted address is refused', async () => {
  signedInBefore(alex)
  await accounts.refresh()
  // The services have ended its token early.
  signedInBefore(sam, { tokenExpiresAt: Date.now() + 3_600_000, lastLogin: Date.now() })
  // The record claims an hour that the services don't grant. The launcher has to get over their
  // refusal by renewing the token, and for the account named here, not for the active one.
  assert.equal((await accounts.refreshSkin(sam.id)).name, sam.name, 'whoever is chosen')
  const worn = accounts.active()?.activeSkin?.url
  // Without an id the active account is meant, and without a URL the skin stays and only its
  // variant changes.
  assert.equal((await accounts.setSkin(undefined, { variant: 'slim' })).activeSkin?.variant, 'SLIM')
  assert.equal(accounts.active()?.activeSkin?.url, worn, 'only the arms have changed')
  // Kept for comparison: a new skin must also lead to a new picture of the face, which arrives
  // later.
  const face = await until(() => accounts.active()?.avatar)
  const changed = await accounts.setSkin(alex.id, { url: 'https://skins.example/winter' })
  assert.match(String(changed.activeSkin?.url), /winter$/)
  await until(() => accounts.active()?.avatar !== face)
  await assert.rejects(accounts.setSkin(alex.id, { url: 'http://skins.example/x' }), /https/)
  await assert.rejects(accounts.setSkin(alex.id, { url: 'https://skins.example/broken' }), /PNG/)
})

test("Microsoft's page shows whether it accepts a redirect address", () => {
  // An error code inside a script doesn't count, and neither do tags, entities or line breaks
  // within the sentence. The last page has more than 200,000 characters with tags that never
  // close, which would hold up a pattern that starts over at each of them.
  const cases: [string, string][] = [
    ['<h1>Sign in</h1><script>var e = "AADSTS50058"</script>', 'ok'],
    ['<p>We&nbsp;are unable to <b>complete</b> your\n request', 'error-page'],
    ["unable to complete your request: 'redirect_uri' is not valid", 'refused'],
    ['<script'.repeat(15_000) + '<'.repeat(100_000), 'ok'],
  ]
  for (const [page, verdict] of cases) assert.equal(judge(page), verdict)
  // Comparing only the beginning of the two addresses wouldn't do, since the second host begins
  // with the same letters.
  assert(leadsTo('http://localhost', 'http://localhost/?code=1'))
  assert(!leadsTo('http://localhost', 'http://localhost.example/?code=1'))
})

test('requests are signed as Xbox Live reads them', () => {
  // A key and the bytes that it signs, calculated by hand.
  const x = 'Mjg9G9qgpjGWCphCsltYbGmZtihLLeTU-lPxNf_9zR0'
  const y = 'jIlm30Jt9pd8hbc7k7sOYDil8lUM5ua29NelC0W4Hps'
  const d = 'eW1_Xx9qJ8fJp8j5N7z-rzCJt_KLhjZZaI9WT7l2VM4'
  const key = createPrivateKey({ key: { kty: 'EC', crv: 'P-256', x, y, d }, format: 'jwk' })
  // Windows counts steps of 100 ns from the year 1601. The 999 ms are dropped, which leaves
  // 1,767,225,600 seconds. With the 11,644,473,600 seconds between 1601 and 1970 that makes
  // 13,411,699,200, times ten million. The result is too large for an exact number, hence the
  // bigint.
  const timestamp = windowsTimestamp(1_767_225_600_999)
  assert.equal(timestamp, 134_116_992_000_000_000n)
  // The umlaut takes two bytes in UTF-8 and the emoji four, so signing characters instead of bytes
  // would show.
  const parts = { method: 'POST', path: '/authorize', body: '{"name":"Jürgen 🙂"}', timestamp }
  assert.equal(
    signedContent(parts).toString('hex'),
    '000000010001dc7ab19281000000504f5354002f617574686f72697a6500007b226e616d65223a224ac3bc7267656e20f09f9982227d00',
  )
  // An ECDSA signature differs each time, so only the fixed start and the length are compared. 4
  // bytes of version, 8 of time and 64 of signature are 76 bytes, or 104 characters in Base64: 16
  // fixed ones, 86 others and two equals signs.
  assert.match(signatureHeader(key, parts), /^AAAAAQHcerGSgQAA.{86}==$/)
})
