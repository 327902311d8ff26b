/** Downloads many files at the same time, with a single progress for all of them. */

import { setMaxListeners } from 'node:events'
import { basename } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import type {
  DownloadFailure,
  DownloadGroup,
  DownloadProgress,
  DownloadTask,
} from '../../../../shared/records/versions.js'
import { messageOf } from '../../../util/errors.js'
import { FileThread } from '../../../util/file-thread.js'
import { diskTrouble, sizeOf } from '../../../util/files.js'
import {
  CancelledError,
  downloadFile,
  HttpError,
  isRetryable,
  REQUESTS_PER_LINE,
} from '../../../util/http/index.js'
import { logger } from '../../../util/logger.js'
import { isArchive } from '../../../util/zip.js'
import type { DownloadSummary } from '../types.js'

export interface DownloaderOptions {
  label?: string
  /** Number of simultaneous downloads, from 1 to 16. */
  concurrency?: number
  signal?: AbortSignal
  /** If false, no digests are compared, and every existing file counts as good. */
  verify?: boolean
  /** Number of further attempts for each file. */
  retries?: number
  onProgress?: (progress: DownloadProgress) => void
}

const DEFAULT_CONCURRENCY = 8
const MAX_CONCURRENCY = 16
const IDLE_MS = 90_000
const REPORT_EVERY_MS = 200
/** Until then, connections are still being opened, so the speed means nothing. */
const ESTIMATE_AFTER_MS = 3000
/**
 * After this many failures in a row without an answer, the download gives up: the other files would only fail
 * just as slowly.
 */
const HOPELESS_AFTER = 8
/**
 * Files up to this size are requested many at a time over one connection. If each waited for the one before,
 * the thousands of them would take far longer.
 */
const SMALL_BYTES = 512 * 1024
/**
 * How many small files are requested in one turn of the event loop. With more, each turn would take so long that the
 * player's clicks had to wait.
 */
const FILES_PER_TURN = 16
const UNITS = ['B', 'KB', 'MB', 'GB', 'TB']

const log = logger.scope('downloads')

/**
 * Downloads a batch of files: add them, call `run` once, and read the summary. A file that fails doesn't stop
 * the others.
 */
export class Downloader {
  readonly #label: string
  readonly #concurrency: number
  readonly #cancel: AbortSignal | undefined
  readonly #verify: boolean
  readonly #retries: number
  readonly #onProgress: (progress: DownloadProgress) => void
  readonly #tasks = new Map<string, DownloadTask>()
  readonly #groups = new Map<string, DownloadGroup>()
  readonly #failed: DownloadFailure[] = []
  readonly #bytes = { received: 0, total: 0 }
  readonly #thread = new FileThread()
  /** Aborted when the download is cancelled or given up. */
  readonly #end = new AbortController()
  #stoppedBy: string | undefined
  #failuresInRow = 0
  #cached = 0
  /** How many more small files may be requested in this turn of the event loop, and who waits for the next one. */
  #places = FILES_PER_TURN
  readonly #waiting: (() => void)[] = []
  #started = performance.now()
  #lastReport = 0
  #pendingReport: NodeJS.Timeout | undefined

