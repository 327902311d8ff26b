import { existsSync, readFileSync, renameSync } from 'node:fs'
import { basename } from 'node:path'
import { asError } from '../util/errors.js'
import { onceReleased, writeWholeSync } from '../util/files.js'
import { Listeners } from '../util/listeners.js'
import { logger } from '../util/logger.js'

interface Store {
  /** Counts the changes. Left out where losing them costs nothing. */
  readonly changes?: number
  /** Writes everything that is still only in memory, without waiting for anything. */
  flush(): unknown
  /** Writes it, too, but may take its time to do it better. */
  saved?(): unknown
}

const log = logger.scope('store')
const unsaved = new Listeners<Error>('store')
const stores = new Set<Store>()
const setAside: string[] = []

/** Tells of each write that failed, whichever file it was for: the player can still make room for it. */
export const onUnsaved = unsaved.add

/** Where the files lie that could not be read since the start. */
export function unreadable(): readonly string[] {
  return setAside
}

/** Every store calls this when it loads its file: what it still holds back is written when the program ends. */
export function saveAtTheEnd(store: Store): void {
  stores.add(store)
}

/** Writes everything that is still only in memory. */
export function saveAll(): void {
  for (const store of stores) store.flush()
}

/**
 * For work whose result the player is told: call it before, and what it returns afterwards. That resolves once
 * everything that has changed in between is on the disk, or its failure reported to `onUnsaved`.
 */
export function watchChanges(): () => Promise<void> {
  const before = new Map([...stores].map(store => [store, store.changes]))
  return async () => {
    const changed = [...stores].filter(store => store.changes !== before.get(store))
    await Promise.all(changed.map(store => store.saved?.()))
  }
}

/** The JSON file behind a store. One that can't be read is moved aside, and never written over. */
export class StoreFile {
  readonly path: string
  readonly #mode: number | undefined
  /** An unreadable file still lies where the document belongs. */
  #inTheWay = false

  /** `mode` gives the permissions of the file. */
  constructor(path: string, mode?: number) {
    this.path = path
    this.#mode = mode
  }

  /** Throws when there is no file, or one without JSON in it. */
  read(): unknown {
    const text = onceReleased(() => readFileSync(this.path, 'utf8'))
    // Some editors put a byte-order mark in front, which the parser refuses.
    return JSON.parse(text.replace(/^\uFEFF/, ''))
  }

  /** Writes what `document` returns. Whatever fails in it is reported, and comes back. */
  write(document: () => object): Error | undefined {
    try {
      if (this.#inTheWay && existsSync(this.path)) renameSync(this.path, this.#backupPath())
      this.#inTheWay = false
      writeWholeSync(this.path, `${JSON.stringify(document(), null, 2)}\n`, this.#mode)
      return undefined
    } catch (cause) {
      const error = asError(cause)
      log.error(`${basename(this.path)} could not be written, the changes stay in memory`, {
        reason: error.message,
      })
      unsaved.emit(error)
      return error
    }
  }

  /** Returns the path that the unreadable file has from here on. */
  moveAside(): string {
    const backup = this.#backupPath()
    try {
      renameSync(this.path, backup)
      setAside.push(backup)
    } catch {
      // Tried again before the first write, which would otherwise replace the only copy.
      this.#inTheWay = true
      setAside.push(this.path)
    }
    return backup
  }

  #backupPath(): string {
    return `${this.path}.corrupt-${Date.now()}`
  }
}
