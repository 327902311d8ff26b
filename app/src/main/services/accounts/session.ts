/** Signing in by pasting a token of the game services. */

import { MS_OAUTH } from '../../../shared/constants.js'
import type { AccountRecord, PublicAccount } from '../../../shared/records/accounts.js'
import { SESSION_CHARACTERS, SESSION_TOO_LONG } from '../../../shared/session-text.js'
import { amount } from '../../util/amount.js'
import { messageOf } from '../../util/errors.js'
import { logger } from '../../util/logger.js'
import * as clock from './clock.js'
import { fetchProfile, profileFields, updateAvatar } from './profile.js'
import { ask, isTokenRefused, statusOf } from './requests.js'
import {
  canRefresh,
  emit,
  endSignIn,
  get,
  noteSignIn,
  init as openStore,
  publicAccount,
  saved,
  updateAccount,
  upsertAccount,
} from './store.js'
import { readTokenClaims } from './token-claims.js'

const MIN_CHARACTERS = 20
const MINUTE_MS = 60_000
/** How much the clocks of the services and of this computer may differ. */
const PAST_TOLERANCE_MS = MINUTE_MS
const FUTURE_TOLERANCE_MS = 5 * MINUTE_MS
const VERIFY_EVERY_MS = 30 * MINUTE_MS
const BUSY = 'The game services are very busy. Wait a few minutes, then try again.'

const log = logger.scope('accounts')

export async function signInWithSession(text: string): Promise<PublicAccount> {
  const token = readToken(text)
  // If this computer's clock is wrong, a good token may look expired.
  if (timeProblem(token)) await learnTime()
  const problem = timeProblem(token)
  if (problem) throw new Error(problem)
  const profile = await fetchProfile(token).catch(error => {
    throw new Error(describeSessionError(error), { cause: error })
  })
  const stored = get(profile.id)
  // Microsoft's own token lasts longer than the pasted one, so it is kept unless it has expired.
  const lasting = stored && !stored.needsSignIn && canRefresh(stored) ? stored : undefined
  const now = Date.now()
  const record = upsertAccount({
    ...profileFields(profile),
    avatar: stored?.avatar ?? null,
    accessToken: token,
    refreshToken: lasting?.refreshToken ?? null,
    verifiedAt: now,
    sessionEndsAt: timeOf(readTokenClaims(token)?.exp) || null,
    source: lasting ? (lasting.source ?? 'microsoft') : 'session',
    tokenExpiresAt: null,
    msTokenExpiresAt: null,
    xuid: stored?.xuid ?? null,
    uhs: stored?.uhs ?? null,
    lastLogin: now,
  })
  await saved()
  emit({ type: 'accounts' })
  noteSignIn(record.id)
  log.info(`Signed in with a session: ${record.name} (${record.id})`)
  void updateAvatar(profile)
  return publicAccount(record)
}

/**
 * Finds the token in a pasted text. Throws an error for the player if there is none, or if it can't be used
 * now.
 */
export function readSessionId(text: string): string {
  const token = readToken(text)
  const problem = timeProblem(token)
  if (problem) throw new Error(problem)
  return token
}

/** Checks from time to time whether the game services still accept a pasted token. Rejects if they don't. */
export async function verifySession(account: AccountRecord): Promise<void> {
  const age = Date.now() - (account.verifiedAt ?? 0)
  if (age >= 0 && age < VERIFY_EVERY_MS && !account.needsSignIn && !hasRunOut(account)) return
  try {
    const { name } = await fetchProfile(account.accessToken)
    const change = { id: account.id, name, verifiedAt: Date.now(), needsSignIn: false }
    if (updateAccount(change)) emit({ type: 'accounts' })
  } catch (error) {
    const problem = checkFailure(account, error)
    if (isTokenRefused(error)) throw problem
    // A lost connection doesn't mean that the session has expired, and single player works without one.
    log.warn(`Playing with an unchecked session: ${problem.message}`)
  }
}

/**
 * The error for the player if a stored token didn't work. If the services refused the token, the account is
 * marked for a new sign-in.
 */
export function checkFailure(account: AccountRecord, error: unknown): Error {
  const words = describeVerifyError(account, error)
  return isTokenRefused(error) ? endSignIn(account, words, error) : new Error(words, { cause: error })
}

