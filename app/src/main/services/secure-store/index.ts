/**
 * Records with secrets, in one file that gives none of them away: it holds every secret sealed. Where the
 * system protects secrets for its user it does the sealing, elsewhere a key in a file of its own.
 */
import { EventEmitter } from 'node:events'
import { basename } from 'node:path'
import { asError, codeOf, messageOf } from '../../util/errors.js'
import { OWNER_ONLY } from '../../util/files.js'
import { logger } from '../../util/logger.js'
import { isPlainObject } from '../../util/objects.js'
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

const log = logger.scope('secure-store')

/**
 * Secrets are plain texts to the owner. Those from the file are opened when they are first read, since the
 * system's storage can take half a second to answer, or ask the player for a password.
 */
export class SecureStore<R extends { id: string }, M> extends EventEmitter<StoreEvents> {
  data: SecureDocument<R, M>
  readonly #file: StoreFile
  readonly #options: SecureStoreOptions<R, M>
  /** Sealed texts that can't be opened today, by record and path. They go back into the file as they are. */
  #unopened = new Map<string, string>()
  #cipherId: string
  #dirty = false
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

  /** The cipher that seals: the chosen one where it works, else the one with a key file. */
  get cipher(): Cipher {
    const chosen = ciphers.get(this.#cipherId)
    return chosen?.available() ? chosen : keyFileCipher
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
    try {
      this.#read(this.#file.read())
    } catch (error) {
      if (codeOf(error) !== 'ENOENT') this.emit('corrupt', this.#file.moveAside(), asError(error))
    }
    return this
  }

  /** Writes soon, once for all changes of the moment. Tells whether the write succeeded. */
  save(): Promise<boolean> {
    this.#dirty = true
    this.#scheduled ??= new Promise(resolve => {
      setImmediate(() => {
        this.#scheduled = undefined
        resolve(this.flush())
      })
    })
    return this.#scheduled
  }

  /** Writes unsaved changes now. True when a write completed; after a failed one the changes still wait. */
  flush(): boolean {
    if (!this.#dirty) return false
    const error = this.#file.write(() => this.#sealedDocument())
    this.#dirty = error !== undefined
    if (error) this.emit('write-error', error)
    return !error
  }

  /** Seals everything anew with another cipher, at once. */
  setCipher(id: string): boolean {
    if (!ciphers.has(id)) throw new Error(`There is no cipher "${id}".`)
    this.#cipherId = id
    this.#dirty = true
    return this.flush()
  }

  #read(content: unknown): void {
    if (!isPlainObject(content)) throw new Error('The file holds no JSON object.')
    const { cipher = '', records = [], meta } = content
    if (!Array.isArray(records)) throw new Error('The file holds no list of records.')
    const usable = records.filter(this.#options.isRecord)
    if (usable.length < records.length) {
      log.warn(`${basename(this.#file.path)}: ${records.length - usable.length} records make no sense`)
    }
    for (const record of usable) {
      for (const path of this.#options.secretPaths) this.#openLater(record, path, String(cipher))
    }
    this.data.records = usable
    if (this.#options.isMeta(meta)) this.data.meta = meta
  }

  /** Puts a property in the sealed text's place that opens it when somebody reads it. */
  #openLater(record: R, path: string, fileCipher: string): void {
    const place = placeOf(record, path)
    const value = place?.parent[place.name]
    if (!place || typeof value !== 'string' || !value.startsWith(MARKER)) return
    const { parent, name } = place
    const settle = (secret: unknown) =>
      Object.defineProperty(parent, name, { value: secret, writable: true, enumerable: true })
    Object.defineProperty(parent, name, {
      configurable: true,
      enumerable: true,
      get: () => {
        const secret = this.#open(value.slice(MARKER.length), fileCipher, keyOf(record, path))
        settle(secret)
        return secret
      },
      set: settle,
    })
  }

  /** Empty when it can't be opened; the owner then treats it as missing. */
  #open(sealed: string, fileCipher: string, key: string): string {
    // No cipher's text holds a colon, so one in here follows the id of a cipher that isn't the file's.
    const [text = '', id = fileCipher] = sealed.split(':').reverse()
    try {
      const cipher = ciphers.get(id)
      if (!cipher) throw new Error(`There is no cipher "${id}".`)
      return cipher.decrypt(text)
    } catch (error) {
      log.warn(`A secret in ${basename(this.#file.path)} can't be opened now and stays sealed`, {
        reason: messageOf(error),
      })
      this.#unopened.set(key, `${MARKER}${id}:${text}`)
      return ''
    }
  }

  #sealedDocument(): object {
    const { cipher } = this
    const { version, records, meta } = this.data
    const kept = new Map<string, string>()
    const sealed = records.map(record => this.#seal(record, cipher, kept))
    // One that was replaced, or whose record has gone, must not come back for a later empty secret.
    this.#unopened = kept
    return { cipher: cipher.id, version, records: sealed, meta }
  }

  #seal(record: R, cipher: Cipher, kept: Map<string, string>): R {
    const copy = structuredClone(record)
    for (const path of this.#options.secretPaths) {
      const place = placeOf(copy, path)
      const secret = place?.parent[place.name]
      if (!place || typeof secret !== 'string') continue
      const key = keyOf(record, path)
      const unopened = secret === '' ? this.#unopened.get(key) : undefined
      if (unopened) kept.set(key, unopened)
      place.parent[place.name] = unopened ?? (secret && MARKER + cipher.encrypt(secret))
    }
    return copy
  }
}

/** True when the record has this secret. Doesn't open it. */
export function holdsSecret(record: object, path: string): boolean {
  const place = placeOf(record, path)
  const property = place && Object.getOwnPropertyDescriptor(place.parent, place.name)
  return property?.get !== undefined || (typeof property?.value === 'string' && property.value !== '')
}

/** The object that has the path's last name as a member; undefined when the record doesn't reach that far. */
function placeOf(
  record: object,
  path: string,
): { parent: Record<string, unknown>; name: string } | undefined {
  const names = path.split('.')
  const name = names.pop() ?? ''
  let parent: unknown = record
  for (const step of names) parent = isPlainObject(parent) ? parent[step] : undefined
  return isPlainObject(parent) ? { parent, name } : undefined
}

function keyOf({ id }: { id: string }, path: string): string {
  return `${id} ${path}`
}
