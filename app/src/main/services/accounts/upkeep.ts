/** Keeps the stored accounts usable: renews their tokens, and updates names and skins. */
import { existsSync } from 'node:fs'
import { setTimeout as sleep } from 'node:timers/promises'
import { MS_OAUTH, msEndpoints } from '../../../shared/constants.js'
import { FAILURES } from '../../../shared/failures.js'
import type { AccountRecord, PublicAccount, SkinChange } from '../../../shared/records/accounts.js'
import { CodedError, codeOf, messageOf } from '../../util/errors.js'
import { HttpError, hasArrivedSince } from '../../util/http/index.js'
import { logger } from '../../util/logger.js'
import * as network from '../network.js'
import { requireMsClientId } from './client-id.js'
import { completeSignIn, fetchProfile, type GameProfile, updateAvatar } from './profile.js'
import {
  ask,
  isRefusal,
  isTokenRefused,
  oauthErrorCode,
  postForm,
  textOrEmpty,
  withLimit,
} from './requests.js'
import { checkFailure, endOldSessions, verifySession } from './session.js'
import {
  active,
  avatarPath,
  canRefresh,
  EXPIRY_MARGIN_MS,
  emit,
  endSignIn,
  endsWithin,
  get,
  isLocked,
  init as openStore,
  publicAccount,
  unlock,
  updateAccount,
} from './store.js'
import { acquireXboxTokens } from './token-chain.js'

/** Contains a token, so it never leaves the back end. */
export interface AccountToken {
  account: AccountRecord
  /** The token for the game. */
  token: string
}

const CHECK_EVERY_MS = 10 * 60_000
const LOOK_AHEAD_MS = 5 * 60_000
/** Short, because a player who has pressed Play may be waiting. */
const REFRESH_MS = 60_000
/**
 * How long a launch waits for the sign-in services if the computer seems to be offline, and how long if no server has
 * answered meanwhile.
 */
const OFFLINE_MS = 3000
const SILENT_MS = 10_000
const UPLOAD_MS = 20_000
/** A game that starts now shouldn't lose its token before the player goes to bed. */
const EVENING_MS = 12 * 3_600_000
/** How long a launch waits for a longer token if the old one would do. */
const LONGER_TOKEN_MS = 10_000
/** These waits may outlast what they wait for, and must not keep the process alive. */
const NO_REASON_TO_RUN = { ref: false }
/** With these codes Microsoft refuses to renew a sign-in for good. */
const REFUSED_FOR_GOOD = ['invalid_grant', 'interaction_required', 'consent_required']

const log = logger.scope('accounts')
/**
 * The running renewal of each account. Each one replaces the token, so two at the same time would break each
 * other.
 */
const refreshes = new Map<string, Promise<PublicAccount>>()
let timer: NodeJS.Timeout | undefined

export function init(): void {
  for (const account of openStore().records) {
    const isLost = !account.accessToken && !account.refreshToken && !isLocked(account)
    if (isLost) unreadable(account)
  }
  void restoreAvatars()
  void endOldSessions()
  timer ??= setInterval(() => {
    void refreshStale()
    void restoreAvatars()
    void endOldSessions()
  }, CHECK_EVERY_MS).unref()
}

export function stopUpkeep(): void {
  clearInterval(timer)
  timer = undefined
}

/**
 * The token for a launch, from the given account or the active one. It lasts for an evening if possible. Rejects
 * with the code `FAILURES.account` if the player has to sign in again. Accounts marked for a new sign-in are tried,
 * too: without a connection, single player still works with them.
 */
export function accessTokenFor(id?: string): Promise<AccountToken> {
  return tokenLasting(EVENING_MS, id)
}

async function tokenLasting(ms: number, id?: string): Promise<AccountToken> {
  await unlock({ again: true })
  let account = id ? get(id) : active()
  if (!account) {
    throw new CodedError(FAILURES.account, 'You’re not signed in. Sign in first, then press Play again.')
  }
  const started = performance.now()
  const { online } = network.status()
  const checked = bringUpToDate(account, ms)
  // Some networks answer nothing at all, not even that there is no connection.
  await Promise.race([checked, sleep(online ? SILENT_MS : OFFLINE_MS, undefined, NO_REASON_TO_RUN)])
  if (online && hasArrivedSince(started)) await checked
  account = get(account.id) ?? account
  const token = account.accessToken
  if (!token) throw unreadable(account)
  return { account, token }
}

