import type { DeepPartial } from '../../shared/deep-partial.js'
import { asError, codeOf } from '../util/errors.js'
import { isHeldBack, UnreachableFile } from '../util/files.js'
import { memberOf, numberOf } from '../util/json.js'
import { Listeners } from '../util/listeners.js'
import {
  deepMerge,
  diffPaths,
  isHarmless,
  isPlainObject,
  keepMatchingTypes,
  losesData,
} from '../util/objects.js'
import { StoreFile, saveOnExit } from './store-file.js'

export interface JsonStoreOptions<T extends object> {
  file: string
  /** The document of a new file. The store never changes it. */
  defaults: T
  /** Delay between the first unsaved change and the write. */
  debounceMs?: number
  /**
   * Brings the stored document into the current form. If it throws, the file counts as unreadable. Entries and
   * members that it leaves out stay in the file, for later versions that know them.
   */
  clean?: (document: T) => T
  /** Called once if the file couldn't be read and was moved to `backup`. */
  onCorrupt?: (backup: string, error: Error) => void
}

export interface StoreChange<T extends object> {
  /** Dotted paths of the values that have changed. */
  changed: string[]
  /** The document itself, not a copy. */
  data: T
}

/** The type at a dotted path; `unknown` if the document's type has no such path. */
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
 * A JSON document in memory and on disk. Values that the file lacks come from the defaults. Changes are
 * written a moment after the first one, or at the latest when the program exits.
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
  #writing = Promise.resolve()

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

  /** The current document. Only read it, and change it with `patch`, `replace` and `reset`. */
  get data(): T {
    return this.#data
  }

  /** Whether a change is still unsaved. */
  get dirty(): boolean {
    return this.#dirty
  }

  /** How often the document has changed. */
  get changes(): number {
    return this.#changes
  }

  /**
   * A damaged file is moved aside and replaced by the defaults. Throws an error for the player if the file may be
   * whole, but can't be read now.
   */
  load(): T {
    saveOnExit(this)
    this.#data = structuredClone(this.#defaults)
    try {
      const content = this.#file.read()
      if (!isPlainObject(content)) throw new Error('The file isn’t a JSON object.')
      if (!isHarmless(content)) throw new Error('The file has content that no launcher writes.')
      const usable = keepMatchingTypes(this.#defaults, content)
      this.#data = this.#clean(deepMerge(this.#data, usable))
      this.#file.understood(content, this.#data, numberOf(memberOf(this.#defaults, 'version')))
      if (losesData(content, usable)) {
        this.#setAside(new Error('A part of the file is of the wrong kind. The others are kept.'), true)
        this.#dirty = true
        this.save()
      }
    } catch (error) {
      if (error instanceof UnreachableFile) throw error
      if (codeOf(error) !== 'ENOENT') this.#setAside(asError(error))
    }
    return this.#data
  }

  #setAside(error: Error, isPartly = false): void {
    const backup = this.#file.moveAside(isPartly)
    this.#onCorrupt?.(backup, error)
  }

  /**
   * The value at a dotted path, or the fallback if there is none. A stored null counts as a value. For names
   * that contain dots, read `data`.
   */
  get<Path extends string>(path: Path): ValueAt<T, Path>
  get<Path extends string, F>(path: Path, fallback: F): Exclude<ValueAt<T, Path>, undefined> | F
  get(path: string, fallback?: unknown): unknown {
    const value = memberOf(this.#data, ...path.split('.'))
    return value === undefined ? fallback : value
  }

  /**
   * Merges some members into the document. Lists are replaced as a whole, and members set to undefined are
   * removed.
   */
  patch(partial: DeepPartial<T>): StoreChange<T> {
    const before = this.#data
    // A copy, so that later changes to the caller's object don't change the document.
    this.#data = deepMerge(before, structuredClone(requireObject(partial)))
    const changed = [...diffPaths(before, this.#data)]
    return changed.length > 0 ? this.#commit(changed) : { changed, data: this.#data }
  }

  /** Replaces the document by the defaults merged with `next`. */
  replace(next: DeepPartial<T>): StoreChange<T> {
    const before = this.#data
    this.#data = deepMerge(structuredClone(this.#defaults), structuredClone(requireObject(next)))
    return this.#commit([...diffPaths(before, this.#data)])
  }

  /** Resets top-level members to their defaults. Members without a default don't change. */
  reset(names: readonly string[]): StoreChange<T> {
    const before = this.#data
    const defaults = Object.entries(this.#defaults).filter(([name]) => names.includes(name))
    this.#data = { ...before, ...structuredClone(Object.fromEntries(defaults)) }
    return this.#commit([...diffPaths(before, this.#data)])
  }

  /** Writes the document if it has unsaved changes. Returns true if it was written. */
  save(): boolean {
    if (!this.#dirty) return false
    const error = this.#file.write(() => this.#data)
    this.#dirty = error !== undefined
    if (isHeldBack(error)) void this.saved()
    else if (error) this.#listeners['write-error'].emit(error)
    return !error
  }

  /** Writes pending changes now instead of after the delay. */
  flush(): boolean {
    clearTimeout(this.#timer)
    this.#timer = undefined
    return this.save()
  }

  /**
   * Resolves once all changes so far are written. Blocks nothing meanwhile. Called before the reply to a request
   * that has changed the document.
   */
  saved(): Promise<void> {
    clearTimeout(this.#timer)
    this.#timer = undefined
    this.#writing = this.#writing.then(() => this.#write())
    return this.#writing
  }

  async #write(): Promise<void> {
    if (!this.#dirty) return
    const changes = this.#changes
    const error = await this.#file.writeInBackground(() => this.#data)
    if (error) this.#listeners['write-error'].emit(error)
    // Later changes have their own timer.
    else if (changes === this.#changes) this.#dirty = false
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

  /** Later changes don't delay the write further, or a steady stream of them would delay it for ever. */
  #schedule(): void {
    this.#dirty = true
    this.#changes += 1
    this.#timer ??= setTimeout(() => {
      void this.saved()
    }, this.#debounceMs).unref()
  }
}

function requireObject<V>(value: V): V {
  if (!isPlainObject(value)) throw new TypeError('A change to a document must be an object.')
  if (!isHarmless(value)) throw new TypeError('This change can’t be stored.')
  return value
}
