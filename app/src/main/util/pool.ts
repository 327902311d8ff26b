import type { Dirent } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'

/** Both lists have one place for each item, in order: it holds either the result or the error. */
export interface MapLimitResult<R> {
  results: (R | undefined)[]
  errors: unknown[]
  ok: boolean
}

export interface WalkOptions {
  /** The starting folder has depth 0. */
  maxDepth?: number
  filter?: (path: string, name: string) => boolean
}

/**
 * Runs `fn` for all items, with at most `limit` calls at the same time. A failing call doesn't stop the
 * others. `onProgress` is called after each one.
 */
export async function mapLimit<T, R>(
  items: Iterable<T>,
  limit: number | undefined,
  fn: (item: T, index: number) => R | Promise<R>,
  onProgress?: (done: number, total: number, item: T) => void,
): Promise<MapLimitResult<R>> {
  const list = [...items]
  const results = new Array<R | undefined>(list.length).fill(undefined)
  const errors = new Array<unknown>(list.length).fill(undefined)
  const pending = list.entries()
  let done = 0
  let ok = true

  async function work(): Promise<void> {
    // All workers share one iterator, so each item is taken once.
    for (const [index, item] of pending) {
      try {
        results[index] = await fn(item, index)
      } catch (error) {
        errors[index] = error
        ok = false
      }
      done += 1
      onProgress?.(done, list.length, item)
    }
  }

  const workers = Math.max(1, Math.min(limit || 1, list.length))
  await Promise.all(Array.from({ length: workers }, work))
  return { results, errors, ok }
}

/** Lets at most `max` calls run at the same time. The others wait in order of arrival. */
export class Semaphore {
  readonly max: number
  #active = 0
  readonly #waiting: (() => void)[] = []

  constructor(max = 4) {
    this.max = Math.max(1, max)
  }

  get active(): number {
    return this.#active
  }

  async run<R>(fn: () => R | Promise<R>): Promise<R> {
    if (this.#active < this.max) this.#active += 1
    else await new Promise<void>(wake => this.#waiting.push(wake))
    try {
      return await fn()
    } finally {
      // The place goes directly to the next in line. If it became free first, a new call could take it.
      const next = this.#waiting.shift()
      if (next) next()
      else this.#active -= 1
    }
  }
}

/**
 * Lists every regular file below a folder. Leaves out hidden folders, links and folders that can't be read.
 */
export async function walk(folder: string, { maxDepth = 12, filter }: WalkOptions = {}): Promise<string[]> {
  const files: string[] = []
  const pending = [{ folder, depth: 0 }]
  for (const place of pending) {
    if (place.depth > maxDepth) continue
    for (const entry of await entriesOf(place.folder)) {
      const path = join(place.folder, entry.name)
      if (entry.isDirectory()) {
        if (!entry.name.startsWith('.')) pending.push({ folder: path, depth: place.depth + 1 })
      } else if (entry.isFile() && (filter?.(path, entry.name) ?? true)) {
        files.push(path)
      }
    }
  }
  return files
}

async function entriesOf(folder: string): Promise<Dirent[]> {
  try {
    return await readdir(folder, { withFileTypes: true })
  } catch {
    return []
  }
}
