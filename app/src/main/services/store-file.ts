import { closeSync, constants, copyFileSync, existsSync, openSync, renameSync, statSync } from 'node:fs'
import { basename } from 'node:path'
import { asError, codeOf, messageOf } from '../util/errors.js'
import { isHeldBack, readNeeded, UnreachableFile, writeWholeFlushed, writeWholeSync } from '../util/files.js'
import { NEW_HELD_MS, whenReleased } from '../util/held.js'
import { memberOf, numberOf } from '../util/json.js'
import { Listeners } from '../util/listeners.js'
import { logger } from '../util/logger.js'
import { isHarmless, withUnread } from '../util/objects.js'

interface Store {
  /** The number of changes so far. Missing if losing them does no harm. */
  readonly changes?: number
  /** Writes everything that is still only in memory, synchronously. */
  flush(): unknown
  /** Like `flush`, but blocks nothing. Resolves once everything is written, or has failed. */
  saved?(): unknown
}

export interface DamagedFile {
  /** Where the file with everything that it held is now. */
  path: string
  /** Only some of its values were lost. */
  isPartly: boolean
}

/** How often a failed write is repeated, until there is room on the disk or another program lets go of the file. */
const TRY_AGAIN_MS = 15_000

const log = logger.scope('store')
const unsaved = new Listeners<Error>('store')
const stores = new Set<Store>()
const setAside: DamagedFile[] = []
let secondTry: NodeJS.Timeout | undefined
/** Whether a failed write is being repeated. The player knows of it already. */
let isSecondTry = false
/** Whether the launcher is about to exit. Then there is no later try, and blocking disturbs nobody. */
let isLastTry = false

/** Subscribes to every failed write, so that the player can still make room on the disk. */
export const onUnsaved = unsaved.add

/** The files that couldn't be read since the start, or not all of them. */
export function unreadable(): readonly DamagedFile[] {
  return setAside
}

/**
 * Registers a store, so that its unsaved changes are written on exit. Every store calls it when it loads its
 * file.
 */
export function saveOnExit(store: Store): void {
  stores.add(store)
}

/** Writes everything that is still only in memory, before the launcher exits. */
export function saveAll(): void {
  isLastTry = true
  flushAll()
  isLastTry = false
}

/** Whatever one store can't do, the others still save the player's data. */
function flushAll(): void {
  for (const store of stores) {
    try {
      store.flush()
    } catch (error) {
      log.warn(`Something could not be saved: ${messageOf(error)}`)
    }
  }
}

