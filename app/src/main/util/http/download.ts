/** Downloads files and checks them before they replace anything. */
import { existsSync } from 'node:fs'
import { open, rm, stat } from 'node:fs/promises'
import { basename, dirname, resolve } from 'node:path'
import { APP } from '../../../shared/constants.js'
import { codeOf } from '../errors.js'
import type { FileThread } from '../file-thread.js'
import { deletedByOthers, lackOfRoom, makeFolder, PARTIAL_SUFFIX, replace } from '../files.js'
import { digestOf, hashFile } from '../hash.js'
import { noteArrival } from './arrivals.js'
import { RETRIES, retrying } from './attempts.js'
import { orCancelled, type Reply, send } from './client.js'
import {
  CancelledError,
  HttpError,
  intercepted,
  isSilence,
  isSuccess,
  noAnswer,
  refusal,
  TRY_LATER,
  tooLong,
  UNREADABLE,
} from './failures.js'

export interface FileDownloadProgress {
  received: number
  /** 0 if the server doesn't give the size. */
  total: number
  percent: number | undefined
  bytesPerSecond: number
  /** Only set if the file existed already. */
  cached?: true
}

export interface DownloadOptions {
  onProgress?: (progress: FileDownloadProgress) => void
  signal?: AbortSignal
  /** Number of further attempts. */
  retries?: number
  /** Lower-case hexadecimal. */
  expectedHash?: string
  /** By default `sha1`. */
  algorithm?: string
  /** Maximum time without data, in ms. */
  timeout?: number
  /** If false, no digest is calculated or compared. */
  verify?: boolean
  headers?: Record<string, string>
  /** If false, fails soon if the network goes down. For files that the player can do without. */
  isPatient?: boolean
  /** For thousands of small files whose digests are SHA-1. */
  batch?: Batch
}

/** Shared by the files of a batch. A file that fails this way is downloaded again like any other. */
export interface Batch {
  line: number
  thread: FileThread
}

export interface DownloadResult {
  path: string
  bytes: number
  hash: string | undefined
  cached: boolean
}

const IDLE_MS = 60_000
/**
 * After this much silence, a new connection usually helps. Only the last attempt waits as long as the caller
 * allows.
 */
const NEW_CONNECTION_MS = 10_000
const REPORT_EVERY_MS = 120
/** Data arrives in pieces of 16 KB. Writing each of them separately would take the main thread much longer. */
const WRITE_BYTES = 256 * 1024
/** Far larger than any mod or game file. An endless download would fill the disk. */
const MAX_FILE_BYTES = 1024 ** 3
/** Files in a batch are kept in memory only up to this size. */
const MAX_BATCH_FILE_BYTES = 1024 * 1024
/** Running downloads, by their destination. */
const downloads = new Map<string, Promise<unknown>>()

/**
 * Downloads a file. The destination is only replaced by a complete file with the expected digest. If it has
 * that digest already, nothing is downloaded. Downloads to the same destination wait for each other.
 */
export async function downloadFile(
  url: string,
  dest: string,
  options: DownloadOptions = {},
): Promise<DownloadResult> {
  const key = resolve(dest)
  for (let other = downloads.get(key); other; other = downloads.get(key)) {
    // Whether the other download works doesn't matter.
    await orCancelled(other, options.signal).catch(() => undefined)
    if (options.signal?.aborted) throw new CancelledError()
  }
  const current = download(url, dest, options)
  downloads.set(key, current)
  try {
    return await current
  } finally {
    downloads.delete(key)
  }
}

async function download(url: string, dest: string, options: DownloadOptions): Promise<DownloadResult> {
  const { algorithm = 'sha1', verify = true, expectedHash, retries = RETRIES, signal, onProgress } = options
  if (verify && expectedHash !== undefined && existsSync(dest)) {
    // A file that can't be read is replaced, too: the disk may have a bad sector.
    const hash = await hashFile(dest, algorithm).catch(() => undefined)
    if (hash === expectedHash) {
      const { size } = await stat(dest)
      onProgress?.({ received: size, total: size, percent: 100, bytesPerSecond: 0, cached: true })
      return { path: dest, bytes: size, hash, cached: true }
    }
  }
  // If a folder can't be created, trying again won't help.
  makeFolder(dirname(dest))
  return retrying(url, { retries, signal, isPatient: options.isPatient !== false }, attempt =>
    receive(url, dest, options, { isFirst: attempt === 0, isLast: attempt === retries }),
  )
}

