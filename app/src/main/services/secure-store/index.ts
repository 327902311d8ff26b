/**
 * Records with secrets, in one file that gives none of them away: it holds every secret sealed. Where the
 * system protects secrets for its user it does the sealing, elsewhere a key in a file of its own.
 */
import { EventEmitter } from 'node:events'
import { basename } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { asError, codeOf, messageOf } from '../../util/errors.js'
import { OWNER_ONLY } from '../../util/files.js'
import { logger } from '../../util/logger.js'
import { isHarmless, isPlainObject } from '../../util/objects.js'
import { atMost } from '../../util/timing.js'
import { StoreFile, saveAtTheEnd } from '../store-file.js'
import { type Cipher, ciphers, keyFileCipher, osCipher } from './ciphers.js'

export type { Cipher } from './ciphers.js'

export interface SecureDocument<R, M> {
  version: number
  records: R[]
  /** The owner's extra data. */
  meta: M
}

export interface SecureStoreOptions<R, M> {
  file: string
  /** The document of a new file. Never changed by the store. */
  defaults: SecureDocument<R, M>
  /** Dotted paths of the secret texts in each record. */
  secretPaths: readonly string[]
  /** Whether a record of the file can be used. Its secrets are still sealed texts at that moment. */
  isRecord: (value: unknown) => value is R
  isMeta: (value: unknown) => value is M
  cipher?: string
}

interface StoreEvents {
  /** Where the unreadable file went, and what was wrong with it. */
  corrupt: [backup: string, error: Error]
  'write-error': [error: Error]
}

/** Begins every sealed text. Files carry it, so it never changes. */
export const MARKER = 'sealed!'

/**
 * So long a new secret waits for the system's storage. After that it is sealed the weaker way first: the player
 * may be typing a password, and what they were told is saved must be.
 */
const SEALING_PATIENCE_MS = 5000
/** Time to type the password of the system's storage. */
const OPENING_PATIENCE_MS = 30_000
/** A launcher that has just started has better things to do than to look for the system's storage. */
const REST_MS = 5000

const log = logger.scope('secure-store')

/**
 * Secrets are plain texts to the owner. Those that the system's storage has sealed are empty until `unlock` has
 * opened them: it can take half a second to answer, or ask the player for a password.
 */
export class SecureStore<R extends { id: string }, M> extends EventEmitter<StoreEvents> {
  data: SecureDocument<R, M>
  readonly #file: StoreFile
  readonly #options: SecureStoreOptions<R, M>
  /** Texts that nobody has opened yet, by record and path. They go back into the file as they are. */
  #sealed = new Map<string, string>()
  #cipherId: string
  #dirty = false
  #changes = 0
  #scheduled: Promise<boolean> | undefined

  /** Makes a cipher known to all stores, in place of an earlier one of that id. */
  static register(id: string, cipher: Omit<Cipher, 'id'>): void {
    ciphers.set(id, { ...cipher, id })
  }

  /** Ids of the ciphers that work on this computer. */
  static available(): string[] {
    return [...ciphers.values()].filter(cipher => cipher.available()).map(({ id }) => id)
  }

  constructor(options: SecureStoreOptions<R, M>) {
    super()
    this.data = structuredClone(options.defaults)
    this.#file = new StoreFile(options.file, OWNER_ONLY)
    this.#options = options
    this.#cipherId = options.cipher ?? osCipher.id
  }