/**
 * Checks the token of an account, or renews it if it doesn't last that long. Rejects only if the player has to sign
 * in again.
 */
async function bringUpToDate(account: AccountRecord, lasting: number): Promise<void> {
  if (account.source === 'session') {
    if (account.accessToken) await verifySession(account)
    return
  }
  const isUsable = !endsWithin(EXPIRY_MARGIN_MS, account)
  const hasRunOut = account.tokenExpiresAt !== null && !isUsable
  // Without a token for renewals, the attempt only tells the player why that isn't possible.
  const isDue = canRefresh(account) ? account.needsSignIn || endsWithin(lasting, account) : hasRunOut
  if (!isDue) return
  const renewed = refresh(account.id).then(
    () => undefined,
    error => {
      if (codeOf(error) === FAILURES.account && !isUsable) throw error
      // The internet may be down. Single player still works with the old token.
      const reason = messageOf(error)
      log.warn(`Playing with the old token: ${reason}`)
      const { id, name } = account
      // Offline, the player expects no server to let them in.
      const isNews = isRefusal(error) || (!isUsable && network.status().online)
      if (isNews) emit({ type: 'renewal-refused', id, name, error: reason })
    },
  )
  await (isUsable ? Promise.race([renewed, sleep(LONGER_TOKEN_MS, undefined, NO_REASON_TO_RUN)]) : renewed)
}

/** Gets new tokens for an account without asking the player. */
export function refresh(id?: string): Promise<PublicAccount> {
  const account = requireAccount(id)
  const running = refreshes.get(account.id)
  if (running) return running
  const started = renew(account.id).finally(() => refreshes.delete(account.id))
  refreshes.set(account.id, started)
  return started
}

/**
 * Renews all sign-ins that expire soon, one after the other, and returns how many there were. Never rejects.
 */
export async function refreshStale(): Promise<number> {
  const due = openStore().records.filter(record => canRefresh(record) && endsWithin(LOOK_AHEAD_MS, record))
  for (const { id, name } of due) {
    // The player may have removed it while another one was renewed.
    if (!get(id)) continue
    await refresh(id).catch(error => {
      const words = messageOf(error)
      log.warn(`The sign-in of ${name} could not be renewed: ${words}`)
      emit({ type: 'refresh-failed', id, error: words })
    })
  }
  return due.length
}

/** Changes the skin. Without an address, the current skin is sent again, which changes only the arms. */
export async function setSkin(id: string | undefined, change: SkinChange): Promise<PublicAccount> {
  const account = requireAccount(id)
  const url = textOrEmpty(change.url)
  const variant = textOrEmpty(change.variant).toLowerCase() === 'slim' ? 'slim' : 'classic'
  if (url && !/^https:\/\//i.test(url)) {
    throw new Error('The link to a skin has to begin with https://. Check it and try again.')
  }
  const address = url || account.activeSkin?.url
  if (!address) throw new Error('There’s no skin to change yet. Paste a link to one.')
  const { token } = await tokenLasting(EXPIRY_MARGIN_MS, account.id)
  await ask(MS_OAUTH.skinApi, {
    method: 'POST',
    auth: token,
    body: { variant, url: address },
    timeout: UPLOAD_MS,
    retries: 0,
  }).catch(error => {
    const refused = error instanceof HttpError && error.status === 400
    const words = refused
      ? 'The game services can’t use this picture. A skin is a PNG of 64 × 64 pixels.'
      : messageOf(error)
    throw new Error(words, { cause: error })
  })
  return refreshSkin(account.id).catch(error => {
    log.warn(`The new skin can't be shown yet: ${messageOf(error)}`)
    return publicAccount(get(account.id) ?? account)
  })
}

