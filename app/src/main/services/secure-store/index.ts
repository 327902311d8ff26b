/**
 * Stores records with secrets in a file in which every secret is sealed. The system's protected storage seals
 * them if there is one; otherwise, a key in a separate file is used.
 */
import { EventEmitter } from 'node:events'
import { basename } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { asError, codeOf, messageOf } from '../../util/errors.js'
import { isHeldBack, OWNER_ONLY, UnreachableFile } from '../../util/files.js'
import { numberOf } from '../../util/json.js'
import { logger } from '../../util/logger.js'
import { isHarmless, isPlainObject } from '../../util/objects.js'
import { atMost } from '../../util/timing.js'
import { StoreFile, saveOnExit } from '../store-file.js'
import { type Cipher, ciphers, keyFileCipher, MARKER, osCipher } from './ciphers.js'

export { type Cipher, MARKER } from './ciphers.js'

export interface SecureDocument<R, M> {
  version: number
  records: R[]
  /** Further data of the module that uses the store. */
  meta: M
}

export interface SecureStoreOptions<R, M> {
  file: string
  /** The document of a new file. The store never changes it. */
  defaults: SecureDocument<R, M>
  /** Dotted paths of the secret texts in each record. */
  secretPaths: readonly string[]
  /** Undefined if a stored record can't be used. Its secrets are still sealed at that moment. */
  readRecord: (value: unknown) => R | undefined
  isMeta: (value: unknown) => value is M
  cipher?: string
}

interface StoreEvents {
  /** The new path of the unreadable file, and what was wrong with it. */
  corrupt: [backup: string, error: Error]
  'write-error': [error: Error]
}

/**
 * How long a new secret waits for the system's storage, because the player may be typing a password. Then it
 * is sealed with the key file for now: what the player was told is saved has to be.
 */
const SEALING_PATIENCE_MS = 5000
/** Gives the player time to type the password of the system's storage. */
const OPENING_PATIENCE_MS = 30_000
/** Delay before looking for the system's storage, because a starting launcher has more important work. */
const REST_MS = 5000

const log = logger.scope('secure-store')

/**
 * Code that uses the store sees secrets as plain texts. Those sealed by the system's storage are empty until
 * `unlock`, which can take half a second or ask the player for a password.
 */
export class SecureStore<R extends { id: string }, M> extends EventEmitter<StoreEvents> {
  data: SecureDocument<R, M>
  readonly #file: StoreFile
  readonly #options: SecureStoreOptions<R, M>
  /** Secrets that haven't been opened yet, by record and path. They are written back unchanged. */
  #sealed = new Map<string, string>()
  #cipherId: string
  #dirty = false
  #changes = 0
  #scheduled: Promise<boolean> | undefined
  #writing = Promise.resolve(false)

  /** Adds a cipher for all stores, or replaces the one with that id. */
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

