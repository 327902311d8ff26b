import { readdirSync, readFileSync, rmSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { APP } from '../../../shared/constants.js'
import { FAILURES } from '../../../shared/failures.js'
import type {
  AccountEvent,
  AccountKind,
  AccountList,
  AccountPatch,
  AccountRecord,
  PublicAccount,
} from '../../../shared/records/accounts.js'
import { CodedError, messageOf } from '../../util/errors.js'
import { memberOf, textOf } from '../../util/json.js'
import { Listeners } from '../../util/listeners.js'
import { logger } from '../../util/logger.js'
import { isPlainObject, keepMatchingTypes } from '../../util/objects.js'
import { paths } from '../paths.js'
import { SecureStore } from '../secure-store/index.js'
import { forgetPlayer } from './sign-in-window.js'

interface AccountsMeta {
  activeId: string | null
}

/** What a sign-in stores. It always has a `source`, because only Microsoft accounts can be refreshed. */
export type SignedInAccount = Omit<AccountRecord, 'addedAt' | 'source'> & { source: AccountKind }

type AccountsStore = SecureStore<AccountRecord, AccountsMeta>

/** A token that expires within this time counts as expired. */
export const EXPIRY_MARGIN_MS = 60_000
/** Inside the cache folder, which the pages read as `app://cache/`. */
const AVATAR_FOLDER = 'avatars'

const BLANK: AccountRecord = {
  id: '',
  uuid: '',
  name: 'Player',
  accessToken: '',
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
  addedAt: 0,
}

const log = logger.scope('accounts')
const listeners = new Listeners<AccountEvent>('accounts')
let store: AccountsStore | undefined

export const on = listeners.add
/** For the other modules in this folder. */
export const emit = listeners.emit

/** Opens the accounts. Their tokens stay sealed until `unlock`. */
export function init(): AccountsStore {
  if (store) return store
  const opened: AccountsStore = new SecureStore({
    file: paths.files.accounts,
    defaults: { version: 1, records: [], meta: { activeId: null } },
    secretPaths: ['accessToken', 'refreshToken'],
    readRecord: readAccount,
    isMeta,
  })
  opened.on('corrupt', (backup, error) =>
    log.warn('The accounts could not be read. Everybody has to sign in again.', {
      reason: error.message,
      backup,
    }),
  )
  store = opened.load()
  return store
}

/** Opens the tokens. The system may ask the player for a password, see `SecureStore.unlock`. */
export function unlock(options?: { again: boolean }): Promise<void> {
  return opened().unlock(options)
}

/** Resolves once every change is on the disk. */
export function saved(): Promise<void> {
  return opened().saved()
}

export function get(id: string): AccountRecord | null {
  return opened().records.find(record => record.id === id) ?? null
}

/** The account that plays: the chosen one, or else the first. */
export function active(): AccountRecord | null {
  const { records, data } = opened()
  return records.find(({ id }) => id === data.meta.activeId) ?? records[0] ?? null
}

export function list(): AccountList {
  const { records, data } = opened()
  const { activeId } = data.meta
  const accounts = records.map(publicAccount)
  return { accounts, activeId, active: accounts.find(({ id }) => id === activeId) ?? null }
}

export function setActive(id: string): AccountList {
  requireAccount(id)
  choose(id)
  const accounts = changed()
  emit({ type: 'login', id })
  return accounts
}

/**
 * Call it after each sign-in. Selects the account if the selected one can't play because its own sign-in has
 * expired.
 */
export function noteSignIn(id: string): void {
  const current = active()
  if (current?.needsSignIn) setActive(id)
  else if (current?.id === id) emit({ type: 'login', id })
}

/** Removes an account. None of its secrets stay on the disk, and nobody stays signed in at Microsoft. */
export function remove(id: string): AccountList {
  requireAccount(id)
  const { records, data } = opened()
  const left = records.filter(record => record.id !== id)
  if (data.meta.activeId === id) choose(left[0]?.id ?? null)
  data.records = left
  forgetCopies(id)
  forgetPlayer()
  return changed()
}

/**
 * Stores the account of a completed sign-in and replaces an earlier one of the same player. The first account
 * becomes the active one. The caller emits the event when everything is done.
 */
export function upsertAccount(account: SignedInAccount): AccountRecord {
  const { records, data } = opened()
  const stored = get(account.id)
  const record = { ...stored, ...account, addedAt: stored?.addedAt ?? Date.now(), needsSignIn: false }
  if (!data.meta.activeId) choose(record.id)
  opened().records = stored ? records.map(old => (old === stored ? record : old)) : [...records, record]
  return record
}

/**
 * Changes some values of an account. Returns null if it was removed meanwhile, because it must not come back.
 */
export function updateAccount(patch: AccountPatch): AccountRecord | null {
  const stored = get(patch.id)
  if (!stored) return null
  const record = { ...stored, ...patch }
  opened().records = opened().records.map(old => (old === stored ? record : old))
  return record
}

/**
 * Marks an account as signed out, so that the pages offer to sign in again. Returns the error for the player.
 */
export function endSignIn({ id, name }: AccountRecord, words?: string, cause?: unknown): CodedError {
  if (!get(id)?.needsSignIn && updateAccount({ id, needsSignIn: true })) {
    log.info(`${name} (${id}) has to sign in again`)
    emit({ type: 'accounts' })
  }
  return new CodedError(FAILURES.account, words ?? `${name} needs to sign in again.`, { cause })
}

/** The parts of an account that the pages may see. */
export function publicAccount(record: AccountRecord): PublicAccount {
  const source = record.source === 'session' ? 'session' : 'microsoft'
  const { id, name, uuid, addedAt, lastLogin, tokenExpiresAt } = record
  const endsSoon = endsWithin(EXPIRY_MARGIN_MS, record)
  return {
    id,
    name,
    uuid,
    type: 'microsoft',
    source,
    addedAt,
    lastLogin,
    skins: record.skins ?? [],
    activeSkin: record.activeSkin ?? null,
    cape: record.cape ?? null,
    avatar: record.avatar ?? null,
    expiresAt: tokenExpiresAt ?? null,
    needsRefresh: source === 'microsoft' && endsSoon && canRefresh(record),
    needsSignIn: record.needsSignIn === true,
  }
}

/** Whether there is a refresh token, even if it is still sealed. */
export function canRefresh(record: AccountRecord): boolean {
  return opened().holds(record, 'refreshToken')
}

/** Whether the token can't be read because the system's storage is locked. */
export function isLocked(record: AccountRecord): boolean {
  return opened().isLocked(record, 'accessToken')
}

/** The file with the picture of a player's skin. */
export function avatarPath(uuid: string): string {
  return join(paths.cache, AVATAR_FOLDER, `${uuid}.png`)
}

/**
 * The picture's address for the pages. It differs each time, because they would keep showing the old picture.
 */
export function avatarUrl(uuid: string): string {
  return `${APP.protocol}://cache/${AVATAR_FOLDER}/${basename(avatarPath(uuid))}?at=${Date.now()}`
}

/** Whether the token expires within this time, or its expiry isn't known. */
export function endsWithin(
  ms: number,
  { tokenExpiresAt, lastLogin }: Pick<AccountRecord, 'tokenExpiresAt' | 'lastLogin'>,
): boolean {
  const now = Date.now()
  // If the clock was set back after the sign-in, the stored expiry means nothing.
  return (tokenExpiresAt ?? 0) - now < ms || lastLogin > now + EXPIRY_MARGIN_MS
}

function opened(): AccountsStore {
  if (!store) throw new Error('The accounts are not open yet.')
  return store
}

function choose(activeId: string | null): void {
  const { data } = opened()
  data.meta = { ...data.meta, activeId }
}

function requireAccount(id: string): void {
  if (!get(id)) throw new Error('This account is no longer in the launcher.')
}

function changed(): AccountList {
  opened().save()
  listeners.emit({ type: 'accounts' })
  return list()
}

/** Also deletes the copies of the file that stores make for safety: they contain sealed tokens. */
function forgetCopies(id: string): void {
  const folder = dirname(paths.files.accounts)
  for (const name of readdirSync(folder)) {
    if (!name.startsWith(`${basename(paths.files.accounts)}.`)) continue
    const copy = join(folder, name)
    try {
      if (readFileSync(copy, 'utf8').includes(id)) rmSync(copy)
    } catch (error) {
      log.warn(`An old copy of the accounts stays: ${messageOf(error)}`)
    }
  }
}

/** Replaces values that can't be used. The next renewal brings most of them back. */
function readAccount(value: unknown): AccountRecord | undefined {
  const id = textOf(memberOf(value, 'id'))
  if (!id || !isPlainObject(value)) return undefined
  return { ...BLANK, uuid: id, ...keepMatchingTypes(BLANK, value), id }
}

function isMeta(value: unknown): value is AccountsMeta {
  return isPlainObject(value) && (value.activeId === null || typeof value.activeId === 'string')
}