/** Loads name and skins again. */
export async function refreshSkin(id?: string): Promise<PublicAccount> {
  const account = requireAccount(id)
  const { token } = await tokenLasting(EXPIRY_MARGIN_MS, account.id)
  let profile: GameProfile
  try {
    profile = await fetchProfile(token)
  } catch (error) {
    // A renewal loads them, too, and shows whether only this token has expired.
    if (isTokenRefused(error) && canRefresh(account)) return refresh(account.id)
    throw checkFailure(account, error)
  }
  const { name, skins, activeSkin } = profile
  const record = updateAccount({ id: account.id, name, skins, activeSkin })
  if (!record) throw new Error(`${account.name} was signed out meanwhile.`)
  emit({ type: 'accounts' })
  void updateAvatar(profile)
  return publicAccount(record)
}

/**
 * Downloads missing pictures, for example after the player has cleared the cache, or if that failed before. Never
 * rejects.
 */
export async function restoreAvatars(): Promise<void> {
  for (const { uuid, avatar, activeSkin } of openStore().records) {
    if (!avatar || !existsSync(avatarPath(uuid))) await updateAvatar({ id: uuid, activeSkin })
  }
}

async function renew(id: string): Promise<PublicAccount> {
  await unlock()
  const account = requireAccount(id)
  const { name, refreshToken, source } = account
  if (!refreshToken) {
    if (!account.accessToken) throw unreadable(account)
    throw new Error(
      source === 'session'
        ? `${name} is signed in with a game session, which can’t be renewed. Paste a new one when it runs out.`
        : `${name} can’t be signed in again without you. Sign in once more.`,
    )
  }
  const clientId = requireMsClientId()
  const { token, scope } = msEndpoints(clientId)
  const form = { client_id: clientId, grant_type: 'refresh_token', refresh_token: refreshToken, scope }
  return withLimit(REFRESH_MS, undefined, async signal => {
    const reply = await postForm(token, form, { retries: 1, signal }).catch(error => {
      throw REFUSED_FOR_GOOD.includes(oauthErrorCode(error))
        ? endRenewals(account, refreshToken, error)
        : error
    })
    const accessToken = textOrEmpty(reply.access_token)
    if (!accessToken) throw new Error('Microsoft didn’t confirm the sign-in. Try again.')
    // Stored right away: the old one may be invalid from now on, even if a later step fails.
    const next = textOrEmpty(reply.refresh_token) || refreshToken
    updateAccount({ id, refreshToken: next })
    const xbox = await acquireXboxTokens(accessToken, signal)
    return completeSignIn(reply, xbox, {
      refreshToken: next,
      signal,
      isWanted: stored => get(stored) !== null,
    })
  })
}

/**
 * Called when Microsoft refuses a refresh token for good. Does nothing if the player has signed in again
 * meanwhile.
 */
function endRenewals(account: AccountRecord, refreshToken: string, cause: unknown): Error {
  const current = get(account.id)
  if (current?.refreshToken !== refreshToken) {
    return new Error(`${account.name} has signed in again meanwhile.`, { cause })
  }
  if (current.tokenExpiresAt !== null) return endSignIn(account, undefined, cause)
  // The account also has a pasted session, which still works.
  updateAccount({ id: account.id, refreshToken: null, source: 'session' })
  emit({ type: 'accounts' })
  return new Error(`Microsoft no longer renews the sign-in of ${account.name}.`, { cause })
}

/** The file may come from another computer, or the system's storage is locked. */
function unreadable(account: AccountRecord): Error {
  if (isLocked(account)) {
    const place = `The sign-in of ${account.name} is in your system’s password store, which didn’t open.`
    return new CodedError(FAILURES.account, `${place} Unlock it and try again, or sign in again.`)
  }
  return endSignIn(account, `The sign-in of ${account.name} can’t be read any more. Sign in again.`)
}

function requireAccount(id?: string): AccountRecord {
  const account = id ? get(id) : active()
  if (!account) throw new Error('This account is no longer in the launcher. Sign in again.')
  return account
}
