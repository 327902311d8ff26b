/**
 * The player's profile at the game services, and the last step of every sign-in with Microsoft: storing the
 * account.
 */
import { MS_OAUTH } from '../../../shared/constants.js'
import type {
  AccountPatch,
  AccountRecord,
  CapeEntry,
  PublicAccount,
  SkinEntry,
} from '../../../shared/records/accounts.js'
import { messageOf } from '../../util/errors.js'
import { CancelledError, downloadFile } from '../../util/http/index.js'
import { logger } from '../../util/logger.js'
import { isPlainObject } from '../../util/objects.js'
import { ask, type Reply, statusOf, textOrEmpty, withLimit } from './requests.js'
import type { XboxTokens } from './signed-requests.js'
import {
  avatarPath,
  avatarUrl,
  emit,
  get,
  publicAccount,
  saved,
  updateAccount,
  upsertAccount,
} from './store.js'
import { type IdTokenClaims, loginMinecraft } from './token-chain.js'
import { readTokenClaims } from './token-claims.js'

export interface GameProfile {
  id: string
  name: string
  skins: SkinEntry[]
  /** The skin that the player wears. */
  activeSkin: SkinEntry | null
  cape: CapeEntry | null
}

export interface CompletionOptions {
  /** Kept if Microsoft's reply has no new one. */
  refreshToken?: string | null
  signal?: AbortSignal
  /** Called right before the account is stored, because the player may have cancelled meanwhile. */
  isWanted(accountId: string): boolean
}

/** The state of the skin or cape that the player wears. */
const WORN = 'ACTIVE'
const PROFILE_MS = 15_000
const AVATAR_MS = 20_000
const DAY_S = 86_400
const HOUR_S = 3600

const log = logger.scope('accounts')

/** Stores the account from the tokens of Microsoft and Xbox Live, once every step has worked. */
export async function completeSignIn(
  tokens: Reply,
  xbox: XboxTokens,
  { refreshToken = null, signal, isWanted }: CompletionOptions,
): Promise<PublicAccount> {
  const login = await loginMinecraft(xbox, readIdTokenClaims(tokens), signal)
  const accessToken = textOrEmpty(login.access_token)
  const profile = await fetchProfile(accessToken, signal)
  if (!isWanted(profile.id)) throw new CancelledError('The sign-in was cancelled.')
  const now = Date.now()
  const record = upsertAccount({
    ...profileFields(profile),
    avatar: get(profile.id)?.avatar ?? null,
    accessToken,
    refreshToken: textOrEmpty(tokens.refresh_token) || refreshToken,
    tokenExpiresAt: now + secondsOf(login.expires_in, DAY_S) * 1000,
    msTokenExpiresAt: now + secondsOf(tokens.expires_in, HOUR_S) * 1000,
    xuid: xbox.xuid,
    uhs: xbox.uhs,
    lastLogin: now,
    source: 'microsoft',
  })
  await saved()
  emit({ type: 'accounts' })
  log.info(`Signed in: ${record.name} (${record.id})`)
  void updateAvatar(profile)
  return publicAccount(record)
}

export async function fetchProfile(accessToken: string, signal?: AbortSignal): Promise<GameProfile> {
  const options = { auth: accessToken, timeout: PROFILE_MS, retries: 1, ...(signal ? { signal } : {}) }
  const reply = await ask(MS_OAUTH.mcProfile, options).catch(error => {
    if (statusOf(error) !== 404) throw error
    throw new Error(
      'This account has no Minecraft profile. Buy Minecraft: Java Edition or choose your player name at minecraft.net, then sign in again.',
      { cause: error },
    )
  })
  const { id, name } = reply
  if (typeof id !== 'string' || typeof name !== 'string' || !/^[\da-f-]{32,36}$/i.test(id) || name === '') {
    throw new Error('Your Minecraft profile can’t be read at the moment. Try again in a few minutes.')
  }
  const skins = entriesOf(reply.skins).map(toSkin)
  const cape = entriesOf(reply.capes).find(({ state }) => state === WORN)
  return {
    id,
    name,
    skins,
    activeSkin: skins.find(({ state }) => state === WORN) ?? skins[0] ?? null,
    cape: cape
      ? { id: textOrEmpty(cape.id), url: securely(textOrEmpty(cape.url)), alias: textOrEmpty(cape.alias) }
      : null,
  }
}

/** The parts of the profile that every way of signing in stores. */
export function profileFields({
  id,
  name,
  skins,
  activeSkin,
  cape,
}: GameProfile): Pick<AccountRecord, 'id' | 'uuid' | 'name' | 'skins' | 'activeSkin' | 'cape'> &
  AccountPatch {
  return { id, uuid: id, name, skins, activeSkin, cape }
}

/** Shows the picture of the player's skin as soon as it is there. Nobody has to wait for it. Never rejects. */
export async function updateAvatar(profile: Pick<GameProfile, 'id' | 'activeSkin'>): Promise<void> {
  const avatar = await downloadAvatar(profile)
  if (avatar && updateAccount({ id: profile.id, avatar })) emit({ type: 'accounts' })
}

/**
 * Downloads the picture of the player's skin. Returns its address for the pages, or null if that fails: no
 * sign-in fails because of a picture.
 */
async function downloadAvatar({
  id,
  activeSkin,
}: Pick<GameProfile, 'id' | 'activeSkin'>): Promise<string | null> {
  if (!activeSkin?.url) return null
  try {
    await withLimit(AVATAR_MS, undefined, limited =>
      downloadFile(activeSkin.url, avatarPath(id), { retries: 2, isPatient: false, signal: limited }),
    )
    return avatarUrl(id)
  } catch (error) {
    log.warn(`The skin of ${id} could not be downloaded: ${messageOf(error)}`)
    return null
  }
}

/** The player's name and email address, if Microsoft's reply has them. */
export function readIdTokenClaims({ id_token: token }: Reply): IdTokenClaims | null {
  const claims = readTokenClaims(textOrEmpty(token)) ?? {}
  const email = claims.preferred_username ?? claims.email ?? claims.upn
  if (typeof email !== 'string' || email === '') return null
  return { email, name: typeof claims.name === 'string' ? claims.name : null }
}

function toSkin({ id, state, url, variant }: Reply): SkinEntry {
  return {
    id: textOrEmpty(id),
    state: textOrEmpty(state),
    url: securely(textOrEmpty(url)),
    variant: textOrEmpty(variant),
  }
}

/** The game services give `http` addresses, but serve the same pictures over `https`. */
function securely(url: string): string {
  return url.replace(/^http:/i, 'https:')
}

function entriesOf(list: unknown): Reply[] {
  return Array.isArray(list) ? list.filter(isPlainObject) : []
}

function secondsOf(value: unknown, otherwise: number): number {
  const seconds = Number(value)
  return seconds > 0 && Number.isFinite(seconds) ? seconds : otherwise
}
