import { existsSync, readFileSync, renameSync } from 'node:fs'
import { basename } from 'node:path'
import { asError } from '../util/errors.js'
import { onceReleased, writeWholeFlushed, writeWholeSync } from '../util/files.js'
import { Listeners } from '../util/listeners.js'
import { logger } from '../util/logger.js'

interface Store {
  /** The number of changes so far. Missing if losing them does no harm. */
  readonly changes?: number
  /** Writes everything that is still only in memory, synchronously. */
  flush(): unknown
  /** Like `flush`, but blocks nothing. Resolves once everything is written, or has failed. */
  saved?(): unknown
}

/** How often a failed write is repeated, until there is room on the disk or another program lets go of the file. */
const TRY_AGAIN_MS = 15_000

const log = logger.scope('store')
const unsaved = new Listeners<Error>('store')
const stores = new Set<Store>()
const setAside: string[] = []
let secondTry: NodeJS.Timeout | undefined
/** Whether a failed write is being repeated. The player knows of it already. */
let isSecondTry = false

/** Subscribes to every failed write, so that the player can still make room on the disk. */
export const onUnsaved = unsaved.add

/** Where the files are that couldn't be read since the start. */
export function unreadable(): readonly string[] {
  return setAside
}

/**
 * Registers a store, so that its unsaved changes are written on exit. Every store calls it when it loads its
 * file.
 */
export function saveOnExit(store: Store): void {
  stores.add(store)
}

/** Writes everything that is still only in memory. */
export function saveAll(): void {
  for (const store of stores) store.flush()
}

function tryAgainLater(): void {
  clearTimeout(secondTry)
  secondTry = setTimeout(() => {
    isSecondTry = true
    saveAll()
    isSecondTry = false
  }, TRY_AGAIN_MS).unref()
}

/**
 * Makes sure that a reply is only sent once its changes are saved. Call it before the work, and the function
 * it returns afterwards: that resolves once everything that was changed in between is on the disk, or its
 * failure was reported to `onUnsaved`.
 */
export function watchChanges(): () => Promise<void> {
  const before = new Map([...stores].map(store => [store, store.changes]))
  return async () => {
    const changed = [...stores].filter(store => store.changes !== before.get(store))
    await Promise.all(changed.map(store => store.saved?.()))
  }
}

/** The JSON file behind a store. An unreadable file is moved aside, never overwritten. */
export class StoreFile {
  readonly path: string
  readonly #mode: number | undefined
  /** Whether an unreadable file is still where the document belongs. */
  #inTheWay = false
  /** Number of successful calls of `write`. */
  #writes = 0

  /** `mode` sets the permissions of the file. */
  constructor(path: string, mode?: number) {
    this.path = path
    this.#mode = mode
  }

  /** Throws if there is no file, or if it isn't JSON. */
  read(): unknown {
    const text = onceReleased(() => readFileSync(this.path, 'utf8'))
    // Some editors begin files with a byte-order mark, which the parser refuses.
    return JSON.parse(text.replace(/^\uFEFF/, ''))
  }

  /** Writes what `document` returns. Any failure is logged, reported and returned. */
  write(document: () => object): Error | undefined {
    try {
      this.#makeWay()
      writeWholeSync(this.path, asText(document()), this.#mode)
      this.#writes += 1
      return undefined
    } catch (cause) {
      return reportFailure(this.path, cause)
    }
  }

  /**
   * Like `write`, but blocks nothing: while a game is being installed, the disk can take long to confirm. Never
   * replaces what `write` has written meanwhile.
   */
  async writeInBackground(document: () => object): Promise<Error | undefined> {
    const before = this.#writes
    try {
      this.#makeWay()
      await writeWholeFlushed(this.path, asText(document()), this.#mode, () => this.#writes === before)
      return undefined
    } catch (cause) {
      return reportFailure(this.path, cause)
    }
  }

  #makeWay(): void {
    if (this.#inTheWay && existsSync(this.path)) renameSync(this.path, this.#backupPath())
    this.#inTheWay = false
  }

  /** Renames an unreadable file and returns its new path. */
  moveAside(): string {
    const backup = this.#backupPath()
    try {
      renameSync(this.path, backup)
      setAside.push(backup)
    } catch {
      // Tried again before the first write, which would otherwise overwrite the only copy.
      this.#inTheWay = true
      setAside.push(this.path)
    }
    return backup
  }

  #backupPath(): string {
    return `${this.path}.corrupt-${Date.now()}`
  }
}

function asText(document: object): string {
  return `${JSON.stringify(document, null, 2)}\n`
}

function reportFailure(path: string, cause: unknown): Error {
  const error = asError(cause)
  tryAgainLater()
  if (isSecondTry) return error
  log.error(`${basename(path)} could not be written, the changes stay in memory`, { reason: error.message })
  unsaved.emit(error)
  return error
}