  constructor(options: DownloaderOptions = {}) {
    const { concurrency = DEFAULT_CONCURRENCY } = options
    this.#label = options.label ?? 'Downloading files'
    this.#concurrency = Math.max(1, Math.min(concurrency, MAX_CONCURRENCY))
    this.#cancel = options.signal
    const cancel = () => this.#end.abort()
    options.signal?.addEventListener('abort', cancel, { once: true })
    if (options.signal?.aborted) cancel()
    // Every file adds a listener to this signal.
    setMaxListeners(0, this.#end.signal)
    this.#verify = options.verify !== false
    this.#retries = options.retries ?? 3
    this.#onProgress = options.onProgress ?? (() => {})
  }

  /** Number of files, and the sum of their expected sizes. */
  get count(): number {
    return this.#tasks.size
  }

  get totalBytes(): number {
    return this.#bytes.total
  }

  /** Skips tasks without an address or a target, and further ones for the same file. */
  add(task: DownloadTask): void {
    const { url, dest, size = 0 } = task
    if (!url || !dest || this.#tasks.has(dest)) return
    this.#tasks.set(dest, task)
    const group = this.#groupOf(task)
    group.total += 1
    group.bytes += size
    this.#bytes.total += size
  }

  addAll(tasks: Iterable<DownloadTask>): this {
    for (const task of tasks) this.add(task)
    return this
  }

  async run(): Promise<DownloadSummary> {
    this.#started = performance.now()
    this.#report()
    // Adding thousands of files takes a while, so other work gets a turn.
    await setImmediate()
    const tasks = [...this.#tasks.values()]
    const large = tasks.filter(task => !isSmall(task)).values()
    const small = tasks.filter(isSmall).values()
    const download = async (line: number) => {
      for (const task of large) await this.#runTask(task)
      const requests = Array.from({ length: REQUESTS_PER_LINE }, async () => {
        for (const task of small) {
          await this.#turn()
          await this.#runTask(task, line)
        }
      })
      await Promise.all(requests)
    }
    // All connections take their next file from the same list.
    await Promise.all(Array.from({ length: this.#concurrency }, (_, line) => download(line)))
    await this.#thread.close()
    this.#report()
    return this.#summary()
  }

  /** Resolves when another small file may be requested. */
  async #turn(): Promise<void> {
    if (this.#places === FILES_PER_TURN) void this.#nextTurn()
    if (this.#places > 0) this.#places -= 1
    else await new Promise<void>(begin => this.#waiting.push(begin))
  }

  async #nextTurn(): Promise<void> {
    await setImmediate()
    const next = this.#waiting.splice(0, FILES_PER_TURN)
    this.#places = FILES_PER_TURN - next.length
    if (next.length > 0) void this.#nextTurn()
    for (const begin of next) begin()
  }

  async #runTask(task: DownloadTask, line?: number): Promise<void> {
    if (this.#end.signal.aborted) return
    const group = this.#groupOf(task)
    let known = 0
    const receive = (received: number) => {
      // Counts data only once if an attempt starts over. Otherwise, players would see "9 MB of 8 MB".
      const more = Math.max(0, received - known)
      known += more
      group.received += more
      this.#bytes.received += more
      // Fabric's lists have no file sizes.
      if (!task.size) this.#bytes.total += more
      this.#reportSoon()
    }
    try {
      const cached = await this.#fetch(task, receive, line)
      group.completed += 1
      if (cached) this.#cached += 1
      this.#failuresInRow = 0
    } catch (error) {
      if (this.#end.signal.aborted || error instanceof CancelledError) return
      group.failed += 1
      this.#fail(task, error)
    }
  }

  /** Returns true if the file existed already. */
  async #fetch(
    { url, dest, sha1, size, optional = false }: DownloadTask,
    receive: (received: number) => void,
    line: number | undefined,
  ): Promise<boolean> {
    const expectedHash = this.#verify ? sha1 : undefined
    if (!expectedHash) {
      // Files get their final name only when they are complete. Only small ones may have been cut off while
      // they were written.
      const present = await sizeOf(dest)
      if (present && (sha1 ? !size || present === size : isWhole(dest))) {
        receive(present)
        return true
      }
    }
    const { cached } = await downloadFile(url, dest, {
      ...(expectedHash && { expectedHash }),
      ...(line !== undefined && { batch: { line, thread: this.#thread } }),
      signal: this.#end.signal,
      isPatient: !optional,
      retries: this.#retries,
      timeout: IDLE_MS,
      onProgress: ({ received }) => receive(received),
    })
    return cached
  }

  #fail(task: DownloadTask, error: unknown): void {
    const reason = messageOf(error)
    const failure = { label: basename(task.dest), ...task, error: reason }
    this.#failed.push(failure)
    const { label, optional } = failure
    log.warn(optional ? `Continuing without ${label}` : `${label} could not be downloaded`, { reason })

    const refused = error instanceof HttpError && error.status !== undefined && !isRetryable(error)
    if (!refused && !task.optional) this.#failuresInRow += 1
    const trouble = diskTrouble(error)
    if (trouble) this.#stop(trouble)
    else if (this.#failuresInRow >= HOPELESS_AFTER) {
      this.#stop(`The files can’t be downloaded at the moment. ${reason}`)
    }
  }

  #stop(reason: string): void {
    if (this.#stoppedBy) return
    this.#stoppedBy = reason
    this.#end.abort()
  }

  #groupOf({ group: id = 'files' }: DownloadTask): DownloadGroup {
    const known = this.#groups.get(id)
    if (known) return known
    const group = { id, total: 0, completed: 0, failed: 0, bytes: 0, received: 0 }
    this.#groups.set(id, group)
    return group
  }

  #completed(): number {
    let completed = 0
    for (const group of this.#groups.values()) completed += group.completed
    return completed
  }

  #reportSoon(): void {
    if (this.#pendingReport) return
    const wait = this.#lastReport + REPORT_EVERY_MS - performance.now()
    if (wait <= 0) this.#report()
    else this.#pendingReport = setTimeout(() => this.#report(), wait).unref()
  }

  #report(): void {
    clearTimeout(this.#pendingReport)
    this.#pendingReport = undefined
    this.#lastReport = performance.now()
    const { received, total } = this.#bytes
    const elapsed = this.#lastReport - this.#started
    const perSecond = received / Math.max(elapsed / 1000, 0.001)
    const canEstimate = total > 0 && received > 0 && elapsed >= ESTIMATE_AFTER_MS
    const completed = this.#completed()
    this.#onProgress({
      label: this.#label,
      files: { completed, total: this.count },
      bytes: { received, total, percent: total === 0 ? null : Math.min(100, percentOf(received, total)) },
      speed: Math.round(perSecond),
      etaMs: canEstimate ? Math.round((Math.max(0, total - received) / perSecond) * 1000) : null,
      groups: [...this.#groups.values()].map(group => ({
        ...group,
        percent: percentOf(group.completed, group.total),
      })),
      failed: this.#failed.length,
      done: completed >= this.count,
    })
  }

  #summary(): DownloadSummary {
    const completed = this.#completed()
    return {
      total: this.count,
      completed,
      cached: this.#cached,
      fetched: completed - this.#cached,
      failed: this.#failed,
      bytes: this.#bytes.received,
      elapsedMs: Math.round(performance.now() - this.#started),
      cancelled: this.#cancel?.aborted ?? false,
      ...(this.#stoppedBy && { stoppedBy: this.#stoppedBy }),
    }
  }
}

/** Written as `1.5 KB`, and without decimals from 100 on. */
export function formatBytes(bytes: number): string {
  if (!Number.isFinite(bytes) || bytes <= 0) return '0 B'
  const index = Math.max(0, Math.min(Math.floor(Math.log2(bytes) / 10), UNITS.length - 1))
  const value = bytes / 1024 ** index
  return `${value.toFixed(index === 0 || value >= 100 ? 0 : 1)} ${UNITS[index]}`
}

/** Written as `1m 1s`, and without seconds from an hour on. */
export function formatDuration(ms: number): string {
  if (!Number.isFinite(ms) || ms <= 0) return '0s'
  const seconds = Math.floor(ms / 1000)
  const minutes = Math.floor(seconds / 60)
  if (minutes === 0) return `${seconds}s`
  if (minutes < 60) return `${minutes}m ${seconds % 60}s`
  return `${Math.floor(minutes / 60)}h ${minutes % 60}m`
}

/** For files without a published digest. Of jars, at least the structure tells whether they are damaged. */
export function isWhole(path: string): boolean {
  return !path.endsWith('.jar') || isArchive(path)
}

function isSmall({ size = 0 }: DownloadTask): boolean {
  return size > 0 && size <= SMALL_BYTES
}

function percentOf(part: number, whole: number): number {
  return Math.round((part / whole) * 1000) / 10
}
