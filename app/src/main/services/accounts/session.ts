/** Signing in with a token of the game services that the player has from elsewhere. */

import { MS_OAUTH } from '../../../shared/constants.js'
import type { AccountRecord, PublicAccount } from '../../../shared/records/accounts.js'
import { SESSION_CHARACTERS, SESSION_TOO_LONG } from '../../../shared/session-text.js'
import { amount } from '../../util/amount.js'
import { messageOf } from '../../util/errors.js'
import { logger } from '../../util/logger.js'
import { ask, isTokenRefused, statusOf } from './ask.js'
import * as clock from './clock.js'
import { downloadAvatar, fetchProfile, profileFields } from './profile.js'
import {
  canRefresh,
  emit,
  endSignIn,
  get,
  init as openStore,
  playInstead,
  publicAccount,
  saved,
  updateAccount,
  upsertAccount,
} from './store.js'
import { readTokenClaims } from './token-claims.js'

const MIN_CHARACTERS = 20
const MINUTE_MS = 60_000
/** How far the clocks of the services and the player's may be apart. */
const PAST_TOLERANCE_MS = MINUTE_MS
const FUTURE_TOLERANCE_MS = 5 * MINUTE_MS
const VERIFY_EVERY_MS = 30 * MINUTE_MS
const BUSY = 'The game services are very busy. Wait a few minutes, then try again.'

const log = logger.scope('accounts')

export async function signInWithSession(text: string): Promise<PublicAccount> {
  const token = readToken(text)
  // With a wrong clock a good token looks as if it had run out.
  if (timeProblem(token)) await learnTime()
  const problem = timeProblem(token)
  if (problem) throw new Error(problem)
  const profile = await fetchProfile(token).catch(error => {
    throw new Error(describeSessionError(error), { cause: error })
  })
  const avatar = await downloadAvatar(profile)
  const stored = get(profile.id)
  // Microsoft's own token outlives the pasted one, unless it is the one that has ended.
  const lasting = stored && !stored.needsSignIn && canRefresh(stored) ? stored : undefined
  const now = Date.now()
  const record = upsertAccount({
    ...profileFields(profile),
    avatar,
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
  playInstead(record.id)
  log.info(`Signed in with a session: ${record.name} (${record.id})`)
  return publicAccount(record)
}

/** The bare token in what was pasted. Throws with what is wrong with it. */
export function readSessionId(text: string): string {
  const token = readToken(text)
  const problem = timeProblem(token)
  if (problem) throw new Error(problem)
  return token
}

/** Asks the game services now and then whether they still accept a pasted token. Rejects when they don't. */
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
    // A lost connection says nothing about the session, and single player works without one.
    log.warn(`Playing with an unchecked session: ${problem.message}`)
  }
}

/** What the player reads when a stored account's token didn't work. Refused, it ends the sign-in. */
export function checkFailure(account: AccountRecord, error: unknown): Error {
  const words = describeVerifyError(account, error)
  return isTokenRefused(error) ? endSignIn(account, words, error) : new Error(words, { cause: error })
}

/** Notices pasted sessions whose time is over. Never rejects. */
export async function endOldSessions(): Promise<void> {
  const ended = () => openStore().records.filter(record => !record.needsSignIn && hasRunOut(record))
  if (ended().length === 0) return
  await learnTime()
  // A wrong clock at home must not end anything.
  if (clock.isKnown()) for (const record of ended()) endSignIn(record)
}

function readToken(text: string): string {
  const token = normaliseSessionText(text)
  if (token === '') throw new Error('Paste a game session first.')
  if (/\s/.test(token)) {
    throw new Error('A game session has no spaces or line breaks. Copy only the session itself.')
  }
  if (token.length < MIN_CHARACTERS) throw new Error('This is too short for a game session. Copy all of it.')
  if (token.length > SESSION_CHARACTERS) throw new Error(SESSION_TOO_LONG)
  if (!/^[\w.~+/=-]+$/.test(token)) {
    throw new Error('This holds characters that a game session doesn’t have. Copy only the session itself.')
  }
  return token
}

/** Takes off what surrounds a token where players find it: a label, an option, quotes, a comma. */
function normaliseSessionText(pasted: string): string {
  let text = pasted.trim()
  // One may be inside the other.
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

/** Every answer of the game services tells the time, a refusal too. */
async function learnTime(): Promise<void> {
  if (!clock.isKnown()) await ask(MS_OAUTH.mcProfile, { retries: 0 }).catch(() => {})
}

/** Undefined when the token says nothing against being used now. */
function timeProblem(token: string): string | undefined {
  const { exp, nbf } = readTokenClaims(token) ?? {}
  const now = clock.now()
  const past = now - timeOf(exp)
  if (past > PAST_TOLERANCE_MS) {
    return `This game session ran out ${formatTokenAge(past)} ago. Get a new one and paste that.`
  }
  if (timeOf(nbf) - now > FUTURE_TOLERANCE_MS) {
    return 'This game session isn’t valid yet. Check your computer’s date and time.'
  }
  return undefined
}

/** ms since the epoch; not a number when the claim gives no time. */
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
    return 'The game services don’t accept this session. It may have run out: get a new one and paste that.'
  }
  return statusOf(error) === 429 ? BUSY : messageOf(error)
}

function describeVerifyError({ name, source }: AccountRecord, error: unknown): string {
  if (isTokenRefused(error)) {
    return source === 'session'
      ? `The game session of ${name} has run out. Paste a new one to keep playing.`
      : `The game services no longer accept the sign-in of ${name}. Sign in again.`
  }
  return statusOf(error) === 429 ? BUSY : `${name} can’t be checked at the moment. ${messageOf(error)}`
}