function tryAgainLater(): void {
  clearTimeout(secondTry)
  secondTry = setTimeout(() => {
    isSecondTry = true
    flushAll()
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

/**
 * The JSON file behind a store. An unreadable file is moved aside, never overwritten. Whatever the launcher doesn't
 * understand stays in the file: see `understood`.
 */
export class StoreFile {
  readonly path: string
  readonly #mode: number | undefined
  /** Whether an unreadable file is still where the document belongs. */
  #inTheWay = false
  /** Number of successful calls of `write`. */
  #writes = 0
  /** The content of the file, and how much of it the launcher understood. */
  #stored: unknown
  #read: unknown
  /** Tells whether the file is still the one that was read or written last. */
  #mark: string | undefined
  /** What was to be written last. It may be in the file already, although that write isn't over. */
  #sent: unknown
  /** Set as long as the file is as a later version of the launcher has left it. */
  #laterVersion: number | undefined

  /** `mode` sets the permissions of the file. */
  constructor(path: string, mode?: number) {
    this.path = path
    this.#mode = mode
  }

  /**
   * Throws if there is no file, or if it isn't JSON. If the file can't be read although it may be whole, the error
   * is an `UnreachableFile`: then nothing may be stored in its place.
   */
  read(): unknown {
    // Some editors begin files with a byte-order mark, which the parser refuses.
    return JSON.parse(
      readNeeded(this.path)
        .toString()
        .replace(/^\uFEFF/, ''),
    )
  }

  /**
   * Tells what the launcher made of the content. From then on, `write` puts back what the document lacks: members
   * and entries that only a later version knows, or that are damaged. What the launcher had read and then removed
   * stays removed. `version` is the highest that it knows: before it changes a file with a higher one for the first
   * time, it keeps a copy. In a file of its own version, entries that it can't read are damaged: the player learns of
   * them once, because they stay.
   */
  understood(content: unknown, document: object, version = 1): void {
    this.#keepPace(content, document)
    const stored = numberOf(memberOf(content, 'version')) ?? 0
    this.#laterVersion = stored > version ? stored : undefined
    for (const [name, member] of Object.entries(document)) {
      const entries = memberOf(content, name)
      const unread = Array.isArray(entries) && Array.isArray(member) ? entries.length - member.length : 0
      if (unread <= 0) continue
      log.warn(`${basename(this.path)}: ${unread} entries of "${name}" can't be read`)
      if (this.#laterVersion === undefined) this.#tellOnce(`${this.path}.corrupt-${unread}`)
    }
  }

  #tellOnce(copy: string): void {
    try {
      if (keepCopy(this.path, copy)) setAside.push({ path: copy, isPartly: true })
    } catch (error) {
      log.warn(`${basename(this.path)} could not be copied`, { reason: messageOf(error) })
    }
  }

  /**
   * Writes what `document` returns. Any failure is logged, reported and returned, but for one: if `isHeldBack` is true
   * for the error, call `writeInBackground`, which has more time to wait.
   */
  write(document: () => object): Error | undefined {
    try {
      this.#makeWay()
      const next = document()
      const content = this.#contentOf(next)
      writeWholeSync(this.path, asText(content), this.#mode, isLastTry ? { patienceMs: NEW_HELD_MS } : {})
      this.#writes += 1
      this.#keepPace(content, next)
      return undefined
    } catch (cause) {
      return isHeldBack(cause) && !isLastTry ? asError(cause) : reportFailure(this.path, cause)
    }
  }

  /**
   * Like `write`, but blocks nothing: while a game is being installed, the disk can take long to confirm. Never
   * replaces what `write` has written meanwhile.
   */
  async writeInBackground(document: () => object): Promise<Error | undefined> {
    const before = this.#writes
    const isLatest = () => this.#writes === before
    try {
      this.#makeWay()
      // Whoever has just brought it from another computer may still have it open. Closed at once, because `write` can't
      // replace an open file.
      if (markOf(this.path) !== this.#mark)
        await whenReleased(() => closeSync(openSync(this.path, 'r'))).catch(() => {})
      const next = document()
      const content = this.#contentOf(next)
      await writeWholeFlushed(this.path, asText(content), this.#mode, isLatest)
      if (!isLatest()) return undefined
      this.#keepPace(content, next)
      return undefined
    } catch (cause) {
      return reportFailure(this.path, cause)
    }
  }

  /**
   * With what only the file knows. Players also open the same folder on two computers, so the file may have new entries
   * from there. They stay in it for the next start.
   */
  #contentOf(next: object): unknown {
    const content = withUnread(next, this.#stored, this.#read)
    const theirs = markOf(this.path) === this.#mark ? undefined : this.#readTheirs()
    this.#sent = theirs === undefined ? content : withUnread(content, theirs, this.#stored)
    return this.#sent
  }

  /** The content of a file that another launcher has written; undefined if it isn't usable. */
  #readTheirs(): unknown {
    try {
      const content = this.read()
      return isHarmless(content) && asText(content) !== asText(this.#sent) ? content : undefined
    } catch (error) {
      if (error instanceof UnreachableFile) throw error
      return undefined
    }
  }

  #keepPace(content: unknown, document: object): void {
    this.#mark = markOf(this.path)
    this.#stored = content
    this.#read = document
  }

  #makeWay(): void {
    if (this.#inTheWay && existsSync(this.path)) renameSync(this.path, this.#backupPath())
    this.#inTheWay = false
    if (this.#laterVersion !== undefined) {
      const copy = `${this.path}.version-${this.#laterVersion}`
      if (keepCopy(this.path, copy))
        log.info(`A later version of the launcher has written ${basename(this.path)}. It is kept as ${copy}`)
    }
    this.#laterVersion = undefined
  }

  /** Renames a damaged file and returns its new path. */
  moveAside(isPartly = false): string {
    const backup = this.#backupPath()
    try {
      renameSync(this.path, backup)
      setAside.push({ path: backup, isPartly })
    } catch {
      // Tried again before the first write, which would otherwise overwrite the only copy.
      this.#inTheWay = true
      setAside.push({ path: this.path, isPartly })
    }
    return backup
  }

  #backupPath(): string {
    return `${this.path}.corrupt-${Date.now()}`
  }
}

function markOf(path: string): string | undefined {
  const status = statSync(path, { throwIfNoEntry: false })
  return status && `${status.ino} ${status.size} ${status.mtimeMs}`
}

/** Returns false if there is a copy already. That one stays: the launcher may have changed the file since. */
function keepCopy(path: string, copy: string): boolean {
  try {
    copyFileSync(path, copy, constants.COPYFILE_EXCL)
    return true
  } catch (error) {
    if (codeOf(error) !== 'EEXIST' && codeOf(error) !== 'ENOENT') throw error
    return false
  }
}

function asText(document: unknown): string {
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
