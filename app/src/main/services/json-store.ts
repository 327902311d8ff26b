import type { DeepPartial } from '../../shared/deep-partial.js'
import { asError, codeOf } from '../util/errors.js'
import { memberOf } from '../util/json.js'
import { Listeners } from '../util/listeners.js'
import {
  deepMerge,
  diffPaths,
  isHarmless,
  isPlainObject,
  keepMatchingTypes,
  losesData,
} from '../util/objects.js'
import { StoreFile, saveAtTheEnd } from './store-file.js'

export interface JsonStoreOptions<T extends object> {
  file: string
  /** The document of a new file. Never changed by the store. */
  defaults: T
  /** From the first unsaved change to the write. */
  debounceMs?: number
  /** Makes sense of what the file held. One that it can't cope with counts as unreadable. */
  clean?: (document: T) => T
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

/**
 * One JSON document in memory and on disk. The file is laid over the defaults when it loads, and the whole
 * document is written a moment after the first change, at the latest when the program ends.
 */
export class JsonStore<T extends object> {
  readonly #file: StoreFile
  readonly #defaults: T
  readonly #debounceMs: number
  readonly #clean: (document: T) => T
  readonly #onCorrupt: JsonStoreOptions<T>['onCorrupt']
  readonly #listeners: { [Name in keyof StoreEvents<T>]: Listeners<StoreEvents<T>[Name]> } = {
    change: new Listeners('store'),
    'write-error': new Listeners('store'),
  }
  #data: T
  #dirty = false
  #changes = 0
  #timer: NodeJS.Timeout | undefined

  constructor({
    file,
    defaults,
    debounceMs = 250,
    clean = document => document,
    onCorrupt,
  }: JsonStoreOptions<T>) {
    this.#file = new StoreFile(file)
    this.#defaults = defaults
    this.#debounceMs = debounceMs
    this.#clean = clean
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

  /** How often the document has changed. */
  get changes(): number {
    return this.#changes
  }

  /** Never throws: an unreadable file is moved aside and the defaults take its place. */
  load(): T {
    saveAtTheEnd(this)
    this.#data = structuredClone(this.#defaults)
    try {
      const content = this.#file.read()
      if (!isPlainObject(content)) throw new Error('The file holds no JSON object.')
      if (!isHarmless(content)) throw new Error('The file holds what no launcher has written.')
      const usable = keepMatchingTypes(this.#defaults, content)
      this.#data = this.#clean(deepMerge(this.#data, usable))
      if (losesData(content, usable)) {
        this.#setAside(new Error('A part of the file is of the wrong kind. The others are kept.'))
        this.#dirty = true
        this.save()
      }
    } catch (error) {
      if (codeOf(error) !== 'ENOENT') this.#setAside(asError(error))
    }
    return this.#data
  }

  #setAside(error: Error): void {
    const backup = this.#file.moveAside()
    this.#onCorrupt?.(backup, error)
  }

  /**
   * The value at a dotted path, or the fallback when there is none; a stored null is a value. For names that
   * contain full stops themselves, read `data`.
   */
  get<Path extends string>(path: Path): ValueAt<T, Path>
  get<Path extends string, F>(path: Path, fallback: F): Exclude<ValueAt<T, Path>, undefined> | F
  get(path: string, fallback?: unknown): unknown {
    const value = memberOf(this.#data, ...path.split('.'))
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
    const error = this.#file.write(() => this.#data)
    this.#dirty = error !== undefined
    if (error) this.#listeners['write-error'].emit(error)
    return !error
  }

  /** Writes pending changes now instead of after the delay. */
  flush(): boolean {
    clearTimeout(this.#timer)
    this.#timer = undefined
    return this.save()
  }

  /** Where a request changes the document, this runs before its answer. */
  saved(): void {
    this.flush()
  }

  on<Name extends keyof StoreEvents<T>>(
    event: Name,
    listener: (payload: StoreEvents<T>[Name]) => void,
  ): () => void {
    return this.#listeners[event].add(listener)
  }

  #commit(changed: string[]): StoreChange<T> {
    this.#schedule()
    const change = { changed, data: this.#data }
    this.#listeners.change.emit(change)
    return change
  }

  /** Later changes don't move the write, so that a steady stream of them can't put it off for ever. */
  #schedule(): void {
    this.#dirty = true
    this.#changes += 1
    this.#timer ??= setTimeout(() => {
      this.#timer = undefined
      this.save()
    }, this.#debounceMs).unref()
  }
}

function requireObject<V>(value: V): V {
  if (!isPlainObject(value)) throw new TypeError('A change to a document must be an object.')
  if (!isHarmless(value)) throw new TypeError('This change can’t be stored.')
  return value
}
