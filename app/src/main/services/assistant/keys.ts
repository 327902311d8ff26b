/** The keys for the chat service. They leave this module only for that service. */
import { readFileSync } from 'node:fs'
import type { KeyHint } from '../../../shared/records/assistant.js'
import { messageOf } from '../../util/errors.js'
import { fieldsOf } from '../../util/json.js'
import { logger } from '../../util/logger.js'
import { isPlainObject } from '../../util/objects.js'
import { paths } from '../paths.js'
import { SecureStore } from '../secure-store/index.js'

interface KeyRecord {
  id: string
  key: string
}

const PLAYERS_KEY = 'player'
const MIN_LENGTH = 20
const KEY_FORM = /^sk-[\w-]{16,}$/
const COOL_DOWN_MS = 10 * 60_000

const log = logger.scope('ai')
let store: SecureStore<KeyRecord, object> | undefined
let pool: string[] | undefined
/** When each refused key may be tried again. */
const resting = new Map<string, number>()

export function init(): void {
  if (!store) {
    store = new SecureStore<KeyRecord, object>({
      file: paths.files.ai,
      defaults: { version: 1, records: [], meta: {} },
      secretPaths: ['key'],
      readRecord: value => {
        const { id, key } = fieldsOf(value) ?? {}
        return typeof id === 'string' && typeof key === 'string' ? { id, key } : undefined
      },
      isMeta: isPlainObject,
    })
    store.on('corrupt', (backup, error) =>
      log.warn('The key of the assistant could not be read', { reason: error.message, backup }),
    )
    store.load()
  }
  pool = undefined
  resting.clear()
}

/** Opens the player's own key. The system may ask them for a password. */
export async function unlock(): Promise<void> {
  await store?.unlock()
  pool = undefined
}

/** All keys, the player's own first. */
export function all(): readonly string[] {
  pool ??= [
    ...new Set([
      ...(store?.records ?? []).map(({ key }) => key),
      ...listed(process.env.PELTO_AI_KEYS),
      ...listed(keysFile()),
    ]),
  ].filter(key => key !== '')
  return pool
}

export function available(): string[] {
  const now = Date.now()
  return all().filter(key => (resting.get(key) ?? 0) <= now)
}

/** Stops using a key for a while: the service doesn't know it, or it has no credit or requests left. */
export function rest(key: string): void {
  resting.set(key, Date.now() + COOL_DOWN_MS)
}

export function set(text: string): void {
  const key = text.trim()
  if (key === '') throw new Error('Paste the key of your chat service first.')
  if (key.length < MIN_LENGTH)
    throw new Error('This is too short for a key. Copy all of it, then paste it again.')
  if (!store) throw new Error('The assistant is not ready yet.')
  store.records = [{ id: PLAYERS_KEY, key }]
  pool = undefined
  resting.clear()
}

export function clear(): void {
  if (!store) return
  store.records = []
  pool = undefined
}

/** The parts of the first key that may be shown. */
export function hint(): KeyHint | null {
  const [first] = all()
  if (!first) return null
  return { set: true, last4: first.slice(-4), length: first.length, looksValid: KEY_FORM.test(first) }
}

/** Replaces every key in a text, because services like to repeat what they were sent. */
export function masked(text: string): string {
  return all()
    .reduce((clean, key) => clean.replaceAll(key, '[key]'), text)
    .replace(/\bsk-[\w-]{8,}/g, '[key]')
}

function keysFile(): string | undefined {
  const file = process.env.PELTO_AI_KEYS_FILE
  if (!file) return undefined
  try {
    return readFileSync(file, 'utf8')
  } catch (error) {
    log.warn(`The file of keys can't be read: ${messageOf(error)}`)
    return undefined
  }
}

function listed(text: string | undefined): string[] {
  return (text ?? '').split(/[\s,]+/)
}