/** Marks accounts whose pasted session has expired. Never rejects. */
export async function endOldSessions(): Promise<void> {
  const ended = () => openStore().records.filter(record => !record.needsSignIn && hasRunOut(record))
  if (ended().length === 0) return
  await learnTime()
  // This computer's clock may be wrong, so only the services' time counts.
  if (clock.isKnown()) for (const record of ended()) endSignIn(record)
}

function readToken(text: string): string {
  const token = normaliseSessionText(text)
  if (token === '') throw new Error('Paste a game session first.')
  if (/\s/.test(token)) {
    throw new Error('A game session can’t have spaces or line breaks. Copy only the session itself.')
  }
  if (token.length < MIN_CHARACTERS) throw new Error('This is too short for a game session. Copy all of it.')
  if (token.length > SESSION_CHARACTERS) throw new Error(SESSION_TOO_LONG)
  if (!/^[\w.~+/=-]+$/.test(token)) {
    throw new Error('This has characters that can’t be in a game session. Copy only the session itself.')
  }
  return token
}

/** Removes what may surround a pasted token: a label, an option, quotes, a comma. */
function normaliseSessionText(pasted: string): string {
  let text = pasted.trim()
  // Quotes may be inside a label, or the other way round.
  for (let pass = 0; pass < 2; pass += 1) {
    text = text
      .replace(/^["']?access[_-]?token["']?\s*[:=]\s*/i, '')
      .replace(/^--?access[_-]?token[=\s:]+/i, '')
      .replace(/^bearer\s+/i, '')
      .trim()
    const quoted = /^(["'])([\s\S]*)\1$/.exec(text)
    text = (quoted?.[2] ?? text.replace(/[,;]$/, '')).trim()
  }
  return text
}

function hasRunOut({ source, sessionEndsAt }: AccountRecord): boolean {
  return source === 'session' && clock.now() - (sessionEndsAt ?? Number.NaN) > PAST_TOLERANCE_MS
}

/** Every reply of the game services tells the time, even a refusal. */
async function learnTime(): Promise<void> {
  if (!clock.isKnown()) await ask(MS_OAUTH.mcProfile, { retries: 0 }).catch(() => {})
}

/** Why the token can't be used now; undefined if its times allow it. */
function timeProblem(token: string): string | undefined {
  const { exp, nbf } = readTokenClaims(token) ?? {}
  const now = clock.now()
  const past = now - timeOf(exp)
  if (past > PAST_TOLERANCE_MS) {
    return `This game session expired ${formatTokenAge(past)} ago. Get a new one and paste that.`
  }
  if (timeOf(nbf) - now > FUTURE_TOLERANCE_MS) {
    return 'This game session isn’t valid yet. Check your computer’s date and time.'
  }
  return undefined
}

/** Milliseconds since the epoch; `NaN` if the claim holds no time. */
function timeOf(claim: unknown): number {
  const seconds = typeof claim === 'string' || typeof claim === 'number' ? Number(claim) : Number.NaN
  return seconds > 0 && Number.isFinite(seconds) ? seconds * 1000 : Number.NaN
}

function formatTokenAge(ms: number): string {
  const minutes = Math.round(ms / MINUTE_MS)
  const hours = Math.round(minutes / 60)
  if (minutes < 60) return amount(Math.max(1, minutes), 'minute')
  return hours < 36 ? amount(hours, 'hour') : amount(Math.round(hours / 24), 'day')
}

function describeSessionError(error: unknown): string {
  if (isTokenRefused(error)) {
    return 'The game services don’t accept this session. It may have expired: get a new one and paste that.'
  }
  return statusOf(error) === 429 ? BUSY : messageOf(error)
}

function describeVerifyError({ name, source }: AccountRecord, error: unknown): string {
  if (isTokenRefused(error)) {
    return source === 'session'
      ? `The game session of ${name} has expired. Paste a new one to keep playing.`
      : `The game services no longer accept the sign-in of ${name}. Sign in again.`
  }
  return statusOf(error) === 429 ? BUSY : `${name} can’t be checked at the moment. ${messageOf(error)}`
}
