import { deepMerge, diffPaths } from '../../../shared/objects.js'
import { walk } from './util.js'

/** Part of a tree. Null clears a value; lists are replaced whole. */
export type StorePatch<T> = T extends readonly unknown[]
  ? T
  : T extends object
    ? { [K in keyof T]?: StorePatch<T[K]> | null }
    : T

/** The type of the value at a dotted path, as far as it is known. */
export type ValueAt<T, P extends string> = T extends null | undefined
  ? undefined
  : P extends `${infer Key}.${infer Rest}`
    ? ValueAt<Child<T, Key>, Rest>
    : Child<T, P>

type Child<T, K extends string> = K extends keyof T
  ? T[K]
  : T extends readonly (infer Item)[]
    ? K extends `${number}`
      ? Item | undefined
      : unknown
    : unknown

export type Subscriber<T> = (state: T, changed: ReadonlySet<string>) => void

interface Subscription<T> {
  /** Null means all paths. */
  list: readonly string[] | null
  handler: Subscriber<T>
}

/** Time between updates while the window is minimised and draws no frames, in ms. */
const HIDDEN_INTERVAL = 100

/**
 * One tree of plain data. Writes are deep merges that leave the old tree untouched. Once per animation frame,
 * subscribers are notified of all changes at, below or above their paths.
 */
export class Store<T extends object> {
  #state: T
  readonly #subscriptions = new Set<Subscription<T>>()
  #scheduled = false
  #pending = new Set<string>()

  constructor(initial: T) {
    this.#state = initial
    // If the window is minimised before the next frame, that frame may take very long to come.
    globalThis.document?.addEventListener?.('visibilitychange', () => this.#deliver())
  }

  /** The current tree. Don't change it. */
  get state(): T {
    return this.#state
  }

  /** The value at a dotted path, or the fallback if it is missing or null. */
  get<P extends string>(path: P): ValueAt<T, P> | undefined
  get<P extends string, F>(path: P, fallback: F): NonNullable<ValueAt<T, P>> | F
  get(path: string, fallback?: unknown): unknown {
    return walk(this.#state, path) ?? fallback
  }

  /** Merges the partial tree in and returns the dotted paths that have changed. */
  patch(partial: StorePatch<T>): string[] {
    const next = deepMerge(this.#state, partial)
    const changed = diffPaths(this.#state, next)
    if (changed.size === 0) return []
    this.#state = next
    for (const path of changed) this.#pending.add(path)
    if (!this.#scheduled) this.#schedule()
    return [...changed]
  }

  /** Replaces the tree and notifies the subscribers of all its roots. */
  replace(next: T): string[] {
    const roots = Object.keys(next)
    for (const path of diffPaths(this.#state, next)) this.#pending.add(path)
    for (const root of roots) this.#pending.add(root)
    this.#state = next
    if (!this.#scheduled) this.#deliver()
    return roots
  }

  /** Calls the handler after changes to the paths; `'*'` means any change. Returns a function that unsubscribes. */
  subscribe(paths: string | readonly string[], handler: Subscriber<T>): () => void {
    const list = paths === '*' ? null : typeof paths === 'string' ? [paths] : paths
    const subscription = { list, handler }
    this.#subscriptions.add(subscription)
    return () => {
      this.#subscriptions.delete(subscription)
    }
  }

  /** Calls the function with the current value, and again after every change to it. */
  watch<P extends string>(path: P, run: (value: ValueAt<T, P> | undefined, path: P) => void): () => void {
    const tell = () => run(this.get(path), path)
    const stop = this.subscribe(path, tell)
    tell()
    return stop
  }

  #schedule(): void {
    this.#scheduled = true
    const deliver = () => this.#deliver()
    if (globalThis.document?.hidden) setTimeout(deliver, HIDDEN_INTERVAL)
    else requestAnimationFrame(deliver)
  }

  #deliver(): void {
    this.#scheduled = false
    const changed = this.#pending
    this.#pending = new Set()
    if (changed.size === 0) return
    for (const { list, handler } of [...this.#subscriptions]) {
      if (list && !list.some(path => touches(path, changed))) continue
      try {
        handler(this.#state, changed)
      } catch (error) {
        console.error('A listener of the page state failed', error)
      }
    }
  }
}

export function createStore<T extends object>(initial: T): Store<T> {
  return new Store(initial)
}

function touches(watched: string, changed: ReadonlySet<string>): boolean {
  for (const path of changed) {
    if (path === watched || path.startsWith(`${watched}.`) || watched.startsWith(`${path}.`)) return true
  }
  return false
}
