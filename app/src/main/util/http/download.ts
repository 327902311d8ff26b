/** Files on their way into place. */
import { existsSync } from 'node:fs'
import { open, rm, stat } from 'node:fs/promises'
import { basename, dirname, resolve } from 'node:path'
import { APP } from '../../../shared/constants.js'
import type { FileThread } from '../file-thread.js'
import { makeFolder, PARTIAL_SUFFIX, replace } from '../files.js'
import { digestOf, hashFile } from '../hash.js'
import { RETRIES, retrying } from './attempts.js'
import { noteArrival, orCancelled, type Reply, send } from './client.js'
import {
  CancelledError,
  HttpError,
  intercepted,
  isSilence,
  isSuccess,
  NO_ANSWER,
  refusal,
  TRY_LATER,
  tooLong,
  UNREADABLE,
} from './failures.js'

export interface FileDownloadProgress {
  received: number
  /** 0 when the reply declares no length. */
  total: number
  percent: number | undefined
  bytesPerSecond: number
  /** Only in the report of a file that was there already. */
  cached?: true
}

export interface DownloadOptions {
  onProgress?: (progress: FileDownloadProgress) => void
  signal?: AbortSignal
  /** Further attempts after the first. */
  retries?: number
  /** Lower-case hexadecimal. */
  expectedHash?: string
  /** Default `sha1`. */
  algorithm?: string
  /** Longest time without data, in milliseconds. */
  timeout?: number
  /** False: no digest is made or compared. */
  verify?: boolean
  headers?: Record<string, string>
  /** For one of thousands of small files, with SHA-1 as their digest. */
  batch?: Batch
}

/** What they share. One that can't be had this way is fetched again like any other. */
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
/** Silence after which a new connection usually helps. Only the last attempt waits for as long as the caller says. */
const NEW_CONNECTION_MS = 10_000
const REPORT_EVERY_MS = 120
/** No mod and no file of the game comes near it; one that has no end would fill the disk. */
const MAX_FILE_BYTES = 1024 ** 3
/** A larger one in a batch isn't kept in memory. */
const MAX_BATCH_FILE_BYTES = 1024 * 1024
/** The running download of each destination. */
const downloads = new Map<string, Promise<unknown>>()

/**
 * Fetches a file into place. The destination is replaced only by a complete file with the expected digest;
 * a file that has that digest already isn't fetched again. Downloads of one destination wait for each other.
 */
export async function downloadFile(
  url: string,
  dest: string,
  options: DownloadOptions = {},
): Promise<DownloadResult> {
  const key = resolve(dest)
  for (let other = downloads.get(key); other; other = downloads.get(key)) {
    // Whatever comes of it.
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
    const hash = await hashFile(dest, algorithm)
    if (hash === expectedHash) {
      const { size } = await stat(dest)
      onProgress?.({ received: size, total: size, percent: 100, bytesPerSecond: 0, cached: true })
      return { path: dest, bytes: size, hash, cached: true }
    }
  }
  // A folder that can't be made won't be there at the next attempt either.
  makeFolder(dirname(dest))
  return retrying(url, { retries, signal, isPatient: true }, attempt =>
    receive(url, dest, options, { isFirst: attempt === 0, isLast: attempt === retries }),
  )
}

/** One attempt. Its digest is that of the bytes on the disk, however they got there. */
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
  // Packed bodies would make the received length differ from the declared one.
  const headers = { 'user-agent': APP.userAgent, 'accept-encoding': 'identity', ...options.headers }
  try {
    const reply = await send(url, { headers }, { signal, idle, line: batch?.line })
    const failure = failureOf(reply, url)
    if (failure) {
      // Left unread, it would keep its connection.
      await reply.body.dump()
      throw failure
    }
    const length = lengthOf(reply)
    const isSmall = batch && length > 0 && length <= MAX_BATCH_FILE_BYTES
    const { size, hash } = isSmall
      ? await batch.thread.write(dest, await reply.body.arrayBuffer(), expected)
      : await save(reply, partial, verify ? algorithm : undefined, onProgress)
    if (expected !== undefined && hash !== expected)
      throw new HttpError(`The file ${basename(dest)} arrived damaged. ${TRY_LATER}`, {
        url,
        problem: `the file is not the expected one: ${hash}`,
      })
    if (isSmall) onProgress?.(progressOf(size, size, 0))
    else await replace(partial, dest)
    return { path: dest, bytes: size, hash, cached: false }
  } catch (error) {
    // One that can't be deleted is overwritten by the next attempt.
    await rm(partial, { force: true }).catch(() => undefined)
    if (isSilence(error) && idle === timeout)
      throw new HttpError(NO_ANSWER, { url, problem: 'the download stalled' })
    throw error
  }
}

function failureOf(reply: Reply, url: string): HttpError | undefined {
  const { statusCode: status, isPage, isForeignPage } = reply
  // No file that the launcher downloads is a web page.
  if (isForeignPage || (isPage && isSuccess(status))) return intercepted(url)
  if (!isSuccess(status)) return refusal(status, url)
  if (status === 204 || status === 205)
    return new HttpError(UNREADABLE, { url, problem: 'the answer holds no file' })
  return lengthOf(reply) > MAX_FILE_BYTES ? tooLong() : undefined
}

/** 0 when the reply declares none. */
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
      await file.writeFile(piece)
    }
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
