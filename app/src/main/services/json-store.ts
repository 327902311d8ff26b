import { EventEmitter } from 'node:events'
import {
  closeSync,
  existsSync,
  fsyncSync,
  mkdirSync,
  openSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { basename, dirname, join } from 'node:path'
import type { DeepPartial } from '../../shared/deep-partial.js'
import { asError, codeOf } from '../util/errors.js'
import { logger } from '../util/logger.js'

export interface JsonStoreOptions<T extends object> {
  file: string
  /** The document of a new file. Never changed by the store. */
  defaults: T
  /** From the first unsaved change to the write. */
  debounceMs?: number
  /** Told once when the file could not be read and was moved to `backup`. */
  onCorrupt?: (backup: string, error: Error) => void
}

export interface StoreChange<T extends object> {
  /** Dotted paths of the values that differ now. */
  changed: string[]
  /** The document itself, not a copy. */
  data: T
}

/** The type found at a dotted path; `unknown` where the document's type has no such path. */
export type ValueAt<T, Path extends string> = Path extends `${infer Name}.${infer Rest}`
  ? Name extends keyof NonNullable<T>
    ? ValueAt<NonNullable<T>[Name], Rest> | Absent<T, Name>
    : unknown
  : Path extends keyof NonNullable<T>
    ? NonNullable<T>[Path] | Absent<T, Path>
    : unknown

type Absent<T, Name> = T extends null | undefined
  ? undefined
  : string extends keyof T
    ? Name extends string
      ? undefined
      : never
    : never

interface StoreEvents<T extends object> {
  change: StoreChange<T>
  'write-error': Error
}

const log = logger.scope('store')
const unsavedListeners: ((error: Error) => void)[] = []

/**
 * One JSON document in memory and on disk. The file is laid over the defaults when it loads, and the whole
 * document is written a moment after the first change. Owners call `flush` before the program ends.
 */
export class JsonStore<T extends object> {
  readonly file: string
  readonly #defaults: T
  readonly #debounceMs: number
  readonly #onCorrupt: JsonStoreOptions<T>['onCorrupt']
  readonly #events = new EventEmitter()
  #data: T
  #dirty = false
  #timer: NodeJS.Timeout | undefined
  /** An unreadable file still lies where the document belongs. */
  #inTheWay = false

  constructor({ file, defaults, debounceMs = 250, onCorrupt }: JsonStoreOptions<T>) {
    this.file = file
    this.#defaults = defaults
    this.#debounceMs = debounceMs
    this.#onCorrupt = onCorrupt
    this.#data = structuredClone(defaults)
  }

  /** The current document. Read it; changes go through `patch`, `replace` and `reset`. */
  get data(): T {
    return this.#data
  }

  /** True while a change waits to be written. */
  get dirty(): boolean {
    return this.#dirty
  }

  /** Never throws: an unreadable file is moved aside and the defaults take its place. */
  load(): T {
    this.#data = structuredClone(this.#defaults)
    try {
      // Some editors put a byte-order mark in front, which the parser refuses.
      const content: unknown = JSON.parse(readFileSync(this.file, 'utf8').replace(/^\uFEFF/, ''))
      if (!isPlainObject(content)) throw new Error('The file holds no JSON object.')
      const document = deepMerge(this.#data, ofSameKind(this.#defaults, content))
      // Nested too deeply to be written again, it would keep every later change from the disk.
      JSON.stringify(document)
      this.#data = document
    } catch (error) {
      if (codeOf(error) !== 'ENOENT') this.#moveAside(asError(error))
    }
    return this.#data
  }

  /**
   * The value at a dotted path, or the fallback when there is none; a stored null is a value. For names that
   * contain full stops themselves, read `data`.
   */
  get<Path extends string>(path: Path): ValueAt<T, Path>
  get<Path extends string, F>(path: Path, fallback: F): Exclude<ValueAt<T, Path>, undefined> | F
  get(path: string, fallback?: unknown): unknown {
    let value: unknown = this.#data
    for (const name of path.split('.')) {
      value = isPlainObject(value) && Object.hasOwn(value, name) ? value[name] : undefined
    }
    return value === undefined ? fallback : value
  }

  /** Lays some members over the document. Lists are replaced whole; a member set to undefined is removed. */
  patch(partial: DeepPartial<T>): StoreChange<T> {
    const before = this.#data
    // A copy, so that a caller who goes on changing its own object can't change the document unnoticed.
    this.#data = deepMerge(before, structuredClone(requireObject(partial)))
    const changed = [...diffPaths(before, this.#data)]
    return changed.length > 0 ? this.#commit(changed) : { changed, data: this.#data }
  }

  /** Makes the document the defaults with `next` laid over them. */
  replace(next: DeepPartial<T>): StoreChange<T> {
    const before = this.#data
    this.#data = deepMerge(structuredClone(this.#defaults), structuredClone(requireObject(next)))
    return this.#commit([...diffPaths(before, this.#data)])
  }

  /** Sets top-level members back to their defaults; names without a default stay as they are. */
  reset(names: readonly string[]): StoreChange<T> {
    const before = this.#data
    const defaults = Object.entries(this.#defaults).filter(([name]) => names.includes(name))
    this.#data = { ...before, ...structuredClone(Object.fromEntries(defaults)) }
    return this.#commit([...diffPaths(before, this.#data)])
  }

  /** Writes the document if it has unsaved changes. True when a write completed. */
  save(): boolean {
    if (!this.#dirty) return false
    const folder = dirname(this.file)
    const temporary = join(folder, `.${basename(this.file)}.${process.pid}.tmp`)
    try {
      mkdirSync(folder, { recursive: true })
      if (this.#inTheWay && existsSync(this.file)) renameSync(this.file, this.#backupPath())
      this.#inTheWay = false
      writeDurably(temporary, `${JSON.stringify(this.#data, null, 2)}\n`)
      renameSync(temporary, this.file)
      this.#dirty = false
      return true
    } catch (cause) {
      const error = asError(cause)
      removeQuietly(temporary)
      reportUnsaved(this.file, error)
      this.#events.emit('write-error', error)
      return false
    }
  }

  /** Writes pending changes now instead of after the delay. */
  flush(): boolean {
    clearTimeout(this.#timer)
    this.#timer = undefined
    return this.save()
  }

  on<Name extends keyof StoreEvents<T>>(
    event: Name,
    listener: (payload: StoreEvents<T>[Name]) => void,
  ): () => void {
    this.#events.on(event, listener)
    return () => {
      this.#events.off(event, listener)
    }
  }

  #commit(changed: string[]): StoreChange<T> {
    this.#schedule()
    const change = { changed, data: this.#data }
    this.#events.emit('change', change)
    return change
  }

  /** Later changes don't move the write, so that a steady stream of them can't put it off for ever. */
  #schedule(): void {
    this.#dirty = true
    this.#timer ??= setTimeout(() => {
      this.#timer = undefined
      this.save()
    }, this.#debounceMs).unref()
  }

  #moveAside(error: Error): void {
    const backup = this.#backupPath()
    try {
      renameSync(this.file, backup)
    } catch {
      // Tried again before the first write, which would otherwise replace the only copy.
      this.#inTheWay = true
    }
    this.#onCorrupt?.(backup, error)
  }

  #backupPath(): string {
    return `${this.file}.corrupt-${Date.now()}`
  }
}

/** Tells of each write that failed, whichever file it was for: the player can still make room for it. */
export function onUnsaved(listener: (error: Error) => void): void {
  unsavedListeners.push(listener)
}

export function reportUnsaved(file: string, error: Error): void {
  log.error(`${basename(file)} could not be written, the changes stay in memory`, { reason: error.message })
  for (const listener of unsavedListeners) listener(error)
}

/** `overlay` laid over `base`, object by object; anything else replaces what was there. Changes neither. */
export function deepMerge<T>(base: T, overlay: unknown): T
export function deepMerge(base: unknown, overlay: unknown): unknown {
  if (overlay === undefined) return base
  if (!isPlainObject(overlay)) return overlay
  const result = isPlainObject(base) ? { ...base } : {}
  for (const [name, value] of Object.entries(overlay)) {
    // Assigning this name would change the object's prototype instead of adding a member.
    if (name === '__proto__') continue
    const current = Object.hasOwn(result, name) ? result[name] : undefined
    if (value === undefined) delete result[name]
    else result[name] = isPlainObject(value) && isPlainObject(current) ? deepMerge(current, value) : value
  }
  return result
}

/** Dotted paths of the values that differ. A path that holds an object on both sides is never listed itself. */
export function diffPaths(before: unknown, after: unknown, prefix = ''): Set<string> {
  const paths = new Set<string>()
  const old = isPlainObject(before) ? before : {}
  const now = isPlainObject(after) ? after : {}
  for (const name of new Set([...Object.keys(old), ...Object.keys(now)])) {
    const was = old[name]
    const is = now[name]
    if (was === is) continue
    const path = prefix === '' ? name : `${prefix}.${name}`
    if (isPlainObject(was) && isPlainObject(is)) {
      for (const inner of diffPaths(was, is, path)) paths.add(inner)
    } else if (JSON.stringify(was) !== JSON.stringify(is)) paths.add(path)
  }
  return paths
}

export function isPlainObject(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}

/**
 * The members of `value` that are of the same kind as in `model`, at any depth, so that a text where a
 * record belongs never gets into a document. Members the model lacks, or holds as null, may be anything.
 * Null stands for "no value": a simple member gets the model's own.
 */
export function ofSameKind(model: object, value: Record<string, unknown>): Record<string, unknown> {
  const models = new Map<string, unknown>(Object.entries(model))
  const result: Record<string, unknown> = {}
  for (const [name, member] of Object.entries(value)) {
    const expected = models.get(name) ?? undefined
    if (expected === undefined) result[name] = member
    else if (isPlainObject(expected)) {
      if (isPlainObject(member)) result[name] = ofSameKind(expected, member)
    } else if (Array.isArray(expected)) {
      if (Array.isArray(member)) result[name] = member
    } else if (member === null) result[name] = expected
    else if (typeof member === typeof expected) result[name] = member
  }
  return result
}

function requireObject<V>(value: V): V {
  if (!isPlainObject(value)) throw new TypeError('A change to a document must be an object.')
  return value
}

/** Without the sync a power cut can leave the new name on an empty file. */
function writeDurably(path: string, text: string): void {
  const file = openSync(path, 'w')
  try {
    writeFileSync(file, text)
    fsyncSync(file)
  } finally {
    closeSync(file)
  }
}

function removeQuietly(path: string): void {
  try {
    rmSync(path, { force: true })
  } catch {
    // The failed write has already been reported.
  }
}