/** A single attempt. The digest is calculated from what is on the disk, no matter how it got there. */
async function receive(
  url: string,
  dest: string,
  options: DownloadOptions,
  { isFirst, isLast }: { isFirst: boolean; isLast: boolean },
): Promise<DownloadResult> {
  const { algorithm = 'sha1', verify = true, timeout = IDLE_MS, signal, onProgress } = options
  const expected = verify ? options.expectedHash : undefined
  const idle = isLast ? timeout : Math.min(timeout, NEW_CONNECTION_MS)
  const batch = isFirst ? options.batch : undefined
  const partial = dest + PARTIAL_SUFFIX
  // With compressed replies, the received size would differ from the expected one.
  const headers = { 'user-agent': APP.userAgent, 'accept-encoding': 'identity', ...options.headers }
  try {
    const reply = await send(url, { headers }, { signal, idle, line: batch?.line })
    const failure = failureOf(reply, url) ?? (await lackOfRoom(dirname(dest), lengthOf(reply)))
    if (failure) {
      // Unless the reply is read, its connection stays occupied.
      await reply.body.dump()
      throw failure
    }
    const length = lengthOf(reply)
    const isSmall = batch && length > 0 && length <= MAX_BATCH_FILE_BYTES
    const { size, hash } = isSmall
      ? await batch.thread.write(dest, await reply.body.arrayBuffer(), expected)
      : await save(reply, partial, verify ? algorithm : undefined, onProgress)
    if (expected !== undefined && hash !== expected) {
      const problem = `the file is not the expected one: ${hash}`
      // Some proxies mix up the replies on a shared connection. The next attempt has one to itself.
      if (batch && !isLast) throw new Error(problem)
      throw new HttpError(`The file ${basename(dest)} is damaged. ${TRY_LATER}`, { url, problem })
    }
    if (isSmall) onProgress?.(progressOf(size, size, 0))
    else
      await replace(partial, dest).catch(cause => {
        throw codeOf(cause) === 'ENOENT' ? deletedByOthers(dest, { cause }) : cause
      })
    return { path: dest, bytes: size, hash, cached: false }
  } catch (error) {
    // If it can't be deleted, the next attempt overwrites it.
    await rm(partial, { force: true }).catch(() => undefined)
    if (isSilence(error) && idle === timeout) throw noAnswer({ url, problem: 'the download stalled' })
    throw error
  }
}

function failureOf(reply: Reply, url: string): HttpError | undefined {
  const { statusCode: status, isPage, isForeignPage } = reply
  // The launcher never downloads web pages.
  if (isForeignPage || (isPage && isSuccess(status))) return intercepted(url)
  if (!isSuccess(status)) return refusal(status, url)
  if ([204, 205, 206].includes(status))
    return new HttpError(UNREADABLE, { url, problem: 'the answer holds no file, or only a part' })
  return lengthOf(reply) > MAX_FILE_BYTES ? tooLong() : undefined
}

/** 0 if the server doesn't give the size. */
function lengthOf({ headers }: Reply): number {
  return Number(headers['content-length'] ?? 0)
}

async function save(
  reply: Reply,
  path: string,
  algorithm: string | undefined,
  onProgress: DownloadOptions['onProgress'],
): Promise<{ size: number; hash: string | undefined }> {
  const total = lengthOf(reply)
  const start = performance.now()
  let lastReport = 0
  let size = 0
  let pieces: Buffer[] = []
  let written = 0
  const file = await open(path, 'w+')
  try {
    for await (const piece of reply.body) {
      size += piece.length
      if (size > MAX_FILE_BYTES) throw tooLong()
      noteArrival()
      const now = performance.now()
      if (now - lastReport > REPORT_EVERY_MS || size === total) {
        lastReport = now
        onProgress?.(progressOf(size, total, now - start))
      }
      pieces.push(piece)
      if (size - written < WRITE_BYTES) continue
      await file.writeFile(Buffer.concat(pieces))
      pieces = []
      written = size
    }
    await file.writeFile(Buffer.concat(pieces))
    // After a power cut, the file could have its name and no content. Once it is closed, a virus scanner may hold it.
    await file.sync()
    return { size, hash: algorithm && (await digestOf(file, algorithm)) }
  } finally {
    await file.close()
  }
}

function progressOf(received: number, total: number, elapsedMs: number): FileDownloadProgress {
  return {
    received,
    total,
    percent: total > 0 ? Math.min(100, Math.round((received / total) * 1000) / 10) : undefined,
    bytesPerSecond: Math.round(received / Math.max(elapsedMs / 1000, 0.001)),
  }
}