  /** The cipher that seals: the chosen one when it works, else the one with a key file. */
  get cipher(): Cipher {
    const chosen = ciphers.get(this.#cipherId)
    return chosen?.available() ? chosen : keyFileCipher
  }

  /** How often the records have changed. */
  get changes(): number {
    return this.#changes
  }

  /** The live list. Whoever changes a record in place calls `save`; a new list saves itself. */
  get records(): R[] {
    return this.data.records
  }

  set records(records: R[]) {
    this.data.records = records
    this.save()
  }

  /** Never throws: an unreadable file is moved aside and the defaults take its place. */
  load(): this {
    saveAtTheEnd(this)
    this.data = structuredClone(this.#options.defaults)
    this.#sealed.clear()
    try {
      this.#read(this.#file.read())
    } catch (error) {
      if (codeOf(error) !== 'ENOENT') this.emit('corrupt', this.#file.moveAside(), asError(error))
    }
    return this
  }

  /**
   * Opens the secrets that are still sealed. Those that can't be opened now stay sealed, and empty to the owner.
   * `again` is for what the player has just asked for: see `Cipher`.
   */
  async unlock({ again = false } = {}): Promise<void> {
    const ids = new Set([...this.#sealed.values()].map(sealed => cipherOf(sealed)))
    const answers = [...ids].map(id => ciphers.get(id)?.unlock?.({ again }))
    await atMost(OPENING_PATIENCE_MS, Promise.all(answers))
    this.#open()
  }

  /** True when the record has this secret, opened or not. */
  holds(record: R, path: string): boolean {
    return textAt(record, path) !== '' || this.#sealed.has(keyOf(record, path))
  }

  /** True when the storage that has sealed this secret isn't open. */
  isLocked(record: R, path: string): boolean {
    const sealed = this.#sealed.get(keyOf(record, path))
    return sealed !== undefined && ciphers.get(cipherOf(sealed))?.available() === false
  }

  /** Writes soon, once for all changes of the moment. Tells whether the write succeeded. */
  save(): Promise<boolean> {
    this.#dirty = true
    this.#changes += 1
    this.#scheduled ??= this.#saveSoon()
    return this.#scheduled
  }

  /** Resolves once nothing waits to be written any more. */
  async saved(): Promise<void> {
    await this.#scheduled
  }

  /** Writes unsaved changes now. True when a write completed; after a failed one the changes still wait. */
  flush(): boolean {
    if (!this.#dirty) return false
    const error = this.#file.write(() => this.#sealedDocument())
    this.#dirty = error !== undefined
    if (error) this.emit('write-error', error)
    else if (this.cipher.id !== this.#cipherId) void this.#sealBetter()
    return !error
  }

  /** Seals everything again with another cipher, immediately. */
  setCipher(id: string): boolean {
    if (!ciphers.has(id)) throw new Error(`There is no cipher "${id}".`)
    this.#cipherId = id
    this.#dirty = true
    return this.flush()
  }

  async #saveSoon(): Promise<boolean> {
    await setImmediate()
    await atMost(SEALING_PATIENCE_MS, ciphers.get(this.#cipherId)?.unlock?.())
    this.#scheduled = undefined
    return this.flush()
  }

  /** What was sealed the weaker way is sealed again as soon as the chosen cipher works. */
  async #sealBetter(): Promise<void> {
    const chosen = ciphers.get(this.#cipherId)
    await chosen?.unlock?.()
    if (chosen?.available()) await this.save()
  }

  #read(content: unknown): void {
    if (!isPlainObject(content) || !isHarmless(content))
      throw new Error('The file holds no accounts or keys.')
    const { cipher = '', records = [], meta } = content
    if (!Array.isArray(records)) throw new Error('The file holds no list of records.')
    const usable = records.filter(this.#options.isRecord)
    if (usable.length < records.length) {
      log.warn(`${basename(this.#file.path)}: ${records.length - usable.length} records make no sense`)
    }
    this.data.records = usable
    if (this.#options.isMeta(meta)) this.data.meta = meta
    let isWeak = false
    for (const [record, path, place] of this.#secrets(usable)) {
      const text = textAt(record, path)
      const sealed = text.startsWith(MARKER) ? withCipher(text, String(cipher)) : undefined
      if (text !== '' && (!sealed || cipherOf(sealed) !== this.#cipherId)) isWeak = true
      if (!sealed) continue
      this.#sealed.set(keyOf(record, path), sealed)
      place.parent[place.name] = ''
    }
    this.#open()
    if (isWeak) setTimeout(() => this.#sealBetter(), REST_MS).unref()
  }

  /** Opens what can be opened without waiting. */
  #open(): void {
    for (const [record, path, { parent, name }] of this.#secrets(this.records)) {
      const key = keyOf(record, path)
      const sealed = this.#sealed.get(key)
      if (sealed === undefined || parent[name] !== '') continue
      const cipher = ciphers.get(cipherOf(sealed))
      if (cipher?.available() === false) continue
      try {
        if (!cipher) throw new Error(`There is no cipher "${cipherOf(sealed)}".`)
        parent[name] = cipher.decrypt(sealed.slice(sealed.indexOf(':') + 1))
        this.#sealed.delete(key)
      } catch (error) {
        log.warn(`A secret in ${basename(this.#file.path)} can't be opened now and stays sealed`, {
          reason: messageOf(error),
        })
      }
    }
  }

  /** Every place that may hold a secret. */
  *#secrets(records: readonly R[]): Generator<[R, string, Place]> {
    for (const record of records) {
      for (const path of this.#options.secretPaths) {
        const place = placeOf(record, path)
        if (place) yield [record, path, place]
      }
    }
  }

  #sealedDocument(): object {
    const { cipher } = this
    const { version, records, meta } = this.data
    const kept = new Map<string, string>()
    const sealed = records.map(record => this.#seal(record, cipher, kept))
    // One that was replaced, or whose record has gone, must not come back for a later empty secret.
    this.#sealed = kept
    return { cipher: cipher.id, version, records: sealed, meta }
  }

  #seal(record: R, cipher: Cipher, kept: Map<string, string>): R {
    const copy = structuredClone(record)
    for (const path of this.#options.secretPaths) {
      const place = placeOf(copy, path)
      const secret = place?.parent[place.name]
      if (!place || typeof secret !== 'string') continue
      const key = keyOf(record, path)
      const unopened = secret === '' ? this.#sealed.get(key) : undefined
      if (unopened) kept.set(key, unopened)
      place.parent[place.name] = unopened ?? (secret && MARKER + cipher.encrypt(secret))
    }
    return copy
  }
}

interface Place {
  parent: Record<string, unknown>
  name: string
}

/** The object that has the path's last name as a member; undefined when the record doesn't reach that far. */
function placeOf(record: object, path: string): Place | undefined {
  const names = path.split('.')
  const name = names.pop() ?? ''
  let parent: unknown = record
  for (const step of names) parent = isPlainObject(parent) ? parent[step] : undefined
  return isPlainObject(parent) ? { parent, name } : undefined
}

function keyOf({ id }: { id: string }, path: string): string {
  return `${id} ${path}`
}

/** Empty for a secret that is there in no form. */
function textAt(record: object, path: string): string {
  const place = placeOf(record, path)
  const value = place?.parent[place.name]
  return typeof value === 'string' ? value : ''
}

/** A sealed text with the cipher's id in front. No cipher's text holds a colon, so the file may leave the id out. */
function withCipher(sealed: string, fileCipher: string): string {
  return sealed.includes(':') ? sealed : `${MARKER}${fileCipher}:${sealed.slice(MARKER.length)}`
}

function cipherOf(sealed: string): string {
  return sealed.slice(MARKER.length, sealed.indexOf(':'))
}