  /** The cipher for new secrets: the chosen one if it is available, otherwise the one with a key file. */
  get cipher(): Cipher {
    const chosen = ciphers.get(this.#cipherId)
    return chosen?.available() ? chosen : keyFileCipher
  }

  /** How often the records have changed. */
  get changes(): number {
    return this.#changes
  }

  /**
   * The records themselves, not copies. After changing one in place, call `save`. Assigning a new list saves
   * it.
   */
  get records(): R[] {
    return this.data.records
  }

  set records(records: R[]) {
    this.data.records = records
    this.save()
  }

  /**
   * A damaged file is moved aside and replaced by the defaults. Throws an error for the player if the file may be
   * whole, but can't be read now.
   */
  load(): this {
    saveOnExit(this)
    this.data = structuredClone(this.#options.defaults)
    this.#sealed.clear()
    try {
      this.#read(this.#file.read())
    } catch (error) {
      if (error instanceof UnreachableFile) throw error
      if (codeOf(error) !== 'ENOENT') this.emit('corrupt', this.#file.moveAside(), asError(error))
    }
    return this
  }

  /**
   * Opens the secrets that are still sealed. If that isn't possible now, they stay sealed and look empty. Set
   * `again` if the player has just asked for something that needs them, see `Cipher`.
   */
  async unlock({ again = false } = {}): Promise<void> {
    const ids = new Set([...this.#sealed.values()].map(sealed => cipherOf(sealed)))
    const answers = [...ids].map(id => ciphers.get(id)?.unlock?.({ again }))
    await atMost(OPENING_PATIENCE_MS, Promise.all(answers))
    this.#open()
  }

  /** Whether the record has this secret, opened or not. */
  holds(record: R, path: string): boolean {
    return textAt(record, path) !== '' || this.#sealed.has(keyOf(record, path))
  }

  /** Whether this secret can't be opened because the storage that sealed it is locked. */
  isLocked(record: R, path: string): boolean {
    const sealed = this.#sealed.get(keyOf(record, path))
    return sealed !== undefined && ciphers.get(cipherOf(sealed))?.available() === false
  }

  /** Saves soon, once for all changes made together. Resolves to whether that worked. */
  save(): Promise<boolean> {
    this.#dirty = true
    this.#changes += 1
    this.#scheduled ??= this.#saveSoon()
    return this.#scheduled
  }

  /** Resolves once all changes are written. */
  async saved(): Promise<void> {
    await this.#scheduled
    await this.#writing
  }

  /** Writes unsaved changes now. Returns true if they were written. After a failure, they stay unsaved. */
  flush(): boolean {
    if (!this.#dirty) return false
    const error = this.#file.write(() => this.#sealedDocument())
    this.#dirty = error !== undefined
    if (isHeldBack(error)) void this.#writeNext()
    else this.#finish(error)
    return !error
  }

  /** One write after the other. */
  #writeNext(): Promise<boolean> {
    this.#writing = this.#writing.then(() => this.#write())
    return this.#writing
  }

  async #write(): Promise<boolean> {
    if (!this.#dirty) return true
    const changes = this.#changes
    const error = await this.#file.writeInBackground(() => this.#sealedDocument())
    if (!error && changes === this.#changes) this.#dirty = false
    this.#finish(error)
    return !error
  }

  #finish(error: Error | undefined): void {
    if (error) this.emit('write-error', error)
    else if (this.cipher.id !== this.#cipherId) void this.#sealBetter()
  }

  /** Seals all secrets again with another cipher, immediately. */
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
    return this.#writeNext()
  }

  /** Secrets sealed with the key file are sealed again once the chosen cipher is available. */
  async #sealBetter(): Promise<void> {
    const chosen = ciphers.get(this.#cipherId)
    await chosen?.unlock?.()
    if (chosen?.available()) await this.save()
  }

  #read(content: unknown): void {
    if (!isPlainObject(content) || !isHarmless(content)) throw new Error('The file has no accounts or keys.')
    const { cipher = '', records = [], meta } = content
    if (!Array.isArray(records)) throw new Error('The file has no list of records.')
    // A copy, because the records change in place.
    const usable = structuredClone(records).flatMap(record => this.#options.readRecord(record) ?? [])
    this.data.records = usable
    if (this.#options.isMeta(meta)) this.data.meta = meta
    this.#file.understood(content, structuredClone(this.data), this.data.version)
    this.data.version = Math.max(this.data.version, numberOf(content.version) ?? 0)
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

  /** Opens every secret whose cipher is available now. */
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
        // The key may be whole. Without it, the player would be asked to sign in again for nothing.
        if (error instanceof UnreachableFile) throw error
        log.warn(`A secret in ${basename(this.#file.path)} can't be opened now and stays sealed`, {
          reason: messageOf(error),
        })
      }
    }
  }

  /** Finds every place that may have a secret. */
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
    // Forgets sealed texts that were replaced or whose record is gone. Otherwise, they could reappear in
    // place of a later empty secret.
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

/** The object that contains the last name of the path; undefined if the record has no such object. */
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

/** The text at this path, or an empty one. */
function textAt(record: object, path: string): string {
  const place = placeOf(record, path)
  const value = place?.parent[place.name]
  return typeof value === 'string' ? value : ''
}

/** Adds the cipher's id, which older files name only once. Sealed texts never contain a colon themselves. */
function withCipher(sealed: string, fileCipher: string): string {
  return sealed.includes(':') ? sealed : `${MARKER}${fileCipher}:${sealed.slice(MARKER.length)}`
}

function cipherOf(sealed: string): string {
  return sealed.slice(MARKER.length, sealed.indexOf(':'))
}
